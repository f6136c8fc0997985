#include "tables/attempt.h"

#include <gtest/gtest.h>

#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
#include "tables/table_operations.h"
#include "zop/tables.h"

namespace attempt_test {

TEST(Attempt, ARuntimeErrorFailsOnlyTheWorkInside) {
  const ITAB_H table = ItCreateU(u"T", 8, 0, 0);
  const auto append = [&] { ItAppLineU(table); };
  {
    const ScarceMemory memory(0);
    EXPECT_EQ(error_of([&] { EXPECT_FALSE(tables::attempt(append)); }).id, u"");
    EXPECT_EQ(error_of(append).id, u"SYSTEM_NO_ROLL");
  }
  EXPECT_TRUE(tables::attempt(append));
  EXPECT_EQ(ItFillU(table), 1u);
  ItDeleteU(table);
}

TEST(Attempt, ALargeTableKeepsItsLinesWhenItsIndexHasNoMemory) {
  constexpr u32 kLines = 128 * 128 - 1;  // the tree is about to need a further level
  const ITAB_H table = ItCreateU(u"T", sizeof(u32), 0, 0);
  ox_tnewNoIdxUpd(table, 2 * kLines);  // so that only the index will ask for memory
  ox_tdel(table, kLines + 1, kLines);
  *static_cast<u32*>(ItGupLineU(table, kLines)) = 7;
  ItInsLineU(table, 1);

  for (const bool inserts : {true, false}) {
    u32 failures = 0;
    for (u32 i = 0; i < 8000; ++i) {
      const u32 lines = ItFillU(table);
      const u32 line = 1 + i * 131 % (lines - 1);
      const auto change = [&] {
        inserts ? (void)ItInsLineU(table, line) : (void)ItDelLineU(table, line);
      };
      if (const ScarceMemory none(0); !tables::attempt_keeping_lines(change)) ++failures;
      if (ItFillU(table) == lines) change();
      ASSERT_EQ(ItFillU(table), inserts ? lines + 1 : lines - 1);
    }
    EXPECT_GT(failures, 0u);
  }
  EXPECT_EQ(*static_cast<u32*>(ItGetLineU(table, kLines + 1)), 7u);
  ItDeleteU(table);
}

}  // namespace attempt_test
