#include "services/metadata/narrow_definitions.h"

#include <unordered_set>

#include "api/library_calls.h"
#include "services/metadata/metadata_rows.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kSubstructureLetter = u'u';
constexpr std::size_t kNameUnits = std::extent_v<decltype(ZOP_FIELDS::fieldname)>;

using Definition = std::vector<ZOP_FIELDS>;

// ---- Asking the partner -------------------------------------------------------------------------

ZOP_RC call_partner(ZOP_HANDLE handle, const VEM_UC* name, RowKind kind, ITAB_H fields, u32* length,
                    VEM_UC** exception) {
  ZOP_TYPEHANDLE type;
  if (const ZOP_RC rc = zop_meta_row_type(kind, &type)) return rc;
  const ZOP_PARAMETER sent[] = {text_parameter(u"TABNAME", name), ZOP_PARAM_END};
  const ZOP_PARAMETER wanted[] = {ZOP_PARAM(u"TABLENGTH", ZOPTYPE_INT, *length), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"FIELDS", type, ItLengU(fields), fields), ZOP_TABLE_END};
  return ZopCallReceiveU(handle, u"ZOP_GET_STRUCTURE_DEFINITION", sent, wanted, tables, exception);
}

// ---- Substructures ------------------------------------------------------------------------------

// Then it is only their heading.
bool has_fields_of_its_own(const Definition& rows, std::size_t i) {
  return rows[i].exid == kSubstructureLetter && i + 1 < rows.size() &&
         rows[i + 1].offset == rows[i].offset;
}

bool needs_longer_names(const Definition& rows) {
  bool nested = false, repeated = false;
  std::unordered_set<TextView> names;
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const TextView name = name_in(rows[i].fieldname);
    nested |= has_fields_of_its_own(rows, i);
    repeated |= names.contains(name);
    if (rows[i].exid != kSubstructureLetter) names.insert(name);
  }
  return nested && repeated;
}

// The end of a name that is too long, with the number of its row to tell it from others.
std::u16string shortened(const std::u16string& name, u32 row_number) {
  if (name.size() <= kNameUnits) return name;
  VEM_UC mark[12];
  const int units = sprintfU16(mark, u"F%04u", row_number);
  return mark + name.substr(name.size() - kNameUnits + units);
}

// FIELD becomes OUTER-INNER-FIELD.
void compose_names(Definition& rows) {
  struct Substructure {
    std::u16string prefix;
    i64 end;
  };
  std::vector<Substructure> open;
  u32 number = 0;
  for (ZOP_FIELDS& row : rows) {
    while (!open.empty() && open.back().end <= row.offset) open.pop_back();
    std::u16string name = open.empty() ? u"" : open.back().prefix;
    name += name_in(row.fieldname);
    set_padded(row.fieldname, shortened(name, ++number));
    if (row.exid != kSubstructureLetter) continue;
    if (name.size() > kNameUnits) name.erase(0, name.size() - kNameUnits);  // never shown
    open.push_back({name + u'-', i64{row.offset} + row.intlength});
  }
}

// ---- The other layouts --------------------------------------------------------------------------

// A length that has no room becomes one that placing refuses.
i32 widened(const ZOP_FIELDS& field, i32 char_size) {
  const bool is_text = TextView(u"CDNT").find(field.exid) != TextView::npos;
  const i64 length = i64{field.intlength} * (is_text ? char_size : 1);
  return length >= 0 && length <= kLargestOffset ? static_cast<i32>(length) : -1;
}

bool copy_fields(const Definition& rows, StructureInfo* info) {
  info->is_table_type = !rows.empty() && rows[0].exid == kTableTypeLetter;
  for (std::size_t i = info->is_table_type ? 1 : 0; i < rows.size(); ++i) {
    if (has_fields_of_its_own(rows, i)) continue;
    const ZOP_FIELDS& from = rows[i];
    ZOP_FLDS_U* const row = append_row<ZOP_FLDS_U>(info->fields);
    if (row == nullptr) return false;
    set_padded(row->tabname, text_of(from.tabname));
    set_padded(row->fieldname, text_of(from.fieldname));
    row->position = static_cast<i32>(ItFillU(info->fields));
    row->exid = from.exid;
    row->decimals = from.decimals;
    row->offset_b1 = from.offset;
    for (const i32 size : kCharSizes) place_of(*row, size).length = widened(from, size);
  }
  return true;
}

template <class... A>
ZOP_RC fail(ZOP_HANDLE handle, const VEM_UC* name, Format<A...> format, A... arguments) {
  return zop_meta_report(nullptr, handle, ZOP_FAILURE, name, format, arguments...);
}

ZOP_RC place_fields(ZOP_HANDLE handle, const VEM_UC* name, StructureInfo* info) {
  PerLayout<LayoutState> layouts;
  std::vector<ZOP_FLDS_X> placed;
  for (ZOP_FLDS_U& row : rows_of<ZOP_FLDS_U>(info->fields)) {
    if (!zop_meta_compute_fields(nullptr, /*offsets_given=*/false, &row, &layouts, &placed)) {
      return fail(handle, name, u"ComputeNextField: Field %30.30s", row.fieldname);
    }
  }
  if (genh_final_checks(nullptr, /*compare=*/false, layouts, &info->lengths) != 0) {
    return fail(handle, name, u"FinalChecks");
  }
  return ZOP_OK;
}

}  // namespace

ZOP_RC zop_meta_read_fields3x(ZOP_HANDLE handle, const VEM_UC* name, ITAB_H fields, u32* length,
                              VEM_UC** exception) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return ZOP_INVALID_HANDLE;
  if (!is_release_below(*connection, u'4')) {
    return call_partner(handle, name, RowKind::kFields, fields, length, exception);
  }
  const OwnedTable received = new_table_of<ZOP_FLD3X>(u"Fld3x");
  if (!received) return ZOP_FAILURE;
  const ZOP_RC rc = call_partner(handle, name, RowKind::kFld3x, received.get(), length, exception);
  if (rc != ZOP_OK) return rc;
  for (const ZOP_FLD3X& from : rows_of<const ZOP_FLD3X>(received.get())) {
    ZOP_FIELDS* const row = append_row<ZOP_FIELDS>(fields);
    if (row == nullptr) return ZOP_FAILURE;
    *row = {{}, {}, from.position, from.offset, from.intlength, from.decimals, from.exid};
    set_padded(row->tabname, text_of(from.tabname));
    set_padded(row->fieldname, text_of(from.fieldname));
  }
  return ZOP_OK;
}

ZOP_RC zop_meta_get_fields(ZOP_HANDLE handle, const VEM_UC* name, StructureInfo* info) try {
  const OwnedTable table = new_table_of<ZOP_FIELDS>(u"Fields");
  if (!table) return fail(handle, name, u"No Memory for ZOP_FIELDS' table");
  if (zop_meta_read_fields3x(handle, name, table.get(), &info->lengths[0], &info->exception)) {
    return fail(handle, name, u"Cannot load table %s from backend.\n", name);
  }
  Definition rows;
  std::ranges::copy(rows_of<const ZOP_FIELDS>(table.get()), std::back_inserter(rows));
  if (needs_longer_names(rows)) compose_names(rows);
  if (!copy_fields(rows, info)) return fail(handle, name, u"No Memory for ZOP_FLDS_U' table");
  return place_fields(handle, name, info);
} catch (const std::bad_alloc&) {
  return fail(handle, name, u"No Memory for fieldnames table");
}
