#include "tables/checksums_and_digest.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>
#include <string>
#include <vector>

namespace checksums_and_digest_test {

TEST(Checksums, DualCrcKnowsItsValuesAndContinues) {
  u32 a = 0, b = 0;
  ox_Crc32Dual("123456789", 9, &a, &b);
  EXPECT_EQ(a, 0xFC891918u);
  EXPECT_EQ(b, 0x57AD41C4u);

  u32 a2 = 0, b2 = 0;
  ox_Crc32Dual("1234", 4, &a2, &b2);
  ox_Crc32Dual("", 0, &a2, &b2);
  ox_Crc32Dual("56789", 5, &a2, &b2);
  EXPECT_EQ(a2, a);
  EXPECT_EQ(b2, b);

  u32 single = 0;
  update_crc32("123456789", 9, &single);
  EXPECT_EQ(single, a);
}

// Partners compute the same values. The lengths lie around the ends of blocks.
TEST(Digest, MatchesPartners) {
  const struct {
    u32 length, extra_rounds;
    std::array<u32, 5> digest;
  } cases[] = {
      {0, 0, {0xD69E12B9, 0x5CB2D201, 0x172688D7, 0xC1DEF408, 0x7618413D}},
      {3, 0, {0x95907A0D, 0xB21C0B52, 0xCB50BDC8, 0x953D8E22, 0xE9B3414B}},
      {56, 17, {0x62742537, 0x769F20A9, 0x9A08D48A, 0xCF376782, 0x56F9851F}},
      {57, 17, {0x400595D2, 0x458726D6, 0xEAE4A4ED, 0x1EA40A23, 0x5683A693}},
      {200, 64, {0x50148BB3, 0xA343AA8C, 0xC4576445, 0xF0D25DE0, 0x6E79B1C6}},
  };
  for (const auto& c : cases) {
    std::vector<u8> data(c.length);
    std::iota(data.begin(), data.end(), u8{0});
    std::array<u32, 5> digest;
    EXPECT_EQ(ox_Sha1(data.data(), c.length, digest.data(), c.extra_rounds), 0);
    EXPECT_EQ(digest, c.digest) << c.length << " bytes";
  }
}

TEST(Scrambler, HidesAndRestores) {
  const std::string secret(200, 'a');
  std::string first = secret, other = secret;
  ox_scramble(first.data(), 200, 0x12345678);
  ox_scramble(other.data(), 200, 0x12345679);
  EXPECT_NE(first, other);
  EXPECT_LT(std::count(first.begin(), first.end(), 'a'), 10);
  ox_scramble(first.data(), 200, 0x12345678);
  EXPECT_EQ(first, secret);
}

}  // namespace checksums_and_digest_test
