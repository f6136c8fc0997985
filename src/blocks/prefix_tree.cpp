#include "blocks/prefix_tree.h"

#include <algorithm>
#include <iterator>
#include <limits>

static_assert(sizeof(PtBlock) == 2144 && sizeof(PtTree) == 32 && sizeof(PtHandle) == 32);
static_assert(sizeof(PtInnerNode) == 100 && sizeof(PtKeyRecord) == 48);

namespace {

PtHandle process_handles[64];

PtHandle* allocate(PtHandle (&handles)[64]) {
  PtHandle* const handle = std::ranges::find(handles, 0u, &PtHandle::in_use);
  if (handle == std::end(handles)) return nullptr;
  handle->in_use = 1;
  return handle;
}

PtTree& tree_at(PtBlock* block, u32 offset) { return *at_offset<PtTree>(block, offset); }
PtNode& node_at(PtBlock* block, u32 offset) { return *at_offset<PtNode>(block, offset); }
PtInnerNode& inner_at(PtBlock* block, u32 offset) { return *at_offset<PtInnerNode>(block, offset); }
PtKeyRecord& key_at(PtBlock* block, u32 offset) { return *at_offset<PtKeyRecord>(block, offset); }

PtTree& tree_of(const PtHandle* handle) { return tree_at(handle->block, handle->tree); }

u32 find_tree(PtBlock* block, u32 id) {
  u32 tree = block->first_tree;
  while (tree != 0 && tree_at(block, tree).id != id) tree = tree_at(block, tree).next;
  return tree;
}

// ---- Nodes -----------------------------------------------------------------------------------

u32 child_by(PtBlock* block, const PtInnerNode& node, VEM_UC edge) {
  u32 child = node.buckets[edge & 15];
  while (child != 0 && node_at(block, child).edge != edge) {
    child = node_at(block, child).bucket_next;
  }
  return child;
}

void attach(PtBlock* block, u32 parent, u32 child, VEM_UC edge) {
  PtInnerNode& above = inner_at(block, parent);
  PtNode& node = node_at(block, child);
  u32& bucket = above.buckets[edge & 15];
  node.edge = edge;
  node.parent = parent;
  node.next = above.first_child;
  node.previous = 0;
  node.bucket_next = bucket;
  if (node.next != 0) node_at(block, node.next).previous = child;
  above.first_child = bucket = child;
  ++above.child_count;
  if (edge == block->wildcard) above.flags |= kPtWildcardChild;
}

// false: its parent does not know the node.
bool detach(PtBlock* block, u32 child) {
  const PtNode& node = node_at(block, child);
  PtInnerNode& above = inner_at(block, node.parent);
  u32* link = &above.buckets[node.edge & 15];
  while (*link != child) {
    if (*link == 0) return false;
    link = &node_at(block, *link).bucket_next;
  }
  *link = node.bucket_next;
  (node.previous != 0 ? node_at(block, node.previous).next : above.first_child) = node.next;
  if (node.next != 0) node_at(block, node.next).previous = node.previous;
  --above.child_count;
  if (node.edge == block->wildcard) above.flags &= ~kPtWildcardChild;
  return true;
}

// Puts a node that hangs nowhere in the place of another one.
void replace(PtBlock* block, PtTree& tree, u32 old_node, u32 new_node) {
  const PtNode& node = node_at(block, old_node);
  if (node.parent == 0) {
    node_at(block, new_node).parent = 0;
    tree.root = new_node;
  } else {
    detach(block, old_node);
    attach(block, node.parent, new_node, node.edge);
  }
}

// An empty work stack ends with 0, as a free list does.
void clear_work_stack(PtBlock* block) {
  *at_offset<u32>(block, block->work_stack) = 0;
  block->search_top = block->work_stack + 4;
}

void free_node(PtBlock* block, u32 node) {
  if (node_at(block, node).position == kKeyRecord) {
    give_back(block, &block->free_keys, node);
  } else {
    PtClearNode(&inner_at(block, node));
    give_back(block, &block->free_inners, node);
  }
}

}  // namespace

// ---- Start and end ---------------------------------------------------------------------------

u32 PtInnerNodes(u32 keys, u32 flags) {
  const bool all = (flags & PT_ALL_NODES) != 0 || keys < 1000;
  return all ? keys : static_cast<u32>(u64{keys} * 3 / 5);
}

u64 PtCalcSize(u32 trees, u32 keys, u32 /*ignored*/, u32 flags) {
  return sizeof(PtBlock) + FlCalcSize(sizeof(PtInnerNode), PtInnerNodes(keys, flags)) +
         FlCalcSize(sizeof(PtTree), trees) + FlCalcSize(sizeof(PtKeyRecord), keys) +
         16 * u64{keys} + 128;
}

i32 PtInit(void* block, const VEM_UC* name, u32 flags, u32 trees, u32 keys, u32 key_length,
           VEM_UC wildcard, VEM_UC second_character, PtBlock** out) {
  if (keys < 2 || (flags != 0 && (flags & PT_ALL_NODES) == 0) ||
      PtCalcSize(trees, keys, 0, flags) > std::numeric_limits<u32>::max()) {
    return BT_BAD_ARGUMENT;
  }
  PtBlock* const b = *out = static_cast<PtBlock*>(block);
  if (!name_block(b->name, name)) return BT_ALREADY_THERE;
  b->wildcard = wildcard;
  b->second_character = second_character;
  b->tree_capacity = trees;
  b->key_capacity = keys;
  b->key_length = key_length;
  b->inner_capacity = PtInnerNodes(keys, flags);
  b->trees_in_use = 0;
  b->first_tree = 0;
  for (PtHandle& handle : b->shared_handles) handle.in_use = 0;

  u32 offset = sizeof(PtBlock);
  const auto add_free_list = [&](u32 element_size, u32 n, u32* slots, u32* top,
                                 void (*prepare)(void*)) {
    *slots = offset;
    *top = offset + 4 * (n + 1);
    FlInit(at_offset<u32>(b, offset), b, element_size, n, prepare);
    offset += static_cast<u32>(FlCalcSize(element_size, n));
  };
  const auto clear = [](void* node) { PtClearNode(static_cast<PtInnerNode*>(node)); };
  add_free_list(sizeof(PtTree), trees, &b->free_tree_slots, &b->free_trees, nullptr);
  add_free_list(sizeof(PtInnerNode), b->inner_capacity, &b->free_inner_slots, &b->free_inners,
                clear);
  add_free_list(sizeof(PtKeyRecord), keys, &b->free_key_slots, &b->free_keys, nullptr);
  b->work_stack = offset;
  clear_work_stack(b);
  return BT_OK;
}

i32 PtRelease(PtBlock* block) {
  memsetU16(block->name, 0, kBlockNameLength);
  return BT_OK;
}

i32 PtOpen(PtBlock* block, u32 tree_id, i32 handle_kind, const void* key_base, u32 key_length,
           PtHandle** handle) {
  if (block == nullptr) return BT_BAD_ARGUMENT;
  constexpr i32 kShared = 4;
  PtHandle* const opened = handle_kind == kShared ? PtSlotAllocShared(block) : PtSlotAlloc();
  if (opened == nullptr) return BT_FULL;
  u32 tree = find_tree(block, tree_id);
  const bool is_new = tree == 0;
  if (is_new) {
    tree = take_free(block, &block->free_trees);
    if (tree == 0) {
      PtSlotFree(opened);
      return BT_FULL;
    }
    const u32 next = block->first_tree;
    tree_at(block, tree) = {.id = tree_id, .key_length = key_length, .next = next};
    if (next != 0) tree_at(block, next).previous = tree;
    block->first_tree = tree;
    ++block->trees_in_use;
  }
  *opened = {.tree_id = tree_id, .block = block, .key_base = key_base, .tree = tree, .in_use = 1};
  *handle = opened;
  return is_new ? BT_OK : BT_ALREADY_THERE;
}

i32 PtClose(PtHandle* handle) {
  if (handle == nullptr) return BT_BAD_ARGUMENT;
  PtBlock* const block = handle->block;
  const u32 offset = find_tree(block, handle->tree_id);
  if (offset == 0) return BT_NOT_FOUND;
  PtClearTree(block, offset);
  const PtTree& tree = tree_at(block, offset);
  (tree.previous != 0 ? tree_at(block, tree.previous).next : block->first_tree) = tree.next;
  if (tree.next != 0) tree_at(block, tree.next).previous = tree.previous;
  give_back(block, &block->free_trees, offset);
  --block->trees_in_use;
  PtSlotFree(handle);
  return BT_OK;
}

i32 PtClearTree(PtBlock* block, u32 tree) {
  PtTree& t = tree_at(block, tree);
  // Down to a node without children, which then goes; its parent is next.
  for (u32 node = t.root; node != 0;) {
    const PtNode& n = node_at(block, node);
    if (n.position != kKeyRecord && n.first_child != 0) {
      node = n.first_child;
      continue;
    }
    const u32 parent = n.parent;
    if (parent != 0) node_at(block, parent).first_child = n.next;
    free_node(block, node);
    node = parent;
  }
  t.root = 0;
  t.key_count = 0;
  return BT_OK;
}

// ---- Keys ------------------------------------------------------------------------------------

i32 PtInsert(PtHandle* handle, const VEM_UC* key, const void* data, u32* record) {
  PtBlock* const block = handle->block;
  PtTree& tree = tree_of(handle);
  const u32 added = take_free(block, &block->free_keys);
  if (added == 0) return BT_FULL;
  PtKeyRecord& new_record = key_at(block, added);
  new_record = {};
  new_record.position = kKeyRecord;
  new_record.key = offset_from(handle->key_base, key);
  new_record.data = offset_from(handle->key_base, data);

  if (tree.root == 0) {
    tree.root = added;
  } else {
    // Any key below the place of the new one tells where that differs from all of them.
    u32 node = tree.root;
    while (node_at(block, node).position != kKeyRecord) {
      const PtInnerNode& inner = inner_at(block, node);
      const u32 child = child_by(block, inner, key[inner.position]);
      node = child != 0 ? child : inner.first_child;
    }
    const VEM_UC* const stored = key_of(key_at(block, node), handle->key_base);
    const auto length = static_cast<i32>(tree.key_length);
    const auto position = static_cast<i32>(std::mismatch(key, key + length, stored).first - key);
    if (position == length) {
      give_back(block, &block->free_keys, added);
      return BT_KEY_PRESENT;
    }
    u32 parent = node_at(block, node).parent;
    while (parent != 0 && node_at(block, parent).position > position) {
      node = parent;
      parent = node_at(block, node).parent;
    }
    if (parent == 0 || node_at(block, parent).position != position) {
      parent = take_free(block, &block->free_inners);
      if (parent == 0) {
        give_back(block, &block->free_keys, added);
        return BT_FULL;
      }
      inner_at(block, parent) = {};
      inner_at(block, parent).position = position;
      replace(block, tree, node, parent);
      attach(block, parent, node, stored[position]);
    }
    attach(block, parent, added, key[position]);
  }
  ++tree.key_count;
  *record = added;
  return BT_OK;
}

i32 PtDelete(PtHandle* handle, u32 record) {
  PtBlock* const block = handle->block;
  PtTree& tree = tree_of(handle);
  const u32 parent = node_at(block, record).parent;
  if (parent == 0) {
    if (tree.root != record) return BT_NOT_FOUND;
    tree.root = 0;
  } else {
    if (!detach(block, record)) return BT_NOT_FOUND;
    const PtInnerNode& above = inner_at(block, parent);
    if (above.child_count == 1) {
      replace(block, tree, parent, above.first_child);
      free_node(block, parent);
    }
  }
  give_back(block, &block->free_keys, record);
  --tree.key_count;
  return BT_OK;
}

i32 PtFind(PtHandle* handle, const VEM_UC* key, u32* record) {
  PtBlock* const block = handle->block;
  const PtTree& tree = tree_of(handle);
  u32 node = tree.root;
  while (node != 0 && node_at(block, node).position != kKeyRecord) {
    const PtInnerNode& inner = inner_at(block, node);
    node = child_by(block, inner, key[inner.position]);
  }
  if (node == 0) return BT_NOT_FOUND;
  const VEM_UC* const stored = key_of(key_at(block, node), handle->key_base);
  if (memcmpU16(stored, key, tree.key_length) != 0) return BT_NOT_FOUND;
  *record = node;
  return BT_OK;
}

i32 PtSearch(PtHandle* handle, const VEM_UC* key, i32 capacity, u32* results, u32* count,
             u32* continuation) {
  PtBlock* const block = handle->block;
  const PtTree& tree = tree_of(handle);
  // Every node is pushed at most once, and there are fewer than two for each key.
  const auto push = [top = &block->search_top, block](u32 node) {
    if (node != 0) give_back(block, top, node);
  };
  constexpr u32 kNewSearch = 0xFFFFFFFF;
  if (*continuation == kNewSearch) {
    clear_work_stack(block);
    push(tree.root);
  }

  *count = 0;
  *continuation = 0;
  while (const u32 node = take_free(block, &block->search_top)) {
    if (node_at(block, node).position == kKeyRecord) {
      const VEM_UC* const stored = key_of(key_at(block, node), handle->key_base);
      if (!keys_match(stored, key, tree.key_length, block->wildcard)) continue;
      if (*count == count_of(capacity)) {
        push(node);
        *continuation = 1;
        break;
      }
      results[(*count)++] = node;
      continue;
    }
    const PtInnerNode& inner = inner_at(block, node);
    const VEM_UC unit = key[inner.position];
    if (unit == block->wildcard) {
      for (u32 child = inner.first_child; child != 0; child = node_at(block, child).next) {
        push(child);
      }
    } else {
      push(child_by(block, inner, unit));
      if ((inner.flags & kPtWildcardChild) != 0) push(child_by(block, inner, block->wildcard));
    }
  }
  return BT_OK;
}

// ---- Parts -----------------------------------------------------------------------------------

PtHandle* PtSlotAlloc() { return allocate(process_handles); }
PtHandle* PtSlotAllocShared(PtBlock* block) { return allocate(block->shared_handles); }
void PtSlotFree(PtHandle* handle) { handle->in_use = 0; }
void PtClearNode(PtInnerNode* node) { std::ranges::fill(node->buckets, 0u); }

i32 PtUnsupported(i32 /*ignored*/, i32* value) {
  *value = -1;
  return 7;
}
