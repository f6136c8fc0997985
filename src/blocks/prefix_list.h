// prefix_list.h
// No program's call leads here yet.
// The keys of prefix_tree.h in a plain list, newest first, that is searched from its head. Codes
// are those of block_tables.h; prefix_keys.h says where keys and data lie.
#pragma once

#include "blocks/prefix_keys.h"

struct PtlList {
  u32 key_count;
  u32 key_length;
  VEM_UC wildcard;
  VEM_UC second_character;  // kept for the caller
  u32 first_entry;
  u32 free_entries;  // tops of the free lists
  u32 free_keys;
  const void* key_base;
};

constexpr u64 PtlCalcSize(u32 n) {  // the bytes that a list of n keys needs
  return align8(align8(4 * u64{n} + 4) + 12 * u64{n}) + align8(4 * u64{n} + 4) + 48 * u64{n} + 160;
}

// Lays out an empty list. BT_OK, or BT_BAD_ARGUMENT for a block that is not aligned to 8 bytes or
// larger than 32 bits can address.
i32 PtlInit(void* block, const void* key_base, u32 n, u32 key_length, VEM_UC wildcard,
            VEM_UC second_character, PtlList** list);

// BT_OK or BT_FULL. Callers rely on: unlike a tree, it also adds a key that is there already.
i32 PtlInsert(PtlList* list, const VEM_UC* key, const void* data, u32* record);
i32 PtlDelete(PtlList* list, u32 record);  // BT_OK or BT_EMPTY
// The first key that matches, by wildcards too. BT_OK, or BT_NOT_FOUND and record 0.
i32 PtlFind(PtlList* list, const VEM_UC* key, u32* record);
i32 PtlDump(PtlList* list, std::FILE* stream);  // BT_OK
