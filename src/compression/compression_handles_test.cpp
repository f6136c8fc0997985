#include "compression/compression_handles.h"

#include <gtest/gtest.h>

#include <thread>

#include "compression/test_streams.h"
#include "platform/failing_allocations.h"

namespace compression_handles_test {

TEST(CompressionHandlesTest, ThereAreFiveHundred) {
  i32 handle;
  for (i32 expected = 300; expected < 800; expected++) {
    ASSERT_EQ(CsRGetHandle(&handle), CS_OK);
    ASSERT_EQ(handle, expected);
  }
  EXPECT_EQ(CsRGetHandle(&handle), CS_NO_HANDLE);
  EXPECT_FALSE(CsRHandleValid(handle));
  CsRFreeHandle(450);
  u8 head[CS_HEAD_SIZE] = {};
  for (const i32 invalid : {299, 450, 800}) {
    CsRFreeHandle(invalid);
    EXPECT_EQ(CsRInitCompress(invalid, head, 1, CS_LZH), CS_INVALID_HANDLE);
    EXPECT_EQ(CsRInitDecompress(invalid, head), CS_INVALID_HANDLE);
  }
  EXPECT_EQ(CsRAllocHandle(), 450);
  CsRFreeAll();
  EXPECT_FALSE(CsRHandleValid(799));
}

TEST(CompressionHandlesTest, TheThirdKeepsItsAreaFromItsTenthUse) {
  CsRResetStatistics();
  CsRFreeIdleWorkAreas();
  const i64 at_first = heap_blocks_in_use();
  {
    const CompressionHandle first, second;
    for (int use = 1; use <= 10; use++) {
      CsRFreeHandle(CsRAllocHandle());
      EXPECT_EQ(heap_blocks_in_use() - at_first, use < 10 ? 2 : 3) << use;
    }
  }
  EXPECT_EQ(heap_blocks_in_use() - at_first, 3);
  CsRFreeIdleWorkAreas();
  EXPECT_EQ(heap_blocks_in_use(), at_first);
}

TEST(CompressionHandlesTest, WithoutMemoryTheSlotStaysFree) {
  CsRFreeIdleWorkAreas();
  {
    const FailingAllocation failing(1);
    EXPECT_EQ(CsRAllocHandle(), CS_NO_HANDLE);
  }
  EXPECT_EQ(CompressionHandle().get(), CS_FIRST_HANDLE);
}

TEST(CompressionHandlesTest, ThreadsShareThePool) {
  std::vector<std::jthread> threads;
  for (u32 seed = 0; seed < 6; seed++) {
    threads.emplace_back([seed] {
      const Bytes text = sample_text(600, seed);
      for (int round = 0; round < 30; round++) {
        const i32 extra = CsRAllocHandle();  // without the compressor lock
        const Bytes stream = compressed(text, seed % 2 == 0 ? CS_LZH : CS_LZC, {200, 200}).bytes;
        CsRFreeHandle(extra);
        EXPECT_EQ(decompressed(stream, {200, 200}).bytes, text);
      }
    });
  }
}

}  // namespace compression_handles_test
