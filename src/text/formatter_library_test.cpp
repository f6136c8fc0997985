#include "text/formatter_library.h"

#include <gmock/gmock.h>

#include <map>
#include <string>
#include <thread>
#include <vector>

#include "platform/platform.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"

namespace formatter_library_test {

using testing::ExitedWithCode;
using testing::HasSubstr;

const auto system_function = platform::services.library_function;
std::map<std::string, void*> replaced;  // null: the library lacks the function

void replace_function(const char* name, void* function) {
  replaced[name] = function;
  platform::services.library_function = [](void* library, const char* wanted) {
    const auto found = replaced.find(wanted);
    return found != replaced.end() ? found->second : system_function(library, wanted);
  };
}

void pretend_wrong_version() {
  const CheckVersionFunction check = [](const char*, int) { return 1; };
  replace_function("checkVersionLibu16U16", reinterpret_cast<void*>(check));
}

int format_number() {
  VEM_UC text[8];
  return snprintfU16(text, 8, u"%d", 123);
}

TEST(FormatterLibrary, EndsTheProcessWhenItIsMissing) {
  platform::services.open_library = [](const char*) -> void* { return nullptr; };
  EXPECT_EQ(sscanfU16(nullptr, unchecked_format(u"%d")), -1);  // does not need it
  EXPECT_EXIT(format_number(), ExitedWithCode(255),
              "Could not open zizever16od71.so.*\n.*Terminating.");
}

TEST(FormatterLibrary, EndsTheProcessWithoutItsVersionCheck) {
  replace_function("checkVersionLibu16U16", nullptr);
  EXPECT_EXIT(format_number(), ExitedWithCode(255),
              "No function checkVersionLibu16U16 in zizever16od71.so.*\n"
              ".*zizever16od71.so cannot be used.*\n.*Terminating.");
}

TEST(FormatterLibrary, EndsTheProcessWithAWrongVersion) {
  pretend_wrong_version();
  EXPECT_EXIT(format_number(), ExitedWithCode(255),
              "Expected zizever16od71.so version: .*libvemu16.0002.0023.*\n"
              ".*zizever16od71.so cannot be used.*\n.*Terminating.");
}

TEST(FormatterLibrary, WorksWithAWrongVersionWhenToldSo) {
  pretend_wrong_version();
  platform::set_environment("IGNORE_VERSION_OF_LIBVEMU16", "1");
  testing::internal::CaptureStderr();
  EXPECT_EQ(format_number(), 3);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("Trying to continue with wrong version of zizever16od71.so"));
}

TEST(FormatterLibrary, EndsTheProcessAtTheCallOfAMissingFunction) {
  replace_function("vvfprintfU16", nullptr);
  int number = 0;
  EXPECT_EQ(sscanfU16(u"5", u"%d", &number), 1);
  EXPECT_EXIT(format_number(), ExitedWithCode(255), "Fatal error when opening zizever16od71.so");
}

TEST(FormatterLibrary, SeveralThreadsMayLoadItAtOnce) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) threads.emplace_back([] { EXPECT_EQ(format_number(), 3); });
  for (std::thread& thread : threads) thread.join();
}

TEST(FormatterLibrary, CanBeLoadedAheadTogetherWithIcu) {
  nlsui_initUnicodeLayer();
  platform::services.open_library = [](const char*) -> void* { return nullptr; };
  EXPECT_EQ(format_number(), 3);
  EXPECT_EQ(toupperU16(0x101), 0x100);
}

TEST(FormatterLibrary, ItsOtherFunctionsAreReached) {
  char version[64];
  EXPECT_GT(nlsui_getVersionLibu16(version, sizeof version), 0);
  EXPECT_EQ(nlsui_checkVersionLibu16(version, 0), 0);
  EXPECT_NE(nlsui_checkVersionLibu16("another", 0), 0);
}

TEST(FormatterLibrary, TakesItsTraceLevelFromTheEnvironment) {
  const struct {
    const char* name;
    int level;
    const char* report;
  } cases[] = {{"high", 16, "level set to high"},
               {"HIGH", 16, "level set to high"},
               {"none", 0, ""},
               {"low", 1, "level set to low"}};
  for (const auto& test : cases) {
    platform::set_environment("NLSUI_TRACE_LEVEL", test.name);
    testing::internal::CaptureStderr();
    nlsui_setTraceLevel();
    const std::string report = testing::internal::GetCapturedStderr();
    EXPECT_THAT(report, HasSubstr(test.report));
    EXPECT_EQ(report.empty(), test.level == 0);
    EXPECT_EQ(unicode_message_level(), test.level);
  }
  testing::internal::CaptureStderr();
  VEM_UC text[8];
  EXPECT_EQ(snprintfU16(text, 8, unchecked_format(u"%y")), -1);  // below the level of such reports
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

}  // namespace formatter_library_test
