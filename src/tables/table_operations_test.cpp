#include "tables/table_operations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <vector>

#include "tables/hash_order.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
#include "tables/table_change_log.h"
#include "tables/table_delete_list.h"
#include "tables/table_iterator.h"
#include "tables/table_storage.h"

namespace table_operations_test {

using testing::ElementsAre;

u32& number(void* line) { return *static_cast<u32*>(line); }

// A table of numbered lines beside a plain vector of the same numbers.
class Model {
 public:
  explicit Model(TableKind kind = kStandardTable) {
    ox_tInitFlat(&table, sizeof(u32), 0);
    table.kind = kind;
  }
  ~Model() { ox_tDeleteContents(&table); }

  void insert(u32 p, u32 n) {
    TablePosition position;
    ox_tinsert(&table, p, n, &position);
    rows.insert(rows.begin() + (p - 1), n, 0);
    for (u32 i = p; i < p + n; ++i) {
      u32& line = number(ox_tget(&table, i));
      EXPECT_EQ(line, 0u) << "a new line is not clear";
      line = rows[i - 1] = ++last_number;
    }
  }

  void append(u32 n) {
    for (u32 i = 0; i < n; ++i) {
      number(ox_tappend(&table, nullptr)) = ++last_number;
      rows.push_back(last_number);
    }
  }

  void remove(u32 p, u32 n) {
    EXPECT_EQ(ox_tdel(&table, p, n), p);
    const auto first = rows.begin() + (p - 1);
    rows.erase(first, first + std::min<size_t>(n, rows.end() - first));
  }

  void remove_list(const std::vector<u32>& lines) {
    TABH list;
    ox_tInitFlat(&list, sizeof(u32), 0);
    for (const u32 line : lines) number(ox_tappend(&list, nullptr)) = line;
    ox_tdellist(&table, &list, 0);
    ox_tDeleteContents(&list);
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
      rows.erase(rows.begin() + (*line - 1));
    }
  }

  // Reads the table by number and by iterator, in both directions.
  void check() {
    const u32 count = static_cast<u32>(rows.size());
    ASSERT_EQ(table.line_count, count);
    for (u32 p = 1; p <= count; ++p) ASSERT_EQ(number(ox_tget(&table, p)), rows[p - 1]) << p;
    EXPECT_EQ(ox_tget(&table, 0), nullptr);
    EXPECT_EQ(ox_tget(&table, count + 1), nullptr);
    EXPECT_EQ(ox_tgetLastNoShareCheck(&table), ox_tget(&table, count));

    TableIterator iterator;
    void* line = ox_tIterInit_R(&iterator, &table, 1);
    for (u32 p = 1; p <= count; ++p, line = ox_tIterNext_R(&iterator, &table)) {
      ASSERT_NE(line, nullptr) << p;
      ASSERT_EQ(number(line), rows[p - 1]) << p;
    }
    EXPECT_EQ(line, nullptr);
    line = ox_tIterInit_R(&iterator, &table, count);
    for (u32 p = count; p >= 1; --p, line = ox_tIterPrev_R(&iterator, &table)) {
      ASSERT_NE(line, nullptr) << p;
      ASSERT_EQ(number(line), rows[p - 1]) << p;
    }
    EXPECT_EQ(line, nullptr);
  }

  TABH table;
  std::vector<u32> rows;
  u32 last_number = 0;
};

TEST(TableOperations, KeepLinesInOrderThroughAnyChanges) {
  for (const TableKind kind : {kStandardTable, kEarlyTreeTable}) {
    std::mt19937 random(kind);
    const auto below = [&](size_t n) { return static_cast<u32>(random() % n); };
    Model model(kind);
    for (int round = 0; round < 400; ++round) {
      SCOPED_TRACE(round);
      const u32 count = static_cast<u32>(model.rows.size());
      const u32 run = below(8) == 0 ? 1 + below(2000) : 1 + below(3);
      switch (below(9)) {
        case 0:
        case 1:
          model.append(run);
          break;
        case 2:
        case 3:
        case 4:
          model.insert(1 + below(count + 1), run);
          break;
        case 5:
        case 6:
          if (count > 0) model.remove(1 + below(count), run);
          break;
        case 7: {
          std::vector<u32> lines;
          for (u32 p = 1 + below(20); p <= count; p += 1 + below(3) * below(30)) lines.push_back(p);
          model.remove_list(lines);
          break;
        }
        default:
          if (below(8) != 0) break;
          below(2) ? ox_tRefreshFlat(&model.table) : ox_tclear(&model.table);
          model.rows.clear();
      }
      if (round % 8 != 0) continue;
      ASSERT_NO_FATAL_FAILURE(model.check());
    }
  }
}

TEST(TableOperations, DeleteAllLinesOfAListOrNone) {
  Model model;
  model.append(10);
  const RaisedError error = error_of([&] {
    const ScarceMemory memory(2);  // suffices for the list alone
    model.remove_list({2, 10});
  });
  EXPECT_EQ(error.id, u"TSV_LIN_ALLOC_FAILED");
  model.check();
}

TEST(TableOperations, ChooseTheIndexByTheSizeOfTheTable) {
  struct {
    TableKind kind;
    u32 lines;
    u32 insert_before;  // 0: delete line 1 instead
    u32 index_kind;
  } cases[] = {
      {kStandardTable, 10000, 10001, kNoIndex}, {kStandardTable, 100, 1, kLinearIndex},
      {kStandardTable, 4095, 1, kLinearIndex},  {kStandardTable, 4096, 1, kBtreeIndex},
      {kStandardTable, 4096, 0, kLinearIndex},  {kStandardTable, 4097, 0, kBtreeIndex},
      {kEarlyTreeTable, 191, 1, kLinearIndex},  {kEarlyTreeTable, 192, 1, kBtreeIndex},
      {kEarlyTreeTable, 200, 201, kNoIndex},
  };
  for (const auto& [kind, lines, insert_before, index_kind] : cases) {
    SCOPED_TRACE(testing::Message() << lines << " lines, insert before " << insert_before);
    Model model(kind);
    model.append(lines);
    model.remove(lines, 1);  // at the end: needs no index
    model.append(1);
    EXPECT_EQ(model.table.index_kind, kNoIndex);
    insert_before != 0 ? model.insert(insert_before, 1) : model.remove(1, 1);
    EXPECT_EQ(model.table.index_kind, index_kind);
    model.check();
  }
}

TEST(TableOperations, KeepALinearIndexWhileLinesAreAppended) {
  Model model;
  model.append(10);
  model.insert(1, 1);
  model.append(20000);
  EXPECT_EQ(model.table.index_kind, kLinearIndex);
  model.insert(5, 1);
  EXPECT_EQ(model.table.index_kind, kBtreeIndex);
  model.check();
}

TEST(TableOperations, UseTheMemoryOfDeletedLinesAgain) {
  Model model;
  model.append(10);
  const void* deleted = ox_tget(&model.table, 5);
  model.remove(5, 1);
  EXPECT_EQ(ox_tappend(&model.table, nullptr), deleted);
  EXPECT_EQ(ox_tgetLine(&model.table, 10), deleted);
  EXPECT_EQ(ox_tPhysLineAddrMark(&model.table, 4), deleted);
}

TEST(TableOperations, AnswerNothingWhereThereIsNoLine) {
  Model model;
  model.append(3);
  TABH* table = &model.table;
  TablePosition position;
  for (const u32 line : {0u, 4u, 0xFFFFFFFFu}) {
    EXPECT_EQ(ox_tgetForUpdate(table, line), nullptr);
    EXPECT_EQ(ox_tput(table, line, "abc"), 0u);
    EXPECT_EQ(ox_tdel(table, line, 1), 0u);
    EXPECT_EQ(ox_tgetIter(table, line), nullptr);
  }
  for (const u32 line : {0u, 5u}) {
    ox_tinsert(table, line, 1, &position);
    EXPECT_EQ(position.address, nullptr);
    EXPECT_EQ(position.physical, 0xFFFFFFFF);
  }
  EXPECT_EQ(ox_tdel(table, 1, 0), 0u);
  model.check();
}

TEST(TableOperations, RefuseBadListsOfLinesToDelete) {
  struct {
    std::vector<u32> lines;
    std::u16string error_id;
    std::vector<std::u16string> parameters;
  } cases[] = {
      {{3, 5, 4}, u"ITAB_DELETE_LIST_BAD_ORDER", {u"3", u"4", u"5"}},
      {{3, 3, 5}, u"ITAB_DELETE_LIST_BAD_ORDER", {u"2", u"3", u"3"}},
      {{0, 1}, u"ITAB_DELETE_LIST_BAD_INDEX", {u"1", u"0"}},
      {{9, 11}, u"ITAB_DELETE_LIST_BAD_INDEX", {u"2", u"11"}},
      {{1, 20, 4}, u"ITAB_DELETE_LIST_BAD_INDEX", {u"2", u"20"}},
  };
  for (const auto& [lines, error_id, parameters] : cases) {
    SCOPED_TRACE(testing::PrintToString(lines));
    Model model;
    model.append(10);
    const RaisedError error = error_of([&] { model.remove_list(lines); });
    EXPECT_EQ(error.id, error_id);
    EXPECT_EQ(error.parameters, parameters);
    model.check();
  }
  Model model;
  TABH list;
  ox_tInitFlat(&list, 8, 0);
  EXPECT_EQ(error_of([&] { ox_tdellist(&model.table, &list, 0); }).id,
            u"ITAB_DELETE_LIST_BAD_LIST");
}

TEST(TableOperations, RefusePositionsInHashedTables) {
  Model model(kHashedTable);
  TABH* table = &model.table;
  ox_tnewNoIdxUpd(table, 5);
  const std::function<void()> operations[] = {
      [&] { ox_tget(table, 1); },          [&] { ox_tupd(table, 1); },
      [&] { ox_tput(table, 5, "abc"); },   [&] { ox_tdel(table, 1, 1); },
      [&] { ox_tappend(table, nullptr); }, [&] { ox_tinsertCopy(table, 1, "abc"); },
  };
  for (const auto& operation : operations) {
    EXPECT_EQ(error_of(operation).id, u"TABLE_INVALID_OPERATION");
  }
}

TEST(TableIterator, FollowsTheOrderOfAHashedTable) {
  Model model(kHashedTable);
  TABH* table = &model.table;
  ox_tnewNoIdxUpd(table, 5);
  for (u32 slot = 0; slot < 5; ++slot) number(ox_tPhysLineAddr(table, slot)) = slot;
  const auto lines = [&] {
    std::vector<u32> numbers;
    TableIterator iterator;
    void* line = ox_tIterInit_R(&iterator, table, 1);
    for (; line != nullptr; line = ox_tIterNext_R(&iterator, table))
      numbers.push_back(number(line));
    line = ox_tIterInit_R(&iterator, table, table->line_count);
    for (; line != nullptr; line = ox_tIterPrev_R(&iterator, table))
      numbers.push_back(number(line));
    return numbers;
  };
  EXPECT_THAT(lines(), ElementsAre(0, 1, 2, 3, 4, 4, 3, 2, 1, 0));
  ox_hsOrderUnlink(table, 1);
  --table->line_count;
  EXPECT_THAT(lines(), ElementsAre(0, 2, 3, 4, 4, 3, 2, 0));
  ox_tnewNoIdxUpd(table, 1);
  EXPECT_THAT(lines(), ElementsAre(0, 2, 3, 4, 0, 0, 4, 3, 2, 0));
}

// ---- The change log --------------------------------------------------------------------------

struct Change {
  u32 change, line, value;
  bool operator==(const Change&) const = default;
};
std::vector<Change> changes;

// Registers a table as the delta manager does.
void watch(TABH* table) {
  changes.clear();
  ox_tSetChangeHook([](const DELTA_HEAD* registration, u32 change, u32 line, u32 value) {
    EXPECT_EQ(registration->lgLOGO, 42u);
    if (change == kLinesChangeSoon) return 0;
    changes.push_back({change, line, value});
    return 0;
  });
  ox_tabhExt2Init(table)->registration.lgLOGO = 42;
  table->registered = 1;
}

TEST(TableChangeLog, NamesEveryChange) {
  Model model;
  TABH* table = &model.table;
  watch(table);
  struct {
    const char* what;
    std::vector<Change> logged;
    std::function<void()> work;
  } steps[] = {
      {"append", {{4, 1, 1}}, [&] { ox_tappend(table, nullptr); }},
      {"read", {}, [&] { ox_tget(table, 1); }},
      {"insert", {{6, 1, 2}}, [&] { ox_tinsertCopy(table, 1, "abc"); }},
      {"insert several",
       {{10, 0, 0}},
       [&] {
         TablePosition at;
         ox_tinsert(table, 2, 3, &at);
       }},
      {"hand out", {{7, 1, 2}}, [&] { ox_tgetForUpdate(table, 1); }},
      {"announce", {{7, 5, 1}}, [&] { ox_tupd(table, 5); }},
      {"replace", {{7, 1, 2}}, [&] { ox_tput(table, 1, "abc"); }},
      {"walk to the end and back",
       {{7, 4, 5}, {7, 5, 1}, {7, 4, 5}},
       [&] {
         TableIterator at;
         EXPECT_EQ(ox_tIterInitUpd_R(&at, table, 6), nullptr);
         EXPECT_EQ(ox_tIterInitUpd_R(&at, table, 4), ox_tget(table, 4));
         EXPECT_EQ(ox_tIterNextUpd_R(&at, table), ox_tget(table, 5));
         EXPECT_EQ(ox_tIterNextUpd_R(&at, table), nullptr);
         EXPECT_EQ(ox_tIterPrevUpd_R(&at, table), ox_tget(table, 4));
       }},
      {"delete", {{5, 2, 0}}, [&] { ox_tdel(table, 2, 1); }},
      {"delete several", {{10, 0, 0}}, [&] { ox_tdel(table, 2, 3); }},
      {"delete the only line", {{10, 0, 0}}, [&] { ox_tdel(table, 1, 1); }},
      {"refresh", {{kLinesGoSoon, 0, 0}, {10, 0, 0}}, [&] { ox_tRefreshFlat(table); }},
      {"append several", {{10, 0, 0}}, [&] { ox_tnewNoIdxUpdNoShareCheck(table, 2); }},
      {"refresh unchecked",
       {{kLinesGoSoon, 0, 0}, {10, 0, 0}},
       [&] { ox_tRefreshFlatNoCheck(table); }},
      {"read what is gone", {}, [&] { EXPECT_EQ(ox_tgetForUpdate(table, 1), nullptr); }},
      {"release the lines", {{kLinesGoSoon, 0, 0}, {10, 0, 0}}, [&] { ox_tFreeBody(table); }},
      {"clear", {{kLinesGoSoon, 0, 0}, {8, 0, 0}, {10, 0, 0}}, [&] { ox_tclear(table); }},
      {"look at another thread's",
       {{kTableUsed, 0, 0}, {kTableUsed, 0, 0}},
       [&] {
         table->owner = ~0ull;
         ox_tget(table, 1);
         ox_tgetForUpdate(table, 1);
         table->owner = 0;
       }},
      {"delete", {{9, 0, 0}}, [&] { ox_tDeleteContents(table); }},
      {"fill anew", {}, [&] { ox_tappend(table, nullptr); }},
  };
  for (const auto& [what, logged, work] : steps) {
    changes.clear();
    work();
    EXPECT_EQ(changes, logged) << what;
  }
}

TEST(TableChangeLog, NamesNoDeletionThatFailed) {
  Model model;
  model.append(10);
  watch(&model.table);
  const RaisedError error = error_of([&] {
    const ScarceMemory none(0);
    ox_tdel(&model.table, 5, 1);
  });
  EXPECT_EQ(error.id, u"TSV_LIN_ALLOC_FAILED");
  EXPECT_THAT(changes, testing::IsEmpty());
  model.check();
}

TEST(TableChangeLog, LetsACopyFollow) {
  Model model, copy;
  watch(&model.table);
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    const u32 count = model.table.line_count;
    const u32 line = 1 + random() % (count + 1);
    changes.clear();
    switch (random() % 4) {
      case 0:
        model.append(2);
        break;
      case 1:
        model.insert(line, 1);
        break;
      case 2:
        if (line <= count && count > 1) model.remove(line, 1);
        break;
      default:
        if (line <= count) number(ox_tgetForUpdate(&model.table, line)) = model.rows[line - 1] = 7;
    }
    for (const auto& [change, at, value] : changes) {
      void* source = nullptr;
      void* target = nullptr;
      ASSERT_EQ(ox_tLineAccess(&model.table, change, value, &source), 0);
      ASSERT_EQ(ox_tOp(&copy.table, change, at, &target), 0);
      ASSERT_EQ(source == nullptr, target == nullptr);
      if (target != nullptr) number(target) = number(source);
    }
    copy.rows = model.rows;
    ASSERT_NO_FATAL_FAILURE(copy.check());
  }
}

TEST(TableChangeLog, RefusesToPlayBackWhatDoesNotFit) {
  Model model;
  for (const u32 change : {5, 6, 7, 11}) EXPECT_EQ(ox_tOp(&model.table, change, 2, nullptr), -1);
  for (const u32 change : {2, 3, 9, 10}) EXPECT_EQ(ox_tOp(&model.table, change, 2, nullptr), 0);
  void* address = nullptr;
  for (const u32 change : {4, 6, 7}) {
    EXPECT_EQ(ox_tLineAccess(&model.table, change, 0, &address), -1);
  }
  EXPECT_EQ(ox_tLineAccess(&model.table, 7, 9, &address), 1);
  EXPECT_EQ(ox_tLineAccess(&model.table, 4, 9, &address), 0);
  EXPECT_EQ(address, nullptr);
}

}  // namespace table_operations_test
