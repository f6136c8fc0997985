#include "codepages/code_page_settings.h"

#include <gtest/gtest.h>

#include "codepages/test_lines.h"

namespace code_page_settings_test {

using namespace std::string_view_literals;

TEST(CodePageSettings, TheProfileWinsOverTheEnvironment) {
  EXPECT_EQ(narrow(process_code_page(), 4), "4103");
  testing::internal::CaptureStderr();
  EXPECT_EQ(set_process_code_page_from_environment(u"4110"), 0u);
  EXPECT_EQ(set_process_code_page_from_profile(u"110ä"), 0u);
  EXPECT_EQ(set_process_code_page_from_environment(u"110ä"), 1u);
  EXPECT_EQ(set_process_code_page_from_environment(u"8000"), 1u);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "vemlcp2: Mismatching value of environment VEM_CODEPAGE\n"
            "       :overwriten with value from VEM profile.\n"
            "vemlcp2: Mismatching value of environment VEM_CODEPAGE\n"
            "       :ignored because of VEM profile.\n");
  char bytes[5] = {};
  get_process_code_page_bytes(bytes);
  EXPECT_STREQ(bytes, "110#");
}

TEST(CodePageSettings, DigitsComeInFourForms) {
  const std::pair<std::string_view, const char*> cases[] = {{"1100", "1100"},
                                                            {"\xF1\xF1\xF0\xF0", "1100"},
                                                            {"1\0001\0000\0000\0"sv, "1100"},
                                                            {"\0001\0001\0000\0000"sv, "1100"},
                                                            {"a\0b\0c\0d\0"sv, "abcd"}};
  for (const auto& [form, expected] : cases) {
    const std::vector<char> exactly(form.begin(), form.end());  // the sanitizer guards its end
    VEM_UC digits[4];
    rscpcpd__code_page_digits(exactly.data(), digits);
    EXPECT_EQ(narrow(digits), expected);
  }
}

TEST(CodePageSettings, TheListIsTheFallbackUntilThereIsAProvider) {
  VEM_UC page[4] = {};
  u32 count = 9;
  EXPECT_EQ(get_code_page_list(page, 1, &count), RSCPENOOBJ);
  EXPECT_EQ(count, 0u);

  EXPECT_EQ(set_fallback_code_page(u"12abc"), 0u);
  EXPECT_EQ(get_code_page_list(nullptr, 0, &count), RSCPETOOLONG);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(get_code_page_list(page, 1, &count), 0u);
  EXPECT_EQ(narrow(page), "12ab");
  for (const VEM_UC* bad : {u"110", u"a100"}) {
    set_fallback_code_page(u"1100");
    EXPECT_EQ(set_fallback_code_page(bad), 0u);
    EXPECT_EQ(get_code_page_list(page, 1, &count), RSCPENOOBJ);
  }

  rscprcl__register_cp_list_provider(
      [](VEM_UC*, i32, u32*, void* argument) { return *static_cast<u32*>(argument); });
  u32 answer = 77;
  EXPECT_EQ(set_fallback_code_page(u"1100"), 1u);
  EXPECT_EQ(get_code_page_list(page, 1, &count, &answer), 77u);
}

}  // namespace code_page_settings_test
