// block_hash_table.h
// No program's call leads here yet.
// A hash table with keys of a fixed length in a block of the caller's memory. Each entry holds the
// data in the table itself and points to its key, which stays in the caller's memory and must be
// valid while the entry exists. Codes are those of block_tables.h.
#pragma once

#include "blocks/block_tables.h"

struct HtTable;

constexpr u32 HtBuckets(u32 n) { return n + 1; }
constexpr u64 HtCalcSize(u32 /*ignored*/, u32 n, u32 /*ignored*/, u32 data_size) {
  return n * align8(u64{data_size} + 48) + align8(8 * (u64{n} + 1)) + 48;
}

// Lays out an empty table. BT_OK, or BT_BAD_ARGUMENT for a block that is not aligned to 8 bytes or
// fewer than 2 entries.
i32 HtInit(void* block, u32 ignored, u32 n, u32 key_length, u32 data_size, HtTable** table);

// BT_INSERTED and where the caller puts the data; else BT_KEY_PRESENT or BT_FULL.
i32 HtInsert(HtTable* table, const VEM_UC* key, void** data);
void* HtFind(HtTable* table, const VEM_UC* key);  // the entry's data, or null
i32 HtDelete(HtTable* table, void* data);         // BT_OK
void* HtFirst(HtTable* table);                    // the data inserted last, or null
