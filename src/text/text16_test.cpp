#include "text/text16.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "text/digits.h"

namespace text16_test {

TEST(Text16, MemoryFunctionsMatchTheirPlainForms) {
  // Every length around the four units that are taken at a time, and every place in it.
  for (std::size_t n = 0; n < 12; n++) {
    std::u16string text(n, u'x');
    EXPECT_EQ(memcmpU16(text.data(), std::u16string(text).data(), n), 0);
    EXPECT_EQ(memchrU16(text.data(), u'y', n), nullptr);
    for (std::size_t i = 0; i < n; i++) {
      std::u16string other = text;
      other[i] = 0x8078;  // the high byte differs
      if (i + 1 < n) other[i + 1] = 0x8078;
      EXPECT_EQ(memcmpU16(text.data(), other.data(), n), u'x' - 0x8078);
      EXPECT_EQ(memchrU16(other.data(), 0x8078, n), other.data() + i);
      EXPECT_EQ(ox_memspnU16(other.data(), n, u'x'), i);
    }
    std::u16string target(n + 1, u'-');
    EXPECT_EQ(memsetU16(target.data(), u'x', n), target.data());
    EXPECT_EQ(target, text + u'-');
  }
  EXPECT_EQ(memcmpU16(u"a", u"\u00E4", 1), -131);
}

TEST(Text16, BoundedCopiesClearTheTargetWhenTheSourceDoesNotFit) {
  VEM_UC text[] = u"abcdef";
  EXPECT_EQ(memmove_sU16(text + 1, 5, text, 5), 0);
  EXPECT_EQ(std::u16string(text), u"aabcde");
  EXPECT_EQ(memcpy_sU16(text, 3, u"wxyz", 4), ERANGE);
  EXPECT_EQ(std::u16string(text, 6), std::u16string(u"\0\0\0cde", 6));
  char bytes[] = "abcdef";
  EXPECT_EQ(memcpy_sBytes(bytes, 2, "xy", 2), 0);
  EXPECT_EQ(memmove_sBytes(bytes, 3, bytes + 1, 4), ERANGE);
  EXPECT_EQ(std::string(bytes, 6), std::string("\0\0\0def", 6));
  EXPECT_EQ(memcpy_sU16(nullptr, 0, text, 1), ERANGE);
}

TEST(Text16, AllocationsTooLargeForTheAddressSpaceFail) {
  EXPECT_EQ(mallocU16(SIZE_MAX / 2 + 2), nullptr);  // twice this is 2
  EXPECT_EQ(callocU16(2, SIZE_MAX / 2 + 2), nullptr);
  VEM_UC* const text = callocU16(3, 4);
  EXPECT_EQ(ox_memspnU16(text, 12, 0), 12u);
  std::free(text);
}

TEST(Text16, Strings) {
  VEM_UC target[] = u"------";
  EXPECT_EQ(strncpyLenU16(target, u"abc", 3), 3u);
  EXPECT_EQ(std::u16string(target), u"abc---");
  EXPECT_EQ(strncpyLenU16(target, u"abc", 6), 4u);
  EXPECT_EQ(std::u16string(target), u"abc");

  const VEM_UC* const text = u"XYZXYZ";
  EXPECT_EQ(ox_strrstrU16(text, u"YZ"), text + 4);
  EXPECT_EQ(ox_strrstrU16(text, u""), text + 6);
  EXPECT_EQ(ox_strrstrU16(text, u"XYZXYZX"), nullptr);
  EXPECT_EQ(memmemU16(text, 6, u"YZ", 2), text + 1);
  EXPECT_EQ(memmemU16(text, 2, u"YZ", 2), nullptr);
  EXPECT_EQ(memmemU16(text, 6, u"", 0), text);
}

TEST(Text16, UnderscoresBecomeBlanks) {
  const struct {
    std::u16string text, all, trailing;
  } cases[] = {{u"X_Y__", u"X Y  ", u"X_Y  "}, {u"___", u"   ", u"   "}, {u"", u"", u""}};
  for (const auto& c : cases) {
    std::u16string all = c.text;
    std::u16string trailing = c.text;
    underscore2blankU16(all.data());
    trailunderscore2blankU16(trailing.data());
    EXPECT_EQ(all, c.all);
    EXPECT_EQ(trailing, c.trailing);
  }
}

TEST(Digits, AreReadAsFarAsTheyGo) {
  const struct {
    const VEM_UC* text;
    i32 number;
    u32 hexadecimal;
  } cases[] = {{u"", 0, 0},
               {u"12aF g", 12, 0x12AF},
               {u" \t-12", -12, 0},
               {u"+7x", 7, 0},
               {u"- 7", 0, 0},
               {u"1\uFF12", 1, 1},
               {u"fffffffe", 0, 0xFFFFFFFE},
               {u"99999999999999999999999", 2147483647, 0xFFFFFFFF},
               {u"-4294967297", -2147483647, 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(leading_number(c.text), c.number);
    EXPECT_EQ(leading_digits(c.text, 16), c.hexadecimal);
  }
  EXPECT_EQ(leading_number({u"1234", 2}), 12);
}

}  // namespace text16_test
