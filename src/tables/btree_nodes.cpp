#include "tables/btree_nodes.h"

#include <new>
#include <numeric>

#include "tables/raise.h"
#include "tables/tagged_storage.h"

namespace {

// A chunk has twice the nodes of the one before, up to these bytes.
constexpr u32 kFirstChunkNodes = 2;
constexpr u64 kChunkBytes = 8192;

u64 chunk_bytes(u64 nodes, u64 node_size) { return sizeof(TsvBtrChunk) + nodes * node_size; }

template <class Node>
Node* take_from_chunk(TsvBtree* tree, TsvBtrChunks* chunks, const VEM_UC* function) {
  if (chunks->used == chunks->cap) {
    u32 nodes = kFirstChunkNodes;
    if (chunks->cap > 0) {
      nodes = chunks->cap * (chunk_bytes(chunks->cap, sizeof(Node)) < kChunkBytes ? 2 : 1);
    }
    const u64 bytes = chunk_bytes(nodes, sizeof(Node));
    void* memory = allocate_tagged(bytes, kRstgUnfilled);
    if (memory == nullptr) ox_BtreeAllocFailed(function, __LINE__, tree, bytes);
    *chunks = {new (memory) TsvBtrChunk{chunks->newest}, 0, nodes};
  }
  u8* nodes = reinterpret_cast<u8*>(chunks->newest + 1);
  return new (nodes + sizeof(Node) * chunks->used++) Node;
}

void push(TsvBtrLeaf** stack, TsvBtrLeaf* leaf) {
  leaf->prev = *stack;
  *stack = leaf;
}

TsvBtrLeaf* pop(TsvBtrLeaf** stack) {
  TsvBtrLeaf* leaf = *stack;
  *stack = leaf->prev;
  return leaf;
}

// ---- Building -----------------------------------------------------------------------------------
// Makes a tree level by level from the counts alone: full nodes, but the last two of a level share
// what is left.
class Builder {
 public:
  Builder(TsvBtree* tree, u32 lines) : tree_(tree) {
    entries_[0] = lines;
    nodes_[0] = lines <= kNodeCapacity ? 1 : lines / kNodeCapacity + 1;
    for (; nodes_[top_] > 1; ++top_) {
      entries_[top_ + 1] = nodes_[top_];
      nodes_[top_ + 1] = (nodes_[top_] + kNodeCapacity - 1) / kNodeCapacity;
    }
  }

  TsvBtrNode* make_root() { return make_node(top_); }

 private:
  // The level's next node, with all below it.
  TsvBtrNode* make_node(u32 level) {
    const u32 cnt = next_count(level);
    if (level == 0) {
      TsvBtrLeaf* leaf = NewLeaf(tree_, true);
      leaf->cnt = cnt;
      if (last_leaf_ != nullptr) link_leaf_after(last_leaf_, leaf);
      return last_leaf_ = leaf;
    }
    TsvBtrInode* node = NewInode(tree_);
    while (node->cnt < cnt) {
      TsvBtrNode* child = make_node(level - 1);
      node->child[node->cnt++] = child;
    }
    ox_BtreeNodeRecount(node, 0);
    return node;
  }

  u32 next_count(u32 level) {
    const u32 nodes = nodes_[level]--;
    u32 cnt = entries_[level];
    if (nodes > 2) cnt = kNodeCapacity;
    if (nodes == 2) cnt /= 2;
    entries_[level] -= cnt;
    return cnt;
  }

  static constexpr u32 kLevels = 8;
  TsvBtree* tree_;
  u32 top_ = 0;
  u32 nodes_[kLevels];    // still to make on each level
  u32 entries_[kLevels];  // still to share among them
  TsvBtrLeaf* last_leaf_ = nullptr;
};

}  // namespace

TsvBtrLeaf* ox_BtreeLeftmost(TsvBtrNode* node) {
  while (node != nullptr && !is_leaf(node)) node = as_inode(node)->child[0];
  return as_leaf(node);
}

void ox_BtreeNodeRecount(TsvBtrInode* node, u32 from) {
  u32 sum = from > 0 ? node->weight[from - 1] : 0;
  for (u32 i = from; i < node->cnt; ++i) {
    sum += line_count(node->child[i]);
    node->weight[i] = sum;
  }
}

TsvBtrLeaf* NewLeaf(TsvBtree* tree, bool counted) {
  TsvBtrLeaf* leaf;
  if (tree->freeLeafCnt > 0) {
    leaf = pop(&tree->freeLeaves);
    --tree->freeLeafCnt;
  } else {
    leaf = take_from_chunk<TsvBtrLeaf>(tree, &tree->leafChunks, u"NewLeaf");
  }
  leaf->cnt = 0;
  leaf->noChild = nullptr;
  leaf->prev = leaf->next = nullptr;
  if (counted) ++tree->leafCnt;
  return leaf;
}

TsvBtrInode* NewInode(TsvBtree* tree) {
  TsvBtrInode* node = tree->freeInodes;
  if (node != nullptr) {
    tree->freeInodes = as_inode(node->child[0]);
    --tree->freeInodeCnt;
  } else {
    node = take_from_chunk<TsvBtrInode>(tree, &tree->inodeChunks, u"NewInode");
  }
  node->cnt = 0;
  ++tree->inodeCnt;
  return node;
}

void free_leaf(TsvBtree* tree, TsvBtrLeaf* leaf, bool counted) {
  push(&tree->freeLeaves, leaf);
  ++tree->freeLeafCnt;
  if (counted) --tree->leafCnt;
}

void free_inode(TsvBtree* tree, TsvBtrInode* node) {
  node->child[0] = tree->freeInodes;
  tree->freeInodes = node;
  ++tree->freeInodeCnt;
  --tree->inodeCnt;
}

void reserve_btree_nodes(TsvBtree* tree) {
  if (tree->freeLeafCnt == 0) {
    free_leaf(tree, take_from_chunk<TsvBtrLeaf>(nullptr, &tree->leafChunks, u"NewLeaf"), false);
  }
  u32 inodes = 1;  // a new root, and one for each level that may be split
  for (TsvBtrNode* node = tree->root; node != nullptr && !is_leaf(node); ++inodes) {
    node = as_inode(node)->child[0];
  }
  while (tree->freeInodeCnt < inodes) {
    TsvBtrInode* spare = take_from_chunk<TsvBtrInode>(nullptr, &tree->inodeChunks, u"NewInode");
    ++tree->inodeCnt;
    free_inode(tree, spare);
  }
}

void free_chunks(const TsvBtrChunks& chunks) {
  for (TsvBtrChunk* chunk = chunks.newest; chunk != nullptr;) {
    TsvBtrChunk* previous = chunk->previous;
    rstg_free_tagged(chunk);
    chunk = previous;
  }
}

void add_chunk_bytes(const TsvBtrChunks& chunks, u64 node_size, u64* allocated, u64* used) {
  u32 nodes = kFirstChunkNodes;  // as if from the oldest chunk on: the sum is the same
  for (const TsvBtrChunk* chunk = chunks.newest; chunk != nullptr; chunk = chunk->previous) {
    *allocated += chunk_bytes(nodes, node_size);
    *used += sizeof(TsvBtrChunk);
    nodes = std::min(2 * nodes, chunks.cap);
  }
}

void link_leaf_after(TsvBtrLeaf* leaf, TsvBtrLeaf* next) {
  next->prev = leaf;
  next->next = leaf->next;
  if (leaf->next != nullptr) leaf->next->prev = next;
  leaf->next = next;
}

void unlink_leaf(TsvBtrLeaf* leaf) {
  if (leaf->prev != nullptr) leaf->prev->next = leaf->next;
  if (leaf->next != nullptr) leaf->next->prev = leaf->prev;
}

void ox_BtreeAllocFailed(const VEM_UC* function, u32 line, TsvBtree* tree, u64 bytes) {
  // The table that owns the tree may still be freed while the stack unwinds.
  if (tree != nullptr) ox_BtreeClear(tree);
  tables::raise(function, u"TSV_BTR_PAGE_ALLOC_FAILED", __FILE__, line, {bytes, kSessionMemory});
}

void ox_BtreeTakeValues(TsvBtree* tree, u32* slots, u32 n) {
  while (n > 0 && tree->freeValueCnt > 0) {
    TsvBtrLeaf* leaf = tree->freeValues;
    const u32 taken = std::min(n, leaf->cnt);
    leaf->cnt -= taken;
    slots = std::copy_n(leaf->val + leaf->cnt, taken, slots);
    n -= taken;
    tree->freeValueCnt -= taken;
    tree->fillCnt += taken;
    if (leaf->cnt == 0) free_leaf(tree, pop(&tree->freeValues), false);
  }
  std::iota(slots, slots + n, tree->fillCnt);
  tree->fillCnt += n;
}

void ox_BtreePushFreeValues(TsvBtree* tree, const u32* slots, u32 n) {
  tree->freeValueCnt += n;
  while (n > 0) {
    TsvBtrLeaf* leaf = tree->freeValues;
    if (leaf == nullptr || leaf->cnt == kNodeCapacity) {
      leaf = NewLeaf(tree, false);
      push(&tree->freeValues, leaf);
    }
    const u32 added = std::min(n, kNodeCapacity - leaf->cnt);
    std::copy_n(slots, added, leaf->val + leaf->cnt);
    leaf->cnt += added;
    slots += added;
    n -= added;
  }
}

void push_value_leaf(TsvBtree* tree, TsvBtrLeaf* leaf) {
  push(&tree->freeValues, leaf);
  tree->freeValueCnt += leaf->cnt;
}

OwnedBtree ox_BtreeBuild(u32 tag, u32 n) {
  OwnedBtree tree(ox_BtreeNew(tag));
  if (n > 0) tree->root = Builder(tree.get(), n).make_root();
  tree->fillCnt = n;
  return tree;
}
