#include "text/utf8.h"

#include <gtest/gtest.h>

namespace utf8_test {

using namespace std::literals;

TEST(Utf8, TextsComeBackWholeWithTheirZeros) {
  const auto text = u"a\0\u00E4\u20AC\U0001F600"sv;
  const auto bytes = "a\0\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80"sv;
  EXPECT_EQ(utf8_from_text(text), bytes);
  EXPECT_EQ(text_from_utf8(bytes), text);
  EXPECT_EQ(utf8_from_text({}), "");
}

TEST(Utf8, BadBytesAreReplacedAndBadUnitsRefused) {
  EXPECT_EQ(text_from_utf8("a\x80z\xC3"), u"a\uFFFDz\uFFFD");
  EXPECT_EQ(utf8_from_text(u"a\xD800"), std::nullopt);
  EXPECT_EQ(utf8_from_text(u"\xDC00z"), std::nullopt);
}

}  // namespace utf8_test
