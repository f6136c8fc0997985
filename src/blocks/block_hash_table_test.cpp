#include "blocks/block_hash_table.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace block_hash_table_test {

class BlockHashTables : public testing::Test {
 protected:
  static constexpr u32 kEntries = 50;

  void SetUp() override {
    memory.resize(HtCalcSize(0, kEntries, 0, sizeof(int)) / 8);
    ASSERT_EQ(HtInit(memory.data(), 0, kEntries, 4, sizeof(int), &table), BT_OK);
    for (int i = 0; i < 60; ++i) {
      // Large units set the top bit of the hash.
      keys.push_back({u'\uFFFF', static_cast<VEM_UC>(0xFFFF - i), static_cast<VEM_UC>(i % 3), 1});
    }
  }
  i32 insert(int i) {
    void* data;
    const i32 result = HtInsert(table, keys[static_cast<std::size_t>(i)].data(), &data);
    if (result == BT_INSERTED) *static_cast<int*>(data) = i;
    return result;
  }
  int* find(int i) {
    return static_cast<int*>(HtFind(table, keys[static_cast<std::size_t>(i)].data()));
  }

  std::vector<u64> memory;
  std::vector<std::u16string> keys;
  HtTable* table = nullptr;
};

TEST_F(BlockHashTables, HoldsItsEntriesUntilTheyAreDeleted) {
  EXPECT_EQ(HtFirst(table), nullptr);
  for (int i = 0; i < 50; ++i) ASSERT_EQ(insert(i), BT_INSERTED);
  EXPECT_EQ(insert(3), BT_KEY_PRESENT);
  EXPECT_EQ(insert(50), BT_FULL);
  for (int i = 0; i < 50; i += 2) EXPECT_EQ(HtDelete(table, find(i)), BT_OK);
  for (int i = 0; i < 50; ++i) {
    const int* const found = find(i);
    ASSERT_EQ(found != nullptr, i % 2 == 1);
    EXPECT_TRUE(found == nullptr || *found == i);
  }
  EXPECT_EQ(HtFirst(table), find(49));
  EXPECT_EQ(insert(55), BT_INSERTED);
  EXPECT_EQ(HtFirst(table), find(55));
}

TEST_F(BlockHashTables, RefusesWhatCannotHoldATable) {
  HtTable* none;
  EXPECT_EQ(HtInit(memory.data(), 0, 1, 4, 4, &none), BT_BAD_ARGUMENT);
  EXPECT_EQ(HtInit(reinterpret_cast<u8*>(memory.data()) + 4, 0, 9, 4, 4, &none), BT_BAD_ARGUMENT);
}

}  // namespace block_hash_table_test
