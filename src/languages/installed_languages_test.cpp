#include "languages/installed_languages.h"

#include <sys/resource.h>

#include <clocale>
#include <thread>

#include "codepages/cache/cache_report.h"
#include "languages/language_code_pages.h"
#include "languages/partner_code_page.h"
#include "languages/test_languages.h"
#include "languages/text_environment.h"
#include "platform/failing_allocations.h"

namespace installed_languages_test {

using InstalledLanguages = LanguagesTest;

std::string installed(i32 n) {
  std::u16string field(std::max(n, 0), u'-');
  return rscpgil__get_installed_languages(field.data(), n) == 0 ? system_name(field.c_str())
                                                                : "too long";
}

TEST_F(InstalledLanguages, AllAreInstalledAndTheHostProgramIsLeftAlone) {
  ASSERT_NE(std::setlocale(LC_NUMERIC, "C.UTF-8"), nullptr);
  testing::internal::CaptureStderr();
  EXPECT_EQ(rscpnil__noof_installed_languages(), 49);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "TCP0C.DAT: No such file or directory\n");
  EXPECT_STREQ(std::setlocale(LC_NUMERIC, nullptr), "C.UTF-8");
  EXPECT_TRUE(text_environment().language == 0);
  EXPECT_EQ(image().mb_cp_count, 0);
  EXPECT_EQ(image().layout_version, kLayoutComplete);
}

TEST_F(InstalledLanguages, OneWithoutACodePageIsDropped) {
  platform::set_environment("zcsa_installed_languages", "Dx E\t");
  write_table(row('D', "1100") + row('x', " ") + row('E', "1100") + row('J', "8000") +
              row('\t', "1500"));
  EXPECT_EQ(installed(4), "DE\t ");
  EXPECT_EQ(installed(2), "too long");
  EXPECT_EQ(installed(-1), "too long");
  EXPECT_TRUE(take_lines().at(0).starts_with("Syslog: k CPG : x&4103&<stay_with_UTF-8_locale>&&"));
  EXPECT_TRUE(rscpiil__is_installed_language(u"E"));
  EXPECT_FALSE(rscpiil__is_installed_language(u"J"));

  rscpcs_cache_status(kReportLanguageMap, keep_line);
  EXPECT_EQ(take_lines(), (Lines{"| language to MB code page mapping",
                                 "|    D      ->       1100 working    <locale_not_used>",
                                 "|    E      ->       1100 working    <locale_not_used>",
                                 "|    J      ->       8000 known      <locale_not_used>",
                                 "-----------------", ":", ":"}));
}

bool japanese_is_mapped() {
  VEM_UC code_page[5] = {};
  return rscpiGetMBCodePageForLanguage(u"J", code_page, nullptr) == 0 &&
         std::u16string_view(code_page) == u"8000";
}

TEST_F(InstalledLanguages, TheMapWaitsForMemory) {
  write_table(row('E', "1100") + row('J', "8000"));
  EXPECT_TRUE(survives_failing_allocations([] { return japanese_is_mapped(); }, true, {false}));
}

TEST_F(InstalledLanguages, TheMapWaitsForADescriptor) {
  write_table(row('J', "8000"));
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const rlimit none = {0, limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  const bool mapped = japanese_is_mapped();
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  EXPECT_FALSE(mapped);
  EXPECT_TRUE(japanese_is_mapped());
}

TEST_F(InstalledLanguages, TheSystemsComeBeforeTheProfiles) {
  platform::set_environment("zcsa_installed_languages", "DE");
  image().system_languages_offset = store(u"JR");
  image().system_languages_length = 2;
  EXPECT_EQ(installed(3), "JR ");
}

TEST_F(InstalledLanguages, ASixteenthCodePageFindsNoPlace) {
  std::string lines;
  for (char key = 'A'; key <= 'P'; ++key) lines += row(key, std::to_string(1000 + key));
  write_table(lines + row('Q', "1065"));
  VEM_UC code_page[4];
  EXPECT_EQ(rscpiGetMBCodePageForLanguage(u"O", code_page, nullptr), 0u);
  EXPECT_EQ(rscpiGetMBCodePageForLanguage(u"P", code_page, nullptr), RSCPETOOLONG);
  EXPECT_EQ(rscpiGetMBCodePageForLanguage(u"Q", code_page, nullptr), 0u);
}

TEST_F(InstalledLanguages, WithoutRoomOnlyEnglishIsLeft) {
  image().first_t7 = image().end_t2 + 2 * 49 + 332;
  EXPECT_EQ(rscpnil__noof_installed_languages(), 0);
  EXPECT_EQ(newest_error_text(), "VEMPARAM(rsts/ccc/cache07) small");
  EXPECT_EQ(installed(3), "E  ");
  EXPECT_TRUE(rscpiil__is_installed_language(u"E"));
  u32 size = 9;
  EXPECT_EQ(rscpLCListGetSize(&size), 0u);
  EXPECT_EQ(size, 0u);
}

TEST_F(InstalledLanguages, TheDefaultLanguage) {
  VEM_UC language;
  EXPECT_EQ(rscpgdl__get_default_language(&language), RSCPENOOBJ);
  EXPECT_TRUE(language == u'E');
  image().def_language = u'J';
  EXPECT_EQ(rscpgdl__get_default_language(&language), 0u);
  EXPECT_TRUE(language == u'J');
}

TEST_F(InstalledLanguages, ThreadsAskWhileTheCacheIsReplaced) {
  write_table(row('J', "8000"));
  set_text_writer(1, [](const VEM_UC*, i32) {});
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([i] {
      for (int round = 0; round < 40; ++round) {
        if (round % 20 == 5 + i)
          rscpict3_invalidate_convert_tables(nullptr, 0, u"test", -1, kTolerateAll);
        VEM_UC code_page[4];
        ASSERT_EQ(rscpiGetMBCodePageForLanguage(u"J", code_page, nullptr), 0u);
        ASSERT_EQ(narrow(code_page), "8000");
        ASSERT_EQ(rscpnil__noof_installed_languages(), 49);
      }
    });
  threads.clear();
  EXPECT_GT(image().noof_reorgs, 0u);
  EXPECT_EQ(image().end_t7 - image().first_t7, 432u);  // built once in each image
}

}  // namespace installed_languages_test
