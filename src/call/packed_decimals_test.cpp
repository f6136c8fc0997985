#include "call/packed_decimals.h"

#include <gtest/gtest.h>

#include "core/test_containers.h"
#include "tables/raised_error.h"
#include "zop/decimals.h"

namespace packed_decimals_test {

TEST(PackedDecimals, FromText) {
  const struct {
    std::u16string_view text;
    u32 decimals;
    Bytes packed;
    i32 result = 0;
  } cases[] = {
      {u"123.45", 2, {0x00, 0x12, 0x34, 0x5C}},
      {u" - 123.45 ", 2, {0x00, 0x12, 0x34, 0x5D}},
      {u"123.45-", 2, {0x00, 0x12, 0x34, 0x5D}},
      {u"123.456", 2, {0x00, 0x12, 0x34, 0x6C}},
      {u"1.449", 1, {0x01, 0x4C}},
      {u"999.99", 1, {0x10, 0x00, 0x0C}},
      {u".5", 0, {0x1C}},
      {u"7.", 2, {0x70, 0x0C}},
      {u"0000012", 0, {0x01, 0x2C}},
      {u"-0.004", 2, {0x00, 0x0C}},
      {u"", 0, {0x00, 0x0C}},
      {u"   ", 0, {0x00, 0x0C}},
      {u"99999", 0, {0x00, 0x00}, 2},
      {u"999.5", 0, {0x00, 0x00}, 2},
      {u"1", 3, {0x00, 0x00}, 2},
      {u"0", 6, {0x00, 0x00, 0x0C}},
      {u"0.0", 0xFFFFFFFE, {0x00, 0x0C}},
      {u"1 2", 0, {0x00, 0x0C}, 3},
      {u"1-2", 0, {0x00, 0x0C}, 3},
      {u"-1-", 0, {0x00, 0x0C}, 3},
      {u"1.2.3", 0, {0x00, 0x0C}, 3},
      {u"+", 0, {0x00, 0x0C}, 3},
      {u"1e3", 0, {0x00, 0x0C}, 3},
      {u"1", 0, {}, 4},
  };
  for (auto [text, decimals, expected, result] : cases) {
    SCOPED_TRACE(std::string(text.begin(), text.end()));
    Bytes packed(expected.size(), 0xEE);
    EXPECT_EQ(
        ZopConvertCharToBcdU(text.data(), text.size(), &decimals, packed.data(), packed.size()),
        result);
    EXPECT_EQ(packed, expected);
  }
}

TEST(PackedDecimals, TheTextMayChooseTheDecimals) {
  Bytes packed(3);
  u32 decimals = kDecimalsOfText;
  EXPECT_EQ(zop_ctobcd(packed.data(), u"1.5", 3, 3, &decimals), kPacked);
  EXPECT_EQ(packed, (Bytes{0x00, 0x01, 0x5C}));
  EXPECT_EQ(decimals, 1u);
}

TEST(PackedDecimals, ToText) {
  const Bytes minus = {0x00, 0x12, 0x34, 0x5D}, plus = {0x00, 0x12, 0x34, 0x5C};
  const struct {
    Bytes packed;
    i32 decimals;
    std::u16string text;
  } cases[] = {
      {minus, 2, u"   123.45-"},
      {minus, 2, u"*3.45-"},
      {minus, -2, u"123.5-"},
      {minus, -2, u" 123-"},
      {minus, 2, u"*"},
      {minus, 2, u""},
      {plus, 2, u"123.45"},
      {plus, 5, u".12345"},
      {plus, 5, u"*345"},
      {plus, 9, u"0.000012345 "},
      {plus, 0, u"*45"},
      {plus, INT32_MIN, u"  0 "},
      {{0x00, 0x0D}, 0, u"  0 "},
      {{0x1B}, 0, u"1-"},
      {{0x01, 0x50, 0x0C}, -3, u"  1.5 "},
      {{0x99, 0x99, 0x6C}, -3, u" 100 "},
      {{0x99, 0x6D}, -1, u"100-"},
      {Bytes(15, 0x99) + Bytes{0x9C}, -1, u"1" + std::u16string(30, u'0')},
  };
  for (const auto& [packed, decimals, expected] : cases) {
    std::u16string text(expected.size() + 2, u'|');
    EXPECT_EQ(
        ZopConvertBcdToCharU(packed.data(), packed.size(), decimals, &text[1], expected.size()), 0);
    EXPECT_EQ(text, u'|' + expected + u'|');
  }
}

TEST(PackedDecimals, AFieldHasAtMost16Bytes) {
  const u8 packed[17] = {};
  VEM_UC text[4];
  EXPECT_EQ(ZopConvertBcdToCharU(packed, 17, 0, text, 4), 4);
  EXPECT_EQ(error_of([&] { zop_bcdtoc(text, 4, packed, 17, 0); }).id, u"CONVT_CALL_ERROR");
}

TEST(PackedDecimals, NullPointersAreRefused) {
  u8 packed[1] = {0x1C};
  VEM_UC text[2];
  u32 decimals = 0;
  EXPECT_EQ(ZopConvertCharToBcdU(nullptr, 1, &decimals, packed, 1), 4);
  EXPECT_EQ(ZopConvertCharToBcdU(u"2", 1, nullptr, packed, 1), 4);
  EXPECT_EQ(ZopConvertCharToBcdU(u"2", 1, &decimals, nullptr, 1), 4);
  EXPECT_EQ(ZopConvertBcdToCharU(nullptr, 1, 0, text, 2), 4);
  EXPECT_EQ(ZopConvertBcdToCharU(packed, 1, 0, nullptr, 2), 4);
  EXPECT_EQ(packed[0], 0x1C);
  EXPECT_EQ(ZopConvertCharToBcdU(nullptr, 0, &decimals, packed, 1), 0);  // an empty text
  EXPECT_EQ(packed[0], 0x0C);
}

TEST(PackedDecimals, UnpacksEveryHalfByte) {
  const u8 packed[] = {0x12, 0x3D};
  std::u16string text(6, u'?');
  zop_unpack_bcd(text.data(), 6, packed, 2);
  EXPECT_EQ(text, u"00123D");
}

}  // namespace packed_decimals_test
