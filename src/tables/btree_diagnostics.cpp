#include "tables/btree_diagnostics.h"

#include "tables/btree_nodes.h"
#include "text/formatted_text.h"

namespace {

std::FILE* or_standard_output(std::FILE* stream) { return stream != nullptr ? stream : stdout; }

// Checks the weights of an inner node and of all below it; reports the first wrong one.
bool weights_are_right(std::FILE* stream, const TsvBtrInode* node, u32 level) {
  u32 sum = 0;
  for (u32 i = 0; i < node->cnt; ++i) {
    sum += line_count(node->child[i]);
    if (node->weight[i] != sum) {
      fprintfU16(stream, u"\nERROR: Wrong weight: %d, level: %d, component: %d\n", node->weight[i],
                 level, i);
      return false;
    }
  }
  if (is_leaf(node->child[0])) return true;
  return std::all_of(node->child, node->child + node->cnt, [&](TsvBtrNode* child) {
    return weights_are_right(stream, as_inode(child), level + 1);
  });
}

struct NodeFill {
  u32 nodes = 0;
  u32 entries = 0;

  void add(const TsvBtrNode* node) {
    ++nodes;
    entries += node->cnt;
  }
  void print(std::FILE* stream, const VEM_UC* format) const {
    const u32 capacity = nodes * kNodeCapacity;
    const double percent = nodes > 0 ? 100.0 * entries / capacity : 0.0;
    fprintfU16(stream, format, nodes, entries, capacity, percent);
  }
};

void count_fill(TsvBtrNode* node, NodeFill* inodes, NodeFill* leaves) {
  if (is_leaf(node)) {
    leaves->add(node);
    return;
  }
  inodes->add(node);
  for (u32 i = 0; i < node->cnt; ++i) count_fill(as_inode(node)->child[i], inodes, leaves);
}

void free_nodes(TsvBtree* tree, TsvBtrNode* node) {
  if (is_leaf(node)) {
    free_leaf(tree, as_leaf(node), true);
    return;
  }
  for (u32 i = 0; i < node->cnt; ++i) free_nodes(tree, as_inode(node)->child[i]);
  free_inode(tree, as_inode(node));
}

}  // namespace

int ox_BtreeCheck(std::FILE* stream, const TsvBtree* tree, int verbose) {
  if (tree == nullptr || tree->root == nullptr) return 0;
  stream = or_standard_output(stream);
  if (!is_leaf(tree->root) && !weights_are_right(stream, as_inode(tree->root), 1)) return 1;
  if (verbose != 0) fprintfU16(stream, u"\nAll weights are correct!\n");
  return 0;
}

void ox_BtreeStat(std::FILE* stream, const TsvBtree* tree) {
  if (tree == nullptr) return;
  stream = or_standard_output(stream);
  NodeFill inodes, leaves;
  if (tree->root != nullptr) count_fill(tree->root, &inodes, &leaves);

  if (leaves.nodes != tree->leafCnt) {
    fprintfU16(stream, u"\nERROR: Wrong value for leafCnt: %d, Actually %d leaves are in use\n",
               tree->leafCnt, leaves.nodes);
  }
  if (inodes.nodes != tree->inodeCnt) {
    fprintfU16(stream,
               u"\nERROR: Wrong value for inodeCnt: %d, Actually %d inner nodes are in use\n",
               tree->inodeCnt, inodes.nodes);
  }
  const NodeFill all = {inodes.nodes + leaves.nodes, inodes.entries + leaves.entries};
  fprintfU16(stream, u"Current index fill count: %d\n\n", tree->fillCnt);
  fprintfU16(stream, u"Inner Nodes: %d, Leaves: %d, Total: %d\n\n", inodes.nodes, leaves.nodes,
             all.nodes);
  inodes.print(stream, u"Fill ratio: %4d inner nodes: %8d of %8d (%5.2f %%)\n");
  leaves.print(stream, u"            %4d leaves:      %8d of %8d (%5.2f %%)\n");
  all.print(stream, u"            %4d nodes total: %8d of %8d (%5.2f %%)\n\n");

  u32 value_leaves = 0;
  for (const TsvBtrLeaf* leaf = tree->freeValues; leaf != nullptr; leaf = leaf->prev) {
    ++value_leaves;
  }
  fprintfU16(stream, u"Free list:  Inner nodes: %8d\n", tree->freeInodeCnt);
  fprintfU16(stream, u"            Leaves:      %8d\n", tree->freeLeafCnt);
  fprintfU16(stream, u"            Values:      %8d", tree->freeValueCnt);
  fprintfU16(stream, u" in %d leaf/leaves\n", value_leaves);
}

void ox_BtreePrint(std::FILE* ignored, const TsvBtrNode* node, u32 indent) {
  printfU16(u"%*s", indent, u"");
  if (is_leaf(node)) {
    const auto* leaf = static_cast<const TsvBtrLeaf*>(node);
    for (u32 i = 0; i < leaf->cnt; ++i) printfU16(u"%3d,%d ", leaf->val[i], i + 1);
    printfU16(u"\n");
    return;
  }
  const auto* inode = static_cast<const TsvBtrInode*>(node);
  for (u32 i = 0; i < inode->cnt; ++i) printfU16(u"%3d ", inode->weight[i]);
  printfU16(u"\n");
  for (u32 i = 0; i < inode->cnt; ++i) ox_BtreePrint(ignored, inode->child[i], indent + 3);
}

void ox_BtreeToLinear(TsvLinear** linear, const TsvBtree* tree) {
  TsvLinear* index = ox_LinearNew(tree->tag, tree->fillCnt + tree->freeValueCnt);
  index->fill = tree->fillCnt;
  u32* entry = index->entries;
  for (TsvBtrLeaf* leaf = ox_BtreeLeftmost(tree->root); leaf != nullptr; leaf = leaf->next) {
    entry = std::copy_n(leaf->val, leaf->cnt, entry);
  }
  for (TsvBtrLeaf* leaf = tree->freeValues; leaf != nullptr; leaf = leaf->prev) {
    entry = std::copy_n(leaf->val, leaf->cnt, entry);
  }
  *linear = index;
}

TsvBtree* ox_BtreeCopy(u32 tag, const TsvBtree* tree) {
  OwnedBtree copy = ox_BtreeBuild(tag, tree->fillCnt);
  const TsvBtrLeaf* from = ox_BtreeLeftmost(tree->root);
  u32 index = 0;
  for (TsvBtrLeaf* leaf = ox_BtreeLeftmost(copy->root); leaf != nullptr; leaf = leaf->next) {
    for (u32 i = 0; i < leaf->cnt; ++i) {
      if (index == from->cnt) {
        from = from->next;
        index = 0;
      }
      leaf->val[i] = from->val[index++];
    }
  }
  ox_BtreeCopyFreeValues(copy.get(), tree);
  return copy.release();
}

void ox_BtreeCopyFreeValues(TsvBtree* target, const TsvBtree* source) {
  for (const TsvBtrLeaf* leaf = source->freeValues; leaf != nullptr; leaf = leaf->prev) {
    TsvBtrLeaf* copy = NewLeaf(target, false);
    copy->cnt = leaf->cnt;
    std::copy_n(leaf->val, leaf->cnt, copy->val);
    push_value_leaf(target, copy);
  }
}

void ox_BtreeEmpty(TsvBtree* tree) {
  if (tree->root != nullptr) free_nodes(tree, tree->root);
  tree->root = nullptr;
  tree->fillCnt = 0;
  // Free slots that stayed would be handed out twice, since new slots count from 0 again.
  while (tree->freeValues != nullptr) {
    TsvBtrLeaf* leaf = tree->freeValues;
    tree->freeValues = leaf->prev;
    free_leaf(tree, leaf, false);
  }
  tree->freeValueCnt = 0;
}
