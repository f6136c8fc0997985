#include <gtest/gtest.h>

#include "compression/test_streams.h"

namespace lzc_codec_test {

StreamBuilder codes(u32 length, std::initializer_list<u32> values, u8 parameter = 0x8D) {
  StreamBuilder stream(length, CS_HEAD_LZC, parameter);
  for (const u32 value : values) stream.field(value, 9);
  return stream;
}

TEST(LzcTest, TextsComeBackInAnyPieces) {
  // The noise in the middle spoils the ratio, so that the table is emptied.
  Bytes changing = sample_text(60'000);
  for (const Bytes& more : {noise(30'000), sample_text(30'000, 5)}) {
    changing.insert(changing.end(), more.begin(), more.end());
  }
  for (const Bytes& text : {changing, Bytes(100'000, 0), noise(60'000, 2), noise(257), Bytes{9}}) {
    const Bytes whole = compressed(text, CS_LZC).bytes;
    for (const Pieces pieces : {Pieces{}, {1, 13}, {700, 14}}) {
      EXPECT_TRUE(compressed(text, CS_LZC, pieces).bytes == whole);
      const Outcome outcome = decompressed(whole, {pieces.in, pieces.out - 12});
      EXPECT_EQ(outcome.result, CS_END_OF_STREAM);
      EXPECT_TRUE(outcome.bytes == text);
    }
  }
}

TEST(LzcTest, WritesTheseExactStreams) {
  EXPECT_EQ(compressed({'x'}, CS_LZC).bytes, codes(1, {'x'}).bytes);
  EXPECT_EQ(compressed(Bytes(7, 'a'), CS_LZC).bytes, codes(7, {'a', 257, 258, 'a'}).bytes);

  Bytes text;  // in which no pair occurs twice
  StreamBuilder stream = codes(260, {});
  for (u32 i = 0; i < 260; i++) {
    text.push_back(u8(i < 256 ? i : 2 * i));
    stream.field(text.back(), i < 256 ? 9 : 10);
  }
  EXPECT_EQ(compressed(text, CS_LZC).bytes, stream.bytes);
}

TEST(LzcTest, ATableThatNoLongerServesIsEmptied) {
  Bytes text = noise(20'000);
  text.insert(text.begin(), 20'000, 'z');
  const std::size_t before = compressed(text, CS_LZC).bytes.size();
  const Bytes more = noise(40'000, 2);
  text.insert(text.end(), more.begin(), more.end());
  EXPECT_LT(compressed(text, CS_LZC).bytes.size() - before, 12'000u);
}

TEST(LzcTest, ReadsOrRefuses) {
  const struct {
    StreamBuilder stream;
    i32 result;
    std::string text;
  } cases[] = {
      {codes(4, {'a', 256, 1, 2, 3, 4, 5, 6, 'b', 257}), CS_END_OF_STREAM, "abbb"},
      {codes(3, {'a', 256}, 13), CS_END_OF_STREAM, "aaa"},  // without block mode
      {codes(2, {'a', 257}), CS_END_OF_STREAM, "aa"},
      {codes(0, {'a'}), CS_END_OF_STREAM, ""},
      {codes(9, {'a', 'b'}), CS_INPUT_USED, "ab"},
      {codes(9, {'a', 258}), CS_INVALID_CODE, "a"},
      {codes(9, {257}), CS_INVALID_CODE, ""},
      {codes(9, {'a', 257}, 0x83), CS_INVALID_CODE, "a"},  // a table without room
      {codes(9, {'a'}, 0x8E), CS_CODES_TOO_WIDE, ""},
  };
  for (const auto& [stream, result, text] : cases) {
    const Outcome outcome = decompressed(stream.bytes);
    EXPECT_EQ(outcome.result, result) << text;
    EXPECT_EQ(std::string(outcome.bytes.begin(), outcome.bytes.end()), text);
  }
}

TEST(LzcTest, RefusesCallsThatCannotWork) {
  EXPECT_EQ(compressed({}, CS_LZC).result, CS_BAD_LENGTH);
  EXPECT_EQ(compressed(noise(100), CS_LZC, {100, 2}).result, CS_OUTPUT_TOO_SMALL);
  const CompressionHandle handle;
  u8 buffer[16] = {};
  i32 read, written;
  EXPECT_EQ(CsRCompress(handle.get(), 4, buffer, 4, buffer, 16, CS_FIRST_CALL, &read, &written),
            CS_SAME_BUFFER);
  EXPECT_EQ(CsRCompress(handle.get(), 4, nullptr, 4, buffer, 16, CS_FIRST_CALL, &read, &written),
            CS_MISSING_BUFFER);
}

}  // namespace lzc_codec_test
