#include "tables/btree_index.h"

#include <numeric>
#include <type_traits>

#include "tables/btree_nodes.h"
#include "tables/raise.h"
#include "tables/tagged_storage.h"

namespace {

// ---- The way to a line --------------------------------------------------------------------------
struct TsvBtrPath {
  struct Step {
    TsvBtrInode* node;
    u32 child;
  };
  u32 depth = 0;
  Step steps[32];  // from the root down
  TsvBtrLeaf* leaf;
  u32 index;
};

// The way to a line, counted from 0; one past the last line ends behind the last leaf's entries.
TsvBtrPath ox_BtreeFindPath(const TsvBtree* tree, u32 line) {
  TsvBtrPath path;
  TsvBtrNode* node = tree->root;
  while (!is_leaf(node)) {
    TsvBtrInode* inode = as_inode(node);
    const u32 child = ox_BtreeNodeSearch(inode, &line);
    path.steps[path.depth++] = {inode, child};
    node = inode->child[child];
  }
  path.leaf = as_leaf(node);
  path.index = line;
  return path;
}

// ---- Entries move between neighbours ------------------------------------------------------------
u32* entries(TsvBtrLeaf* leaf) { return leaf->val; }
TsvBtrNode** entries(TsvBtrInode* node) { return node->child; }

// Moves entries across the border of two neighbours until the left one has left_cnt.
template <class Node>
void spread(Node* left, Node* right, u32 left_cnt) {
  auto* from = entries(left);
  auto* to = entries(right);
  if (left_cnt < left->cnt) {
    const u32 moved = left->cnt - left_cnt;
    std::copy_backward(to, to + right->cnt, to + right->cnt + moved);
    std::copy_n(from + left_cnt, moved, to);
  } else {
    const u32 moved = left_cnt - left->cnt;
    std::copy_n(to, moved, from + left->cnt);
    std::copy(to + moved, to + right->cnt, to);
  }
  right->cnt += left->cnt - left_cnt;
  left->cnt = left_cnt;
  if constexpr (std::is_same_v<Node, TsvBtrInode>) {
    ox_BtreeNodeRecount(left, 0);
    ox_BtreeNodeRecount(right, 0);
  }
}

// Shares the entries of two neighbours, or empties the right one when the left can hold them all.
template <class Node>
void even_out(Node* left, Node* right) {
  const u32 sum = left->cnt + right->cnt;
  spread(left, right, sum <= kNodeCapacity ? sum : sum / 2);
}

// ---- Growing ------------------------------------------------------------------------------------
void ox_BtreeNodeInsertChild(TsvBtrInode* node, u32 i, TsvBtrNode* child) {
  std::copy_backward(node->child + i, node->child + node->cnt, node->child + node->cnt + 1);
  node->child[i] = child;
  ++node->cnt;
}

// Puts a new node right after child i. A full node is split: answers its new right neighbour.
TsvBtrInode* add_child(TsvBtree* tree, TsvBtrInode* node, u32 i, TsvBtrNode* child) {
  if (node->cnt < kNodeCapacity) {
    ox_BtreeNodeInsertChild(node, i + 1, child);
    ox_BtreeNodeRecount(node, i);
    return nullptr;
  }
  TsvBtrInode* upper = NewInode(tree);
  spread(node, upper, kLowNode);
  add_child(tree, i < kLowNode ? node : upper, i % kLowNode, child);
  return upper;
}

// Carries a change of the path's leaf to all nodes above: lines were added (a sum that wraps around
// takes lines away), and the leaf may have got a new right neighbour.
void grow_above(TsvBtree* tree, const TsvBtrPath& path, TsvBtrLeaf* neighbour, u32 added) {
  TsvBtrNode* pending = neighbour;
  for (u32 level = path.depth; level-- > 0;) {
    const auto [node, i] = path.steps[level];
    if (pending != nullptr) {
      pending = add_child(tree, node, i, pending);
    } else {
      for (u32 k = i; k < node->cnt; ++k) node->weight[k] += added;
    }
  }
  if (pending != nullptr) {
    TsvBtrInode* root = NewInode(tree);
    root->cnt = 2;
    root->child[0] = tree->root;
    root->child[1] = pending;
    ox_BtreeNodeRecount(root, 0);
    tree->root = root;
  }
}

TsvBtrLeaf* add_leaf_after(TsvBtree* tree, TsvBtrLeaf* leaf) {
  TsvBtrLeaf* added = NewLeaf(tree, true);
  link_leaf_after(leaf, added);
  return added;
}

// Puts slots for n new lines into a leaf and, where they do not fit, into new leaves after it, of
// which it answers the last. The lines that followed in the leaf end up behind the new ones.
TsvBtrLeaf* insert_run(TsvBtree* tree, TsvBtrLeaf* leaf, u32 index, u32 n) {
  u32 new_leaves = (leaf->cnt + n - 1) / kNodeCapacity;
  u32 tail[kNodeCapacity];
  const u32* tail_end = std::copy(leaf->val + index, leaf->val + leaf->cnt, tail);
  leaf->cnt = index;

  for (;; --new_leaves) {
    const u32 added = std::min(n, kNodeCapacity - leaf->cnt);
    ox_BtreeTakeValues(tree, leaf->val + leaf->cnt, added);
    leaf->cnt += added;
    n -= added;
    if (new_leaves == 0) break;
    leaf = add_leaf_after(tree, leaf);
  }
  std::copy<const u32*>(tail, tail_end, leaf->val + leaf->cnt);
  leaf->cnt += static_cast<u32>(tail_end - tail);
  return leaf;
}

void ox_BtreeLeafInsertAt(TsvBtrLeaf* leaf, u32 index, u32 slot) {
  std::copy_backward(leaf->val + index, leaf->val + leaf->cnt, leaf->val + leaf->cnt + 1);
  leaf->val[index] = slot;
  ++leaf->cnt;
}

// ---- Shrinking ----------------------------------------------------------------------------------
void remove_children(TsvBtrInode* node, u32 first, u32 last) {
  std::copy(node->child + last, node->child + node->cnt, node->child + first);
  node->cnt -= last - first;
}

void balance_if_low(TsvBtree* tree, TsvBtrInode* parent, u32 i);

// Balances child i with the smaller of its neighbours.
void balance(TsvBtree* tree, TsvBtrInode* parent, u32 i) {
  const bool with_left =
      i + 1 == parent->cnt || (i > 0 && parent->child[i - 1]->cnt < parent->child[i + 1]->cnt);
  if (with_left) --i;
  TsvBtrNode* left = parent->child[i];
  TsvBtrNode* right = parent->child[i + 1];

  if (is_leaf(left)) {
    even_out(as_leaf(left), as_leaf(right));
    if (right->cnt == 0) {
      unlink_leaf(as_leaf(right));
      free_leaf(tree, as_leaf(right), true);
    }
  } else {
    even_out(as_inode(left), as_inode(right));
    // A node that was its parent's only child has neighbours only now.
    balance_if_low(tree, as_inode(left), 0);
    TsvBtrInode* last = as_inode(right->cnt > 0 ? right : left);
    balance_if_low(tree, last, last->cnt - 1);
    if (right->cnt == 0) free_inode(tree, as_inode(right));
  }
  if (right->cnt == 0) remove_children(parent, i + 1, i + 2);
  ox_BtreeNodeRecount(parent, i);
}

void balance_if_low(TsvBtree* tree, TsvBtrInode* parent, u32 i) {
  while (parent->cnt > 1 && i < parent->cnt && parent->child[i]->cnt < kLowNode) {
    balance(tree, parent, i);
  }
}

// Deletes n lines of a leaf from an index on. False: none are left, and the leaf has gone.
bool delete_in_leaf(TsvBtree* tree, TsvBtrLeaf* leaf, u32 index, u32 n) {
  if (n < leaf->cnt || n == 1) {  // one slot is not worth a leaf on the stack
    ox_BtreePushFreeValues(tree, leaf->val + index, n);
    std::copy(leaf->val + index + n, leaf->val + leaf->cnt, leaf->val + index);
    leaf->cnt -= n;
    if (leaf->cnt > 0) return true;
    unlink_leaf(leaf);
    free_leaf(tree, leaf, true);
  } else {
    unlink_leaf(leaf);
    push_value_leaf(tree, leaf);
    --tree->leafCnt;
  }
  return false;
}

// The same for n lines below any node, from a line on, counted from 0.
bool delete_below(TsvBtree* tree, TsvBtrNode* any_node, u32 line, u32 n) {
  if (is_leaf(any_node)) return delete_in_leaf(tree, as_leaf(any_node), line, n);

  TsvBtrInode* node = as_inode(any_node);
  const u32 first = ox_BtreeNodeSearch(node, &line);
  u32 next = first;
  u32 kept = first;
  for (u32 left = n; left > 0; ++next) {
    TsvBtrNode* child = node->child[next];
    const u32 here = std::min(left, line_count(child) - line);
    if (delete_below(tree, child, line, here)) node->child[kept++] = child;
    left -= here;
    line = 0;
  }

  const bool is_one_well_filled_child =
      next == first + 1 && kept == next && node->child[first]->cnt >= kLowNode;
  if (is_one_well_filled_child) {
    for (u32 k = first; k < node->cnt; ++k) node->weight[k] -= n;
    return true;
  }
  remove_children(node, kept, next);
  if (node->cnt == 0) {
    free_inode(tree, node);
    return false;
  }
  ox_BtreeNodeRecount(node, first);
  balance_if_low(tree, node, first + 1);
  balance_if_low(tree, node, first);
  return true;
}

// ---- Memory -------------------------------------------------------------------------------------
void make_empty(TsvBtree* tree, u32 tag) {
  *tree = {};
  tree->tag = tag;
  free_leaf(tree, &tree->firstLeaf, false);
}

}  // namespace

TsvBtree* ox_BtreeNew(u32 tag) {
  void* memory = allocate_tagged(sizeof(TsvBtree), kRstgUnfilled);
  if (memory == nullptr) {
    ox_BtreeAllocFailed(u"ox_BtreeNew", __LINE__, nullptr, sizeof(TsvBtree));
  }
  auto* tree = new (memory) TsvBtree;
  make_empty(tree, tag);
  return tree;
}

TsvBtree* ox_BtreeFromPhysIndex(u32 tag, u32 n) {
  OwnedBtree tree = ox_BtreeBuild(tag, n);
  u32 slot = 0;
  for (TsvBtrLeaf* leaf = ox_BtreeLeftmost(tree->root); leaf != nullptr; leaf = leaf->next) {
    std::iota(leaf->val, leaf->val + leaf->cnt, slot);
    slot += leaf->cnt;
  }
  return tree.release();
}

void ox_BtreeFromLinear(TsvBtree** result, const TsvLinear* linear, u32 fill, u32 free_slots) {
  OwnedBtree tree = ox_BtreeBuild(linear->tag, fill);
  const u32* slots = linear->entries;
  for (TsvBtrLeaf* leaf = ox_BtreeLeftmost(tree->root); leaf != nullptr; leaf = leaf->next) {
    std::copy_n(slots, leaf->cnt, leaf->val);
    slots += leaf->cnt;
  }
  ox_BtreePushFreeValues(tree.get(), slots, free_slots);
  *result = tree.release();
}

void ox_BtreeClear(TsvBtree* tree) {
  free_chunks(tree->leafChunks);
  free_chunks(tree->inodeChunks);
  make_empty(tree, tree->tag);
}

void ox_BtreeFree(TsvBtree* tree) {
  ox_BtreeClear(tree);
  rstg_free_tagged(tree);
}

u32 ox_BtreeInsert(TsvBtree* tree, u32 p) {
  u32 slot;
  ox_BtreeTakeValues(tree, &slot, 1);
  if (tree->root == nullptr) tree->root = NewLeaf(tree, true);

  const TsvBtrPath path = ox_BtreeFindPath(tree, p - 1);
  TsvBtrLeaf* leaf = path.leaf;
  u32 index = path.index;
  TsvBtrLeaf* neighbour = nullptr;
  if (leaf->cnt == kNodeCapacity) {
    neighbour = add_leaf_after(tree, leaf);
    // With the new line, the left leaf has 65 entries and the right one 64.
    spread(leaf, neighbour, index > kLowNode ? kLowNode + 1 : kLowNode);
    if (index > kLowNode) {
      index -= leaf->cnt;
      leaf = neighbour;
    }
  }
  ox_BtreeLeafInsertAt(leaf, index, slot);
  grow_above(tree, path, neighbour, 1);
  return slot;
}

u32 ox_BtreeInsertN(TsvBtree* tree, u32 p, u32 n) {
  if (n == 1) return ox_BtreeInsert(tree, p);
  if (tree->root == nullptr) {
    if (n > kNodeCapacity) {
      const u32 first_slot = ox_BtreeInsert(tree, 1);
      ox_BtreeInsertN(tree, 2, n - 1);
      return first_slot;
    }
    tree->root = NewLeaf(tree, true);
  }

  TsvBtrPath path = ox_BtreeFindPath(tree, p - 1);
  TsvBtrLeaf* const first = path.leaf;
  const u32 old_cnt = first->cnt;
  TsvBtrLeaf* const last = insert_run(tree, first, path.index, n);
  if (last != first && std::min(last->cnt, last->prev->cnt) < kLowNode) even_out(last->prev, last);

  // Each new leaf is then hung into the tree next to the one before it.
  grow_above(tree, path, nullptr, first->cnt - old_cnt);
  u32 line = p - 1 - path.index;
  for (TsvBtrLeaf* leaf = first; leaf != last; leaf = leaf->next) {
    path = ox_BtreeFindPath(tree, line);
    line += leaf->cnt;
    grow_above(tree, path, leaf->next, leaf->next->cnt);
  }
  return ox_BtreeGetPhys(tree, p);
}

void ox_BtreeDelete(TsvBtree* tree, u32 p) { ox_BtreeDeleteN(tree, p, 1); }

void ox_BtreeDeleteN(TsvBtree* tree, u32 p, u32 n) {
  if (n == 0) return;
  if (!delete_below(tree, tree->root, p - 1, n)) tree->root = nullptr;
  while (tree->root != nullptr && tree->root->cnt == 1 && !is_leaf(tree->root)) {
    TsvBtrInode* root = as_inode(tree->root);
    tree->root = root->child[0];
    free_inode(tree, root);
  }
  tree->fillCnt -= n;
}

u32 ox_BtreeGetPhys(const TsvBtree* tree, u32 p) {
  TsvBtrLeaf* leaf;
  u32 index;
  return ox_BtreeLookup(tree, p, &leaf, &index);
}

u32 ox_BtreeLookup(const TsvBtree* tree, u32 p, TsvBtrLeaf** leaf, u32* index) {
  u32 line = p - 1;
  TsvBtrNode* node = tree->root;
  while (!is_leaf(node)) {
    TsvBtrInode* inode = as_inode(node);
    node = inode->child[ox_BtreeNodeSearch(inode, &line)];
  }
  *leaf = as_leaf(node);
  *index = line;
  return (*leaf)->val[line];
}

u32 ox_BtreeNext(TsvBtrLeaf** leaf, u32* index) {
  if (++*index == (*leaf)->cnt) {
    *leaf = (*leaf)->next;
    *index = 0;
  }
  return (*leaf)->val[*index];
}

u32 ox_BtreePrev(TsvBtrLeaf** leaf, u32* index) {
  if (*index == 0) {
    *leaf = (*leaf)->prev;
    *index = (*leaf)->cnt;
  }
  return (*leaf)->val[--*index];
}

void ox_BtreeStorInfo(const TsvBtree* tree, u64* allocated, u64* used) {
  *allocated = sizeof(TsvBtree);
  *used = sizeof(TsvBtree) - sizeof(TsvBtrLeaf) + u64{tree->leafCnt} * sizeof(TsvBtrLeaf) +
          u64{tree->inodeCnt} * sizeof(TsvBtrInode);
  add_chunk_bytes(tree->leafChunks, sizeof(TsvBtrLeaf), allocated, used);
  add_chunk_bytes(tree->inodeChunks, sizeof(TsvBtrInode), allocated, used);
}
