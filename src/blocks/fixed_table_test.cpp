#include "blocks/fixed_table.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace fixed_table_test {

class FixedTables : public testing::Test {
 protected:
  i32 init(const VEM_UC* name, i32 n) {
    block.resize(FtCalcSize(0, n, 4) / sizeof(u32));
    return FtInit(block.data(), name, 0, n, 4, &table);
  }

  std::vector<u32> block;
  FixedTable* table = nullptr;
};

TEST_F(FixedTables, LayoutIsFixed) {
  EXPECT_EQ(FtCalcSize(0, 10, 4), 216u);
  ASSERT_EQ(init(u"NITAB_FREE", 10), BT_OK);
  EXPECT_EQ(std::u16string(table->name, 16), u"NITAB_FREE      ");
  EXPECT_EQ(std::vector(block.begin() + 8, block.begin() + 18),
            (std::vector<u32>{10, 16, 0, 56, 0, 64, 0, 72, 0, 0}));
  EXPECT_EQ(block[(56 + 9 * 16) / 4 + 1], 0u);  // the last entry ends the chain
}

TEST_F(FixedTables, EntriesAreTakenInOrderAndTheLastReturnedFirst) {
  ASSERT_EQ(init(u"slots", 4), BT_OK);
  for (i32 i = 0; i < 4; ++i) EXPECT_EQ(take_entry(table), i);
  EXPECT_EQ(take_entry(table), -1);
  for (i32 i : {0, 3, 1}) give_back_entry(table, i);  // the chain's end, its head, its middle
  EXPECT_EQ(table->first_used, 56 + 2 * table->stride);
  for (i32 i : {1, 3, 0, -1}) EXPECT_EQ(take_entry(table), i);
}

TEST_F(FixedTables, ABlockIsLaidOutOnceUnderAName) {
  ASSERT_EQ(init(u"a name of 16 uni", 3), BT_OK);
  EXPECT_EQ(take_entry(table), 0);
  table = nullptr;
  EXPECT_EQ(init(u"a name of 16 units and more", 3), BT_ALREADY_THERE);
  ASSERT_NE(table, nullptr);
  EXPECT_EQ(take_entry(table), 1);

  EXPECT_EQ(FtClearName(table), BT_OK);
  EXPECT_EQ(init(u"a name of 16 uni", 3), BT_OK);
  EXPECT_EQ(take_entry(table), 0);
}

TEST_F(FixedTables, RefusesImpossibleSizes) {
  u32 untouched = 0;
  EXPECT_EQ(FtInit(&untouched, u"none", 0, 0, 4, &table), BT_BAD_ARGUMENT);
  EXPECT_EQ(FtInit(&untouched, u"large", 0, 0x10000000, 8, &table), BT_BAD_ARGUMENT);
  EXPECT_EQ(untouched, 0u);
}

}  // namespace fixed_table_test
