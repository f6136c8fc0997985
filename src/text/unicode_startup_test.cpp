#include "text/unicode_startup.h"

#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include <gmock/gmock.h>

#include "platform/platform.h"

namespace unicode_startup_test {

using testing::HasSubstr;
using testing::StartsWith;

constexpr char kStartupModule[] = "test";

std::string trace_of(const char* level_name) {
  platform::set_environment("NLSUI_INIT_TRACE_LEVEL", level_name);
  testing::internal::CaptureStderr();
  nlsui_getInitTraceLevel();
  STARTUP_TRACE(STARTUP_LOW, "%s", "ten signs ");
  STARTUP_TRACE(STARTUP_MEDIUM, "more");
  return testing::internal::GetCapturedStderr();
}

TEST(StartupTrace, ShowsErrorsAloneUntilToldOtherwise) {
  const std::string errors = trace_of("MEDIUM");
  EXPECT_THAT(errors, StartsWith("ten signs  [test "));
  EXPECT_THAT(errors, Not(HasSubstr("more")));
  EXPECT_EQ(trace_of("high"), errors);  // the variable is read until it is found set, then never
}

TEST(StartupTrace, LinesUpWhatFollowsTheMessage) {
  const std::string lines = trace_of("medium");
  EXPECT_THAT(lines, StartsWith("ten signs " + std::string(69, ' ') + " [test "));
  EXPECT_THAT(lines, HasSubstr("\nmore"));
}

TEST(StartupTrace, GoesToAFileAndTheSystemsLogWithoutStandardError) {
  static std::string logged;
  platform::services.log_event = [](platform::EventType, const char* source, const char* text) {
    logged += std::string(source) + ": " + text + '\n';
  };
  std::filesystem::current_path(testing::TempDir());
  const int kept = dup(STDERR_FILENO);
  close(STDERR_FILENO);
  STARTUP_TRACE(STARTUP_LOW, "%s", std::string(2000, 'x').c_str());
  STARTUP_TRACE(STARTUP_LOW, "second");
  nlsui_initMsg(STARTUP_MEDIUM, "no %s", "error");
  dup2(kept, STDERR_FILENO);
  close(kept);

  const std::string name =
      "nlsui_init_trc_file_" + std::to_string(platform::process_number()) + ".trc";
  std::stringstream content;
  content << std::ifstream(name).rdbuf();
  std::filesystem::remove(name);
  EXPECT_THAT(content.str(), StartsWith(std::string(1024, 'x') + " [test "));
  EXPECT_THAT(content.str(), HasSubstr("\nsecond [test "));
  EXPECT_THAT(content.str(), HasSubstr("\nno error ["));
  EXPECT_EQ(logged, "VEM-UNICODE: " + std::string(1024, 'x') + "\nVEM-UNICODE: second\n");
}

TEST(LibraryPaths, AreJoinedWithOneSeparatorWhereTheyFit) {
  const std::string long_name(1020, 'n');
  const struct {
    std::string directory, name, path;
  } cases[] = {{"dir", "name", "dir\\name"},
               {"dir\\", "name", "dir\\name"},
               {"", "name", "name"},
               {"dd", long_name, "dd\\" + long_name},
               {"ddd", long_name, ""}};
  for (const auto& c : cases) {
    char path[MAX_PATH_LN];
    nlsui_joinPath(c.directory.c_str(), c.name.c_str(), path);
    EXPECT_EQ(path, c.path);
  }
  char path[MAX_PATH_LN] = "in place";
  nlsui_joinPath(path, "name", path);
  EXPECT_STREQ(path, "in place\\name");
}

TEST(Libraries, AreLoadedByPathsOfLimitedLength) {
  static int attempts = 0;
  platform::services.open_library = [](const char*) -> void* {
    attempts++;
    return nullptr;
  };
  nlsui_dlopen(std::string(1023, 'x').c_str(), "test");
  EXPECT_EQ(attempts, 1);
  nlsui_dlopen(std::string(1024, 'x').c_str(), "test");
  EXPECT_EQ(attempts, 1);
}

TEST(BoundedCopies, CutWhatDoesNotFit) {
  char text[8] = "";
  nlsui_strcpy(text, "1234567", sizeof text);
  EXPECT_STREQ(text, "1234567");
  nlsui_strcpy(text, "abcdefghi", sizeof text);
  EXPECT_STREQ(text, "abcdefg");
  nlsui_strcpy(text, "abc", sizeof text);
  nlsui_strcat(text, "def", sizeof text);
  EXPECT_STREQ(text, "abcdef");
  nlsui_strcat(text, "ghi", sizeof text);
  EXPECT_STREQ(text, "abcdefg");
}

TEST(SearchPath, ChangesOnceAndGetsItsOldValueBack) {
  for (const char* old : {"/old", static_cast<const char*>(nullptr)}) {
    platform::set_environment("PATH", old);
    nlsui_setPath("/new");
    nlsui_setPath("/newer");
    EXPECT_STREQ(platform::environment("PATH"), old != nullptr ? "/new;/old" : "/new");
    nlsui_resetPath();
    EXPECT_STREQ(platform::environment("PATH"), old);
    nlsui_resetPath();
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they need memory themselves
TEST(SearchPath, StaysWhenThereIsNoMemoryToKeepIt) {
  const std::string path(50'000'000, 'p');
  platform::set_environment("PATH", path.c_str());
  rlimit memory;
  getrlimit(RLIMIT_AS, &memory);
  const rlimit no_more = {0, memory.rlim_max};
  setrlimit(RLIMIT_AS, &no_more);
  nlsui_setPath("/new");
  const bool changed = platform::environment("PATH") != path;
  nlsui_resetPath();
  setrlimit(RLIMIT_AS, &memory);
  EXPECT_FALSE(changed);
  EXPECT_EQ(platform::environment("PATH"), path);
}
#endif

}  // namespace unicode_startup_test
