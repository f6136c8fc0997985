// btree_nodes.h
// The nodes of the tree index, and the steps on them that btree_index.cpp and
// btree_diagnostics.cpp share.
//
// A leaf holds the slots of successive lines; all leaves are chained in that order. An inner node
// holds the running sums of its children's line counts. The slots of deleted lines wait on a stack
// of further leaves. Nodes come from chunks, and go to free lists when they leave the tree.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

#include "tables/btree_index.h"

constexpr u32 kNodeCapacity = 128;           // entries: a leaf's slots, an inner node's children
constexpr u32 kLowNode = kNodeCapacity / 2;  // a node with fewer entries is balanced

struct TsvBtrNode {
  u32 cnt;  // entries
};

struct TsvBtrLeaf : TsvBtrNode {
  u32 val[kNodeCapacity];
  TsvBtrNode* noChild;  // null, where an inner node has its first child
  TsvBtrLeaf* prev;     // links a stack, too
  TsvBtrLeaf* next;
};

struct TsvBtrInode : TsvBtrNode {
  u32 weight[kNodeCapacity];  // lines in this child and all before it
  TsvBtrNode* child[kNodeCapacity];
};

struct TsvBtrChunk {
  TsvBtrChunk* previous;  // the nodes follow
};

struct TsvBtrChunks {
  TsvBtrChunk* newest;
  u32 used;  // nodes of the newest chunk
  u32 cap;
};

struct TsvBtree {
  u32 tag;
  u32 fillCnt;  // lines
  TsvBtrNode* root;
  u32 leafCnt;
  u32 inodeCnt;
  u32 freeLeafCnt;
  TsvBtrLeaf* freeLeaves;
  u32 freeValueCnt;
  TsvBtrLeaf* freeValues;  // not counted in leafCnt
  u32 freeInodeCnt;
  TsvBtrInode* freeInodes;  // linked through their first child
  TsvBtrLeaf firstLeaf;     // spares a small tree its first chunk
  TsvBtrChunks leafChunks;
  TsvBtrChunks inodeChunks;
};
static_assert(sizeof(TsvBtrLeaf) == 544 && sizeof(TsvBtrInode) == 1544 && sizeof(TsvBtree) == 648);

// ---- Looking at nodes ---------------------------------------------------------------------------
// A leaf is known by the null that stands where an inner node has its first child.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // well defined without virtual bases
constexpr std::size_t kFirstChild = offsetof(TsvBtrInode, child);
static_assert(offsetof(TsvBtrLeaf, noChild) == kFirstChild);
static_assert(offsetof(TsvBtrLeaf, cnt) == 0 && offsetof(TsvBtrInode, cnt) == 0);
#pragma GCC diagnostic pop
static_assert(sizeof(TsvBtrChunk) % alignof(TsvBtrLeaf) == 0 &&
              sizeof(TsvBtrChunk) % alignof(TsvBtrInode) == 0);

inline bool is_leaf(const TsvBtrNode* node) {
  const TsvBtrNode* first_child;
  std::memcpy(&first_child, reinterpret_cast<const u8*>(node) + kFirstChild, sizeof first_child);
  return first_child == nullptr;
}
inline TsvBtrLeaf* as_leaf(TsvBtrNode* node) { return static_cast<TsvBtrLeaf*>(node); }
inline TsvBtrInode* as_inode(TsvBtrNode* node) { return static_cast<TsvBtrInode*>(node); }

inline u32 line_count(const TsvBtrNode* node) {
  if (is_leaf(node)) return node->cnt;
  return static_cast<const TsvBtrInode*>(node)->weight[node->cnt - 1];
}

// Finds the child that holds a line, counted from 0 (one past the last line: the last child), and
// makes the number count from that child's first line.
inline u32 ox_BtreeNodeSearch(const TsvBtrInode* node, u32* line) {
  // Children are filled much alike, so a guess is at most a few steps off.
  const u32 last = node->cnt - 1;
  u32 i = std::min(last, *line / (node->weight[last] / node->cnt));
  while (i > 0 && node->weight[i - 1] > *line) --i;
  while (i < last && node->weight[i] <= *line) ++i;
  if (i > 0) *line -= node->weight[i - 1];
  return i;
}

TsvBtrLeaf* ox_BtreeLeftmost(TsvBtrNode* node);  // null below null

// Computes the weights again from a child on.
void ox_BtreeNodeRecount(TsvBtrInode* node, u32 from);

// ---- Nodes enter and leave the tree -------------------------------------------------------------
TsvBtrLeaf* NewLeaf(TsvBtree* tree, bool counted);
TsvBtrInode* NewInode(TsvBtree* tree);
void free_leaf(TsvBtree* tree, TsvBtrLeaf* leaf, bool counted);
void free_inode(TsvBtree* tree, TsvBtrInode* node);

void link_leaf_after(TsvBtrLeaf* leaf, TsvBtrLeaf* next);
void unlink_leaf(TsvBtrLeaf* leaf);

void free_chunks(const TsvBtrChunks& chunks);
// Adds the bytes of the chunks, and those that the chunks need beside their nodes.
void add_chunk_bytes(const TsvBtrChunks& chunks, u64 node_size, u64* allocated, u64* used);

// Empties the tree, if one is given, and raises the runtime error of a failed allocation.
[[noreturn]] void ox_BtreeAllocFailed(const VEM_UC* function, u32 line, TsvBtree* tree, u64 bytes);

// ---- Free slots ---------------------------------------------------------------------------------
// Hands out slots for n new lines and counts the lines.
void ox_BtreeTakeValues(TsvBtree* tree, u32* slots, u32 n);
void ox_BtreePushFreeValues(TsvBtree* tree, const u32* slots, u32 n);
// A leaf that has left the tree, with all its slots.
void push_value_leaf(TsvBtree* tree, TsvBtrLeaf* leaf);

// ---- Whole trees --------------------------------------------------------------------------------
struct FreeBtree {
  void operator()(TsvBtree* tree) const { ox_BtreeFree(tree); }
};
using OwnedBtree = std::unique_ptr<TsvBtree, FreeBtree>;

// A tree of n lines whose slots the caller sets, along the chain of leaves.
OwnedBtree ox_BtreeBuild(u32 tag, u32 n);
