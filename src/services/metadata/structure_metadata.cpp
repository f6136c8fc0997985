// The layout of a partner's structure as a table or an array (zop/metadata.h).
#include <cstdlib>

#include "api/library_calls.h"
#include "call/api_entry.h"
#include "core/last_error.h"
#include "services/metadata/function_metadata.h"
#include "services/metadata/metadata_rows.h"
#include "services/metadata/narrow_definitions.h"

namespace {

constexpr VEM_UC kGetStructure[] = u"ZOP_GET_UNICODE_STRUCTURE";
constexpr VEM_UC kNotAStructure[] = u"TABLE_NOT_ACTIVE";

template <class T>
void store(T* place, std::type_identity_t<T> value) {
  if (place != nullptr) *place = value;
}

// ---- As a table ---------------------------------------------------------------------------------

// A registered program may serve one call only, and then there is none for a probe. When it has
// answered and is still there, it serves more.
bool may_serve_one_call(const ZopCntl& connection) {
  return connection.partner.kind[0] == u'R' && !connection.format.header_received;
}

bool offers_unicode_metadata(const ApiEntry& entry) {
  if (may_serve_one_call(*entry.connection)) return true;
  UnicodeMetadata state = entry.connection->partner.unicode_metadata;
  if (state == UnicodeMetadata::kNotProbed) {
    const bool found = zop_meta_probe_function(entry.handle, kGetStructure) == ZOP_OK;
    state = found ? UnicodeMetadata::kOffered : UnicodeMetadata::kNotOffered;
    if (ZopCntl* const connection = entry.ref.get()) connection->partner.unicode_metadata = state;
  }
  return state == UnicodeMetadata::kOffered;
}

ZOP_RC read_structure(ZOP_HANDLE handle, const StructureName& name, StructureInfo* info) {
  ZOP_TYPEHANDLE type;
  if (const ZOP_RC rc = zop_meta_row_type(RowKind::kFldsU, &type)) {
    return zop_meta_report(nullptr, handle, rc, name.text, u"Install ZOP_FLDS_U");
  }
  const ZOP_PARAMETER sent[] = {text_parameter(u"TABNAME", name.text), ZOP_PARAM_END};
  const ZOP_PARAMETER wanted[] = {ZOP_PARAM(u"B1_TABLENGTH", ZOPTYPE_INT, info->lengths[0]),
                                  ZOP_PARAM(u"B2_TABLENGTH", ZOPTYPE_INT, info->lengths[1]),
                                  ZOP_PARAM(u"B4_TABLENGTH", ZOPTYPE_INT, info->lengths[2]),
                                  ZOP_PARAM(u"UUID", ZOPTYPE_BYTE, info->id), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {
      ZOP_TABLE_PARAM(u"FIELDS", type, offsetof(ZOP_FLDS_U, reserved), info->fields),
      ZOP_TABLE_END};
  info->exception = nullptr;
  return ZopCallReceiveU(handle, kGetStructure, sent, wanted, tables, &info->exception);
}

bool has_ended(const ApiEntry& entry) {
  const ZopCntl* const connection = entry.ref.get();
  return connection == nullptr || zop_has_ended(*connection);
}

// Only the older function knows table types. The refusal stands when the name is none either, or
// when the program has served its only call with it.
ZOP_RC read_line_type(const ApiEntry& entry, const StructureName& name, ZOP_RC refusal,
                      bool may_be_only_call, StructureInfo* info) {
  const OwnedTable table = new_table_of<ZOP_FIELDS>(u"Fields");
  if (!table) {
    zop_error_printf(entry.handle, u"%s(%s) No Memory for ZOP_FIELDS\n", entry.name, name.text);
    return ZOP_MEMORY_INSUFFICIENT;
  }
  u32 length;
  VEM_UC* unread;
  const ZOP_RC rc = zop_meta_read_fields3x(entry.handle, name.text, table.get(), &length, &unread);
  const auto rows = rows_of<const ZOP_FIELDS>(table.get());
  if (rc != ZOP_OK || rows.size() < 2 || rows[0].exid != kTableTypeLetter) {
    ZopThreadGlobals* const thread = zop_get_globals();  // the second call has overwritten the key
    if (thread != nullptr) set_text(thread->error_key, kNotAStructure);
    info->exception = thread != nullptr ? thread->error_key : nullptr;
    if (!may_be_only_call || !has_ended(entry)) return rc != ZOP_OK ? rc : refusal;
    zop_clear_last_error();  // that of the second call
    return refusal;
  }
  StructureName line_type(u"");
  set_text(line_type.text, name_in(rows[1].tabname));
  info->is_table_type = true;
  ItFreeU(info->fields);
  return read_structure(entry.handle, line_type, info);
}

ZOP_RC describe(const ApiEntry& entry, const StructureName& name, StructureInfo* info) {
  const bool may_be_only_call = may_serve_one_call(*entry.connection);
  const bool offered = offers_unicode_metadata(entry);
  if (entry.ref.get() == nullptr) return ZOP_CLOSED;
  if (!offered) return zop_meta_get_fields(entry.handle, name.text, info);
  const ZOP_RC rc = read_structure(entry.handle, name, info);
  const bool may_be_table_type = (rc == ZOP_EXCEPTION || rc == ZOP_SYS_EXCEPTION) &&
                                 text_or_empty(info->exception) == kNotAStructure;
  return may_be_table_type ? read_line_type(entry, name, rc, may_be_only_call, info) : rc;
}

void trace_structure(const VEM_UC* label, const StructureName& name, const StructureInfo& info) {
  zop_trace_printf(u"*> %s(%s): %c %d fields l_1:%d l_2:%d l_4:%d\n", label, name.text,
                   info.is_table_type ? u'T' : u'S', ItFillU(info.fields), info.lengths[0],
                   info.lengths[1], info.lengths[2]);
  zop_trace_printf(u"\n%-30s Type\tDec. Len.1 Off.1 Len.2 Off.2  \n%s\n", u"Field", kTraceRule);
  for (const ZOP_FLDS_U& row : rows_of<const ZOP_FLDS_U>(info.fields)) {
    zop_trace_printf(u"%-30.30s %c\t  %2d  %4d  %4d  %4d  %4d\n", row.fieldname, row.exid,
                     row.decimals, row.length_b1, row.offset_b1, row.length_b2, row.offset_b2);
  }
}

// ---- As an array --------------------------------------------------------------------------------

// One block: the elements, and behind them their names.
using Elements =
    std::unique_ptr<ZOP_UNICODE_TYPE_ELEMENT[], decltype([](void* block) { std::free(block); })>;
using ElementName = VEM_UC[31];

ZOP_RC make_elements(ZOP_HANDLE handle, const VEM_UC* name, ITAB_H fields, Elements* elements) {
  const std::size_t count = ItFillU(fields);
  const std::size_t bytes = count * (sizeof(ZOP_UNICODE_TYPE_ELEMENT) + sizeof(ElementName));
  elements->reset(static_cast<ZOP_UNICODE_TYPE_ELEMENT*>(std::calloc(1, bytes + sizeof(VEM_UC))));
  if (!*elements) return ZOP_MEMORY_INSUFFICIENT;
  auto* const names = reinterpret_cast<ElementName*>(elements->get() + count);
  u32 i = 0;
  for (const ZOP_FLDS_U& row : rows_of<const ZOP_FLDS_U>(fields)) {
    u32 type;
    if (const ZOP_RC rc = ZopExidToZopTypeU(row.exid, &type)) {
      zop_error_printf(handle, u"ZopGetStructInfo (%s) line %d invalid Exid %c\n", name, i + 1,
                       row.exid);
      return rc;
    }
    set_text(names[i], name_in(row.fieldname));
    (*elements)[i] = {names[i],           type,
                      u32(row.decimals),  u32(row.length_b1),
                      u32(row.offset_b1), u32(row.length_b2),
                      u32(row.offset_b2), u32(row.length_b4),
                      u32(row.offset_b4)};
    ++i;
  }
  return ZOP_OK;
}

}  // namespace

ZOP_RC ZopGetStructureInfoAsTableU(ZOP_HANDLE connection, const VEM_UC* name, ITAB_H* fields,
                                   ITAB_H* second, uint32_t* type, uint32_t* length_b1,
                                   uint32_t* length_b2, uint32_t* length_b4, ZOP_STRUCT_TYPE_ID id,
                                   VEM_UC** exception) {
  const ApiEntry entry(connection, u"ZopGetStructureInfoAsTable");
  store(fields, nullptr);
  store(second, nullptr);
  store(exception, nullptr);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (name == nullptr) {
    zop_error_printf(connection, u"%s: tableName is NULL\n", entry.name);
    return entry.answer(ZOP_INVALID_PARAMETER);
  }
  if (!fields || !type || !length_b1 || !length_b2 || !length_b4 || !id) {
    zop_error_printf(connection, u"%s(%s) NULL pointers as out parameter\n", entry.name, name);
    return entry.answer(ZOP_INVALID_PARAMETER);
  }
  OwnedTable table = new_table_of<ZOP_FLDS_U>(u"ZOP_FLDS_U");
  if (!table) {
    zop_error_printf(connection, u"%s(%s) No Memory for ZOP_FLDS_U\n", entry.name, name);
    return entry.answer(ZOP_MEMORY_INSUFFICIENT);
  }

  const StructureName sent_name(name);
  StructureInfo info = {.fields = table.get()};
  if (const ZOP_RC rc = describe(entry, sent_name, &info)) {
    if (info.exception != nullptr) {
      store(exception, info.exception);
      zop_error_printf(connection, u"%s(%s) exception %s\n", entry.name, sent_name.text,
                       info.exception);
    }
    return entry.answer(rc);
  }
  if (entry.traced) trace_structure(entry.name, sent_name, info);
  *fields = table.release();
  *type = info.is_table_type ? ZOPTYPE_ITAB : ZOPTYPE_STRUCTURE;
  *length_b1 = info.lengths[0];
  *length_b2 = info.lengths[1];
  *length_b4 = info.lengths[2];
  std::ranges::copy(info.id, id);
  return entry.answer(ZOP_OK);
}

ZOP_RC ZopGetStructureInfoFlatU(ZOP_HANDLE connection, const VEM_UC* name, uint32_t install,
                                uint32_t* reserved_count, void** reserved, uint32_t* count,
                                ZOP_UNICODE_TYPE_ELEMENT** fields, uint32_t* type,
                                uint32_t* length_b1, uint32_t* length_b2, uint32_t* length_b4,
                                ZOP_STRUCT_TYPE_ID id, ZOP_TYPEHANDLE* handle, VEM_UC** exception) {
  const ApiEntry entry(connection, u"ZopGetStructureInfoFlat");
  for (u32* const number : {reserved_count, count, length_b1, length_b2, length_b4}) {
    store(number, 0);
  }
  store(reserved, nullptr);
  store(fields, nullptr);
  store(exception, nullptr);
  store(type, ZOPTYPE_NULL);
  store(handle, ZOPTYPE_NULL);
  if (id != nullptr) std::fill_n(id, sizeof(ZOP_STRUCT_TYPE_ID), 0);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (!name || !count || !fields) return entry.answer(ZOP_INVALID_PARAMETER);

  ITAB_H rows;
  ZOP_RC rc = ZopGetStructureInfoAsTableU(connection, name, &rows, nullptr, type, length_b1,
                                          length_b2, length_b4, id, exception);
  if (rc != ZOP_OK) return entry.answer(rc);
  const OwnedTable table(rows);
  const u32 entries = ItFillU(rows);
  Elements elements;
  rc = make_elements(connection, name, rows, &elements);
  if (rc == ZOP_OK && install != 0 && handle != nullptr) {
    rc = ZopInstallUnicodeStructureU(name, elements.get(), entries, 0, id, handle);
  }
  if (rc != ZOP_OK) return entry.answer(rc);
  *count = entries;
  *fields = elements.release();
  return entry.answer(ZOP_OK);
}

void ZopReleaseStructInfoU(ZOP_UNICODE_TYPE_ELEMENT* fields, void* reserved) {
  std::free(fields);
  std::free(reserved);
}
