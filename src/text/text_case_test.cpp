#include "text/text_case.h"

#include <gtest/gtest.h>

#include <string>

namespace text_case_test {

TEST(TextCase, ComparesLowerCasedUnits) {
  const VEM_UC* text = u"Same";
  EXPECT_EQ(strcasecmpU16(text, text), 0);
  EXPECT_EQ(strcasecmpU16(u"A", u"b"), -1);
  EXPECT_EQ(strcasecmpU16(u"\u00C4pfel", u"\u00E4PFEL"), 0);
  EXPECT_EQ(strcasecmpU16(u"ab", u"A"), 'b');
  EXPECT_EQ(strncasecmpU16(u"abX", u"ABy", 2), 0);
  EXPECT_LT(strncasecmpU16(u"abX", u"ABy", 3), 0);
  EXPECT_EQ(strcasecmpA("Key", "kEY"), 0);
  EXPECT_EQ(strncasecmpA("a", "b", 0), 0);
  EXPECT_GT(strncasecmpA("ac", "Ab", 5), 0);
}

TEST(TextCase, ChangesAndCopies) {
  VEM_UC text[] = u"a\u00E4z{1";
  EXPECT_EQ(std::u16string(struprU16(text)), u"A\u00C4Z{1");
  EXPECT_EQ(std::u16string(strnlwrU16(text, 2)), u"a\u00E4Z{1");
  EXPECT_EQ(std::u16string(strnuprU16(text, 99)), u"A\u00C4Z{1");
  EXPECT_EQ(std::u16string(strlwrU16(text)), u"a\u00E4z{1");
  VEM_UC target[8] = u"#######";
  EXPECT_EQ(std::u16string(strcpyuprU16(target, u"x\u00FC")), u"X\u00DC");
  EXPECT_EQ(std::u16string(strcpylwrU16(target, u"X[")), u"x[");
  EXPECT_EQ(target[3], u'#');

  char bytes[] = "aZ{\xE4";
  EXPECT_STREQ(struprA(bytes), "AZ{\xE4");
  EXPECT_STREQ(strnlwrA(bytes, 1), "aZ{\xE4");
  EXPECT_STREQ(strnuprA(bytes, 1), "AZ{\xE4");
  EXPECT_STREQ(strlwrA(bytes), "az{\xE4");
  char copy[8];
  EXPECT_STREQ(strcpyuprA(copy, "ab"), "AB");
  EXPECT_STREQ(strcpylwrA(copy, "AB"), "ab");
}

}  // namespace text_case_test
