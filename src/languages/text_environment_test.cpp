#include "languages/text_environment.h"

#include <gtest/gtest.h>

#include <clocale>

#include "codepages/code_page_settings.h"
#include "codepages/test_lines.h"
#include "platform/test_folder.h"

namespace text_environment_test {

// Language, code page and second code page, each with '?' when it is only a fallback.
std::string in_force() {
  VEM_UC language, page[4], second[4];
  const u32 results[] = {current_language(&language), current_code_page(page),
                         current_second_code_page(second)};
  const auto mark = [](u32 result) { return result == RSCPENOOBJ ? "? " : " "; };
  return narrow(&language, 1) + mark(results[0]) + narrow(page) + mark(results[1]) +
         narrow(second) + mark(results[2]);
}

TEST(TextEnvironment, FallsBackUntilItIsSet) {
  set_process_code_page_from_profile(u"4110");
  EXPECT_EQ(in_force(), "E? 4110? 1101? ");
  EXPECT_EQ(set_text_environment(u'J', u"4103", u"8000", nullptr), 0u);
  EXPECT_EQ(in_force(), "J 4103 8000 ");
  EXPECT_EQ(set_text_environment(u'D', u"4103", u"0000", nullptr), 0u);
  EXPECT_EQ(in_force(), "D 4103 1101? ");

  VEM_UC language, page[] = u"xxxxx", locale[] = u"x", own[] = u"xxxxx";
  EXPECT_EQ(get_text_environment(&language, page, locale, own), 0u);
  EXPECT_EQ(narrow(&language, 1) + system_name(page) + system_name(locale) + system_name(own),
            "D4103");
}

TEST(TextEnvironment, AFailureChangesNothing) {
  set_text_environment(u'J', u"4103", u"8000", nullptr);
  EXPECT_EQ(set_text_environment(0, u"4103", u"1100", nullptr), kTextEnvironmentIncomplete);
  EXPECT_EQ(set_text_environment(u'D', u"4103", u"", nullptr), kTextEnvironmentIncomplete);
  EXPECT_EQ(set_text_environment(u'D', nullptr, u"1100", nullptr), kTextEnvironmentIncomplete);
  EXPECT_EQ(set_text_environment(u'D', u"1100", u"1100", nullptr), kCodePageRefused);
  EXPECT_EQ(set_text_environment(u'D', u"4103", u"1100", u"no_such_locale"), kLocaleRefused);
  EXPECT_EQ(in_force(), "J 4103 8000 ");
}

TEST(TextEnvironment, HalfALocaleIsTakenBack) {
  // A locale that has a collation and no character classes.
  const std::filesystem::path collation = "/usr/lib/locale/C.utf8/LC_COLLATE";
  if (!std::filesystem::exists(collation)) GTEST_SKIP() << "no locale to take a collation from";
  const TestFolder folder;
  std::filesystem::create_directory(folder.path / "half");
  std::filesystem::copy(collation, folder.path / "half");
  platform::set_environment("LOCPATH", folder.path.c_str());
  ASSERT_NE(std::setlocale(LC_COLLATE, "half"), nullptr);
  std::setlocale(LC_COLLATE, "C");

  EXPECT_EQ(set_text_environment(u'D', u"4103", u"1100", u"half"), kLocaleRefused);
  EXPECT_STREQ(std::setlocale(LC_COLLATE, nullptr), "C");
}

TEST(TextEnvironment, ALocaleReachesTheCLibraryAndTheHook) {
  ASSERT_NE(std::setlocale(LC_NUMERIC, "C.UTF-8"), nullptr);
  const LocaleHook hook = [](const VEM_UC* locale, u64 first, u64, u64) {
    kept_lines.push_back(system_name(locale));
    return static_cast<u32>(first);
  };
  EXPECT_EQ(install_locale_hook(nullptr, 5, 0, 0), 0u);
  EXPECT_EQ(install_locale_hook(hook, 5, 0, 0), 5u);
  EXPECT_EQ(set_text_environment(u'D', u"4103", u"1100", u"C.UTF-8"), 0u);
  EXPECT_STREQ(std::setlocale(LC_CTYPE, nullptr), "C.UTF-8");
  EXPECT_STREQ(std::setlocale(LC_COLLATE, nullptr), "C.UTF-8");
  EXPECT_STREQ(std::setlocale(LC_NUMERIC, nullptr), "C");

  const TextEnvironmentRequest request = {u'D', u"C.UTF-8", {u'4', u'1', u'0', u'3'}};
  EXPECT_TRUE(request_in_force(request));
  std::setlocale(LC_COLLATE, "C");
  EXPECT_FALSE(request_in_force(request));

  EXPECT_EQ(set_text_environment(u'D', u"4103", u"1100", u"C"), 0u);
  EXPECT_EQ(system_name(text_environment().locale), "C");
  EXPECT_EQ(take_lines(), (Lines{"", "C.UTF-8", "C"}));
}

TEST(TextEnvironment, TheCollationCanBeLeftAlone) {
  platform::set_environment("oxil_set_textenv_skip_all", "1");
  EXPECT_EQ(set_text_environment(u'D', u"4103", u"1100", u"C.UTF-8"), 0u);
  EXPECT_STREQ(std::setlocale(LC_CTYPE, nullptr), "C.UTF-8");
  EXPECT_STREQ(std::setlocale(LC_COLLATE, nullptr), "C");
}

TEST(TextEnvironment, FailedRequestsAreReportedEverMoreRarely) {
  set_text_writer(1, keep_line);
  Lines expected, reported;
  for (const int count : {1, 2, 3, 4, 5, 6, 7, 28, 49, 70, 121, 172})
    expected.push_back("D&&de&" + std::to_string(count) + "&TEXTENV OXIL error ignored");
  for (int i = 0; i < 200; ++i) {
    EXPECT_EQ(apply_request({u'D', u"de"}), kTextEnvironmentIncomplete);
    if (const Lines lines = take_lines(); !lines.empty()) reported.push_back(lines.back());
  }
  EXPECT_EQ(reported, expected);

  TextEnvironmentRequest request = {u'D', u"de", {u'1', u'1', u'0', u'0'}};
  fill_unicode_code_page(&request);
  EXPECT_EQ(narrow(request.unicode_code_page), "4103");
  EXPECT_EQ(apply_request(request), 0u);
  EXPECT_EQ(in_force(), "D 4103 1100 ");
}

TEST(TextEnvironment, GoesBackToTheProfile) {
  EXPECT_EQ(reset_text_environment(), kTextEnvironmentIncomplete);
  platform::set_environment("zcsa_system_language", "F");
  read_language_profile();
  EXPECT_EQ(differences_from_profile(), kOtherLanguage | kOtherCodePage | kOtherLocale);
  EXPECT_EQ(reset_text_environment(), 0u);
  EXPECT_EQ(differences_from_profile(), kOtherLocale);
  set_text_language(u'J');
  EXPECT_EQ(force_text_environment(), 0u);
  EXPECT_EQ(differences_from_profile(), 0u);
}

}  // namespace text_environment_test
