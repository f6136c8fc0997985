// prefix_keys.h
// No program's call leads here yet.
// Keys of a fixed number of 16-bit units as prefix_tree.h and prefix_list.h hold them. A key and
// its data stay in the caller's memory; records refer to them by 32-bit offsets from a common
// address, the key base, within whose reach they have to lie.
#pragma once

#include <cstdio>

#include "blocks/free_list.h"

// What the key records and the inner nodes of a tree begin with.
struct PtNode {
  i32 position;  // the unit of the key that an inner node tests
  u32 child_count;
  u32 flags;
  VEM_UC edge;  // the unit by which the parent reaches this node
  u32 parent;
  u32 first_child;
  u32 next;  // sibling
  u32 previous;
  u32 bucket_next;  // in the parent's bucket
};

constexpr i32 kKeyRecord = 0x7FFFFFFF;  // the position of a key record

struct PtKeyRecord : PtNode {
  u32 list_entry;  // in a prefix list
  u32 key;
  u32 data;
};

// The offset of a key or of data, and what lies there.
inline u32 offset_from(const void* key_base, const void* address) {
  return static_cast<u32>(static_cast<const u8*>(address) - static_cast<const u8*>(key_base));
}
inline const VEM_UC* key_of(const PtKeyRecord& record, const void* key_base) {
  return reinterpret_cast<const VEM_UC*>(static_cast<const u8*>(key_base) + record.key);
}

// true when all n units match: both are equal or one is the wildcard.
bool keys_match(const VEM_UC* a, const VEM_UC* b, u32 n, VEM_UC wildcard);

// Writes the n units, with '.' for those that cannot be printed, and ends the line.
void print_key(std::FILE* stream, const VEM_UC* key, u32 n);
