#include <gtest/gtest.h>
#include <zlib.h>

#include "compression/compression_debug.h"
#include "compression/huffman_lengths.h"
#include "compression/lzh_block_writer.h"
#include "compression/test_streams.h"

namespace lzh_encoder_test {

struct LzhEncoderTest : testing::Test {
  LzhEncoderTest() { CsRSetDebug(8, nullptr); }  // no random bits
  ~LzhEncoderTest() { CsRSetDebug(0, nullptr); }
};

struct Inflated {
  Bytes text;
  std::vector<u32> block_ends;
};

Inflated inflated_by_zlib(Bytes stream) {
  z_stream z = {};
  inflateInit2(&z, -14);
  const int prefix_bits = 2 + stream[CS_HEAD_SIZE] % 4;
  inflatePrime(&z, 8 - prefix_bits, stream[CS_HEAD_SIZE] >> prefix_bits);
  Inflated result = {Bytes(CsRGetHead(stream.data()) + 1), {}};
  z.next_in = stream.data() + CS_HEAD_SIZE + 1;
  z.avail_in = uInt(stream.size() - CS_HEAD_SIZE - 1);
  z.next_out = result.text.data();
  z.avail_out = uInt(result.text.size());
  int code;
  while ((code = inflate(&z, Z_BLOCK)) == Z_OK) result.block_ends.push_back(u32(z.total_out));
  EXPECT_EQ(code, Z_STREAM_END);
  EXPECT_EQ(Bytes(z.next_in, z.next_in + z.avail_in), Bytes{0});
  result.text.resize(z.total_out);
  inflateEnd(&z);
  return result;
}

TEST_F(LzhEncoderTest, ZlibAndWeReadEveryLevel) {
  CsRSetDebug(0, nullptr);
  for (i32 level = 0; level <= 10; level++) {
    for (const Bytes& text : {sample_text(70'000 + level), noise(33'000), noise(3'000, 2),
                              Bytes(65'536, 7), Bytes(level, 'x')}) {
      const Outcome stream = compressed(text, CS_LZH | level << CS_LEVEL_SHIFT);
      ASSERT_EQ(stream.result, CS_END_OF_STREAM);
      EXPECT_EQ(stream.bytes[7], level == 0 || level == 10 ? 2 : level);
      EXPECT_TRUE(inflated_by_zlib(stream.bytes).text == text) << level;
      EXPECT_TRUE(decompressed(stream.bytes).bytes == text) << level;
    }
  }
}

TEST_F(LzhEncoderTest, NeitherPiecesNorAnEarlierStreamChangeTheOutput) {
  for (const u32 size : {261, 262, 263, 32'767, 32'768, 32'769, 49'152, 90'000}) {
    const Bytes text = size % 2 == 0 ? sample_text(size) : noise(size, 3);
    const Bytes whole = compressed(text, CS_LZH).bytes;
    EXPECT_TRUE(inflated_by_zlib(whole).text == text);
    for (const Pieces pieces : {Pieces{1, 1}, {2048, 1024}, {40'000, 9}}) {
      compressed(noise(34'000 + pieces.in, 3), CS_LZH);
      EXPECT_TRUE(compressed(text, CS_LZH, pieces).bytes == whole) << size << " " << pieces.in;
    }
  }
}

TEST_F(LzhEncoderTest, WritesTheseExactStreams) {
  const auto fixed = [](u32 size) {
    return StreamBuilder(size, CS_HEAD_LZH, 2).field(0, 2).field(1, 1).field(1, 2);
  };
  EXPECT_EQ(compressed({}, CS_LZH).bytes, fixed(0).code(0, 7).field(0, 8).bytes);

  StreamBuilder run = fixed(300);
  run.code(0x30 + 'a', 8).code(0x30 + 'a', 8);
  run.code(0xC5, 8).code(0, 5);            // 258 bytes at distance 1
  run.code(17, 7).field(5, 3).code(0, 5);  // 40 more
  EXPECT_EQ(compressed(Bytes(300, 'a'), CS_LZH).bytes, run.code(0, 7).field(0, 8).bytes);

  // "abc" would match, but one byte later "bcde" does.
  const std::string text = "-abc+bcde*abcde";
  StreamBuilder lazy = fixed(15);
  for (const char c : text.substr(0, 11)) lazy.code(0x30 + c, 8);
  lazy.code(2, 7).code(4, 5).field(1, 1);
  EXPECT_EQ(compressed({text.begin(), text.end()}, CS_LZH).bytes,
            lazy.code(0, 7).field(0, 8).bytes);
}

TEST_F(LzhEncoderTest, LooksBack16122Bytes) {
  const auto size_at = [](u32 distance) {
    const Bytes piece = noise(200);
    Bytes text(distance + 300, 0);
    std::ranges::copy(piece, text.begin() + 1);
    std::ranges::copy(piece, text.begin() + 1 + distance);
    return compressed(text, CS_LZH).bytes.size();
  };
  EXPECT_LT(size_at(16'122) + 150, size_at(16'123));
}

TEST_F(LzhEncoderTest, HigherLevelsEndABlockThatHasHalvedItsInput) {
  Bytes text = noise(9'000);
  text.insert(text.begin(), 30'000, 0);
  const auto blocks = [&](i32 level) {
    return inflated_by_zlib(compressed(text, CS_LZH | level << CS_LEVEL_SHIFT).bytes).block_ends;
  };
  EXPECT_EQ(blocks(2).size(), 1u);
  EXPECT_EQ(blocks(3).size(), 2u);
}

TEST(HuffmanLengthsTest, OverLongCodesAreCutAndStayComplete) {
  u16 frequencies[19] = {1, 1};
  for (u32 i = 2; i < 19; i++) frequencies[i] = frequencies[i - 1] + frequencies[i - 2];
  for (const u32 limit : {7, 15}) {
    u8 lengths[19];
    u16 codes[19];
    EXPECT_EQ(compression::huffman_lengths(frequencies, limit, lengths), 19u);
    EXPECT_TRUE(compression::assign_codes(lengths, codes));
    EXPECT_EQ(lengths[0], limit);
    EXPECT_TRUE(std::ranges::is_sorted(lengths, std::greater()));
  }
}

}  // namespace lzh_encoder_test
