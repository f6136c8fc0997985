#include "base/guarded_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "platform/failing_allocations.h"
#include "platform/memory.h"
#include "platform/platform.h"
#include "platform/test_folder.h"

namespace guarded_memory_test {

const u64 page = platform::page_size();
const std::string number = std::to_string(platform::process_number());
const std::u16string name = u"guarded_memory_" + std::u16string(number.begin(), number.end());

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

TEST(GuardedMemory, ASharedBlockCanLiveInAFile) {
  const TestFolder folder;
  const std::filesystem::path path = folder.path / "block";
  int file = open(path.c_str(), O_RDWR | O_CREAT, 0600);
  ASSERT_EQ(pwrite(file, "old", 3, static_cast<off_t>(page)), 3);
  NTShmBlock first, second;
  ASSERT_EQ(NTShmCreate(&first, name.c_str(), 72, MEM_READ_WRITE, 0, file), SHM_OK);
  EXPECT_EQ(std::filesystem::file_size(path), 3 * page);
  EXPECT_EQ(NTShmCreate(&second, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_EXISTS);
  ASSERT_EQ(NTShmAttach(&second, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_OK);
  EXPECT_STREQ(reinterpret_cast<char*>(second.usable), "old");
  EXPECT_EQ(NTShmDetach(&first), SHM_OK);
  EXPECT_EQ(fcntl(file, F_GETFD), -1);
  ASSERT_EQ(NTShmAttach(&first, name.c_str(), 72, MEM_READ_WRITE, 0),
            SHM_OK);  // by the file's path
  std::memcpy(first.usable, "new", 3);
  EXPECT_EQ(NTShmDetach(&first), SHM_OK);
  EXPECT_EQ(NTShmDetach(&second), SHM_OK);

  file = open(path.c_str(), O_RDONLY);
  EXPECT_EQ(NTShmCreate(&first, name.c_str(), 72, MEM_READ_WRITE, 0, file), SHM_FAILED);
  EXPECT_EQ(close(file), 0);

  file = open(path.c_str(), O_RDWR);
  std::filesystem::remove(path);
  ASSERT_EQ(NTShmCreate(&first, name.c_str(), 72, MEM_READ_WRITE, 0, file), SHM_OK);
  ASSERT_EQ(NTShmAttach(&second, name.c_str(), 72, MEM_READ_ONLY, 0), SHM_OK);
  EXPECT_STREQ(reinterpret_cast<char*>(second.usable), "new");
  EXPECT_EQ(NTShmDetach(&first), SHM_OK);
  EXPECT_EQ(NTShmDetach(&second), SHM_OK);
}

TEST(GuardedMemory, TellsWhyABlockFindsNoAddresses) {
  NTShmBlock block;
  ASSERT_EQ(NTShmCreate(&block, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_OK);
  const auto map = [&block](u64 size) {
    u8 *usable, *lower, *upper;
    return NTShmMapAtFree(block.mapping, size, size, 1, &usable, &lower, &upper);
  };
  EXPECT_EQ(map(u64{1} << 62), SHM_NO_ROOM);

  u64 taken = 0;
  for (const auto& region : platform::memory_regions()) taken += region.end - region.begin;
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_AS, &before), 0);
  const rlimit tight = {taken + (u64{1} << 28), before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
  const i32 code = map(u64{1} << 30);
  setrlimit(RLIMIT_AS, &before);
  EXPECT_EQ(code, SHM_EXHAUSTED);
  EXPECT_EQ(NTShmDetach(&block), SHM_OK);
}

TEST(GuardedMemory, SharedBlocksNeedNoHeap) {
  const FailingAllocation failure(1);
  NTShmBlock block;
  ASSERT_EQ(NTShmCreate(&block, name.c_str(), 72, MEM_READ_WRITE, 0), SHM_OK);
  EXPECT_EQ(NTShmDetach(&block), SHM_OK);
  EXPECT_FALSE(failure.happened());
}

}  // namespace guarded_memory_test
