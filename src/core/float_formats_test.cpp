#include "core/float_formats.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>

namespace float_formats_test {

using Wire = std::array<u8, 8>;

TEST(FloatFormats, BigEndianIeeeBothWays) {
  const Wire pi = {0x40, 0x09, 0x21, 0xFB, 0x54, 0x44, 0x2D, 0x18};
  double value;
  EXPECT_EQ(ox_flconv_from_ieee_be(&value, pi.data()), &value);
  EXPECT_EQ(value, 3.141592653589793);
  ox_flconv_to_ieee_be(&value, &value);
  EXPECT_EQ(std::bit_cast<Wire>(value), pi);
  EXPECT_EQ(std::bit_cast<Wire>(-0.0)[ox_flconv_byteorder()], 0x80);
}

TEST(FloatFormats, IbmValues) {
  const std::pair<Wire, double> cases[] = {
      {{0x41, 0x10}, 1.0},
      {{0xC1, 0x10}, -1.0},
      {{0x41, 0x30}, 3.0},
      {{0x42, 0x64}, 100.0},
      {{0x40, 0x80}, 0.5},
      {{0x00}, 0.0},
      {{0x80}, -0.0},
      {{0x45}, 0.0},
      {{0x00, 0x10}, std::ldexp(1.0, -260)},
      {{0x7F, 0x80}, std::ldexp(1.0, 251)},
      {{0x41, 0x10, 0, 0, 0, 0, 0, 0x01}, 1 + std::ldexp(1.0, -52)},
      {{0x41, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 16 - std::ldexp(1.0, -49)},  // not rounded
  };
  for (const auto& [ibm, expected] : cases) {
    double value = 7;
    EXPECT_EQ(ox_flconv_from_ibm(&value, ibm.data()), &value);
    EXPECT_EQ(std::bit_cast<u64>(value), std::bit_cast<u64>(expected)) << expected;
  }
}

TEST(FloatFormats, AnUnnormalisedIbmValueIsRefused) {
  double value = 7;
  EXPECT_EQ(ox_flconv_from_ibm(&value, Wire{0x41, 0x0F, 0xFF}.data()), nullptr);
  EXPECT_EQ(value, 7);
}

}  // namespace float_formats_test
