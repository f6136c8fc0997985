#include <gtest/gtest.h>
#include <zlib.h>

#include "compression/test_streams.h"

namespace lzh_decoder_test {

Bytes deflated_by_zlib(Bytes text, int strategy, int prefix_count) {
  z_stream z = {};
  deflateInit2(&z, 6, Z_DEFLATED, -14, 5, strategy);
  deflatePrime(&z, 2 + prefix_count, prefix_count | 0x1C);
  Bytes stream = StreamBuilder(u32(text.size()), CS_HEAD_LZH, 6).bytes;
  stream.resize(2 * text.size() + 100);
  z.next_in = text.data();
  z.avail_in = uInt(text.size());
  z.next_out = stream.data() + CS_HEAD_SIZE;
  z.avail_out = uInt(stream.size() - CS_HEAD_SIZE);
  EXPECT_EQ(deflate(&z, Z_FINISH), Z_STREAM_END);
  stream.resize(CS_HEAD_SIZE + z.total_out + 1);
  deflateEnd(&z);
  return stream;
}

TEST(LzhDecoderTest, ReadsWhatZlibWritesInAnyPieces) {
  Bytes text = sample_text(140'000);
  for (u32 period = 1; period < 20; period++) {
    for (u32 i = 0; i < 100; i++) text.push_back(u8(period + i % period));
  }
  int prefix_count = 0;
  for (const int strategy : {Z_DEFAULT_STRATEGY, Z_FIXED, Z_HUFFMAN_ONLY, Z_RLE}) {
    const Bytes stream = deflated_by_zlib(text, strategy, prefix_count++);
    for (const Pieces pieces : {Pieces{}, {1, 300}, {9, 7}, {1024, 2048}}) {
      const Outcome outcome = decompressed(stream, pieces);
      EXPECT_EQ(outcome.result, CS_END_OF_STREAM) << strategy << " " << pieces.in;
      EXPECT_TRUE(outcome.bytes == text);
    }
  }
}

StreamBuilder block(u32 type, u32 length = 4) {
  return StreamBuilder(length, CS_HEAD_LZH, 2).field(0, 2).field(1, 1).field(type, 2);
}
StreamBuilder after_a(u32 length = 4) { return block(1, length).code(0x30 + 'a', 8); }

// A dynamic block whose header's code has these lengths for the symbols 16, 17, 18 and 0.
StreamBuilder dynamic(std::initializer_list<u32> lengths) {
  StreamBuilder stream = block(2).field(0, 5).field(0, 5).field(0, 4);
  for (const u32 length : lengths) stream.field(length, 3);
  return stream;
}

TEST(LzhDecoderTest, TellsWhatIsWrong) {
  const struct {
    const char* what;
    StreamBuilder stream;
    i32 result;
  } cases[] = {
      {"nothing", after_a().code(1, 7).code(0, 5).code(0, 7), CS_END_OF_STREAM},
      {"stored", block(0), CS_BAD_BLOCK_TYPE},
      {"type 3", block(3), CS_BAD_BLOCK_TYPE},
      {"too short", after_a().code(0, 7), CS_BAD_DATA},
      {"too long", after_a(3).code(1, 7).code(0, 5).code(0, 7), CS_BAD_DATA},
      {"before the start", after_a().code(1, 7).code(1, 5), CS_INVALID_CODE},
      {"distance 30", after_a().code(1, 7).code(30, 5), CS_INVALID_CODE},
      {"length 286", after_a().code(0xC6, 8), CS_INVALID_CODE},
      {"287 literals", block(2).field(30, 5).field(0, 9), CS_TOO_MANY_CODES},
      {"31 distances", block(2).field(0, 5).field(30, 9), CS_TOO_MANY_CODES},
      {"no code", dynamic({0, 0, 0, 0}), CS_BAD_DATA},
      {"incomplete", dynamic({1, 2, 0, 0}), CS_BAD_DATA},
      {"over-subscribed", dynamic({1, 1, 1, 0}), CS_BAD_DATA},
      {"repeat of nothing", dynamic({1, 0, 1, 0}).code(0, 1).field(0, 2), CS_INVALID_CODE},
      {"run too long", dynamic({1, 0, 1, 0}).field(0xFFFF, 16), CS_INVALID_CODE},
      {"no literals", dynamic({1, 0, 1, 0}).field(0xFF, 8).code(1, 1).field(109, 7), CS_BAD_DATA},
      {"16385 back is 1 back", after_a().code(1, 7).code(28, 5).field(0, 13).code(0, 7),
       CS_END_OF_STREAM},
  };
  for (const auto& [what, stream, result] : cases) {
    for (const Pieces pieces : {Pieces{}, {1, 1}}) {
      const Outcome outcome = decompressed(stream.bytes, pieces);
      EXPECT_EQ(outcome.result, result) << what;
      EXPECT_LE(i32(outcome.bytes.size()), CsRGetHead(stream.bytes.data())) << what;
    }
  }
}

TEST(LzhDecoderTest, AStreamCutAnywhereAsksForMore) {
  const Bytes text = sample_text(1500);
  Bytes stream = compressed(text, CS_LZH).bytes;
  stream.pop_back();  // the closing zero carries nothing
  for (stream.pop_back(); stream.size() >= CS_HEAD_SIZE; stream.pop_back()) {
    const Outcome outcome = decompressed(stream, {1000, 2000});
    ASSERT_EQ(outcome.result, CS_INPUT_USED) << stream.size();
    ASSERT_TRUE(std::equal(outcome.bytes.begin(), outcome.bytes.end(), text.begin()));
  }
}

}  // namespace lzh_decoder_test
