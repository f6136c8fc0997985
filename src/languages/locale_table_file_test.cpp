#include "languages/locale_table_file.h"

#include "languages/test_languages.h"
#include "text/fields.h"

namespace locale_table_file_test {

using LocaleFile = LanguagesTest;
using Reader = LocaleFileReader;

// Code page and locale, which the file and the table that is read from it must give alike.
std::string found(VEM_UC language, const VEM_UC* country) {
  LocaleRow key = {.language = language};
  strcpy_blankpadU16(key.platform, u"", 16);
  strcpy_blankpadU16(key.country, country, 3);
  strcpy_blankpadU16(key.modifier, u"", 8);
  const auto text = [](u32 result, const LocaleRow& row) {
    return result != 0 ? "none" : narrow(row.code_page) + narrow(row.locale, 6);
  };
  LocaleRow direct = key, kept = key;
  const std::string answer = text(look_up_tcp0c(&direct, kTolerateAll), direct);
  EXPECT_EQ(text(LocaleTable().look_up(&kept, kTolerateAll), kept), answer);
  return answer;
}

TEST_F(LocaleFile, TheFirstLineWithTheKeyAnswers) {
  write_table(
      "#; ;E;US; ;9999;x;comment\n"
      ";Other;E;US; ;9998;x;other\n"
      "; ;E;US;mod;9997;x;modified\n"
      "; ;E;USA; ;1160;x;usa\n"
      "; ;F;FRAN; ;9996;x;too_long\n"
      "; ;EN;US ; ;1100;x;en_US;\r\n"
      "; ;E;US; ;9995;x;later\n"
      " ;;;J; ; ;80001;x;ja");
  EXPECT_EQ(found(u'E', u"US"), "1100en_US ");
  EXPECT_EQ(found(u'E', u"USA"), "1160usa   ");
  EXPECT_EQ(found(u'J', u""), "8000ja    ");
  EXPECT_EQ(found(u'E', u""), "none");
  EXPECT_EQ(found(u'F', u"FRA"), "none");
  EXPECT_EQ(newest_error_text(), "Cannot read TCP0C file");
}

TEST_F(LocaleFile, MalformedLinesAreReportedAndStillExamined) {
  write_table("; ;D; ; ;1100;x;de;more\n; ;E; ; \n; ;F\n");
  testing::internal::CaptureStderr();
  Reader reader;
  ASSERT_EQ(reader.open(u"TCP0C.DAT", {.languages = u"DEF", .country = u""}), Reader::kOpen);
  Reader::Line line;
  EXPECT_EQ(reader.next(&line), 0);
  EXPECT_TRUE(line.locale == u"de");
  EXPECT_EQ(reader.next(&line), 0);
  EXPECT_TRUE(line.code_page.empty());
  EXPECT_EQ(reader.next(&line), 2);
  EXPECT_EQ(reader.next(&line), -1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "format error in line 2:\n; ;D; ; ;1100;x;de;more\n"
            "format error in line 3:\n; ;E; ; \n"
            "format error in line 4:\n; ;F\n");
}

TEST_F(LocaleFile, WhatCannotBeOpened) {
  Reader reader;
  testing::internal::CaptureStderr();
  EXPECT_EQ(reader.open(u"TCP0C.DAT", {.modifier = u"seventeen letters"}), Reader::kKeyTooLong);
  EXPECT_EQ(reader.open(u"TCP0C.DAT", {}), Reader::kCannotOpen);
  for (const char* text : {"", ";TCP0CX\n", "\n"}) {
    write_file(text);
    EXPECT_EQ(reader.open(u"TCP0C.DAT", {}), Reader::kNotADump);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "TCP0C.DAT: No such file or directory\nTCP0C.DAT is empty\n"
            "TCP0C.DAT is not a TCP0C dump\nTCP0C.DAT is not a TCP0C dump\n");
}

TEST_F(LocaleFile, ADotAsksForThisMachinesPlatform) {
  write_file(";TCP0C\r\n;.;D; ; ;1100;x;de\r\n;Here;D; ; ;1160;x;de\r\n");
  Reader::Filter filter = {.platform = u"."};
  Reader reader;
  Reader::Line line;
  for (const std::u16string_view code_page : {u"1100", u"1160"}) {
    ASSERT_EQ(reader.open(u"TCP0C.DAT", filter), Reader::kOpen);
    ASSERT_EQ(reader.next(&line), 0);
    EXPECT_TRUE(line.code_page == code_page && line.locale == u"de");
    filter.name_platform = [](VEM_UC*, VEM_UC*, VEM_UC* name, i32) {
      std::ranges::copy(u"Here", name);
    };
  }
}

TEST_F(LocaleFile, TwoReadersDoNotDisturbEachOther) {
  write_table(row('D', "1100") + row('J', "8000"));
  Reader reader;
  Reader::Line line;
  reader.open(u"TCP0C.DAT", {});
  reader.next(&line);
  EXPECT_EQ(found(u'J', u""), "8000loc_J ");
  EXPECT_TRUE(line.code_page == u"1100");
  EXPECT_EQ(reader.next(&line), 0);
}

}  // namespace locale_table_file_test
