#include "text/utf8_units.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "platform/error_numbers.h"
#include "text/unicode_messages.h"

namespace utf8_units_test {

constexpr char kMixed[] = "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80";
constexpr VEM_UC kMixed16[] = u"a\u00E4\u20AC\U0001F600";

TEST(Utf8Units, CountedAndTerminatedTextsFromUtf8) {
  VEM_UC buffer[8] = u"#######";
  EXPECT_EQ(Utf8ToU16Len(buffer, "abc", 3), 3);
  EXPECT_EQ(std::u16string(buffer), u"abc####");
  EXPECT_EQ(Utf8ToU16Len(buffer, "abc", 4), 3);
  EXPECT_EQ(std::u16string(buffer), u"abc");
  EXPECT_EQ(Utf8ToU16Len(buffer, kMixed, 8), 5);
  EXPECT_EQ(std::u16string(buffer), kMixed16);
  EXPECT_EQ(Utf8ToU16Len(buffer, kMixed, 4), 4);  // one unit is left for the pair
  EXPECT_EQ(buffer[3], 0xD83D);
  EXPECT_EQ(Utf8ToU16Len(nullptr, kMixed, 0), 5);
  EXPECT_EQ(Utf8ToU16Len(buffer, "abc", 0), 0);
  EXPECT_EQ(Utf8ToU16Len(buffer, "a\xE2\x82", 8), -1);
  EXPECT_EQ(errno, RT_EILSEQ);
}

TEST(Utf8Units, ReplacingConversion) {
  VEM_UC buffer[10];
  std::size_t replaced = 0;
  // The four-byte value is too large: each of its bytes is replaced.
  EXPECT_EQ(Utf8ToU16Repl(buffer, 10,
                          "\xF4\x90\x80\x80"
                          "b\xC3",
                          6, &replaced, u'?'),
            6);
  EXPECT_EQ(std::u16string(buffer, 6), u"????b?");
  EXPECT_EQ(replaced, 5);
  EXPECT_EQ(Utf8ToU16Repl(buffer, 10, kMixed, kZeroTerminated, &replaced, u'?'), 6);
  EXPECT_EQ(std::u16string(buffer), kMixed16);
  EXPECT_EQ(replaced, 0);
  EXPECT_EQ(Utf8ToU16Repl(nullptr, 0, kMixed, 6, nullptr, 0), 3);

  EXPECT_EQ(Utf8ToU16Repl(buffer, 2, "abc", 3, nullptr, 0), 0);
  EXPECT_EQ(errno, ERANGE);
  EXPECT_EQ(Utf8ToU16Repl(buffer, 10, "ab\xC3", 3, nullptr, 0), 0);
  EXPECT_EQ(errno, RT_EILSEQ);
  EXPECT_EQ(std::u16string(buffer), u"ab");
}

TEST(Utf8Units, BoundedTextsToUtf8) {
  char buffer[12] = "###########";
  EXPECT_EQ(U16ToUtf8Len(buffer, u"\u00E4\u00E4", 2), 2);
  EXPECT_STREQ(buffer, "\xC3\xA4#########");
  EXPECT_EQ(U16ToUtf8Len(buffer, u"\u00E4\u00E4", 3), 2);
  EXPECT_STREQ(buffer, "\xC3\xA4");
  EXPECT_EQ(U16ToUtf8Len(nullptr, kMixed16, 0), 12);  // each half of the pair takes three
  EXPECT_EQ(utf8LenOfU16(kMixed16, 3), 6);
  EXPECT_EQ(utf8LenOfU16(nullptr, 3), -1);
  EXPECT_EQ(U16ToUtf8N(buffer, u"\u20ACb", 2), 4);
  EXPECT_EQ(U16ToUtf8N(nullptr, u"b", 1), -1);

  EXPECT_EQ(U16ToUtf8Ex(buffer, 12, u"\u00E4", kZeroTerminated), 3);
  EXPECT_STREQ(buffer, "\xC3\xA4");
  EXPECT_EQ(U16ToUtf8Ex(buffer, 0, u"\u00E4", kZeroTerminated), 3);
  EXPECT_EQ(U16ToUtf8Ex(buffer, 2, u"\u00E4\u00E4", 1), 2);
  EXPECT_EQ(U16ToUtf8Ex(buffer, 2, u"\u00E4", kZeroTerminated), 0);
  EXPECT_EQ(errno, ERANGE);
}

TEST(Utf8Units, CompiledInTextsAreCopied) {
  const VEM_UC* copy = ConvertSCCSID_w(kMixed);
  EXPECT_EQ(std::u16string(copy), kMixed16);
  std::free(const_cast<VEM_UC*>(copy));
  copy = ConvertSCCSID_w("");
  EXPECT_EQ(std::u16string(copy), u"");
  std::free(const_cast<VEM_UC*>(copy));

  testing::internal::CaptureStderr();
  copy = ConvertSCCSID_w("ab\xFF");
  EXPECT_EQ(copy, ConvertSCCSID_w("\xFF"));
  EXPECT_EQ(std::u16string(copy), u"ConvertSCCSID_w failed");
  const std::string report = testing::internal::GetCapturedStderr();
  EXPECT_EQ(report.find("--- Unicode interface [nlsui1 line 1415] pid = "), 0) << report;
  EXPECT_NE(report.find(" :\nConvertSCCSID_w encountered invalid UTF-8\n ff   "), report.npos);
}

}  // namespace utf8_units_test
