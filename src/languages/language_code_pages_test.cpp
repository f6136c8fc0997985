#include "languages/language_code_pages.h"

#include "languages/test_languages.h"

namespace language_code_pages_test {

using LanguageCodePages = LanguagesTest;

// Result, code page and the first unit of the locale; what is not written stays '-'.
std::string answer(VEM_UC language, bool in_build = false) {
  VEM_UC code_page[] = u"----", locale[] = u"-";
  const u32 result = rscpiGetMBCodePageForLanguage(&language, code_page, locale, in_build);
  return std::to_string(result) + " " + system_name(code_page) + system_name(locale);
}

TEST_F(LanguageCodePages, FromTheMapOrAFallback) {
  write_table(row('E', "1100") + row('J', "8000") + row('#', "1500"));
  platform::set_environment("zcsa_installed_languages", "#");
  EXPECT_EQ(answer(u'J', true), "256 -----");
  EXPECT_EQ(answer(u'J'), "0 8000");
  EXPECT_EQ(answer(u'J', true), "0 8000");
  EXPECT_EQ(answer(0x80), "0 1500");
  EXPECT_EQ(answer(0xE9), "2048 1100");
  EXPECT_EQ(answer(u'D'), "32 4103");
  EXPECT_EQ(newest_error_text(), "langMBCPMap: no c.p. assigned");
  EXPECT_EQ(answer(31), "32 4103");
  EXPECT_EQ(newest_error_text(), "langMBCPMap: illegal language");
  --image().mb_cp_count;
  EXPECT_EQ(answer(u'J'), "32 4103");
  EXPECT_EQ(newest_error_text(), "langMBCPMap invalid");
}

TEST(LanguageCodePagesWithoutCache, FallBack) {
  EXPECT_EQ(answer(u'J'), "32 4103");
  EXPECT_EQ(newest_error_text(), "Still no shm for CCC");
}

TEST(LanguageCodePagesWithoutCache, UnicodeServesEveryLanguage) {
  VEM_UC code_page[] = u"-----", locale[] = u"-";
  EXPECT_EQ(rscpiUnicodeCodePageForLanguage(u"J", code_page, locale), 0u);
  EXPECT_EQ(system_name(code_page) + system_name(locale), "4103-");
}

}  // namespace language_code_pages_test
