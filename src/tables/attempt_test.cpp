#include "tables/attempt.h"

#include <gtest/gtest.h>

#include "tables/raised_error.h"
#include "tables/scarce_memory.h"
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

}  // namespace attempt_test
