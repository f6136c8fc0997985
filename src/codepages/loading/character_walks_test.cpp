#include "codepages/loading/character_walks.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "text/utf_converters.h"

namespace character_walks_test {

using Spans = std::vector<std::array<u32, 2>>;
using Bytes = std::array<u8, 4>;

void extend(Spans* spans, u32 character) {
  if (spans->empty() || spans->back()[1] + 1 != character) spans->push_back({character});
  spans->back()[1] = character;
}

Spans walked(u32 cursor, bool (*next)(u32*, u32*)) {
  Spans spans;
  for (u32 character; next(&cursor, &character);) extend(&spans, character);
  return spans;
}

TEST(CharacterWalks, LeaveOutWhatAFormDoesNotConvert) {
  EXPECT_EQ(walked(rscpi2f__iter_u2_first(), rscpi2n__iter_u2_next),
            (Spans{{32, 126}, {160, 0xFFFD}}));
  Spans spans = {{32, 126}, {160, 0xD7FF}, {0xE000, 0xFDCF}, {0xFDF0, 0xFFFD}};
  EXPECT_EQ(walked(rscpi6i__iter_u6_init(), rscpi6n__iter_u6_next), spans);
  spans.push_back({0x10000, 0x10FFFF});
  EXPECT_EQ(walked(rscpi4i__iter_u4_init(), rscpi4n__iter_u4_next), spans);
}

TEST(CharacterWalks, Utf8WalksTogetherAreTheFullWalk) {
  const struct {
    u32 start;
    bool (*next)(u32*, u32*, u8*);
  } walks[] = {{rscpi1i__iter_ascii_init(), rscpi1n__iter_ascii_next},
               {rscpi82i__iter_u8_2_init(), rscpi82n__iter_u8_2_next},
               {rscpi83i__iter_u8_3_init(), rscpi83n__iter_u8_3_next},
               {rscpi84i__iter_u8_4_init(), rscpi84n__iter_u8_4_next}};
  Spans spans;
  int length = 0;
  for (auto [cursor, next] : walks) {
    length++;
    u8 bytes[4];
    for (u32 character; next(&cursor, &character, bytes);) {
      extend(&spans, character);
      if (character % 37 != 0) continue;
      const u8* in = bytes;
      u32 read = 0;
      u32* out = &read;
      ASSERT_EQ(rscpUtf8ToUtf32(&in, bytes + length, &out, out + 1, nullptr, nullptr), 0);
      ASSERT_EQ(read, character);
    }
  }
  EXPECT_EQ(spans, walked(rscpi4i__iter_u4_init(), rscpi4n__iter_u4_next));
}

TEST(CharacterWalks, SupplementaryCharactersComeWithTheirPairs) {
  u32 cursor = rscpisf__iter_supp_first();
  u32 character = 0;
  Bytes bytes;
  ASSERT_TRUE(rscpisn__iter_supp_next(&cursor, &character, bytes.data()));
  EXPECT_EQ(bytes, (Bytes{0xD8, 0x00, 0xDC, 0x00}));
  while (rscpisn__iter_supp_next(&cursor, &character, bytes.data())) continue;
  EXPECT_EQ(character, 0x10FFFFu);
  EXPECT_EQ(bytes, (Bytes{0xDB, 0xFF, 0xDF, 0xFF}));
}

TEST(CharacterWalks, CodesCountLikeAnOdometer) {
  const u8 start[] = {0x81, 0x30, 0xFE, 0x38};
  const u8 minimum[] = {0x81, 0x30, 0x81, 0x30};
  const u8 maximum[] = {0xFE, 0x39, 0xFE, 0x39};
  MultiByteWalk walk = rscpimi__iter_mb_init(7, 9, 4, start, minimum, maximum);
  std::vector<Bytes> codes;
  u32 character = 0;
  for (Bytes bytes; rscpimn__iter_mb_next(&walk, &character, bytes.data());) codes.push_back(bytes);
  EXPECT_EQ(codes,
            (std::vector<Bytes>{
                {0x81, 0x30, 0xFE, 0x38}, {0x81, 0x30, 0xFE, 0x39}, {0x81, 0x31, 0x81, 0x30}}));
  EXPECT_EQ(character, 9u);
}

}  // namespace character_walks_test
