#include "text/system_names.h"

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace system_names_test {

TEST(SystemNames, AreStrictUtf8WithSlashesInPaths) {
  EXPECT_EQ(system_name(u"a\\\u00E4\u20AC\U0001F600"), "a\\\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80");
  EXPECT_EQ(system_path(u"C:\\data\\\u00E4.ini"), "C:/data/\xC3\xA4.ini");
  EXPECT_EQ(system_name(nullptr), "");
  const VEM_UC cut[] = {u'a', 0xD83D, 0};  // a shorter name could be another file's
  EXPECT_EQ(system_name(cut), "");
}

TEST(SystemNames, TextFromSystemReplacesEveryInvalidByte) {
  EXPECT_EQ(text_from_system("M\xC3\xBCnchen"), u"M\u00FCnchen");
  EXPECT_EQ(text_from_system("M\xFCnchen"), u"M\uFFFDnchen");
  EXPECT_EQ(text_from_system("caf\xE9"), u"caf\uFFFD");
  EXPECT_EQ(text_from_system("\xF0\x9F\x98"), u"\uFFFD\uFFFD\uFFFD");
  EXPECT_EQ(text_from_system(""), u"");
}

TEST(SystemNames, EnvironmentTextsStayValid) {
  const VEM_UC* const name = u"ZOP_SYSTEM_NAMES_TEST";
  EXPECT_EQ(environment_text(name), nullptr);
  platform::set_environment("ZOP_SYSTEM_NAMES_TEST", "Gr\xC3\xBC\xC3\x9F");
  const VEM_UC* const first = environment_text(name);
  platform::set_environment("ZOP_SYSTEM_NAMES_TEST", "other");
  EXPECT_EQ(std::u16string(environment_text(name)), u"other");
  EXPECT_EQ(std::u16string(first), u"Gr\u00FC\u00DF");
  platform::set_environment("ZOP_SYSTEM_NAMES_TEST", "Gr\xC3\xBC\xC3\x9F");
  EXPECT_EQ(environment_text(name), first);
}

}  // namespace system_names_test
