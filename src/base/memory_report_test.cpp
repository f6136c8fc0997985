#include "base/memory_report.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/address_space.h"
#include "base/memory_block_registry.h"
#include "base/memory_map_report.h"
#include "base/test_output.h"
#include "platform/memory.h"
#include "platform/platform.h"

using testing::HasSubstr;

namespace {

u64 address_of(const void* pointer) { return reinterpret_cast<u64>(pointer); }

u64 heap_used;

}  // namespace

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
                           "Kernel Memory Total   ", "Total heap size   ", "|base_tests          |",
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
  EXPECT_EQ(kernel.first / 2, (kernel.second + kernel.third) / 2);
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

TEST(MemoryBlockRegistry, KeepsBlocksInOrder) {
  EXPECT_EQ(written_by([](std::FILE* s) { EXPECT_EQ(NTMemBlockDump(s), MEM_BLOCK_NONE); }), "");
  u64 size;
  u32 kind, key;
  EXPECT_EQ(NTMemBlockFind(100, &size, &kind, &key), MEM_BLOCK_NONE);
  for (u64 address : {0x300000, 0x100000, 0x200000}) {
    EXPECT_EQ(NTMemBlockAdd(address, 2048, MEM_BLOCK_SHARED, 7), MEM_BLOCK_OK);
  }
  EXPECT_EQ(NTMemBlockAdd(0x200000, 1, MEM_BLOCK_EXTENDED, 7), MEM_BLOCK_NOT_ADDED);
  EXPECT_THAT(written_by(NTMemBlockDump),
              HasSubstr("|0000000000100000|               2 K|    1|    7|\n"
                        "|0000000000200000|               2 K|    1|    7|\n"
                        "|0000000000300000|"));
  VEM_UC label[40];
  EXPECT_EQ(NTMemBlockDescribe(0x2007FF, label), 1);
  EXPECT_EQ(std::u16string(label), u"SHM[ 7 ]");
  EXPECT_EQ(NTMemBlockDescribe(0x200800, label), 0);
  EXPECT_EQ(NTMemBlockRemove(0x200000), MEM_BLOCK_OK);
  EXPECT_EQ(NTMemBlockRemove(0x200000), MEM_BLOCK_UNKNOWN);
  EXPECT_EQ(NTMemBlockFind(0x200000, &size, &kind, &key), MEM_BLOCK_UNKNOWN);
  EXPECT_EQ(NTMemBlocksClear(), MEM_BLOCK_OK);
  EXPECT_EQ(NTMemBlockRemove(0x100000), MEM_BLOCK_UNKNOWN);
}

TEST(AddressSpace, FindsRoomBetweenRegions) {
  const u64 page = platform::page_size();
  void* const block = platform::reserve_memory(3 * page);
  const u64 begin = address_of(block);
  EXPECT_TRUE(platform::release_memory(static_cast<u8*>(block) + page, page));  // a hole
  EXPECT_EQ(NTFindFreeRange(begin, page, 0), begin + page);
  EXPECT_EQ(NTFindFreeRange(begin + 2 * page, page, 1), begin + page);
  EXPECT_GT(NTFindFreeRange(begin, 2 * page, 0), begin + 2 * page);
  EXPECT_EQ(NTFindFreeRange(0, kHighestAddress, 0), 0u);
  EXPECT_EQ(NTFindFreeRange(0, page, 2), 0u);
  EXPECT_EQ(NTPageRound(page, 1), 2 * page);
  EXPECT_EQ(NTPageRound(page + 1, 0), page);
  platform::release_memory(block, 3 * page);
}

TEST(AddressSpace, Reports) {
  static const int constant = 5;
  ASSERT_EQ(NTModulesLoad(), 1);
  VEM_UC label[kMemoryLabel];
  EXPECT_EQ(NTModuleDescribe(address_of(&constant), label), 1);
  EXPECT_EQ(std::u16string(label), u"IMAGE[ base_tests (.rodata) ]");

  const std::string all = written_by(NTVmDumpAll);
  EXPECT_THAT(all, HasSubstr("|Address         |Size              |State     |"));
  EXPECT_THAT(all, HasSubstr("IMAGE[ base_tests "));
  const std::string range =
      written_by([](std::FILE* stream) { NTVmDumpRange(stream, address_of(&constant), 1); });
  EXPECT_THAT(range, HasSubstr("|Committed |Image     |R         |IMAGE[ base_tests"));
  EXPECT_EQ(std::count(range.begin(), range.end(), '\n'), 7);
}

TEST(AddressSpace, FindsTheHeaderOfAWindowsProgram) {
  u8 image[200] = "MZ";
  image[60] = 100;
  EXPECT_EQ(NTPeOptionalHeader(image), nullptr);
  std::memcpy(image + 100, "PE\0\0", 4);
  EXPECT_EQ(NTPeOptionalHeader(image), image + 124);
  EXPECT_EQ(NTPeOptionalHeader(image + 1), image + 21);
}
