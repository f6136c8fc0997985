// What a prefix tree holds: the tree as text, and figures on its use and shape.
#include <algorithm>
#include <iterator>

#include "blocks/prefix_tree.h"
#include "text/formatted_text.h"

namespace {

bool is_key(const PtNode& node) { return node.position == kKeyRecord; }

PtTree& tree_at(PtBlock* block, u32 offset) { return *at_offset<PtTree>(block, offset); }
PtNode& node_at(PtBlock* block, u32 offset) { return *at_offset<PtNode>(block, offset); }

template <typename Visit>
void for_each_child(PtBlock* block, const PtNode& node, Visit visit) {
  for (u32 child = node.first_child; child != 0; child = node_at(block, child).next) {
    visit(node_at(block, child));
  }
}

void dump_node(std::FILE* stream, const PtHandle* handle, const PtNode& node, VEM_UC edge,
               int depth) {
  fprintfU16(stream, u"%*s %c> ", 4 * depth, u"", edge);
  if (is_key(node)) {
    const VEM_UC* const key = key_of(static_cast<const PtKeyRecord&>(node), handle->key_base);
    print_key(stream, key, tree_at(handle->block, handle->tree).key_length);
    return;
  }
  fprintfU16(stream, u"[%d]\n", node.position);
  for_each_child(handle->block, node, [&](const PtNode& child) {
    dump_node(stream, handle, child, child.edge, depth + 1);
  });
}

// Sums over one tree.
struct Shape {
  u32 inner_nodes = 0;
  u32 keys = 0;
  u32 height = 0;
  u64 depths = 0;         // of all keys
  u64 path_children = 0;  // of all keys
  u64 buckets = 0;
  u32 nodes_at[16] = {};  // inner nodes at each depth, and their children
  u64 children_at[16] = {};
};

void measure(PtBlock* block, const PtNode& node, u32 depth, u64 path_children, Shape& shape) {
  if (is_key(node)) {
    ++shape.keys;
    shape.depths += depth;
    shape.path_children += path_children;
    return;
  }
  const auto& inner = static_cast<const PtInnerNode&>(node);
  ++shape.inner_nodes;
  shape.height = std::max(shape.height, depth + 1);
  shape.buckets += 16 - static_cast<u64>(std::ranges::count(inner.buckets, 0u));
  if (depth < std::size(shape.nodes_at)) {
    ++shape.nodes_at[depth];
    shape.children_at[depth] += node.child_count;
  }
  for_each_child(block, node, [&](const PtNode& child) {
    measure(block, child, depth + 1, path_children + node.child_count, shape);
  });
}

float average(u64 sum, u32 count) {
  return count == 0 ? 0 : static_cast<float>(sum) / static_cast<float>(count);
}

}  // namespace

i32 PtDump(PtHandle* handle, std::FILE* stream) {
  const PtTree& tree = tree_at(handle->block, handle->tree);
  fprintfU16(stream, u" PT : %d keys\n", tree.key_count);
  if (tree.root != 0) dump_node(stream, handle, node_at(handle->block, tree.root), u'-', 0);
  return BT_OK;
}

i32 PtStat(PtHandle* handle, PtStatistics* statistics) {
  PtBlock* const block = handle->block;
  const PtTree& tree = tree_at(block, handle->tree);
  PtStatistics& s = *statistics = {};
  memcpyU16(s.name, block->name, kBlockNameLength);

  u32 trees_found = 0;
  for (u32 t = block->first_tree; t != 0; t = tree_at(block, t).next) {
    ++trees_found;
    s.keys += tree_at(block, t).key_count;
  }
  s.key_capacity = block->key_capacity;
  s.inner_capacity = block->inner_capacity;
  s.tree_capacity = block->tree_capacity;
  s.trees = block->trees_in_use;
  s.free_keys = FlCount(block->free_key_slots, block->free_keys);
  s.free_inner_nodes = FlCount(block->free_inner_slots, block->free_inners);
  s.free_trees = FlCount(block->free_tree_slots, block->free_trees);
  s.inner_nodes = s.inner_capacity - s.free_inner_nodes;

  Shape shape;
  if (tree.root != 0) measure(block, node_at(block, tree.root), 0, 0, shape);
  s.tree_inner_nodes = shape.inner_nodes;
  s.tree_keys = shape.keys;
  s.height = shape.height;
  s.average_depth = average(shape.depths, shape.keys);
  std::ranges::transform(shape.children_at, shape.nodes_at, s.average_children, average);
  s.average_buckets = average(shape.buckets, shape.inner_nodes);
  s.average_path_children = average(shape.path_children, shape.keys);

  const bool consistent = trees_found == s.trees && s.keys == s.key_capacity - s.free_keys &&
                          s.trees == s.tree_capacity - s.free_trees && shape.keys == tree.key_count;
  return consistent ? BT_OK : BT_INCONSISTENT;
}
