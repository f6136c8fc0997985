#include "base/guarded_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/memory.h"
#include "platform/platform.h"

namespace {

const u64 page = platform::page_size();

}  // namespace

TEST(GuardedMemoryDeathTest, PagesAroundABlockCannotBeTouched) {
  NTVmBlock block;
  u8* const usable = static_cast<u8*>(NTVmAlloc(&block, 72, MEM_READ_WRITE, 0));
  ASSERT_NE(usable, nullptr);
  EXPECT_EQ(usable, block.base + page);
  EXPECT_EQ(block.total_size, 3 * page);
  usable[0] = usable[page - 1] = 1;
  EXPECT_DEATH(static_cast<volatile u8*>(usable)[-1] = 1, "");
  EXPECT_DEATH(static_cast<volatile u8*>(usable)[page] = 1, "");

  EXPECT_NE(NTVmProtect(&block, MEM_READ_ONLY), 0);
  EXPECT_EQ(NTVmProtect(&block, MEM_READ_ONLY), 1);
  EXPECT_EQ(usable[0], 1);
  EXPECT_DEATH(static_cast<volatile u8*>(usable)[0] = 2, "");
  NTVmFree(&block);
  EXPECT_EQ(block.base, nullptr);
}

TEST(GuardedMemory, BlocksCanBeResized) {
  NTVmBlock block;
  ASSERT_NE(NTVmAlloc(&block, page, MEM_READ_WRITE, 1), nullptr);
  EXPECT_EQ(block.total_size, page);
  std::memset(block.usable, 7, page);
  const u8* const larger = static_cast<u8*>(NTVmResize(&block, 3 * page, MEM_READ_ONLY, 0));
  ASSERT_NE(larger, nullptr);
  EXPECT_EQ(larger[page - 1], 7);
  EXPECT_EQ(larger[page], 0);
  EXPECT_EQ(block.protection, MEM_READ_ONLY);
  EXPECT_EQ(NTVmResize(&block, ~u64{0}, MEM_READ_ONLY, 0), nullptr);
  EXPECT_EQ(larger[0], 7);
  NTVmFree(&block);
}

TEST(GuardedMemory, SharedBlocksLiveAsLongAsTheirUsers) {
  const std::string number = std::to_string(platform::process_number());
  const std::u16string name = u"guarded_memory_" + std::u16string(number.begin(), number.end());
  NTShmBlock first, second, third;
  EXPECT_EQ(NTShmAttach(&first, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_NOT_FOUND);
  ASSERT_EQ(NTShmCreate(&first, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_OK);
  EXPECT_EQ(NTShmCreate(&second, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_EXISTS);
  EXPECT_EQ(NTShmAttach(&second, name.c_str(), 2 * page, MEM_READ_WRITE, 0), SHM_FAILED);
  ASSERT_EQ(NTShmAttach(&second, name.c_str(), 72, MEM_READ_ONLY, 0), SHM_OK);
  first.usable[5] = 9;
  EXPECT_EQ(second.usable[5], 9);

  EXPECT_EQ(NTShmDetach(&first), SHM_OK);
  ASSERT_EQ(NTShmAttach(&third, name.c_str(), 72, MEM_READ_ONLY, 0), SHM_OK);
  EXPECT_EQ(third.usable[5], 9);
  EXPECT_EQ(NTShmDetach(&second), SHM_OK);
  EXPECT_EQ(NTShmDetach(&third), SHM_OK);
  EXPECT_EQ(NTShmAttach(&first, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_NOT_FOUND);
}
