#include "tables/table_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
#include "tables/table_operations.h"

namespace table_storage_test {

// A table as another record holds it, emptied at the end.
struct Table : TABH {
  Table(u32 width, u32 expected_lines) { ox_tInitFlat(this, width, expected_lines); }
  ~Table() { ox_tDeleteContents(this); }
};

std::vector<u64> block_sizes(const TABH* table) {
  std::vector<u64> sizes;
  void* address = nullptr;
  u64 bytes = 0;
  for (u32 i = 0; tables::storage_block(table, i, &address, &bytes), address != nullptr; ++i) {
    sizes.push_back(bytes);
  }
  return sizes;
}

TEST(TableStorage, TakesItsBlocksByTheWidthOfALine) {
  struct {
    u32 width, expected_lines, first_lines;
    std::vector<u64> blocks;  // of a table with 60 lines
  } cases[] = {
      {100, 0, 16, {1600, 3200, 12800}},
      {100, 1000, 128, {12800}},
      {4, 0, 25, {100, 200}},
      {1, 8191, 8191, {8191}},
      {4096, 1 << 20, 2, std::vector<u64>(30, 8192)},  // more bytes than 32 bits count
      {5000, 0, 2, std::vector<u64>(30, 10000)},
      {8192, 0, 1, std::vector<u64>(60, 8192)},
      {10000, 7, 1, std::vector<u64>(60, 10000)},
  };
  for (const auto& [width, expected_lines, first_lines, blocks] : cases) {
    SCOPED_TRACE(testing::Message() << width << " bytes, " << expected_lines << " expected");
    Table table(width, expected_lines);
    EXPECT_EQ(table.first_block_lines, first_lines);
    EXPECT_THAT(block_sizes(&table), testing::IsEmpty());
    ox_tnewNoIdxUpd(&table, 60);
    EXPECT_EQ(block_sizes(&table), blocks);
  }
}

TEST(TableStorage, GivesEveryLineItsOwnBytes) {
  for (const u32 width : {1, 3, 100, 4095, 8191, 8192, 9000}) {
    SCOPED_TRACE(width);
    Table table(width, 0);
    constexpr u32 kLines = 3000;
    for (u32 i = 0; i < kLines; ++i) {
      auto* line = static_cast<u8*>(ox_tappend(&table, nullptr));
      line[0] = line[width - 1] = static_cast<u8>(i % 251);
    }
    for (u32 i = 0; i < kLines; ++i) {
      const u8* line = tsvLineAddr(&table, i);
      ASSERT_EQ(line[0], i % 251) << i;
      ASSERT_EQ(line[width - 1], i % 251) << i;
    }
  }
}

TEST(TableStorage, RefreshKeepsMemoryForTheNextLines) {
  struct {
    u32 expected_lines;
    size_t blocks;
    u32 allocated_lines;
  } cases[] = {{0, 3, 16 + 32 + 128}, {16, 1, 16}};
  for (const auto& [expected_lines, blocks, allocated_lines] : cases) {
    Table table(100, expected_lines);
    ox_tnewNoIdxUpd(&table, 5000);
    ox_tRefreshFlat(&table);
    EXPECT_EQ(table.line_count, 0u);
    EXPECT_EQ(block_sizes(&table).size(), blocks);
    EXPECT_EQ(table.body->allocated_lines, allocated_lines);
    ox_tnewNoIdxUpd(&table, allocated_lines);
    EXPECT_EQ(block_sizes(&table).size(), blocks);
    ox_tnewNoIdxUpd(&table, 5000);
    EXPECT_EQ(table.line_count, 5000 + allocated_lines);
  }
}

TEST(TableStorage, ReportsItsMemory) {
  Table table(100, 0);
  u64 allocated = 1, used = 1;
  ox_tStorInfo(&table, &allocated, &used);
  EXPECT_EQ(allocated, sizeof(TABH));
  EXPECT_EQ(used, sizeof(TABH));
  ox_tnewNoIdxUpd(&table, 10);
  ox_tStorInfo(&table, &allocated, &used);
  EXPECT_EQ(allocated, sizeof(TABH) + sizeof(TableBody) + 1600);
  EXPECT_EQ(used, sizeof(TABH) + sizeof(TableBody) + 1000);
  ox_tStorInfo(nullptr, &allocated, &used);
  EXPECT_EQ(allocated + used, 0u);
}

TEST(TableStorage, RefusesWhatNoTableCanHold) {
  EXPECT_EQ(error_of([] { Table(0, 5); }).id, u"TSV_TNEW_ENTRY_ZERO_LENGTH");

  Table table(4, 0);
  ox_tappend(&table, nullptr);
  const RaisedError error = error_of([&] { ox_tnewNoIdxUpd(&table, 0x7FFFFFFF); });
  EXPECT_EQ(error.id, u"ITAB_TOO_MANY_LINES");
  EXPECT_THAT(error.parameters,
              testing::ElementsAre(u"1", u"2147483647", u"2147483647", u"Session memory"));
  EXPECT_EQ(table.line_count, 1u);
  EXPECT_EQ(table.body->allocated_lines, 25u);
}

TEST(TableStorage, RefusesSlotsAndKindsThatDoNotExist) {
  Table table(4, 0);
  ox_tappend(&table, nullptr);
  const RaisedError no_slot = error_of([&] { tsvLineAddr(&table, 25); });
  EXPECT_EQ(no_slot.id, u"TABLE_LINE_NOT_EXISTING");
  EXPECT_THAT(no_slot.parameters, testing::ElementsAre(u"26"));

  table.kind = 3;
  const RaisedError no_kind = error_of([&] { ox_tnewNoIdxUpd(&table, 1); });
  EXPECT_EQ(no_kind.id, u"RUNT_ILLEGAL_SWITCH");
  EXPECT_EQ(no_kind.function, u"ox_tnewNoIdxUpd");
  EXPECT_THAT(no_kind.parameters, testing::ElementsAre(u"3"));
}

// Grows a table through every kind of memory it takes, and changes it in the middle.
void grow(TABH* table) {
  ox_tabhExt2Init(table);
  TablePosition position;
  for (int i = 0; i < 100; ++i) ox_tappend(table, nullptr);
  for (int i = 0; i < 50; ++i) ox_tinsert(table, 7, 1, &position);
  ox_tnewNoIdxUpd(table, 4200);
  for (int i = 0; i < 50; ++i) ox_tinsert(table, 9, 1 + i, &position);
  ox_tdel(table, 100, 4000);
}

TEST(TableStorage, SurvivesShortageOfMemoryAtEveryStep) {
  const u32 blocks_before = blocks_in_use();
  std::set<std::u16string> errors;
  for (u32 allowed = 0; !errors.contains(u""); ++allowed) {
    SCOPED_TRACE(allowed);
    ASSERT_LT(allowed, 1000u);
    {
      Table table(16, 0);
      const auto work = [&] {
        ScarceMemory memory(allowed);
        grow(&table);
      };
      errors.insert(error_of(work).id);
      const u32 count = table.line_count;
      ox_tnewNoIdxUpd(&table, 100);  // usable as before
      EXPECT_EQ(table.line_count, count + 100);
      EXPECT_NE(ox_tget(&table, count + 100), nullptr);
    }
    ASSERT_EQ(blocks_in_use(), blocks_before);
  }
  EXPECT_THAT(errors, testing::UnorderedElementsAre(
                          u"", u"SYSTEM_NO_ROLL", u"TSV_TNEW_OCCURS_NO_ROLL_MEMORY",
                          u"TSV_TNEW_BLOCKS_NO_ROLL_MEMORY", u"TSV_TNEW_PAGE_ALLOC_FAILED",
                          u"TSV_LIN_ALLOC_FAILED", u"TSV_BTR_PAGE_ALLOC_FAILED"));
}

TEST(TableStorage, TellsWhichMemoryItCouldNotGet) {
  Table table(100, 0);
  ox_tnewNoIdxUpd(&table, 48);
  const RaisedError error = error_of([&] {
    ScarceMemory memory(2);  // for the directory and one of the pages
    ox_tnewNoIdxUpd(&table, 1000);
  });
  EXPECT_EQ(error.id, u"TSV_TNEW_PAGE_ALLOC_FAILED");
  EXPECT_THAT(error.parameters, testing::ElementsAre(u"IT_0", u"100", u"48", u"48", u"1024", u"8",
                                                     u"Session memory"));
}

}  // namespace table_storage_test
