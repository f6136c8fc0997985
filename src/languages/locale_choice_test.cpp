#include "languages/locale_choice.h"

#include "codepages/host_hooks.h"
#include "languages/installed_languages.h"
#include "languages/test_languages.h"
#include "languages/text_environment.h"
#include "text/fields.h"

namespace locale_choice_test {

using LocaleChoice = LanguagesTest;

std::string chosen(VEM_UC language) {
  if (rscpcls__codepage_and_locale_set(language, false, kTolerateAll) != 0)
    return newest_error_text();
  const TextEnvironment environment = text_environment();
  EXPECT_TRUE(environment.language == language);
  return narrow(environment.code_page) + " " + narrow(environment.second_code_page);
}

std::string known(VEM_UC language, i32 mode) {
  VEM_UC code_page[5], locale[256];
  EXPECT_EQ(rscpclg__codepage_and_locale_get(language, mode, code_page, locale, kTolerateAll), 0u);
  return system_name(code_page) + "," + system_name(locale);
}

TEST_F(LocaleChoice, TheMapComesBeforeTheFile) {
  write_table(row('J', "8000"));
  rscpblm__build_language_map();
  write_table(row('J', "8004") + row('R', "1500"));
  EXPECT_EQ(chosen(u'J'), "4103 8000");
  EXPECT_EQ(chosen(u'R'), "4103 1500");
  EXPECT_EQ(chosen(u'D'), "4103 0000");
  EXPECT_EQ(known(u'J', 0), "8000,");
  EXPECT_EQ(known(u'J', 3), "8004,loc_J");
  EXPECT_EQ(known(u'R', kDefaultCountry), "1500,loc_R");
  EXPECT_EQ(known(u'D', kDefaultCountry), "0000,C");
}

TEST_F(LocaleChoice, TheBlankCountryIsTheSecondTry) {
  rscpblm__build_language_map();
  std::copy_n(u"CH ", 3, image().def_country);
  write_table(row('D', "1160", "CH") + row('D', "1100") + row('F', " ", "CH") + row('F', "1100") +
              row('I', " ", "CH") + row('I', " "));
  rscpHooks.warning.set(
      [](i32, const VEM_UC*, i32, const VEM_UC* text, i32) { write_line(keep_line, u"%s", text); });
  EXPECT_EQ(chosen(u'D'), "4103 1160");
  EXPECT_EQ(chosen(u'F'), "4103 1100");
  EXPECT_EQ(take_lines(), Lines{"ignore default country and try TCP0C with '   '"});
  EXPECT_EQ(chosen(u'I'), "setlocale() failed");
  EXPECT_EQ(chosen(0), "setlocale() failed");
  EXPECT_EQ(newest_error(rscpges_get_error_stack())->location, 9);
  EXPECT_TRUE(text_environment().language == u'F');
}

TEST_F(LocaleChoice, TheOldCacheSkipsARepeatedChoice) {
  platform::set_environment("rscp_rscploc_oldcache", "yes");
  set_text_environment(u'E', u"4103", u"1100", nullptr);
  rscpblm__build_language_map();
  write_table(row('J', "8000"));
  EXPECT_EQ(chosen(u'J'), "4103 8000");
  write_table(row('J', "8004"));
  EXPECT_EQ(chosen(u'J'), "4103 8000");
  chosen(u'E');
  EXPECT_EQ(chosen(u'J'), "4103 8004");
}

TEST_F(LocaleChoice, FillsTheLogonRecord) {
  write_table(row('J', "8000"));
  EXPECT_EQ(set_logon_code_pages(u'J', true), 0u);
  EXPECT_EQ(narrow(logon_record().second_code_page), "8000");
  VEM_UC own[] = u"----";
  EXPECT_EQ(logon_own_code_page(own), RSCPENOOBJ);
  EXPECT_EQ(system_name(own), "----");
}

TEST(LocaleTexts, ForMessages) {
  LocaleRow row = {.language = u'E'};
  strcpy_blankpadU16(row.platform, u"Any", 16);
  strcpy_blankpadU16(row.country, u"US", 3);
  strcpy_blankpadU16(row.modifier, u"", 8);
  EXPECT_EQ(system_name(locale_key_text(row)), "(Any       ,E,US ,        )");
  EXPECT_EQ(system_name(language_and_code_page_text(u"E1100x")), "(E,1100)");
}

}  // namespace locale_choice_test
