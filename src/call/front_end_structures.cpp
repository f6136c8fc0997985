#include "call/front_end_structures.h"

#include <array>
#include <cstring>
#include <memory>

#include "call/api_entry.h"
#include "call/front_end_fields.h"
#include "call/receive_descriptor.h"
#include "call/structure_types.h"
#include "tables/fast_index.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kApiName[] = u"ZopGetMetaDaten4GUI";
constexpr u32 kNameUnits = 30;  // the second half of a line's room for names

using FieldName = std::array<VEM_UC, kNameUnits + 1>;

// A copy, since the program's lines need not be aligned.
template <class Line>
Line line_of(ITAB_H table, u32 number) {
  Line line;
  std::memcpy(&line, ItGetLineU(table, number), sizeof line);
  return line;
}

FieldName name_of(const FrontEndField& field, u32 number) {
  FieldName name = {};
  const TextView given = without_trailing_blanks(text_within(field.name + kNameUnits, kNameUnits));
  if (given.copy(name.data(), kNameUnits) != 0) return name;
  const bool is_text = TextView(u"CDNT").find(field.letter) != TextView::npos;
  snprintfTruncU16(name.data(), name.size(), u"F%d_%c%d", number, field.letter,
                   is_text ? field.length / 2 : field.length);
  return name;
}

u32 type_of(VEM_UC letter) {
  u32 type = ZOPTYPE_BYTE;
  ZopExidToZopTypeU(letter, &type);
  return type;
}

ZOP_TYPE_ELEMENT2 element_of(const FrontEndField& field) {
  return {nullptr, type_of(field.letter), field.length, field.decimals, field.offset};
}

ZOP_UNICODE_TYPE_ELEMENT element_of(const FrontEndFieldLayouts& field) {
  return {nullptr,
          type_of(field.letter),
          field.decimals,
          field.narrow_length,
          field.narrow_offset,
          field.length,
          field.offset,
          field.wide_length,
          field.wide_offset};
}

DescriptorResult build(const ZOP_TYPE_ELEMENT2* elements, u32 count, ZopTypeCandidate* candidate) {
  return zop_new_struct_desc(elements, count, candidate, true);
}

DescriptorResult build(const ZOP_UNICODE_TYPE_ELEMENT* elements, u32 count,
                       ZopTypeCandidate* candidate) {
  return zop_new_unicode_struct_desc(elements, count, candidate);
}

ZOP_RC no_memory(ZOP_HANDLE handle, const VEM_UC* what) {
  zop_error_printf(handle, u"%s: %s\n", kApiName, what);
  return ZOP_MEMORY_INSUFFICIENT;
}

// The names stand in fields, all else in places, which may be the same table.
template <class Line>
ZOP_RC install(ZOP_HANDLE handle, ITAB_H fields, ITAB_H places, ZOP_TYPEHANDLE* type,
               StructureAllowance* allowance) {
  using Element = decltype(element_of(Line{}));
  const u32 count = std::min(ItFillU(fields), ItFillU(places));
  if (count == 0) return ZOP_INVALID_PARAMETER;
  const std::unique_ptr<Element[]> elements(new (std::nothrow) Element[count]);
  if (!elements) return no_memory(handle, u"no memory for Elems");
  const std::unique_ptr<FieldName[]> names(new (std::nothrow) FieldName[count]);
  if (!names) return no_memory(handle, u"no memory for Names");
  for (u32 i = 0; i < count; ++i) {
    names[i] = name_of(line_of<FrontEndField>(fields, i + 1), i + 1);
    elements[i] = element_of(line_of<Line>(places, i + 1));
    elements[i].name = names[i].data();
  }

  ZopTypeCandidate candidate;
  if (const DescriptorResult failure = build(elements.get(), count, &candidate)) {
    return failure == kDescriptorNoMemory ? ZOP_MEMORY_INSUFFICIENT : ZOP_INVALID_PARAMETER;
  }
  const u32 size = candidate.size;
  if (const StructureDescriptor * equal;
      allowance != nullptr && size > *allowance &&
      zop_type_index_find(candidate.address, &equal) != kFastIndexDone) {
    zop_type_desc_free(&candidate);
    return no_memory(handle, u"too many structures of partners");
  }
  bool is_new;
  const ZOP_RC rc = zopInstallType(&candidate, &is_new, type);
  if (rc == ZOP_OK && is_new && allowance != nullptr) *allowance -= size;
  if (rc == ZOP_OK && zop_is_trace_on(handle)) {
    zop_trc_install_structure_done(u"(Auto)", is_new, *type);
  }
  return rc;
}

bool check_arguments(ZOP_HANDLE handle, ITAB_H fields, const u32* lengths,
                     const ZOP_TYPEHANDLE* type) {
  constexpr u32 kWidth = sizeof(FrontEndField);
  const VEM_UC* const missing = !type      ? u"pRegisteredType is NULL"
                                : !lengths ? u"puLeng is NULL"
                                : !fields  ? u"itZopFields eq ITAB_NULL"
                                           : nullptr;
  if (missing != nullptr) {
    zop_error_printf(handle, u"%s: %s\n", kApiName, missing);
    return false;
  }
  if (ItLengU(fields) >= kWidth) return true;
  zop_error_printf(handle, u"%s: itZopFields is not wide enought %lu > %lu\n", kApiName, kWidth,
                   ItLengU(fields));
  return false;
}

ZOP_RC describe_and_install(const ZopCntl& connection, ITAB_H fields, u32* lengths,
                            ZOP_TYPEHANDLE* type, StructureAllowance* allowance) {
  const ZOP_HANDLE handle = connection.handle;
  if (!check_arguments(handle, fields, lengths, type)) return ZOP_INVALID_PARAMETER;
  OwnedTable layouts;
  if (layout_for(connection.format.char_size) != kOwnLayout) {
    layouts.reset(ItCreateU(u"itUFields", sizeof(FrontEndFieldLayouts), 0, 0));
    if (!layouts) return no_memory(handle, u"No Memory for itUFields");
  }
  if (const ZOP_RC rc = zop_get_meta_4_gui(&connection, lengths, fields, layouts.get())) return rc;
  return layouts ? install<FrontEndFieldLayouts>(handle, fields, layouts.get(), type, allowance)
                 : install<FrontEndField>(handle, fields, fields, type, allowance);
}

}  // namespace

ZOP_RC zop_install_described_structure(ZOP_HANDLE handle, ITAB_H fields, u32* lengths,
                                       ZOP_TYPEHANDLE* type, StructureAllowance* allowance) {
  const ApiEntry entry(handle, kApiName);
  if (entry.refusal) return entry.answer(entry.refusal);
  return entry.answer(describe_and_install(*entry.connection, fields, lengths, type, allowance));
}

ZOP_RC ZopGetMetaDaten4GUIU(ZOP_HANDLE connection, ITAB_H fields, uint32_t lengths[3],
                            ZOP_TYPEHANDLE* type) {
  return zop_install_described_structure(connection, fields, lengths, type, nullptr);
}
