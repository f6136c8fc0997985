#include "languages/language_profile.h"

#include <gtest/gtest.h>

#include "codepages/test_lines.h"
#include "platform/platform.h"

namespace language_profile_test {

TEST(LanguageProfile, SystemAndSecondLanguage) {
  const struct {
    const char *system, *second;
    VEM_UC first_key, second_key;
    u32 first_result, second_result;
  } cases[] = {{"", "", u'E', u'E', RSCPENOOBJ, RSCPENOOBJ},
               {"EN", "", u'E', u'D', 0, 0},
               {"F", "", u'F', u'E', 0, 0},
               {"", "J", u'E', u'J', RSCPENOOBJ, 0}};
  for (const auto& c : cases) {
    platform::set_environment("zcsa_system_language", c.system);
    platform::set_environment("zcsa_second_language", c.second);
    read_language_profile();
    VEM_UC first, second;
    EXPECT_EQ(profile_system_language(&first), c.first_result);
    EXPECT_EQ(profile_second_language(&second), c.second_result);
    EXPECT_TRUE(first == c.first_key && second == c.second_key) << c.system << c.second;
  }
}

TEST(LanguageProfile, InstalledLanguagesCountOnceTheProfileIsRead) {
  platform::set_environment("zcsa_installed_languages", "DEF");
  VEM_UC field[4];
  EXPECT_EQ(profile_installed_languages(field, 4), RSCPENOOBJ);
  EXPECT_EQ(narrow(field), "E   ");
  EXPECT_FALSE(profile_has_language(u'E'));

  read_language_profile();
  EXPECT_EQ(profile_installed_languages(field, 2), RSCPETOOLONG);
  EXPECT_EQ(profile_installed_languages(field, 4), 0u);
  EXPECT_EQ(narrow(field), "DEF ");
  EXPECT_TRUE(profile_has_language(u'F'));
  EXPECT_FALSE(profile_has_language(u'J'));

  VEM_UC all[49];
  EXPECT_EQ(all_language_keys(all, 48), RSCPETOOLONG);
  EXPECT_EQ(all_language_keys(all, 49), 0u);
}

TEST(LanguageProfile, LongValuesAreCut) {
  platform::set_environment("oxil_locale_ctype", std::string(300, 'l').c_str());
  read_language_profile();
  EXPECT_EQ(system_name(language_profile().locale_ctype), std::string(255, 'l'));
}

TEST(LanguageProfile, SwitchesAreReadOnce) {
  platform::set_environment("oxil_set_textenv_skip_all", "x");
  platform::set_environment("install_codepage_MNLS_CONVERSION", "yes");
  EXPECT_TRUE(text_environment_wanted());
  EXPECT_FALSE(collation_follows_locale());
  EXPECT_TRUE(text_environment_errors_ignored());
  EXPECT_TRUE(mnls_conversion_wanted());
  EXPECT_FALSE(front_conversion_wanted());
  platform::set_environment("oxil_set_textenv_skip_all", "0");
  EXPECT_FALSE(collation_follows_locale());
}

TEST(LanguageProfile, ALeafViewIsRefused) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(leaf_view_to_table(), 1u);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "vemlcp:  No ox_UcLeafViewToItab\n");
}

}  // namespace language_profile_test
