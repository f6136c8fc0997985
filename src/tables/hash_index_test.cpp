#include "tables/hash_index.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "tables/hash_index_report.h"
#include "tables/hash_order.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"

namespace hash_index_test {

using testing::Contains;
using testing::ElementsAre;

struct Line {
  u32 number;
  u16 unused;
  u16 kind;
};
constexpr TsvKeyComponent kKeys[] = {{0, offsetof(Line, number), 0, 0, sizeof(u32)},
                                     {0, offsetof(Line, kind), 0, 0, 0xABC00000 | sizeof(u16)}};

Line key(u32 number) {
  return {number, static_cast<u16>(std::rand()), static_cast<u16>(number % 3)};
}

class HashedTable : public testing::Test {
 protected:
  HashedTable() {
    ox_tInitFlat(&table, sizeof(Line), 0);
    table.kind = kHashedTable;
  }
  ~HashedTable() override { ox_tDeleteContents(&table); }

  const Line& line(u32 slot) { return *reinterpret_cast<Line*>(tsvLineAddr(&table, slot)); }

  // The new line's slot, or none when the key exists.
  u32 insert(u32 number) {
    const Line line = key(number);
    TablePosition position;
    ox_tinsertKey(&table, kKeys, 2, &line, &position);
    if (position.address != nullptr) {
      const Line clear = {};
      EXPECT_EQ(std::memcmp(position.address, &clear, sizeof clear), 0);
      std::memcpy(position.address, &line, sizeof line);
    }
    return position.physical;
  }
  u32 remove(u32 number) {
    const Line line = key(number);
    u32 slot = kNoSlot;
    ox_tdelKey(&table, kKeys, 2, &line, &slot);
    return slot;
  }
  u32 find(u32 number) {
    const Line line = key(number);
    u32 slot = kNoSlot;
    int found;
    ox_hsRead(&table, kKeys, 2, &line, &slot, &found);
    return slot;
  }
  std::vector<u32> numbers() {
    std::vector<u32> numbers;
    for (u32 slot = ox_hsNext(&table, kBeforeFirstSlot); slot != kNoSlot;) {
      numbers.push_back(line(slot).number);
      slot = ox_hsNext(&table, slot);
    }
    return numbers;
  }

  TABH table;
};

TEST_F(HashedTable, FindsItsLinesByKeyThroughAnyChanges) {
  std::mt19937 random(1);
  std::vector<u32> model;  // the numbers in order of insertion
  for (u32 step = 0; step < 20000; ++step) {
    const u32 number = random() % 700;
    const auto known = std::find(model.begin(), model.end(), number);
    const bool is_known = known != model.end();
    if (random() % 2 == 0) {
      EXPECT_EQ(insert(number) == kNoSlot, is_known);
      if (!is_known) model.push_back(number);
    } else {
      EXPECT_EQ(remove(number) != kNoSlot, is_known);
      if (is_known) model.erase(known);
    }
    const u32 other = random() % 700;
    const u32 slot = find(other);
    ASSERT_EQ(slot != kNoSlot, std::count(model.begin(), model.end(), other) == 1);
    if (slot != kNoSlot) {
      ASSERT_EQ(line(slot).number, other);
    }
  }
  ASSERT_EQ(table.line_count, model.size());
  ASSERT_EQ(numbers(), model);
  for (u32 position = 0; position < model.size(); ++position) {
    const u32 slot = ox_hsPhysOfPos(&table, position);
    EXPECT_EQ(line(slot).number, model[position]);
    EXPECT_EQ(ox_hsPosOfPhys(&table, slot), position);
    EXPECT_EQ(ox_hsPrev(&table, slot),
              position == 0 ? kNoSlot : ox_hsPhysOfPos(&table, position - 1));
  }
}

TEST_F(HashedTable, RemembersTheOrderOfInsertionOnceALineIsDeleted) {
  for (const u32 number : {5, 6, 7}) insert(number);
  EXPECT_EQ(ox_hsPhysOfPos(&table, 2), 2u);
  EXPECT_EQ(table.index_kind, kNoIndex);

  remove(5);
  EXPECT_EQ(table.index_kind, kHashOrder);
  const TsvHashOrder* order = table.body->index.hash->order;
  EXPECT_EQ(order->first, 1u);
  EXPECT_EQ(order->last, 2u);
  EXPECT_EQ(order->links[0].prev, kBeforeFirstSlot);
  EXPECT_EQ(insert(8), 0u);
  EXPECT_THAT(numbers(), ElementsAre(6, 7, 8));
}

TEST_F(HashedTable, AsksTheCallerWhichLineOfAHashMatches) {
  const TsvHashCompare same = [](const void* number, const void* line) -> int {
    return *static_cast<const u32*>(number) == static_cast<const Line*>(line)->number;
  };
  const auto slot_of = [&](u32 number, u32 hashed_number) {
    const Line hashed = key(hashed_number);
    u32 slot = 0;
    int found = -1;
    ox_hsFindWithCompare(&table, &number, ox_hsKeyHash(kKeys, 2, &hashed), same, &slot, &found);
    return found != 0 ? slot : kNoSlot;
  };
  EXPECT_EQ(slot_of(6, 6), kNoSlot);
  for (const u32 number : {5, 6, 7}) insert(number);
  EXPECT_EQ(slot_of(6, 6), 1u);
  EXPECT_EQ(slot_of(6, 7), kNoSlot);
}

TEST_F(HashedTable, ReportsTheMemoryOfItsIndex) {
  const auto bytes = [&] {
    std::vector<u64> figures(2);
    ox_tStorIndexInfo(&table, &figures[0], &figures[1]);
    return figures;
  };
  for (const u32 number : {5, 6, 7}) insert(number);
  EXPECT_THAT(bytes(), ElementsAre(40 + 12 * 16, 40 + 12 * 3));
  remove(5);
  EXPECT_THAT(bytes(), ElementsAre(64 + 20 * 16, 64 + 20 * 2));
}

TEST_F(HashedTable, DeletesTheLineInsertedLast) {
  for (const u32 number : {5, 6, 7, 8}) insert(number);
  remove(7);
  ox_tdelLastNoIdxUpd(&table);
  EXPECT_THAT(numbers(), ElementsAre(5, 6));
  EXPECT_EQ(find(8), kNoSlot);
  insert(9);
  insert(8);
  EXPECT_THAT(numbers(), ElementsAre(5, 6, 9, 8));
}

TEST_F(HashedTable, HashesLinesAddedWithoutKeyLater) {
  const auto add = [&](u32 n) {
    tsvAppendBody(&table, n);
    ox_hsAddNoHashUpd(&table, n);
  };
  const auto write = [&](u32 slot, u32 number) {
    const Line line = key(number);
    std::memcpy(tsvLineAddr(&table, slot), &line, sizeof line);
  };
  add(100);
  for (u32 slot = 0; slot < 100; ++slot) write(slot, 1000 + slot);
  EXPECT_EQ(find(1050), kNoSlot);
  ox_hsUpdate(&table, kKeys, 2, 0, 100);
  EXPECT_EQ(find(1050), 50u);

  remove(1020);
  add(2);
  EXPECT_EQ(ox_hsPhysOfPos(&table, 99), 20u);
  write(20, 5);
  write(100, 1050);
  const RaisedError twice = error_of([&] { ox_hsUpdate(&table, kKeys, 2, 20, 2); });
  EXPECT_EQ(twice.id, u"ITAB_DUPLICATE_KEY");
  EXPECT_EQ(find(5), 20u);

  const RaisedError no_line = error_of([&] { ox_hsUpdate(&table, kKeys, 2, 100000, 1); });
  EXPECT_EQ(no_line.id, u"TABLE_LINE_NOT_EXISTING");
  const RaisedError no_memory = error_of([&] { ox_hsAddNoHashUpd(&table, 1000000); });
  EXPECT_EQ(no_memory.id, u"ITAB_WRONG_LINE_ALLOC");
}

TEST_F(HashedTable, GrowsBeforeItsLinesOutnumberTheBuckets) {
  EXPECT_EQ(ox_hsSizeFor(0), 8u);
  EXPECT_EQ(ox_hsSizeFor(8), 8u);
  EXPECT_EQ(ox_hsSizeFor(9), 16u);
  for (u32 number = 0; number < 7; ++number) insert(number);
  const TsvHash* index = table.body->index.hash;
  const u32 size = index->size;
  ox_hsRehash(&table, size - 8);
  EXPECT_EQ(index->size, size);
  ox_hsRehash(&table, size - 7);
  EXPECT_EQ(index->size, 2 * size);
  ox_hsRehash(&table, 5 * size);
  EXPECT_EQ(index->size, 8 * size);
  EXPECT_EQ(find(3), 3u);

  EXPECT_EQ(error_of([&] { ox_hsRehash(&table, 0xFFFFFFF0); }).id, u"TABLE_HASH_OVERFLOW");
  EXPECT_EQ(table.line_count, 0u);
}

TEST_F(HashedTable, StartsAgainAfterARefresh) {
  for (u32 number = 0; number < 1000; ++number) insert(number);
  remove(10);
  ox_tRefreshFlat(&table);
  EXPECT_EQ(find(11), kNoSlot);
  EXPECT_EQ(insert(11), 0u);
  EXPECT_THAT(numbers(), ElementsAre(11));
}

TEST_F(HashedTable, StaysWholeWhenMemoryRunsOut) {
  const u32 blocks_before = blocks_in_use();
  std::u16string last_error = u"none yet";
  for (u32 allowed = 0; !last_error.empty(); ++allowed) {
    SCOPED_TRACE(allowed);
    ASSERT_LT(allowed, 100u);
    const auto work = [&] {
      ScarceMemory memory(allowed);
      for (u32 number = 0; number < 10; ++number) insert(number);
      remove(3);
      for (u32 number = 10; number < 40; ++number) insert(number);
      ox_tdelLastNoIdxUpd(&table);
      ox_tRefreshFlat(&table);
      insert(1);
      insert(2);
      ox_tdelLastNoIdxUpd(&table);
    };
    last_error = error_of(work).id;
    const std::vector<u32> present = numbers();
    EXPECT_EQ(present.size(), table.line_count);
    for (const u32 number : present) EXPECT_NE(remove(number), kNoSlot);
    EXPECT_NE(insert(100), kNoSlot);
    ox_tclear(&table);
    ASSERT_EQ(blocks_in_use(), blocks_before);
  }
}

TEST_F(HashedTable, CopiesItsIndex) {
  for (u32 number = 0; number < 100; ++number) insert(number);
  remove(10);
  TsvHash* copy = ox_hsCopy(1, table.body->index.hash);
  ox_hsFree(table.body->index.hash);
  table.body->index.hash = copy;
  EXPECT_EQ(find(99), 99u);
  EXPECT_EQ(insert(100), 10u);
  EXPECT_EQ(numbers().back(), 100u);
}

TEST_F(HashedTable, TakesItsOrderFromALinearIndex) {
  for (const u32 number : {5, 6, 7}) insert(number);
  TsvLinear* linear = ox_LinearFromPhysIndex(0, 3, 3, 1);
  ox_LinearMove(linear, 3, 1);
  ox_hsOrderFromLinear(table.body->index.hash, linear);
  ox_LinearFree(linear);
  EXPECT_THAT(numbers(), ElementsAre(7, 5, 6));
}

TEST_F(HashedTable, IsReportedLineByLine) {
  for (const u32 number : {5, 6, 7, 8}) insert(number);
  remove(5);
  TABH output;
  ox_tInitFlat(&output, 72 * sizeof(VEM_UC), 0);
  ox_hsDump(&table, 1, &output);
  std::vector<std::string> lines;
  for (u32 p = 1; p <= output.line_count; ++p) {
    const auto* text = static_cast<VEM_UC*>(ox_tget(&output, p));
    lines.emplace_back(text, text + 72);
    lines.back().erase(lines.back().find_last_not_of(' ') + 1);
  }
  ox_tDeleteContents(&output);
  EXPECT_EQ(lines.front(), "Hash-Table-Id: 0");
  EXPECT_THAT(lines, Contains(testing::StartsWith("[0]")));
  EXPECT_THAT(lines, Contains(testing::StartsWith("Cnt = 3 COLL-Max = ")));
  EXPECT_THAT(lines, Contains(testing::StartsWith("Leng[8], HsSize[16] Ov[384] Schnitt[128.0")));
  EXPECT_THAT(lines, Contains("HS[64], CO[128], PN[152]"));
}

TEST(HashFunction, GivesItsKnownValues) {
  const struct {
    const char* text;
    u32 initial;
    u32 hash;
  } cases[] = {{"", 0, 0xBD49D10D},
               {"abc", 0, 0x251E4793},
               {"0123456789", 7, 0x37C16A9F},
               {"The quick brown fox jumps over the lazy dog", 0, 0xFC1558DE}};
  for (const auto& test : cases) {
    EXPECT_EQ(ox_hsHash(test.text, static_cast<u32>(std::strlen(test.text)), test.initial),
              test.hash);
  }
}

}  // namespace hash_index_test
