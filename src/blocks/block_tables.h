// block_tables.h
// What the tables share that live inside one block of the caller's memory: fixed_table.h,
// prefix_tree.h, prefix_list.h and block_hash_table.h. A size function tells how large the block
// has to be; after that nothing is allocated or freed, and a full table says so. Nothing is locked.
#pragma once

#include "text/fields.h"
#include "text/text16.h"

enum BlockTableCode : i32 {
  BT_OK = 0,
  BT_EMPTY = 1,
  BT_FULL = 2,  // no free entry, or no free handle
  BT_KEY_PRESENT = 3,
  BT_NOT_FOUND = 4,
  BT_INCONSISTENT = 5,
  BT_BAD_ARGUMENT = 6,
  BT_INSERTED = 7,
  BT_ALREADY_THERE = 8,  // the block carries this name already, or the tree exists
};

constexpr u64 align8(u64 size) { return (size + 7) & ~u64{7}; }

// What lies at an offset from the start of a block, in bytes. Blocks refer to their parts by
// offsets, since processes that share one see it at different addresses; 0 means none.
template <typename Part>
Part* at_offset(void* block, u64 offset) {
  return reinterpret_cast<Part*>(static_cast<u8*>(block) + offset);
}

constexpr i32 kBlockNameLength = 16;

// Gives a block its name, cut or padded with blanks. false: it carries this name already, so the
// table in it is in use.
inline bool name_block(VEM_UC* block_name, const VEM_UC* name) {
  VEM_UC padded[kBlockNameLength];
  strcpy_blankpadU16(padded, name, kBlockNameLength);
  if (memcmpU16(block_name, padded, kBlockNameLength) == 0) return false;
  memcpyU16(block_name, padded, kBlockNameLength);
  return true;
}
