#include "compression/compressed_streams.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "compression/compression_debug.h"
#include "compression/test_lines.h"
#include "compression/test_streams.h"

namespace compressed_streams_test {

TEST(CompressedStreamsTest, WritesAndChecksTheHead) {
  const CompressionHandle handle;
  Bytes head(CS_HEAD_SIZE);
  EXPECT_EQ(CsRInitCompress(handle.get(), head.data(), 0x01020304, CS_LZC), CS_OK);
  EXPECT_EQ(head, (Bytes{4, 3, 2, 1, 0x11, 0x1F, 0x9D, 0x8D}));
  EXPECT_EQ(CsRInitDecompress(handle.get(), head.data()), CS_OK);
  EXPECT_EQ(CsRInitCompress(handle.get(), head.data(), 5, CS_LZH | 0x70), CS_OK);
  EXPECT_EQ(head, (Bytes{5, 0, 0, 0, 0x12, 0x1F, 0x9D, 7}));
  EXPECT_EQ(CsRInitDecompress(handle.get(), head.data()), CS_OK);
  i32 read, written;
  EXPECT_EQ(CsRDecompress(handle.get(), nullptr, 0, nullptr, 0, 0, &read, &written),
            CS_NOTHING_TO_DO);

  EXPECT_EQ(CsRInitCompress(handle.get(), head.data(), i64{1} << 31, CS_LZH), CS_BAD_LENGTH);
  EXPECT_EQ(CsRInitCompress(handle.get(), head.data(), 5, 4), CS_UNKNOWN_ALGORITHM);
  EXPECT_EQ(CsRCompress(handle.get(), 5, nullptr, 0, head.data(), 7, 3, &read, &written),
            CS_OUTPUT_TOO_SMALL);
  EXPECT_EQ(decompressed({5, 0, 0, 0, 0x12, 0x1F, 0x9D}).result, CS_INPUT_TOO_SMALL);
  EXPECT_EQ(decompressed({5, 0, 0, 0, 0x12, 0x1F, 0x9C, 2}).result, CS_BAD_MAGIC);
  EXPECT_EQ(decompressed({5, 0, 0, 0, 0x13, 0x1F, 0x9D, 2}).result, CS_UNKNOWN_ALGORITHM);
  EXPECT_EQ(decompressed({0, 0, 0, 0x80, 0x12, 0x1F, 0x9D, 2}).result, CS_BAD_LENGTH);
}

TEST(CompressedStreamsTest, OnlyItsOwnStreamCanBeContinued) {
  u8 head[CS_HEAD_SIZE], out[16];
  i32 read, written;
  EXPECT_EQ(CsRInitCompress(CompressionHandle().get(), head, 5, CS_LZH), CS_OK);
  const CompressionHandle handle;
  EXPECT_EQ(CsRCompress(handle.get(), 5, head, 5, out, 16, 0, &read, &written),
            CS_UNKNOWN_ALGORITHM);
  EXPECT_EQ(CsRInitCompress(handle.get(), head, 5, CS_LZH), CS_OK);
  EXPECT_EQ(CsRDecompress(handle.get(), head, 5, out, 16, 0, &read, &written),
            CS_UNKNOWN_ALGORITHM);
}

TEST(CompressionDebugTest, BothDirectionsTellTheSameChecksums) {
  CsRSetDebug(CS_DEBUG_TRACE | CS_DEBUG_EARLY_TEST, collect_line);
  const Bytes text = sample_text(9000);
  for (const i32 algorithm : {CS_LZC, CS_LZH}) {
    collected_lines.clear();
    const Bytes stream = compressed(text, algorithm, {2000, 1500}).bytes;
    EXPECT_EQ(decompressed(stream).bytes, text);
    for (const char* name : {"Compress", "Decompress"}) {
      char lines[200];
      std::snprintf(lines, sizeof lines,
                    "<<CsR%s: end of stream: original CRC = %8lx (pos 9000)\n"
                    "%*scompress CRC = %8lx (pos %zu)\n",
                    name, crc32(0, text.data(), 9000), int(22 + std::strlen(name)), "",
                    crc32(0, stream.data(), uInt(stream.size())), stream.size());
      EXPECT_NE(collected_lines.find(lines), std::string::npos) << lines << collected_lines;
    }
    EXPECT_NE(collected_lines.find("    early decompress: rc = 3\n"), std::string::npos);
    EXPECT_EQ(collected_lines.find("ERROR"), std::string::npos);
  }
  // The second handle also comes back from a stream that is given up.
  u8 head[CS_HEAD_SIZE];
  EXPECT_EQ(CsRInitCompress(CompressionHandle().get(), head, 5, CS_LZH), CS_OK);
  EXPECT_FALSE(CsRHandleValid(CS_FIRST_HANDLE + 1));
  CsRSetDebug(0, nullptr);
}

TEST(CompressionDebugTest, DumpsKeepTheirColumns) {
  CsRSetDebug(CS_DEBUG_DUMP, collect_line);
  collected_lines.clear();
  CsRTraceBuffer(Bytes{'a', 'b', 'c', 'd', 'e', 'f', 0, 200}, 34);
  EXPECT_EQ(collected_lines,
            "        20 |                               61 6263646566 |               abcdef\n"
            "        40 | 00c8                                        | ..\n");

  const Bytes stream = compressed({'a', 'b', 'c'}, CS_LZC).bytes;
  EXPECT_EQ(CsRHeadVersion(stream.data()), 1);
  decompressed(stream);
  for (const char* dump : {"    compr: original data: len = 3\n         0 | 616263 ",
                           "    decompr: original data: len = 3\n         0 | 616263 ",
                           "         0 | 0300000011 1f9d8d"}) {
    EXPECT_NE(collected_lines.find(dump), std::string::npos) << dump << collected_lines;
  }
  CsRSetDebug(0, nullptr);
}

}  // namespace compressed_streams_test
