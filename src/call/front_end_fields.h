// front_end_fields.h
// The fields of the value whose description arrived last, as a front end needs them to show it.
#pragma once

#include "core/control_block.h"

// The names are the caller's to fill; blank in new lines. Fields are numbered from 1.
struct FrontEndField {
  VEM_UC name[60];
  u32 number;
  u32 offset, length;
  u32 decimals;
  VEM_UC letter;
};
struct FrontEndFieldLayouts {
  VEM_UC name[60];
  u32 number;
  VEM_UC letter;
  u32 decimals;
  u32 narrow_offset, narrow_length;
  u32 offset, length;
  u32 wide_offset, wide_length;  // 0
};
static_assert(sizeof(FrontEndField) == 140 && sizeof(FrontEndFieldLayouts) == 156);

// Lists the fields of the ZopTypeDescription in the connection's type_information, without padding:
// as FrontEndField lines, and as FrontEndFieldLayouts lines unless that table is null. Lines that
// exist keep their names. *length is that of the whole value here.
// ZOP_CALL_NOT_SUPPORTED: no description, or none that has fields. ZOP_FAILURE: its bytes are lost
// or damaged. ZOP_MEMORY_INSUFFICIENT. ZOP_INVALID_PARAMETER: a table's lines are too short.
ZOP_RC zop_get_meta_4_gui(const ZopCntl* connection, u32* length, ITAB_H fields, ITAB_H layouts);
