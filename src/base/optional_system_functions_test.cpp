#include "base/optional_system_functions.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// A system with one library, "there", which has one function, "answer".
int loads = 0;
int open_libraries = 0;
u32 answer(u32 argument) { return argument + 1; }

TEST(OptionalSystemFunctions, AreLookedForOnce) {
  platform::services.open_library = [](const char* name) -> void* {
    ++loads;
    if (std::string(name) != "there") return nullptr;
    ++open_libraries;
    return &open_libraries;
  };
  platform::services.library_function = [](void*, const char* name) {
    return std::string(name) == "answer" ? reinterpret_cast<void*>(answer) : nullptr;
  };
  platform::services.close_library = [](void*) { return --open_libraries >= 0; };

  using Function = optional_functions::Function<u32(u32)>;
  const Function::Pointer fallback = [](u32) { return 50u; };
  Function there(u"there", "answer", fallback);
  Function without_function(u"there", "question", fallback);
  Function without_library(u"missing", "answer", fallback);
  for (int call = 0; call < 2; ++call) {
    EXPECT_EQ(there(1), 2u);
    EXPECT_EQ(without_function(1), 50u);
    EXPECT_EQ(without_library(1), 50u);
  }
  EXPECT_EQ(loads, 3);
  EXPECT_EQ(open_libraries, 1);  // that of the function in use
}

TEST(OptionalSystemFunctions, AnswerTheirFallback) {
  EXPECT_EQ(GlobalMemoryStatusEx(nullptr), 0);
  EXPECT_EQ(FreeSid(nullptr), nullptr);
  EXPECT_EQ(PdhCloseQuery(nullptr), 50u);
  EXPECT_EQ(NetShareGetInfo(nullptr, nullptr, 0, nullptr), 2310u);
  BuildExplicitAccessWithNameW(nullptr, nullptr, 0, 0, 0);
  platform::SystemInfo info = {};
  GetNativeSystemInfo(&info);
  EXPECT_GE(info.processors, 1u);
}

}  // namespace
