#include "call/command_lines.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <fstream>
#include <thread>

#include "platform/process.h"
#include "platform/test_folder.h"
#include "text/system_names.h"

namespace command_lines_test {

using Words = std::vector<std::u16string>;

TEST(CommandLines, AreSplitWithoutAShell) {
  const std::pair<const VEM_UC*, Words> kCases[] = {
      {u" \t", {}},
      {u"a  b\tc ", {u"a", u"b", u"c"}},
      {u"\"my dir\"/a \"\" x\"y z", {u"my dir/a", u"", u"xy z"}},
      {u"a \\\"b c\\d\\", {u"a", u"\"b", u"c\\d\\"}},
      {u"a;b |c $(d) '* e'", {u"a;b", u"|c", u"$(d)", u"'*", u"e'"}},
  };
  for (const auto& [command, words] : kCases) EXPECT_EQ(zop_split_command(command), words);
}

TEST(CommandLines, StartAProgramThatIsNoChildAndHasNoFilesOfOurs) {
  const TestFolder folder;
  const std::string script = folder.path / "script", result = folder.path / "result";
  std::ofstream(script) << "exec >\"$1.part\"; echo \"$2 $KEPT $ADDED\"\n"
                           "ls -l /proc/$$/fd | grep -c held; mv \"$1.part\" \"$1\"\n";
  const std::ofstream held(folder.path / "held");
  platform::set_environment("KEPT", "kept");
  platform::set_environment("ADDED", "ours");
  const std::string variables[] = {"ADDED=theirs"};
  const std::u16string command = text_from_system("sh " + script + " " + result + " $KEPT;ä");
  ASSERT_EQ(zop_exec_program(command.c_str(), variables, nullptr, 0), 0);
  EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
  EXPECT_STREQ(platform::environment("ADDED"), "ours");

  for (int i = 0; i < 3000 && !std::filesystem::exists(result); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  std::ifstream file(result);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "$KEPT;ä kept theirs\n0\n");
}

TEST(CommandLines, ThatCannotBeStartedSayWhy) {
  VEM_UC error[100];
  EXPECT_EQ(ZopExecProgramU(u"/no/such/program x", error, std::size(error)), 1);
  EXPECT_EQ(std::u16string(error), u"Win32 error 2: No such file or directory");
  EXPECT_EQ(ZopExecProgramU(u"$SHELL/bin/true", error, 15), 1);
  EXPECT_EQ(std::u16string(error), u"Win32 error 40");
  EXPECT_EQ(ZopExecProgramU(u"", nullptr, 0), 1);
}

}  // namespace command_lines_test
