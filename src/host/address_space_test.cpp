#include "host/address_space.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "host/memory_map_report.h"
#include "platform/memory.h"
#include "text/test_output.h"

namespace address_space_test {

using testing::HasSubstr;

u64 address_of(const void* pointer) { return reinterpret_cast<u64>(pointer); }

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
  EXPECT_EQ(std::u16string(label), u"IMAGE[ host_tests (.rodata) ]");

  const std::string all = written_by(NTVmDumpAll);
  EXPECT_THAT(all, HasSubstr("|Address         |Size              |State     |"));
  EXPECT_THAT(all, HasSubstr("IMAGE[ host_tests "));
  const std::string range =
      written_by([](std::FILE* stream) { NTVmDumpRange(stream, address_of(&constant), 1); });
  EXPECT_THAT(range, HasSubstr("|Committed |Image     |R         |IMAGE[ host_tests"));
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

TEST(AddressSpace, AHeapEntryEndsWithItsPage) {
  const u64 page = platform::page_size();
  HeapEntry entry = {.address = page + 16, .data_size = 8, .committed = page, .uncommitted = page};
  EXPECT_EQ(NTHeapEntryEnd(entry), 2 * page);
  entry.is_region = true;
  EXPECT_EQ(NTHeapEntryEnd(entry), 4 * page);
}

}  // namespace address_space_test
