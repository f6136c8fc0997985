#include "tables/btree_index.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tables/btree_diagnostics.h"
#include "tables/btree_nodes.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"

namespace btree_index_test {

using testing::ElementsAre;

std::vector<u32> slots_of(const TsvBtrLeaf* leaf) { return {leaf->val, leaf->val + leaf->cnt}; }

// The lines' slots, then the free ones.
std::vector<u32> all_slots(const TsvBtree* tree) {
  TsvLinear* linear;
  ox_BtreeToLinear(&linear, tree);
  const std::vector<u32> slots(linear->entries, linear->entries + linear->capacity);
  ox_LinearFree(linear);
  return slots;
}

std::vector<u32> leaf_sizes(const TsvBtree* tree) {
  std::vector<u32> sizes;
  for (auto* leaf = ox_BtreeLeftmost(tree->root); leaf != nullptr; leaf = leaf->next) {
    sizes.push_back(leaf->cnt);
  }
  return sizes;
}

// The fewest entries in a node other than the root.
u32 smallest_node(const TsvBtrNode* node) {
  u32 smallest = kNodeCapacity;
  for (u32 i = 0; !is_leaf(node) && i < node->cnt; ++i) {
    const TsvBtrNode* child = static_cast<const TsvBtrInode*>(node)->child[i];
    smallest = std::min({smallest, child->cnt, smallest_node(child)});
  }
  return smallest;
}

// A tree beside a plain vector of the same slots.
class Model {
 public:
  explicit Model(u32 lines) : tree(lines == 0 ? ox_BtreeNew(0) : ox_BtreeFromPhysIndex(0, lines)) {
    for (u32 i = 0; i < lines; ++i) slots.push_back(i);
  }

  void insert(u32 p, u32 n) {
    const u32 first = ox_BtreeInsertN(tree.get(), p, n);
    TsvBtrLeaf* leaf;
    u32 index;
    std::vector<u32> added = {ox_BtreeLookup(tree.get(), p, &leaf, &index)};
    EXPECT_EQ(added[0], first);
    while (added.size() < n) added.push_back(ox_BtreeNext(&leaf, &index));
    slots.insert(slots.begin() + (p - 1), added.begin(), added.end());
  }

  void remove(u32 p, u32 n) {
    ox_BtreeDeleteN(tree.get(), p, n);
    slots.erase(slots.begin() + (p - 1), slots.begin() + (p - 1) + n);
  }

  void check() {
    ASSERT_EQ(tree->fillCnt, slots.size());
    ASSERT_EQ(ox_BtreeCheck(nullptr, tree.get(), 0), 0);
    if (slots.empty()) return;
    ASSERT_GE(smallest_node(tree->root), kLowNode);

    std::vector<u32> all = all_slots(tree.get());
    ASSERT_TRUE(std::equal(slots.begin(), slots.end(), all.begin()));
    std::sort(all.begin(), all.end());
    for (u32 i = 0; i < all.size(); ++i) ASSERT_EQ(all[i], i) << "a slot is there twice";

    TsvBtrLeaf* leaf;
    u32 index;
    ASSERT_EQ(ox_BtreeLookup(tree.get(), tree->fillCnt, &leaf, &index), slots.back());
    for (u32 i = tree->fillCnt - 1; i > 0; --i)
      ASSERT_EQ(ox_BtreePrev(&leaf, &index), slots[i - 1]);
    for (u32 p = 1; p <= slots.size(); p += 97)
      ASSERT_EQ(ox_BtreeGetPhys(tree.get(), p), slots[p - 1]);
  }

  OwnedBtree tree;
  std::vector<u32> slots;
};

// Inserts and deletes single lines and runs anywhere, in turns more of the one and of the other.
void change_at_random(u32 lines, u32 longest_run, u32 steps) {
  std::mt19937 random(lines);
  const auto up_to = [&](size_t n) { return 1 + static_cast<u32>(random() % n); };
  Model model(lines);
  for (u32 step = 0; step < steps && !testing::Test::HasFatalFailure(); ++step) {
    const bool is_growing = step * 4 / steps % 2 == 0;
    const u32 count = model.tree->fillCnt;
    const u32 run = up_to(3) == 1 ? up_to(longest_run) : up_to(2);
    if (count == 0 || up_to(8) <= (is_growing ? 5 : 3)) {
      model.insert(up_to(count + 1), run);
    } else {
      const u32 p = up_to(count);
      model.remove(p, std::min(run, count - p + 1));
    }
    if (step % 16 == 0) model.check();
  }
  model.check();
  if (model.tree->fillCnt > 0) model.remove(1, model.tree->fillCnt);
  EXPECT_EQ(model.tree->root, nullptr);
  model.insert(1, lines + 1);
  model.check();
}

TEST(BtreeIndex, KeepsSingleLinesInOrder) { change_at_random(1000, 1, 10000); }
TEST(BtreeIndex, KeepsRunsInOrder) { change_at_random(0, 400, 3000); }
TEST(BtreeIndex, KeepsLongRunsInOrder) { change_at_random(100000, 30000, 300); }

TEST(BtreeIndex, HoldsMillionsOfLines) {
  Model model(3'000'000);  // three levels of inner nodes
  EXPECT_EQ(ox_BtreeCheck(nullptr, model.tree.get(), 0), 0);
  model.insert(1'000'000, 1'000'000);
  model.remove(500'000, 3'400'000);
  model.remove(1, 1);
  model.insert(10, 5);
  model.check();
}

TEST(BtreeIndex, FillsTheLeavesOfANewTreeEvenly) {
  const struct {
    u32 lines;
    std::vector<u32> sizes;
  } cases[] = {
      {1, {1}}, {128, {128}}, {129, {64, 65}}, {256, {128, 64, 64}}, {383, {128, 127, 128}}};
  for (const auto& test : cases) {
    EXPECT_EQ(leaf_sizes(Model(test.lines).tree.get()), test.sizes);
  }
}

TEST(BtreeIndex, SplitsAFullLeafInHalves) {
  for (const u32 index : {0, 10, 64, 65, 127, 128}) {
    Model model(128);
    model.insert(index + 1, 1);
    model.check();
    EXPECT_THAT(leaf_sizes(model.tree.get()), ElementsAre(65, 64));
  }
}

TEST(BtreeIndex, UsesTheSlotsOfDeletedLinesAgain) {
  Model model(10);
  model.remove(8, 1);
  model.remove(4, 1);
  EXPECT_EQ(ox_BtreeInsert(model.tree.get(), 1), 3u);
  EXPECT_EQ(ox_BtreeInsert(model.tree.get(), 1), 7u);
  EXPECT_EQ(ox_BtreeInsert(model.tree.get(), 1), 10u);

  Model runs(10);
  runs.remove(8, 1);
  runs.remove(4, 1);
  runs.insert(1, 3);
  EXPECT_THAT(std::vector<u32>(runs.slots.begin(), runs.slots.begin() + 3), ElementsAre(7, 3, 10));
}

TEST(BtreeIndex, SetsWholeLeavesAside) {
  Model model(1000);
  const u32 leaves = model.tree->leafCnt;
  model.remove(129, 256);
  EXPECT_EQ(model.tree->leafCnt, leaves - 2);
  EXPECT_EQ(model.tree->freeValueCnt, 256u);
  EXPECT_EQ(slots_of(model.tree->freeValues).front(), 256u);
  model.check();
}

TEST(BtreeIndex, TakesOverALinearIndex) {
  TsvLinear* linear = ox_LinearFromPhysIndex(3, 5000, 5500, 1);
  TsvBtree* made;
  ox_BtreeFromLinear(&made, linear, 5000, 300);
  const OwnedBtree tree(made);
  EXPECT_EQ(tree->tag, 3u);
  EXPECT_EQ(ox_BtreeGetPhys(made, 5000), 4999u);
  EXPECT_EQ(tree->freeValueCnt, 300u);
  EXPECT_EQ(tree->freeValues->cnt, 44u);
  EXPECT_EQ(ox_BtreeInsert(made, 1), 5299u);

  ox_BtreeFromLinear(&made, linear, 0, 5500);
  const OwnedBtree empty(made);
  EXPECT_EQ(ox_BtreeInsert(made, 1), 5499u);
  ox_LinearFree(linear);
}

TEST(BtreeIndex, ReportsItsMemory) {
  const Model model(0);
  u64 allocated, used;
  ox_BtreeStorInfo(model.tree.get(), &allocated, &used);
  EXPECT_EQ(allocated, 648u);
  EXPECT_EQ(used, 104u);

  // Two leaves and a root: one leaf comes with the tree, the others from chunks of two.
  ox_BtreeStorInfo(Model(129).tree.get(), &allocated, &used);
  EXPECT_EQ(allocated, 648u + (8 + 2 * 544) + (8 + 2 * 1544));
  EXPECT_EQ(used, 104u + 2 * 544 + 1544 + 2 * 8);
}

TEST(BtreeIndex, LeavesNothingBehindWhenMemoryRunsOut) {
  u32 blocks = 0;
  const auto work = [&] {
    ScarceMemory memory(blocks);
    Model model(20000);
    model.insert(77, 30000);
    model.remove(10000, 25000);
  };
  u32 failures = 0;
  for (;; ++blocks) {
    const RaisedError error = error_of(work);
    EXPECT_EQ(blocks_in_use(), 0u);
    if (error.id.empty()) break;
    EXPECT_EQ(error.id, u"TSV_BTR_PAGE_ALLOC_FAILED");
    ++failures;
  }
  EXPECT_GT(failures, 10u);
}

}  // namespace btree_index_test
