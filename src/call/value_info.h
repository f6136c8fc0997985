// value_info.h
// Where one value lies and what it is, for every step that sends or receives it.
#pragma once

#include <array>

#include "tables/runtime_data_ids.h"
#include "zop/types.h"

// The ways in which the fields of a structure lie in memory.
enum Layout : u32 {
  kOwnLayout = 0,     // two bytes a character
  kNarrowLayout = 1,  // one byte a character
  kWideLayout = 2,    // four bytes a character
};
constexpr Layout kLayouts[] = {kOwnLayout, kNarrowLayout, kWideLayout};

constexpr Layout layout_for(u32 char_size) {
  return char_size == 2 ? kOwnLayout : char_size == 4 ? kWideLayout : kNarrowLayout;
}

// Which fields of a description hold, beside its type and length.
enum DescriptionKind : u32 {
  kNotDescribed = 0,
  kDescribedPlainly = 1,
  kDescribedWithDecimals = 2,
  kDescribedByTypeId = 3,      // type_id, which means nothing here
  kDescribedByHandle = 4,      // handle
  kDescribedByPartner = 5,     // fields
  kDescribedByDescriptor = 6,  // descriptor: an installed structure or an elementary type
};

struct ZopTypeDescription {
  DescriptionKind desc_kind;
  bool resolved;  // it was the line of a table, and has been turned into the line's type
  u32 desc_type;
  u32 desc_length;
  u32 decimals;
  ZOP_TYPEHANDLE handle;
  RuntimeDataId descriptor;
  const u8* fields;  // varints: their count, then type and length of each; not owned
  u32 fields_size;   // in bytes
  std::array<u8, 16> type_id;
};

// What the receiver of a value says it is.
enum ParameterKind : u32 {
  kParameterUnspecified = 0,
  kParameterImport = 2,
  kParameterExport = 3,
  kParameterChanging = 4,
  kParameterTable = 5,
};

// Runs after a value or a table has been stored. Anything but 0 is a runtime error.
using MoveCallback = u32 (*)(void* context, DescriptionKind* status);

struct ZopValueInfo {
  void* address;  // null: the value is read and dropped
  u32 capacity;   // bytes at the address
  u32 type;       // a ZOPTYPE_
  u32 received;   // bytes
  ParameterKind kind;
  ZopTypeDescription description;
  MoveCallback move;
  void* move_context;
  bool no_convert;  // the bytes stay as they come
};
static_assert(sizeof(ZopValueInfo) <= 128, "the thread's import buffers count in such elements");

// Each of the first three sets the whole record.
inline void zop_valinfo_init(ZopValueInfo* value, void* address, u32 capacity, u32 type) {
  *value = {
      .address = address,
      .capacity = capacity,
      .type = type,
      .description = {.desc_kind = kDescribedPlainly, .desc_type = type, .desc_length = capacity}};
}
// Type and capacity are the description's. Both apply zop_resolve_line_type.
void zop_valinfo_from_param(ZopValueInfo* value, void* address,
                            const ZopTypeDescription* description);
void zop_valinfo_set_type(ZopValueInfo* value, void* address, u32 capacity, u32 type,
                          RuntimeDataId descriptor);
// A description by a descriptor, alone.
void zop_valinfo_string(ZopTypeDescription* description, u32 length, u32 type,
                        RuntimeDataId descriptor, bool resolved);

// A description of ZOPTYPE_ITAB becomes that of the table's line: the type behind its handle, or
// without one ZOPTYPE_STRUCTURE. Any other stays as it is.
void zop_resolve_line_type(ZopTypeDescription* description);
