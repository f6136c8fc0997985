#include "base/unix_services.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <vector>

#include "base/directory_streams.h"
#include "base/process_signals.h"
#include "platform/platform.h"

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
  const std::string path = testing::TempDir() + "answers";
  std::ofstream(path) << "secret word\n";
  ASSERT_NE(std::freopen(path.c_str(), "r", stdin), nullptr);
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"secret");
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"word");
  EXPECT_EQ(std::u16string(NTGetPass(u"Password: ")), u"");
  std::filesystem::remove(path);
}

TEST(DirectoryStreams, GiveEveryName) {
  namespace fs = std::filesystem;
  const fs::path directory = fs::path(testing::TempDir()) / "directory_streams";
  fs::create_directories(directory / u"f\u00e4cher");
  std::ofstream(directory / "file") << "x";

  DirectoryStream* const stream = NTOpenDir(directory.u16string().c_str());
  ASSERT_NE(stream, nullptr);
  std::set<std::u16string> names;
  while (const DirectoryEntry* entry = NTReadDir(stream)) {
    names.emplace(entry->name, entry->name_length);
  }
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(names, (std::set<std::u16string>{u".", u"..", u"file", u"f\u00e4cher"}));
  EXPECT_EQ(NTCloseDir(stream), 0);

  EXPECT_EQ(NTOpenDir((directory / "file").u16string().c_str()), nullptr);
  EXPECT_EQ(errno, ENOTDIR);
  EXPECT_EQ(NTOpenDir((directory / "none").u16string().c_str()), nullptr);
  EXPECT_EQ(errno, ENOTDIR);
  EXPECT_EQ(NTOpenDir(nullptr), nullptr);
  EXPECT_EQ(errno, EFAULT);
  fs::remove_all(directory);
}

namespace {

// The process that answers signals, and what it was asked.
std::string answer_text;
std::vector<u8> asked;
std::string asked_name;

class ProcessSignals : public testing::Test {
 protected:
  ProcessSignals() {
    platform::services.ask_process = [](const char* name, std::span<const u8> request,
                                        std::span<u8> answer) {
      asked_name = name;
      asked.assign(request.begin(), request.end());
      if (answer_text.empty()) return false;
      std::fill(answer.begin(), answer.end(), u8{'#'});
      const std::size_t text = answer.size() == 64 ? 4 : 0;
      std::copy_n(answer_text.c_str(), std::min(answer_text.size() + 1, answer.size() - text),
                  answer.begin() + static_cast<std::ptrdiff_t>(text));
      return true;
    };
  }
};

}  // namespace

TEST_F(ProcessSignals, AnswersAreCutToTheirLength) {
  answer_text = std::string(600, 'a');
  char answer[513];
  EXPECT_EQ(NTKillEx(77, 24, answer), 0);
  EXPECT_EQ(answer, std::string(59, 'a'));
  EXPECT_EQ(asked_name, "VEM77");
  EXPECT_EQ(asked.size(), 64u);
  EXPECT_THAT(std::vector(asked.begin(), asked.begin() + 5), testing::ElementsAre(24, 0, 0, 0, 0));
  EXPECT_EQ(NTKillEx(77, 23, answer), 0);
  EXPECT_EQ(answer, std::string(511, 'a'));
  EXPECT_EQ(NTKill(77, 5), 0);
}

TEST_F(ProcessSignals, EndsOneProcessAtMost) {
  EXPECT_EQ(NTKill(0, 9), -1);
  EXPECT_EQ(NTKill(0xFFFFFFFF, 9), -1);
  EXPECT_TRUE(asked.empty());
}

TEST_F(ProcessSignals, ProcessesTellTheirType) {
  const struct {
    const char* answer;
    i32 result;
    std::u16string type, token, rest;
  } cases[] = {
      {"ptype=2 ABC 00 and more", 0, u"WP", u"ABC", u"00 and more"},
      {"ptype=128 ABC ", 0, u"MS", u"ABC", u""},
      {"ptype=3 A B", 0, u"**", u"A", u"B"},
      {"ptype=2 ABC", 1, u"**", u"**", u"***"},
      {"qtype=2 ABC 00", 1, u"**", u"**", u"***"},
      {"", 1, u"**", u"**", u"***"},
  };
  VEM_UC rest[60], token[60], type[60];
  for (const auto& c : cases) {
    answer_text = c.answer;
    EXPECT_EQ(NTGetProcessType(77, rest, token, type), c.result);
    EXPECT_EQ(type, c.type);
    EXPECT_EQ(token, c.token);
    EXPECT_EQ(rest, c.rest);
  }
  asked.clear();
  answer_text = "ptype=2 ABC 00";
  EXPECT_EQ(NTGetProcessType(platform::process_number(), rest, token, type), 1);
  EXPECT_TRUE(asked.empty());
}
