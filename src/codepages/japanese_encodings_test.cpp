#include "codepages/japanese_encodings.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace japanese_encodings_test {

using namespace std::string_literals;

struct Outcome {
  i32 result;
  std::string text;
};

// Both buffers are exactly as long as told, so that a sanitizer sees a step beyond.
Outcome run(JapaneseConverter* converter, const std::string& text, std::size_t room) {
  const std::vector<u8> input(text.begin(), text.end());
  std::vector<u8> output(room);
  i32 input_length = static_cast<i32>(input.size());
  i32 length = static_cast<i32>(room);
  const i32 result = converter(output.data(), &length, input.data(), &input_length);
  return {result, {output.begin(), output.begin() + length}};
}

const struct {
  JapaneseConverter* converter;
  std::string input;
  std::string output;
} kTexts[] = {
    {nlsjcnv_sjis_to_euc_str, "x\x88\x9F\xB1\xEA\xA4\x88\x7F\x88",
     "x\xB0\xA1\x8E\xB1\xF4\xA6\x88\x7F\x88"},
    {nlsjcnv_sjis_to_euc_dbcs, "\x88\x9F\x81\x40", "\xB0\xA1\xA1\xA1"},
    {nlsjcnv_euc_to_sjis_str, "x\xF4\xA6\x8E\xB1\x8Fx\xB0", "x\xEA\xA4\xB1\x8Fx\xB0"},
    {nlsjcnv_euc_to_sjis_narrow_str, "\xF4\xA6\x8E\xB1\xB1x", "\xAA\xA4#\xB1x"},
    {nlsjcnv_jis_to_sjis_str, "\x1B$B0!\nt&\x1B(BA\x1B$@\x1B$",
     "\x88\x9F\n\xEA\xA4\x41\x1B$@\x1B$"},
    {nlsjcnv_jis_to_sjis_str, "\x1B$B0!0", "\x88\x9F\x30"},
    {nlsjcnv_jis_to_sjis_narrow_str, "\x1B$Bt&\x1B(J", "\xAA\xA4"},
    {nlsjcnv_jis_to_euc_str, "\xB1\x1B$B0!\x1B(Jx", "\x8E\xB1\xB0\xA1x"},
    {nlsjcnv_euc_to_jis_str, "A\xB0\xA1\x43", "\x1B(JA\x1B$B0!\x1B(JC"},
    {nlsjcnv_euc_to_jis_str, "\x8E\xB1\xB0\xA1\xB0\xA2", "\x1B(J\xB1\x1B$B0!0\"\x1B(J"},
    {nlsjcnv_sjis_to_jis_esc_str, "\xEA\xA4", "\x1B$Bt&\x1B(J"},
    {nlsjcnv_sjis_to_jis_esc_narrow_str, "\xEA\xA4\x88\x9F", "\x1B(J\xEA\xA4\x1B$B0!\x1B(J"},
    {nlsjcnv_sjis_to_jis_fs_str, "A\xEA\xA4", "A\x1C&t&\x1C."},
    {nlsjcnv_sjis_to_jis_fs_narrow_str, "\x88\x9F\xEA\xA4", "\x1C&0!\x1C.\xEA\xA4"},
    {nlsjcnv_sjis_to_jis_gs_str, "A\xEA\xA4", "A\0351;1smMt&\0350;1smM"},
    {nlsjcnv_sjis_to_jis_gs_narrow_str, "\x88\x9F\xEA\xA4", "\0351;1smM0!\0350;1smM\xEA\xA4"},
    {nlsjcnv_sjis_to_jis_pad_str, "A\xEA\xA4\xB1\x88", "\0At&\0\xB1\0\x88"s},
    {nlsjcnv_sjis_to_jis_pad_narrow_str, "\x88\x9F\xEA\xA4", "0!\0\xEA\0\xA4"s},
};

TEST(JapaneseEncodings, EveryJisPairComesBack) {
  for (u8 row = 0x21; row <= 0x7E; row++) {
    for (u8 cell = 0x21; cell <= 0x7E; cell++) {
      u8 a = row;
      u8 b = cell;
      nlsjcnv_jis_to_sjis(&a, &b);
      ASSERT_TRUE((a >= 0x81 && a <= 0x9F) || (a >= 0xE0 && a <= 0xEF));
      ASSERT_TRUE(b >= 0x40 && b <= 0xFC && b != 0x7F);
      ASSERT_EQ(nlsjcnv_sjis_to_euc(&a, &b), row);
      nlsjcnv_euc_to_sjis(&a, &b);
      nlsjcnv_sjis_to_jis(&a, &b);
      ASSERT_EQ(std::pair(a, b), std::pair(row, cell));
    }
  }
}

TEST(JapaneseEncodings, NarrowPairsHaveOneRowOffset) {
  u8 a = 0xF4;
  u8 b = 0xA6;
  nlsjcnv_euc_to_sjis_narrow(&a, &b);
  EXPECT_EQ(a << 8 | b, 0xAAA4);
  EXPECT_EQ(nlsjcnv_sjis_to_euc_narrow(&a, &b), 0x7E);
  EXPECT_EQ(a << 8 | b, 0xF4A6);
}

TEST(JapaneseEncodings, TextsConvertWholeOrTellThatTheRoomEnded) {
  for (const auto& [converter, input, output] : kTexts) {
    SCOPED_TRACE(testing::PrintToString(input));
    const Outcome whole = run(converter, input, output.size());
    EXPECT_EQ(whole.result, CONV_OK);
    EXPECT_EQ(whole.text, output);
    for (std::size_t room = 0; room < output.size(); room++) {
      EXPECT_EQ(run(converter, input, room).result, CONV_TARGET_FULL) << room;
    }
  }
}

TEST(JapaneseEncodings, ACutTextStillEndsWithSingleBytes) {
  EXPECT_EQ(run(nlsjcnv_sjis_to_jis_esc_str, "\x88\x9F\x88\x9F", 9).text, "\x1B$B0!\x1B(J");
}

TEST(JapaneseEncodings, PairsOnlyStopAtAnythingElse) {
  const Outcome outcome = run(nlsjcnv_sjis_to_euc_dbcs, "\x88\x9F\xEA\xA4", 9);
  EXPECT_EQ(outcome.result, CONV_NOT_CONVERTIBLE);
  EXPECT_EQ(outcome.text, "\xB0\xA1");
}

TEST(JapaneseEncodings, ShiftJisToEucInPlace) {
  std::vector<u8> buffer(600, 0xB1);
  i32 input_length = 300;
  i32 length = 600;
  EXPECT_EQ(nlsjcnv_sjis_to_euc_str(buffer.data(), &length, buffer.data(), &input_length), CONV_OK);
  EXPECT_EQ(input_length, 256);
  ASSERT_EQ(length, 512);
  for (int i = 0; i < length; i++) ASSERT_EQ(buffer[i], i % 2 == 0 ? 0x8E : 0xB1);
  EXPECT_EQ(run(nlsjcnv_sjis_to_euc_str, "\xB1x", 9).text, "\x8E\xB1");
}

TEST(JapaneseEncodings, Lengths) {
  const auto euc = nlsjcnv_euc_char_len;
  const auto jis = nlsjcnv_jis_seq_len;
  const std::tuple<decltype(euc), std::string, i32> cases[] = {{euc, "", 0},
                                                               {euc, "A", 1},
                                                               {euc, "\xB0", 0},
                                                               {euc, "\xB0x", 1},
                                                               {euc, "\xB0\xA1", 2},
                                                               {euc, "\x8E\xB1", 2},
                                                               {jis, "", 0},
                                                               {jis, "A", 1},
                                                               {jis, "\x1B$", 0},
                                                               {jis, "\nAB", 0},
                                                               {jis, "\x1B(JA", 3},
                                                               {jis, "\x1B$B", 3},
                                                               {jis, "\x1B$B0!\x1B(JA", 8},
                                                               {jis, "\x1B$B\x1B$B0!\x1B(JA", 11},
                                                               {jis, "\x1B$B0!\x1B(", 7}};
  for (const auto& [length_of, text, length] : cases) {
    const std::vector<u8> bytes(text.begin(), text.end());
    EXPECT_EQ(length_of(bytes.data(), bytes.size()), length) << testing::PrintToString(text);
  }
}

}  // namespace japanese_encodings_test
