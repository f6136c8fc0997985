// test_structures.h
// For tests: structures installed in one line, and described as a partner would.
//
//   const ZOP_TYPEHANDLE type = install({{u"NAME", ZOPTYPE_CHAR, 20}, {u"AGE", ZOPTYPE_INT, 4}});
#pragma once

#include <vector>

#include "call/structure_types.h"
#include "core/varints.h"

// 0 when the structure is refused.
inline ZOP_TYPEHANDLE install_built(DescriptorResult result, ZopTypeCandidate* candidate) {
  bool is_new;
  ZOP_TYPEHANDLE handle = 0;
  if (result == kDescriptorBuilt) zopInstallType(candidate, &is_new, &handle);
  return handle;
}

inline ZOP_TYPEHANDLE install(const std::vector<ZOP_TYPE_ELEMENT>& fields) {
  ZopTypeCandidate built;
  return install_built(zop_new_struct_desc(fields.data(), fields.size(), &built, false), &built);
}

inline ZOP_TYPEHANDLE install_at_offsets(const std::vector<ZOP_TYPE_ELEMENT2>& fields) {
  ZopTypeCandidate built;
  return install_built(zop_new_struct_desc(fields.data(), fields.size(), &built, true), &built);
}

inline ZOP_TYPEHANDLE install_unicode(const std::vector<ZOP_UNICODE_TYPE_ELEMENT>& fields) {
  ZopTypeCandidate built;
  return install_built(zop_new_unicode_struct_desc(fields.data(), fields.size(), &built), &built);
}

inline std::vector<u8> varints(std::initializer_list<u32> numbers) {
  std::vector<u8> bytes(numbers.size() * kLongestVarint);
  u8* end = bytes.data();
  for (const u32 number : numbers) end = zop_varint_put_ptr(number, end);
  return {bytes.data(), end};
}

inline ZopValueInfo described_value(void* address, u32 capacity, const std::vector<u8>& fields) {
  ZopValueInfo value;
  zop_valinfo_init(&value, address, capacity, ZOPTYPE_STRUCTURE);
  value.description.desc_kind = kDescribedByPartner;
  value.description.fields = fields.data();
  value.description.fields_size = fields.size();
  return value;
}
