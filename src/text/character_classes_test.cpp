#include "text/character_classes.h"

#include <unicode/uvernum.h>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "platform/platform.h"
#include "platform/test_folder.h"
#include "text/icu_libraries.h"

namespace character_classes_test {

using testing::HasSubstr;

const platform::Services system_services = platform::services;

// Loads nothing but libraries given by a path.
void* open_paths_only(const char* name) {
  return std::strchr(name, '/') != nullptr ? system_services.open_library(name) : nullptr;
}

// Puts another function, or none, in the place of one of ICU's.
const char* replaced_function;
void* replacement;
void replace_function(const char* name, void* function) {
  replaced_function = name;
  replacement = function;
  platform::services.library_function = [](void* library, const char* wanted) {
    return std::string(wanted).starts_with(replaced_function)
               ? replacement
               : system_services.library_function(library, wanted);
  };
}

i32 same_character(i32 character) { return character; }

constexpr VEM_UC kCyrillicLetter = u'\u0416';  // no letter to the C library's "C" locale

TEST(CharacterClasses, AreThoseOfIcuFromTheFirstQuestion) {
  EXPECT_TRUE(isalphaU16(kCyrillicLetter));
  EXPECT_EQ(toupperU16(0x101), 0x100);
  EXPECT_EQ(tolowerU16(u'Ä'), u'ä');

  struct {
    VEM_UC ch;
    const char* classes;  // alNum alPha Cntrl Lower pRint Space Upper Graph pUnct(!) Xdigit Digit
  } const cases[] = {{u'A', "NPRUGX"}, {u'g', "NPLRG"}, {u'5', "NRGXD"},  {u' ', "RS"},
                     {u'!', "RG!"},    {u'\n', "CS"},   {u'Ａ', "NPRUG"}, {u'ß', "NPLRG"}};
  for (const auto& c : cases) {
    std::string classes;
    if (isalnumU16(c.ch)) classes += 'N';
    if (isalphaU16(c.ch)) classes += 'P';
    if (iscntrlU16(c.ch)) classes += 'C';
    if (islowerU16(c.ch)) classes += 'L';
    if (isprintU16(c.ch)) classes += 'R';
    if (isspaceU16(c.ch)) classes += 'S';
    if (isupperU16(c.ch)) classes += 'U';
    if (isgraphU16(c.ch)) classes += 'G';
    if (ispunctU16(c.ch)) classes += '!';
    if (isxdigitU16(c.ch)) classes += 'X';
    if (isdigitU16(c.ch)) classes += 'D';
    EXPECT_EQ(classes, c.classes) << static_cast<int>(c.ch);
  }
}

TEST(CharacterClasses, FirstQuestionsOfManyThreadsStartIcuOnce) {
  static std::atomic<int> starts = 0;
  platform::services.open_library = [](const char* name) {
    starts++;
    EXPECT_EQ(toupperU16(u'x'), u'X');  // a question of the start-up itself
    return system_services.open_library(name);
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([] {
      for (int n = 0; n < 1000; n++) ASSERT_TRUE(isalphaU16(u'a') && toupperU16(u'a') == u'A');
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(isalphaU16(kCyrillicLetter));
  EXPECT_EQ(starts, 1);
}

TEST(CharacterClasses, MayBeStartedAhead) {
  platform::set_environment("NLSUI_INIT_TRACE_LEVEL", "high");
  testing::internal::CaptureStderr();
  loadIcu();
  const std::string trace = testing::internal::GetCapturedStderr();
  EXPECT_THAT(trace, HasSubstr("\nloadIcu() was called"));
  const char* const* const versions = nlsui_getIcuVersionList();
  EXPECT_THAT(trace, HasSubstr(std::string("Running with ICU version ") + versions[0]));
  EXPECT_EQ(versions[1], nullptr);
  EXPECT_THAT(trace,
              HasSubstr(std::string("common lib: ") + nlsui_getIcuLibRecord()->common_library));
}

TEST(CharacterClasses, WithoutIcuTheProcessEnds) {
  platform::services.open_library = open_paths_only;
  EXPECT_EXIT(isalphaU16(u'A'), testing::ExitedWithCode(255),
              "Could not open the ICU.*Terminating");
}

struct Fault {
  const char* name;
  void (*inflict)();
  const char* trace;
};
void PrintTo(const Fault& fault, std::ostream* stream) { *stream << fault.name; }
class BrokenIcu : public testing::TestWithParam<Fault> {};

TEST_P(BrokenIcu, LeavesTheQuestionsToTheCLibrary) {
  platform::set_environment("NLSUI_7BIT_FALLBACK", "1");
  GetParam().inflict();
  testing::internal::CaptureStderr();
  EXPECT_TRUE(isalphaU16(u'A'));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(GetParam().trace));
  EXPECT_FALSE(isalphaU16(kCyrillicLetter));
  EXPECT_EQ(toupperU16(u'a'), u'A');
}

constexpr char kReplaced[] = "Unicode ctype functions are replaced with wctype functions";
INSTANTIATE_TEST_SUITE_P(
    CharacterClasses, BrokenIcu,
    testing::Values(
        Fault{"no library", [] { platform::services.open_library = open_paths_only; }, kReplaced},
        Fault{"missing test", [] { replace_function("u_isupper", nullptr); }, kReplaced},
        Fault{"missing data",
              [] { replace_function("u_toupper", reinterpret_cast<void*>(same_character)); },
              kReplaced},
        Fault{"missing base", [] { replace_function("u_getIntPropertyValue", nullptr); },
              "symbol load"}));

// A folder of ICU releases stands in for an installation that the system's search does not know.
class IcuFolder : public testing::Test {
 protected:
  void SetUp() override {
    void* installed = platform::open_library("libicuuc.so." U_ICU_VERSION_SHORT);
    ASSERT_NE(installed, nullptr);
    const std::filesystem::path file = platform::library_path(installed);
    platform::close_library(installed);
    std::filesystem::create_symlink(file.parent_path(), folder_.path / U_ICU_VERSION_SHORT);
    platform::services.open_library = open_paths_only;
  }

  const TestFolder folder_;
};

TEST_F(IcuFolder, IsSearchedWhenTheSystemHasNoIcu) {
  const std::string path = platform::environment("PATH");
  void* library = open_icu_common_library(folder_.path.c_str());
  ASSERT_NE(library, nullptr);
  EXPECT_EQ(platform::environment("PATH"), path);
  void* to_upper = nullptr;
  const char* const name = "u_toupper";
  ASSERT_TRUE(bind_icu_functions(library, &name, 1, &to_upper));
  EXPECT_EQ(reinterpret_cast<character_classes::Mapping>(to_upper)(0x101), 0x100);

  platform::set_environment("NO_VEM_ICU_PATH", "1");
  EXPECT_EQ(open_icu_common_library(folder_.path.c_str()), nullptr);
}

TEST(Collation, OpensAnEnglishCollator) {
  platform::set_environment("NLSUI_INIT_TRACE_LEVEL", "medium");
  testing::internal::CaptureStderr();
  initIcuInSharedLib();
  nlsui_initCollation();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("ICU collation strength was set to UCOL_TERTIARY."));
}

}  // namespace character_classes_test
