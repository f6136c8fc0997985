#include "base/memory_block_registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "platform/failing_allocations.h"
#include "text/test_output.h"

namespace memory_block_registry_test {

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
              testing::HasSubstr("|0000000000100000|               2 K|    1|    7|\n"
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

TEST(MemoryBlockRegistry, SurvivesEachFailingAllocation) {
  const auto road = [] {
    const i32 code = NTMemBlockAdd(0x100000, 1, MEM_BLOCK_SHARED, 7);
    NTMemBlocksClear();
    return code;
  };
  EXPECT_TRUE(survives_failing_allocations(road, MEM_BLOCK_OK, {MEM_BLOCK_NOT_ADDED}));
}

}  // namespace memory_block_registry_test
