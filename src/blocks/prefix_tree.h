// prefix_tree.h
// No program's call leads here yet.
// Trees of keys of a fixed length in a named block of the caller's memory. A key is found exactly
// or by a search in which the block's wildcard matches any unit. Codes are those of block_tables.h;
// prefix_keys.h says where keys and data lie.
#pragma once

#include "blocks/prefix_keys.h"

// ---- The block -------------------------------------------------------------------------------
struct PtBlock;

// An open tree.
struct PtHandle {
  u32 tree_id;
  PtBlock* block;
  const void* key_base;
  u32 tree;
  u32 in_use;
};

struct PtTree {
  u32 id;
  u32 key_length;
  u32 key_count;
  u32 root;  // 0: the tree is empty
  u32 previous;
  u32 next;  // in use
  u64 reserved;
};

// Children hang in a list, newest first, and in one of 16 buckets by their edge.
struct PtInnerNode : PtNode {
  u32 buckets[16];
};

constexpr u32 kPtWildcardChild = 2;  // flag of a node: the wildcard is the edge of one child

struct PtBlock {
  VEM_UC name[kBlockNameLength];
  VEM_UC wildcard;
  VEM_UC second_character;  // kept for the caller, like the key length
  u32 tree_capacity;
  u32 key_capacity;
  u32 key_length;
  u32 inner_capacity;
  u32 trees_in_use;
  PtHandle shared_handles[64];
  u32 free_tree_slots;  // free lists: where their slots begin
  u32 free_inner_slots;
  u32 free_key_slots;
  u32 first_tree;
  u32 work_stack;
  u32 search_top;  // where an interrupted search left off
  u32 free_trees;  // and their tops
  u32 free_inners;
  u32 free_keys;
};

// ---- Start and end ---------------------------------------------------------------------------
constexpr u32 PT_ALL_NODES = 2;  // flag: as many inner nodes as keys, however the keys branch

// The bytes that a block for so many trees and keys needs.
u64 PtCalcSize(u32 trees, u32 keys, u32 ignored, u32 flags);
u32 PtInnerNodes(u32 keys, u32 flags);
constexpr u32 PtStackEntries(u32 n) { return 2 * n; }
constexpr u32 PtKeyRecordSize() { return sizeof(PtKeyRecord); }

// Lays out a block without trees, in memory that is aligned to 8 bytes. The name is cut at 16
// units. *out is set whenever the figures are valid. BT_OK, BT_ALREADY_THERE, or BT_BAD_ARGUMENT
// for fewer than 2 keys, flags other than 0 without PT_ALL_NODES, or more than 32 bits can address.
i32 PtInit(void* block, const VEM_UC* name, u32 flags, u32 trees, u32 keys, u32 key_length,
           VEM_UC wildcard, VEM_UC second_character, PtBlock** out);
i32 PtRelease(PtBlock* block);  // takes the name away; BT_OK

// Opens a tree, made when there is none of that id. The handle comes from the block (kind 4) or
// from the process, which have 64 each. BT_OK (new), BT_ALREADY_THERE, BT_FULL or BT_BAD_ARGUMENT.
i32 PtOpen(PtBlock* block, u32 tree_id, i32 handle_kind, const void* key_base, u32 key_length,
           PtHandle** handle);
// Removes the tree and frees the handle. BT_OK, BT_NOT_FOUND or BT_BAD_ARGUMENT.
i32 PtClose(PtHandle* handle);
i32 PtClearTree(PtBlock* block, u32 tree);  // removes all keys; BT_OK

// ---- Keys ------------------------------------------------------------------------------------
// *record is the offset of the key's record, by which it is deleted and its data found.
// Insert answers BT_OK, BT_FULL or BT_KEY_PRESENT; the other two BT_OK or BT_NOT_FOUND.
i32 PtInsert(PtHandle* handle, const VEM_UC* key, const void* data, u32* record);
i32 PtDelete(PtHandle* handle, u32 record);
i32 PtFind(PtHandle* handle, const VEM_UC* key, u32* record);  // without wildcards

// All records whose keys match; BT_OK. A search begins with *continuation 0xFFFFFFFF. While it
// comes back as 1, further calls with it bring further results; 0 is the end. A block has one
// search at a time, and its keys stay as they are until the end.
i32 PtSearch(PtHandle* handle, const VEM_UC* key, i32 capacity, u32* results, u32* count,
             u32* continuation);

// ---- Reports ---------------------------------------------------------------------------------
struct PtStatistics {
  VEM_UC name[kBlockNameLength + 1];
  // The whole block.
  u32 key_capacity;
  u32 inner_capacity;
  u32 tree_capacity;
  u32 keys;
  u32 inner_nodes;
  u32 trees;
  u32 free_keys;
  u32 free_inner_nodes;
  u32 free_trees;
  // The handle's tree.
  u32 tree_inner_nodes;
  u32 tree_keys;
  u32 height;  // levels of inner nodes
  float average_depth;
  float average_children[16];   // of the inner nodes at each depth
  float average_buckets;        // that hold a child, in an inner node
  float average_path_children;  // all children of the inner nodes above a key
  u32 reserved;
};

i32 PtDump(PtHandle* handle, std::FILE* stream);         // BT_OK
i32 PtStat(PtHandle* handle, PtStatistics* statistics);  // BT_OK or BT_INCONSISTENT

// ---- Parts -----------------------------------------------------------------------------------
PtHandle* PtSlotAlloc();  // a free handle of the process, marked in use, or null
PtHandle* PtSlotAllocShared(PtBlock* block);  // the same of a block
void PtSlotFree(PtHandle* handle);
void PtClearNode(PtInnerNode* node);         // empties its buckets
i32 PtUnsupported(i32 ignored, i32* value);  // sets -1 and answers 7
