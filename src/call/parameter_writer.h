// parameter_writer.h
// One parameter of a call or a reply: its type if the partner needs that, its name, its value.
#pragma once

#include <array>

#include "call/call_context.h"
#include "call/value_info.h"
#include "core/control_block.h"

constexpr i32 kNoParameterIndex = -1;
constexpr u32 kNoDecimals = 0xFFFF;

// A parameter is named by index2 unless that is kNoParameterIndex, else by index1 and the string in
// name_buffer unless that is null, else by name_length units of name.
//
// type is a ZOPTYPE_, and length in bytes. A structure is known by its description, or without one
// by type_handle. ZOPIO_ERROR_INTERNAL for a type that cannot be sent. When the value cannot be
// written, the name becomes the thread's field name.
IoCode ZopExportScalarField(ZopCallCtx* context, const VEM_UC* name_buffer, i32 index1, i32 index2,
                            u32 direction, u32 type, u32 decimals, const VEM_UC* name,
                            u32 name_length, const void* value, u32 length,
                            ZOP_TYPEHANDLE type_handle, u32 unused,
                            const ZopTypeDescription* description);

// A value or a table of a remote object's call.
struct ZopSentParameter {
  const VEM_UC* name;
  u32 name_length;
  const VEM_UC* name_buffer;
  i32 index1 = kNoParameterIndex;
  i32 index2 = kNoParameterIndex;
  u32 direction;
  u32 type;  // ZOPTYPE_ITAB: the address is the table, and type_handle the type of its lines
  u32 decimals;
  u32 length;
  ZOP_TYPEHANDLE type_handle;
  void* address;
};
IoCode zop_send_params(ZopCallCtx* context, const ZopSentParameter* parameter);

// The name as the texts of errors show it: a string.
using ShownName = std::array<VEM_UC, 133>;

// shown may be null.
IoCode zop_put_param_name(ZOP_HANDLE handle, bool is_table, const VEM_UC* name,
                          const VEM_UC* name_buffer, u32 name_length, i32 index1, i32 index2,
                          ShownName* shown);
// Makes it the thread's field name.
void zop_blame_parameter(const VEM_UC* name, const VEM_UC* name_buffer, u32 name_length,
                         i32 index2);

// type_id may be null.
IoCode zop_put_param_type(ZOP_HANDLE handle, u32 direction, u32 type, u32 length, u32 decimals,
                          const Uuid* type_id);

// The id by which the partner knows an object: that in the size bytes of a ZOPTYPE_WIRE_OBJECT, or
// the one under which the pointer that lies there is registered. Another type or size, and an
// object that cannot be registered, are runtime errors that show the name.
IoCode put_object(ZOP_HANDLE handle, u16 id, u32 type, const void* object, u32 size,
                  const VEM_UC* name);

inline ZopTypeDescription zop_describe_by_handle(ZOP_TYPEHANDLE handle, u32 length) {
  return {.desc_kind = kDescribedByHandle,
          .desc_type = ZOPTYPE_STRUCTURE,
          .desc_length = length,
          .handle = handle};
}
// The descriptor that a description names, by itself or by a handle; else 0.
RuntimeDataId zop_described_structure(const ZopTypeDescription& description);
