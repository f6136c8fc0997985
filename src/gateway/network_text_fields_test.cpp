#include "gateway/network_text_fields.h"

#include <gtest/gtest.h>

#include <string>

namespace network_text_fields_test {

using namespace std::string_literals;

TEST(NetworkTextFields, FlagsDecideWhereAFieldEnds) {
  const struct {
    std::u16string text;
    bool terminate, stop_at_blank;
    u32 result;
    std::string field;
    u32 length;
  } cases[] = {
      {u"xy", false, false, 0, "xy      ", 8},
      {u"xy zw", true, true, 0, "xy\0....."s, 3},
      {u"xy zw", false, true, 0, "xy......", 2},
      {u"x y\0z"s, true, false, 0, "x y\0...."s, 4},
      {u"abcdefghijkl", false, false, 32, "abcdefgh", 8},
      {u"abcdefghijkl", true, false, 32, "abcdefg\0"s, 8},
      {u"abcdefgä", false, false, 32, "abcdefg ", 8},  // never half a character
      {u"\xDC00", true, false, 2048, "........", 99},
  };
  for (const auto& c : cases) {
    std::string field(8, '.');
    u32 length = 99;
    EXPECT_EQ(GwCpU16ToNet(field.data(), &length, 8, c.text.data(), static_cast<u32>(c.text.size()),
                           c.terminate, c.stop_at_blank),
              c.result);
    EXPECT_EQ(field, c.field);
    EXPECT_EQ(length, c.length) << field;
  }
}

TEST(NetworkTextFields, ReadsFieldsWithinTheTarget) {
  std::u16string text(4, u'.');
  u32 length = 0;
  EXPECT_EQ(GwCpNetToU16(text.data(), &length, 4, "xy", 3, false, false), 0u);
  EXPECT_EQ(text, u"xy\0."s);
  EXPECT_EQ(length, 2u);
  EXPECT_EQ(GwCpNetToU16(text.data(), &length, 3, "äbcd", 5, true, false), 32u);
  EXPECT_EQ(text, u"äb\0."s);
  EXPECT_EQ(GwCpNetToU16(text.data(), &length, 0, "z", 1, true, false), 32u);
  EXPECT_EQ(text, u"äb\0."s);
}

TEST(NetworkTextFields, AnIdFillsItsEightUnitsWhateverItsBytes) {
  std::u16string text(9, u'.');
  GwFieldToU16("ää123\xE2", text.data());
  EXPECT_EQ(text, u"ää123   .");
}

TEST(NetworkTextFields, ATextLastsForNineMoreCalls) {
  const VEM_UC* const first = GwNetToU16Static("first", 5, true, false);
  for (int i = 0; i < 9; ++i) GwNetToU16Static("other", 5, true, false);
  EXPECT_EQ(first, u"first"s);
  EXPECT_EQ(GwNetToU16Static("ab c", 4, true, true), first);
  EXPECT_EQ(first, u"ab"s);
  EXPECT_STREQ(GwU16ToNetStatic(u"ab c", 4, true, true), "ab");
  EXPECT_STREQ(GwU16ToNetStatic(u"a\xDC00", 2, true, false), "");
  gateway::free_text_buffers();
}

}  // namespace network_text_fields_test
