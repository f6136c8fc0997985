#include "tables/btree_diagnostics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tables/btree_nodes.h"
#include "text/test_output.h"

namespace btree_diagnostics_test {

using testing::ElementsAre;

OwnedBtree tree_of(u32 lines) { return OwnedBtree(ox_BtreeFromPhysIndex(0, lines)); }

TEST(BtreeDiagnostics, FindAWrongWeight) {
  const OwnedBtree tree = tree_of(129);
  int result = -1;
  const auto check = [&](std::FILE* stream) { result = ox_BtreeCheck(stream, tree.get(), 1); };
  EXPECT_EQ(written_by(check), "\nAll weights are correct!\n");
  EXPECT_EQ(result, 0);

  as_inode(tree->root)->weight[1] = 130;
  EXPECT_EQ(written_by(check), "\nERROR: Wrong weight: 130, level: 1, component: 1\n");
  EXPECT_EQ(result, 1);
  as_inode(tree->root)->weight[1] = 129;

  const OwnedBtree high = tree_of(100000);
  TsvBtrInode* second = as_inode(as_inode(high->root)->child[1]);
  --second->weight[5];
  EXPECT_EQ(written_by([&](std::FILE* stream) { ox_BtreeCheck(stream, high.get(), 0); }),
            "\nERROR: Wrong weight: 767, level: 2, component: 5\n");
}

TEST(BtreeDiagnostics, ReportHowWellNodesAreFilled) {
  const OwnedBtree tree = tree_of(256);
  const auto report = [&](std::FILE* stream) { ox_BtreeStat(stream, tree.get()); };
  EXPECT_EQ(written_by(report),
            "Current index fill count: 256\n\n"
            "Inner Nodes: 1, Leaves: 3, Total: 4\n\n"
            "Fill ratio:    1 inner nodes:        3 of      128 ( 2.34 %)\n"
            "               3 leaves:           256 of      384 (66.67 %)\n"
            "               4 nodes total:      259 of      512 (50.59 %)\n\n"
            "Free list:  Inner nodes:        0\n"
            "            Leaves:             0\n"
            "            Values:             0 in 0 leaf/leaves\n");
  tree->leafCnt = 4;
  EXPECT_THAT(
      written_by(report),
      testing::StartsWith("\nERROR: Wrong value for leafCnt: 4, Actually 3 leaves are in use\n"));
}

TEST(BtreeDiagnostics, PrintTheNodes) {
  const OwnedBtree tree = tree_of(129);
  ox_BtreeDeleteN(tree.get(), 2, 63);
  ox_BtreeDeleteN(tree.get(), 4, 63);
  testing::internal::CaptureStdout();
  ox_BtreePrint(nullptr, tree->root, 2);
  std::fflush(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "    0,1  64,2  65,3 \n");
}

TEST(BtreeDiagnostics, CopyLinesAndFreeSlots) {
  const OwnedBtree tree = tree_of(13);
  for (const u32 p : {3, 5, 7}) ox_BtreeDelete(tree.get(), p);
  TsvLinear* linear;
  ox_BtreeToLinear(&linear, tree.get());
  EXPECT_EQ(linear->fill, 10u);
  EXPECT_THAT(std::vector<u32>(linear->entries, linear->entries + linear->capacity),
              ElementsAre(0, 1, 3, 4, 6, 7, 9, 10, 11, 12, 2, 5, 8));
  ox_LinearFree(linear);

  const OwnedBtree large = tree_of(1000);
  ox_BtreeDeleteN(large.get(), 100, 300);
  const OwnedBtree copy(ox_BtreeCopy(9, large.get()));
  EXPECT_EQ(copy->tag, 9u);
  EXPECT_EQ(copy->freeValueCnt, 300u);
  EXPECT_EQ(ox_BtreeCheck(nullptr, copy.get(), 0), 0);
  for (u32 p = 1; p <= 700; ++p) {
    ASSERT_EQ(ox_BtreeGetPhys(copy.get(), p), ox_BtreeGetPhys(large.get(), p));
  }
}

TEST(BtreeDiagnostics, EmptyATreeAndKeepItsMemory) {
  const OwnedBtree tree = tree_of(50000);
  ox_BtreeDeleteN(tree.get(), 1, 10000);
  u64 before, after, used;
  ox_BtreeStorInfo(tree.get(), &before, &used);
  ox_BtreeEmpty(tree.get());
  EXPECT_EQ(ox_BtreeInsertN(tree.get(), 1, 30000), 0u);
  EXPECT_EQ(ox_BtreeGetPhys(tree.get(), 30000), 29999u);
  ox_BtreeStorInfo(tree.get(), &after, &used);
  EXPECT_EQ(after, before);
}

}  // namespace btree_diagnostics_test
