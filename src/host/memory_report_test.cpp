#include "host/memory_report.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "platform/platform.h"
#include "text/test_output.h"

namespace memory_report_test {

using testing::HasSubstr;

u64 heap_used;

TEST(MemoryReport, TellsWhenTheHeapHasGrown) {
  constexpr u64 kGigabyte = u64{1} << 30;
  heap_used = 6 * kGigabyte;
  platform::services.heap_figures = [] { return platform::HeapFigures{7 * kGigabyte, heap_used}; };
  u32 total, region, uncommitted, busy, moveable, dde_shared;
  EXPECT_EQ(NTHeapSummary(&total, &region, &uncommitted, &busy, &moveable, &dde_shared), 1);
  EXPECT_EQ(busy, 0xFFFFFFFFu);
  EXPECT_EQ(NTHeapCheck(), 0);  // without a snapshot a megabyte is allowed

  const std::string report = written_by([](std::FILE* stream) {
    NTHeapSnapshot(stream, 1000);
    heap_used += 1000;
    EXPECT_EQ(NTHeapCheck(), 1);
    heap_used += 1;
    EXPECT_EQ(NTHeapCheck(), 0);
  });
  EXPECT_THAT(report, HasSubstr("HEAP exhausted\n"));
  EXPECT_THAT(report, HasSubstr("Old Heap Size   : 6442450944 Bytes "));
  EXPECT_THAT(report, HasSubstr("Max. Difference :       1000 Bytes\n\n\nHeap - Information\n"));
}

TEST(MemoryReport, Diagnostic) {
  const std::string report = written_by(NTMemDiagnostic);
  for (const char* part : {"* Memory diagnostic    ", "Operating System          : NT 5.2, Build ",
                           "Kernel Memory Total   ", "Total heap size   ", "|host_tests          |",
                           "|    |Sum                 |           |"}) {
    EXPECT_THAT(report, HasSubstr(part));
  }
}

TEST(MemoryReport, FiguresOfTheSystem) {
  NTPerfFigures figures[4];
  EXPECT_EQ(NTPdhGetTaskManager(figures), 0);
  const auto& [totals, commit, physical, kernel] = figures;
  EXPECT_GE(totals.second, totals.first);
  EXPECT_GE(commit.third, commit.first);
  EXPECT_GT(physical.first, physical.second);
  EXPECT_EQ(kernel.first, kernel.second + kernel.third);
  EXPECT_EQ(NTMemoryLimitMB(), std::min(physical.first / 1024, commit.second / 2048));
  u32 own = 0;
  EXPECT_EQ(NTPdhGetPrivate(&own), 0);
  EXPECT_GT(own, 0u);
  const NTCpuFigures* const processors = NTPdhGetCpu();
  EXPECT_GE(processors->sum, 0);
  EXPECT_LE(processors->sum, 100);
}

TEST(MemoryReport, DefaultsOfMemoryParameters) {
  const u32 physical = NTPhysMemoryMB();
  ASSERT_GT(physical, 1000u);
  const struct {
    const VEM_UC* value;
    const VEM_UC* name;
    u32 expected;
  } cases[] = {
      {nullptr, u"em/initial_size_MB", physical},
      {u"50%", u"EM/initial_size_MB", physical / 2},
      {u"1%", u"em/initial_size_MB", physical * 5 / 100},
      {u"10", u"em/initial_size_MB", 30},
      {u"99999999999", u"em/initial_size_MB", 2 * physical},
      {u"128", u"rdisp/pg_shm", 1200},
      {u"1000", u"rdisp/pg_shm", 7800},
      {u"128", u"rdisp/roll_shm", 1024},
      {u"128", u"rdisp/pg_maxfs", 32768},
      {u"128", u"em/global_area_MB", 96},
  };
  VEM_UC text[20];
  for (const auto& c : cases) {
    EXPECT_EQ(NTMemProfileDefault(c.value, c.name, text), 1);
    const std::string expected = std::to_string(c.expected);
    EXPECT_EQ(std::u16string(text), std::u16string(expected.begin(), expected.end()));
  }
  EXPECT_EQ(NTMemProfileDefault(nullptr, u"other", text), 0);
}

}  // namespace memory_report_test
