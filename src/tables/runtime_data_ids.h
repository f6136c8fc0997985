// runtime_data_ids.h
// Ids that name runtime data without being pointers: a block of the process-wide id table with an
// offset into it, or the descriptor of an elementary type.
#pragma once

#include "platform/types.h"

// Bits 0-7 kind, 8-31 index, 32-63 offset. 0 names nothing.
using RuntimeDataId = u64;

// The kinds that can be resolved.
constexpr u32 kDataBlockId = 3;       // index: slot of the id table + 24; offset: bytes
constexpr u32 kElementaryTypeId = 6;  // offset: index of the descriptor (elementary_types.h)

constexpr u32 runtime_data_kind(RuntimeDataId id) { return id & 0xFF; }
constexpr u32 runtime_data_index(RuntimeDataId id) { return id >> 8 & 0xFFFFFF; }
constexpr u32 runtime_data_offset(RuntimeDataId id) { return static_cast<u32>(id >> 32); }
constexpr RuntimeDataId make_runtime_data_id(u32 kind, u32 index, u32 offset) {
  return u64{offset} << 32 | u64{index & 0xFFFFFF} << 8 | (kind & 0xFF);
}

// An id with its parts checked. A kind that does not exist or an index over 24 bits is a runtime
// error.
RuntimeDataId ox_RudiSet(u32 kind, u32 index, u32 offset);
RuntimeDataId ox_RudiOfType(u32 type, u32 length, u32 decimals);
RuntimeDataId ox_RudiAdd(RuntimeDataId id, u32 delta);  // moves the offset

// The address that an id names. An id that names nothing is a runtime error.
void* ox_RudiResolve(RuntimeDataId id);
void* find_runtime_data(RuntimeDataId id);  // null for such an id
[[noreturn]] void invalid_rudi(RuntimeDataId id);

// A new block of zeros in the id table, which holds 16384 of them; 0 when there is no slot or no
// memory. Callers rely on: only the id that ox_RudiAlloc gave frees it, one with an offset nothing.
RuntimeDataId ox_RudiAlloc(u32 size);
void ox_RudiFree(RuntimeDataId id);

void ox_RudiInit();  // at the library's start
void ox_RudiExit();  // at its end: frees every block
