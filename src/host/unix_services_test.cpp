#include "host/unix_services.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/platform.h"
#include "platform/test_folder.h"

namespace unix_services_test {

TEST(UnixServices, OptionsFollowThePosixGrammar) {
  struct Found {
    i32 option;
    std::string argument;
    bool operator==(const Found&) const = default;
  };
  const struct {
    std::vector<const char*> arguments;
    const char* options;
    std::vector<Found> found;
    i32 next_argument;
  } cases[] = {
      {{"-xy", "-x"}, "xy", {{'x', ""}, {'y', ""}, {'x', ""}}, 3},
      {{"-o", "value", "-ovalue", "rest"}, "o:", {{'o', "value"}, {'o', "value"}}, 4},
      {{"-xo"}, "xo:", {{'x', ""}, {'?', ""}}, 2},
      {{"-o"}, ":o:", {{':', ""}}, 2},
      {{"-zx", "-z"}, "x", {{'?', ""}, {'x', ""}, {'?', ""}}, 3},
      {{"--", "-x"}, "x", {}, 2},
      {{"-", "-x"}, "x", {}, 1},
  };
  for (const auto& c : cases) {
    option_state = {};
    std::vector<char*> arguments = {const_cast<char*>("program")};
    for (const char* argument : c.arguments) arguments.push_back(const_cast<char*>(argument));
    const i32 count = static_cast<i32>(arguments.size());
    std::vector<Found> found;
    for (i32 option; (option = NTGetOpt(count, arguments.data(), c.options)) != -1;) {
      const char* const argument = option_state.argument;
      found.push_back({option, argument != nullptr ? argument : ""});
    }
    EXPECT_EQ(found, c.found) << c.arguments[0];
    EXPECT_EQ(option_state.next_argument, c.next_argument) << c.arguments[0];
  }
}

TEST(UnixServices, PathsAreSplitAtTheLastSeparator) {
  const struct {
    const VEM_UC* path;
    const VEM_UC* directory;
    const VEM_UC* base;
  } cases[] = {
      {u"C:\\a/b\\c.txt", u"C:\\a/b", u"c.txt"},
      {u"C:\\file", u"C:\\", u"file"},
      {u"C:file", u"C:\\", u"file"},
      {u"C:dir\\file", u"C:\\dir", u"file"},
      {u"C:", u"C:\\", u""},
      {u"file", u".", u"file"},
      {u"/tmp/file", u"/tmp", u"file"},
      {u"/file", u"/", u"file"},
      {u"", u".", u""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(std::u16string(NTDirName(c.path)), c.directory);
    EXPECT_EQ(std::u16string(NTBaseName(c.path)), c.base);
  }
}

TEST(UnixServices, ParentProcess) {
  const struct {
    const char* value;
    i32 parent;
  } cases[] = {{"123", 123}, {"", 0}, {"00000000000000000123", 0}};
  for (const auto& c : cases) {
    platform::set_environment("PPID", c.value);
    EXPECT_EQ(NTGetPPid(), c.parent);
  }
}

TEST(UnixServices, APasswordIsNeverThePreviousOne) {
  const TestFolder folder;
  const std::string path = folder.path / "answers";
  std::ofstream(path) << "secret word\n";
  ASSERT_NE(std::freopen(path.c_str(), "r", stdin), nullptr);
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"secret");
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"word");
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"");
}

TEST(UnixServices, TimesAreThoseOfTheThreadInMicroseconds) {
  const auto used = [] {
    i64 system_us, user_us;
    NTThreadTimes(&system_us, &user_us);
    return system_us + user_us;
  };
  while (used() < 50'000) {
  }
  EXPECT_GE(std::clock(), CLOCKS_PER_SEC / 40);
  std::thread([&used] { EXPECT_LT(used(), 50'000); }).join();
}

}  // namespace unix_services_test
