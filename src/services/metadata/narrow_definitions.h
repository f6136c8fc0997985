// narrow_definitions.h
// A structure as every partner can describe it: for one byte a character. From that the other two
// layouts are worked out for a partner that does not know them.
#pragma once

#include "core/control_block.h"
#include "services/metadata/field_layout.h"

// In the first row: the name is that of a table type, and the other rows describe its lines.
constexpr VEM_UC kTableTypeLetter = u'L';

// All that is known about a structure.
struct StructureInfo {
  ITAB_H fields;  // of ZOP_FLDS_U; not owned
  PerLayout<u32> lengths;
  Uuid id;
  bool is_table_type;
  VEM_UC* exception;  // of the call that has failed, or null
};

// Fills an empty table of ZOP_FIELDS. Answers the code of the call, or ZOP_FAILURE without memory.
ZOP_RC zop_meta_read_fields3x(ZOP_HANDLE handle, const VEM_UC* name, ITAB_H fields, u32* length,
                              VEM_UC** exception);

// Fills a zeroed record, whose table is empty. ZOP_OK, or after a report ZOP_FAILURE.
ZOP_RC zop_meta_get_fields(ZOP_HANDLE handle, const VEM_UC* name, StructureInfo* info);
