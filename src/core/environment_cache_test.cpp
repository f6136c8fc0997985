#include "core/environment_cache.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/process.h"
#include "text/utf8.h"

namespace environment_cache_test {

using Text = std::u16string;

TEST(EnvironmentCache, ReadsAVariableOnce) {
  platform::set_environment("SET_BEFORE", "gr\xC3\xBCn");
  EXPECT_EQ(zop_getenv(u"SET_BEFORE"), Text(u"grün"));
  EXPECT_EQ(zop_getenv(u"SET_LATER"), nullptr);
  platform::set_environment("SET_BEFORE", "other");
  platform::set_environment("SET_LATER", "1");
  EXPECT_EQ(zop_getenv(u"SET_BEFORE"), Text(u"grün"));
  EXPECT_EQ(zop_getenv(u"SET_LATER"), nullptr);
}

TEST(EnvironmentCache, ANewAnswerLeavesTheEnvironmentAndEarlierAnswersAlone) {
  platform::set_environment("NAME", "first");
  const VEM_UC* first = zop_getenv(u"NAME");
  zop_setenv_cached(u"NAME", u" -12 more");
  EXPECT_EQ(zop_getenv_number(u"NAME", 7), -12);
  EXPECT_EQ(first, Text(u"first"));
  EXPECT_STREQ(platform::environment("NAME"), "first");
  zop_setenv_cached(u"NAME", u"none");
  EXPECT_EQ(zop_getenv_number(u"NAME", 7), 7);
  zop_setenv_cached(u"NAME", nullptr);
  EXPECT_EQ(zop_getenv_number(u"NAME", 7), 7);
}

TEST(EnvironmentCache, CutsNamesButNoValues) {
  platform::set_environment(std::string(50, 'N').c_str(), std::string(3000, 'v').c_str());
  EXPECT_EQ(zop_getenv(Text(60, u'N').c_str()), Text(3000, u'v'));
  zop_setenv_cached(u"GIVEN", Text(3000, u'g').c_str());
  EXPECT_EQ(zop_getenv(u"GIVEN"), Text(3000, u'g'));
}

TEST(EnvironmentCache, HoldsFiftyNamesOfWhateverThreads) {
  const auto name = [](int i) { return "NAME" + std::to_string(i); };
  for (int i = 0; i <= 50; ++i) platform::set_environment(name(i).c_str(), name(i).c_str());
  const auto ask_all = [&] {
    for (int i = 0; i < 50; ++i) {
      const Text text = text_from_utf8(name(i));
      EXPECT_EQ(zop_getenv(text.c_str()), text);
    }
  };
  std::thread other(ask_all);
  ask_all();
  other.join();
  EXPECT_EQ(zop_getenv(u"NAME50"), nullptr);
  const ZopEnvCacheEntry* entry;
  zop_env_entry(u"NAME50", &entry);
  EXPECT_EQ(entry, nullptr);
  zop_env_entry(u"NAME49", &entry);
  EXPECT_EQ(entry->value.get(), Text(u"NAME49"));
}

}  // namespace environment_cache_test
