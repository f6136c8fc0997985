// structure_descriptors.h
// What the library knows of a structure, built from the program's list of its fields. A descriptor
// is one block without pointers, so it can be copied to its lasting place (structure_types.h).
#pragma once

#include <span>
#include <string_view>

#include "call/value_info.h"
#include "tables/elementary_types.h"
#include "zop/structures.h"

// One field in one layout.
struct StructureComponent {
  u8 output_length;
  u32 offset;
  RuntimeDataId descriptor;  // of its elementary type, or of the structure that it is
  u32 length : 18;
  u32 type : 5;  // of the runtime
  u32 decimals : 4;
};

// What lies there has texts whose places at the partner nobody has told: it cannot be converted.
constexpr u32 kNoLayoutThere = 0xFFFFFFFF;

// A field as it is converted: its place here and in the partner's layout, from the start of the
// outermost structure.
struct PlannedField {
  u32 type;    // a ZOPTYPE_; ZOPTYPE_STRUCTURE: bytes that stay as they are; or kNoLayoutThere
  u32 number;  // from 0, of the outermost structure's field that it is or belongs to
  u32 offset, length;
  u32 partner_offset, partner_length;

  bool operator==(const PlannedField&) const = default;
};

struct StructureDescriptor {
  // By Layout. Of texts, only a ZOP_UNICODE_TYPE_ELEMENT tells the wide one; else it is as the own.
  TypeDescriptor heads[3];
  ZOP_TYPEHANDLE handle;  // once it is installed
  u32 size;               // of the whole block
  u32 planned[3];         // by Layout: how many fields its plan has

  std::span<const StructureComponent> components(Layout layout) const;

  // The fields in the order of their offsets, as they are exchanged with a partner of that layout.
  // Nested structures are taken apart.
  std::span<const PlannedField> plan(Layout layout) const;

  std::u16string_view names() const;  // each with a tab behind it

  // Where the last field ends.
  u32 used_length(Layout layout) const;
};

// The structure behind an id; null for that of an elementary type, and for one that names nothing.
const StructureDescriptor* zop_structure_of(RuntimeDataId id);

// A descriptor that is not installed yet.
struct ZopTypeCandidate {
  u32 size;
  StructureDescriptor* address;
};

enum DescriptorResult : i32 {
  kDescriptorNoMemory = -1,
  kDescriptorBuilt = 0,
  // The error file says why: an offset is too small, or the structure is too large.
  kDescriptorRefused = 1,
  // So it does for a field whose type holds_address (type_codes.h).
  kDescriptorNotSupported = 2,
};
constexpr u32 kLongestStructure = (1 << 18) - 1;  // bytes
constexpr u32 kMostStructureFields = 0xFFFF;      // with those of nested structures

// The records are ZOP_TYPE_ELEMENT2 if offsets_given, else ZOP_TYPE_ELEMENT. An unknown handle
// among their types is a runtime error. After a failure the candidate is empty.
DescriptorResult zop_new_struct_desc(const void* records, u32 count, ZopTypeCandidate* candidate,
                                     bool offsets_given);
DescriptorResult zop_new_unicode_struct_desc(const ZOP_UNICODE_TYPE_ELEMENT* records, u32 count,
                                             ZopTypeCandidate* candidate);
void zop_type_desc_free(ZopTypeCandidate* candidate);

// Two descriptors are equal (not 0) when their fields have the same names, types and places. Of
// nested structures the names do not count.
int zop_type_desc_compare(const void* first, const void* second);
u32 zop_type_desc_hash2(const void* descriptor);
inline constexpr auto& zop_type_desc_hash = zop_type_desc_hash2;
