#include "blocks/prefix_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>
#include <vector>

#include "text/test_output.h"

namespace prefix_tree_test {

using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

using Keys = std::vector<std::u16string>;

// Keys of three units in a block with '*' as wildcard.
class PrefixTrees : public testing::Test {
 protected:
  static constexpr u32 kLength = 3;
  static constexpr u32 kKeys = 200;

  void SetUp() override {
    texts.reserve(kKeys * 10 * kLength);  // keys must not move
    memory.resize(PtCalcSize(4, kKeys, 0, 0) / 8 + 1);
    ASSERT_EQ(PtInit(memory.data(), u"trees", 0, 4, kKeys, kLength, u'*', u'?', &block), BT_OK);
    ASSERT_EQ(open(7), BT_OK);
  }
  i32 open(u32 id) { return PtOpen(block, id, 4, texts.data(), kLength, &tree); }

  const VEM_UC* keep(const std::u16string& key) {
    const std::size_t offset = texts.size();
    texts.insert(texts.end(), key.begin(), key.end());
    return &texts[offset];
  }
  i32 insert(const std::u16string& key) {
    const VEM_UC* const kept = keep(key);
    u32 record;
    return PtInsert(tree, kept, kept, &record);
  }
  i32 remove(const std::u16string& key) {
    u32 record;
    const i32 found = PtFind(tree, key.data(), &record);
    return found == BT_OK ? PtDelete(tree, record) : found;
  }
  std::u16string key_at(u32 record) const {
    return {key_of(*at_offset<PtKeyRecord>(block, record), texts.data()), kLength};
  }
  Keys search(const std::u16string& pattern, i32 capacity) {
    Keys found;
    u32 continuation = 0xFFFFFFFF;
    while (continuation != 0) {
      std::vector<u32> results(static_cast<std::size_t>(capacity));
      u32 count;
      EXPECT_EQ(PtSearch(tree, pattern.data(), capacity, results.data(), &count, &continuation),
                BT_OK);
      EXPECT_TRUE(continuation == 0 || count == static_cast<u32>(capacity));
      for (u32 i = 0; i < count; ++i) found.push_back(key_at(results[i]));
    }
    return found;
  }

  std::vector<u64> memory;
  std::vector<VEM_UC> texts;
  PtBlock* block = nullptr;
  PtHandle* tree = nullptr;
};

TEST_F(PrefixTrees, SearchesFollowWildcardsOnBothSides) {
  for (const char16_t* key : {u"XY ", u"X* ", u"QY "}) EXPECT_EQ(insert(key), BT_OK);
  EXPECT_EQ(insert(u"XY "), BT_KEY_PRESENT);
  for (i32 capacity : {1, 2, 3, 9}) {
    EXPECT_THAT(search(u"*Y ", capacity), UnorderedElementsAre(u"XY ", u"X* ", u"QY "));
    EXPECT_THAT(search(u"XY ", capacity), UnorderedElementsAre(u"XY ", u"X* "));
    EXPECT_THAT(search(u"ZY ", capacity), IsEmpty());
  }
  u32 record;
  EXPECT_EQ(PtFind(tree, u"XY ", &record), BT_OK);
  EXPECT_EQ(key_at(record), u"XY ");
  EXPECT_EQ(PtFind(tree, u"XZ ", &record), BT_NOT_FOUND);
}

// Random work on three units of a small alphabet, beside a set that knows the right answers.
TEST_F(PrefixTrees, AgreesWithASet) {
  std::mt19937 random(1);
  const auto any_key = [&] {
    std::u16string key;
    for (u32 i = 0; i < kLength; ++i)
      key += u"*ABCQRa\u0141"[random() % 8];  // A, Q, a share buckets
    return key;
  };
  std::set<std::u16string> expected;
  for (int step = 0; step < 1500; ++step) {
    const std::u16string key = any_key();
    if (random() % 3 != 0 && expected.size() < kKeys - 1) {
      EXPECT_EQ(insert(key), expected.insert(key).second ? BT_OK : BT_KEY_PRESENT);
    } else {
      EXPECT_EQ(remove(key), expected.erase(key) != 0 ? BT_OK : BT_NOT_FOUND);
    }
    const std::u16string pattern = any_key();
    Keys matching;
    for (const std::u16string& k : expected) {
      if (keys_match(k.data(), pattern.data(), kLength, u'*')) matching.push_back(k);
    }
    ASSERT_THAT(search(pattern, 5), UnorderedElementsAreArray(matching));
  }
  PtStatistics statistics;
  EXPECT_EQ(PtStat(tree, &statistics), BT_OK);
  EXPECT_EQ(statistics.tree_keys, expected.size());
  for (const std::u16string& key : expected) EXPECT_EQ(remove(key), BT_OK);
  EXPECT_EQ(PtStat(tree, &statistics), BT_OK);
  EXPECT_EQ(statistics.free_keys, kKeys);
  EXPECT_EQ(statistics.inner_nodes, 0u);
}

TEST_F(PrefixTrees, AFullBlockSaysSoAndClosingFreesIt) {
  for (u32 i = 0; i < kKeys; ++i) {
    ASSERT_EQ(insert({static_cast<VEM_UC>(i % 16), static_cast<VEM_UC>(i), u'x'}), BT_OK);
  }
  EXPECT_EQ(insert(u"new"), BT_FULL);
  PtHandle* const full = tree;
  EXPECT_EQ(open(7), BT_ALREADY_THERE);
  for (u32 id : {1, 2, 3}) EXPECT_EQ(open(id), BT_OK);
  EXPECT_EQ(open(4), BT_FULL);
  EXPECT_EQ(PtClose(full), BT_OK);
  EXPECT_EQ(PtClose(full), BT_NOT_FOUND);
  EXPECT_EQ(open(4), BT_OK);
  EXPECT_EQ(insert(u"new"), BT_OK);
  PtStatistics statistics;
  EXPECT_EQ(PtStat(tree, &statistics), BT_OK);
  EXPECT_EQ(statistics.keys, 1u);
  EXPECT_EQ(statistics.trees, 4u);
}

TEST_F(PrefixTrees, ARecordIsDeletedOnce) {
  ASSERT_EQ(insert(u"one"), BT_OK);
  u32 first;
  ASSERT_EQ(PtFind(tree, u"one", &first), BT_OK);
  EXPECT_EQ(PtDelete(tree, first), BT_OK);
  EXPECT_EQ(PtDelete(tree, first), BT_NOT_FOUND);
}

TEST_F(PrefixTrees, Reports) {
  for (const char16_t* key : {u"XY\n", u"X*c", u"QYc"}) EXPECT_EQ(insert(key), BT_OK);
  EXPECT_EQ(written_by([&](std::FILE* stream) { PtDump(tree, stream); }),
            " PT : 3 keys\n -> [0]\n     Q> QYc\n     X> [1]\n         *> X*c\n         Y> XY.\n");
  PtStatistics s;
  EXPECT_EQ(PtStat(tree, &s), BT_OK);
  EXPECT_EQ(std::u16string(s.name), u"trees           ");
  EXPECT_EQ(s.height, 2u);
  EXPECT_FLOAT_EQ(s.average_depth, 5 / 3.0f);
  EXPECT_FLOAT_EQ(s.average_path_children, 10 / 3.0f);
  EXPECT_FLOAT_EQ(s.average_buckets, 2);
  --block->trees_in_use;
  EXPECT_EQ(PtStat(tree, &s), BT_INCONSISTENT);
}

TEST(PrefixTree, SizesAndFigures) {
  EXPECT_EQ(PtInnerNodes(999, 0), 999u);
  EXPECT_EQ(PtInnerNodes(1000, 0), 600u);
  EXPECT_EQ(PtInnerNodes(1000, 2), 1000u);
  EXPECT_EQ(PtCalcSize(1, 2, 0, 0), 2144u + 216 + 40 + 112 + 32 + 128);
  PtBlock* block;
  EXPECT_EQ(PtInit(nullptr, u"", 0, 1, 1, 3, u'*', u'?', &block), BT_BAD_ARGUMENT);
  EXPECT_EQ(PtInit(nullptr, u"", 1, 1, 2, 3, u'*', u'?', &block), BT_BAD_ARGUMENT);
  EXPECT_EQ(PtInit(nullptr, u"", 0, 1, 0x10000000, 3, u'*', u'?', &block), BT_BAD_ARGUMENT);
}

TEST_F(PrefixTrees, AReleasedBlockIsLaidOutAnew) {
  const auto lay_out = [this] {
    return PtInit(memory.data(), u"trees", 0, 4, kKeys, kLength, u'*', u'?', &block);
  };
  EXPECT_EQ(lay_out(), BT_ALREADY_THERE);
  EXPECT_EQ(PtRelease(block), BT_OK);
  EXPECT_EQ(lay_out(), BT_OK);
  EXPECT_EQ(open(7), BT_OK);  // a new tree
}

TEST_F(PrefixTrees, AProcessHas64HandlesOfItsOwn) {
  for (int i = 0; i < 63; ++i) ASSERT_NE(PtSlotAlloc(), nullptr);
  PtHandle* last = nullptr;
  EXPECT_EQ(PtOpen(block, 8, 0, texts.data(), kLength, &last), BT_OK);
  EXPECT_EQ(PtOpen(block, 9, 0, texts.data(), kLength, &tree), BT_FULL);
  EXPECT_EQ(open(9), BT_OK);  // those of the block are others
  EXPECT_EQ(PtClose(last), BT_OK);
  EXPECT_EQ(PtSlotAlloc(), last);
  i32 value = 0;
  EXPECT_EQ(PtUnsupported(0, &value), 7);
  EXPECT_EQ(value, -1);
}

}  // namespace prefix_tree_test
