#include "tables/table_api.h"
#include "platform/failing_allocations.h"
#include "tables/runtime_error.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "text/formatted_text.h"

namespace table_api_test {

TEST(TableApi, KeepsWhatAProgramWrites) {
  ITAB_H table = ItCreateU(u"T", 20, 0, 0);
  for (u32 i = 1; i <= 1000; ++i) std::memcpy(ItAppLineU(table), &i, sizeof i);
  EXPECT_EQ(ItFillU(table), 1000u);
  EXPECT_EQ(ItLengU(table), 20u);
  for (u32 i = 1; i <= 1000; ++i) EXPECT_EQ(std::memcmp(ItGetLineU(table, i), &i, sizeof i), 0);

  char line[20] = "replaced";
  EXPECT_EQ(ItPutLineU(table, 3, line), 0);
  std::memset(line, 0, sizeof line);
  EXPECT_EQ(ItCpyLineU(table, 3, line), 0);
  EXPECT_STREQ(line, "replaced");
  EXPECT_EQ(ItCpyLineU(table, 3, ItGetLineU(table, 3)), 0);
  EXPECT_EQ(ItCpyLineU(table, 1001, line), -1);
  EXPECT_EQ(ItPutLineU(table, 0, line), -1);

  EXPECT_EQ(ItInsLineU(table, 1002), nullptr);
  const void* last = ItInsLineU(table, 1001);
  EXPECT_EQ(last, ItGetLineU(table, 1001));
  EXPECT_EQ(ItDelLineU(table, 0), 1);
  EXPECT_EQ(ItDelLineU(table, 1), 0);
  EXPECT_STREQ(static_cast<char*>(ItGetLineU(table, 2)), "replaced");

  EXPECT_EQ(ItFreeU(table), 0);
  EXPECT_EQ(ItFillU(table), 0u);
  EXPECT_NE(ItAppLineU(table), nullptr);
  EXPECT_EQ(ItDeleteU(table), 0);
}

TEST(TableApi, KeepsTheCallersDataWithATable) {
  ITAB_H table = ItCreateU(u"T", 20, 0, 0);
  int data = 0;
  void* user = &data;
  EXPECT_EQ(ItUserDataU(table, &user), 0);
  EXPECT_EQ(user, nullptr);
  ItRegTableU(table, u"name", &data);
  EXPECT_EQ(ItUserDataU(table, &user), 0);
  EXPECT_EQ(user, &data);
  EXPECT_EQ(ItUserDataU(table, nullptr), 0);
  ItDeleteU(table);
}

TEST(TableApi, TakesNoTableForAnEmptyOne) {
  char line[1] = {};
  void* user = line;
  EXPECT_EQ(ItFillU(nullptr), 0u);
  EXPECT_EQ(ItLengU(nullptr), 0u);
  EXPECT_EQ(ItGetLineU(nullptr, 1), nullptr);
  EXPECT_EQ(ItGupLineU(nullptr, 1), nullptr);
  EXPECT_EQ(ItInsLineU(nullptr, 1), nullptr);
  EXPECT_EQ(ItAppLineU(nullptr), nullptr);
  EXPECT_EQ(ItCpyLineU(nullptr, 1, line), -1);
  EXPECT_EQ(ItPutLineU(nullptr, 1, line), -1);
  EXPECT_EQ(ItDelLineU(nullptr, 1), 1);
  EXPECT_EQ(ItFreeU(nullptr), 0);
  EXPECT_EQ(ItDeleteU(nullptr), 0);
  EXPECT_EQ(ItRegTableU(nullptr, u"", line), 0);
  EXPECT_EQ(ItUserDataU(nullptr, &user), 0);
  EXPECT_EQ(user, nullptr);
}

std::u16string traced;

void keep_trace(const VEM_UC* format, ...) {
  VEM_UC text[200];
  va_list values;
  va_start(values, format);
  vsprintfU16(text, format, values);
  va_end(values);
  traced += text;
}

TEST(TableApi, TracesTheLifeOfATable) {
  ox_tSetTraceHook(keep_trace);
  ITAB_H table = ItCreateU(u"FLIGHTS", 20, 7, 8);
  ItFreeU(table);
  ItDeleteU(table);
  ox_tSetTraceHook(nullptr);
  ItDeleteU(ItCreateU(u"UNSEEN", 20, 7, 8));

  VEM_UC handle[20];
  sprintfU16(handle, u"%p", table);
  const std::u16string address = handle;
  EXPECT_EQ(traced,
            u"\n >> ItCreate\n    name    = FLIGHTS\n    leng    = 20\n    occured = 7\n"
            u"    memo    = 8\n    TABH    = " +
                address +
                u"\n << ItCreate\n"
                u"\n >> ItFree    TABH = " +
                address + u"\n << ItFree    TABH = " + address +
                u"\n"
                u"\n >> ItDelete\n    TABH     = " +
                address + u"\n << ItDelete\n");
}

TEST(TableApi, SurvivesEachFailingAllocation) {
  enum Outcome { kDone, kNoTable, kRaised };
  ox_zenukSetHandler([](const VEM_UC*, const VEM_UC*, u32, const VEM_UC*, const VEM_UC* const*,
                        u32) { throw kRaised; });
  const auto road = [] {
    const ITAB_H table = ItCreateU(u"T", 8, 0, 0);
    if (table == nullptr) return kNoTable;
    Outcome outcome = kDone;
    try {
      ItRegTableU(table, u"T", nullptr);
      for (u32 i = 0; i < 100; ++i) ItAppLineU(table);
      for (u32 i = 0; i < 4200; ++i) ItInsLineU(table, ItFillU(table));  // through both indexes
      ItDelLineU(table, 7);
    } catch (const Outcome raised) {
      outcome = raised;
    }
    ItDeleteU(table);
    return outcome;
  };
  EXPECT_TRUE(survives_failing_allocations(road, kDone, {kNoTable, kRaised}));
  ox_zenukSetHandler(nullptr);
}

}  // namespace table_api_test
