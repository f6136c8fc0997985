#include "base/shared_libraries.h"

#include <gtest/gtest.h>

#include <string>

#include "base/optional_system_functions.h"
#include "platform/platform.h"

namespace {

TEST(SharedLibraries, LendTheirFunctions) {
  int handle = 7;
  ASSERT_EQ(DlLoadLib(u"libm.so.6", &handle), DL_OK);
  EXPECT_EQ(handle, 0);
  void* function = nullptr;
  ASSERT_EQ(DlLoadFunc(handle, u"sqrt", 0, &function), DL_OK);
  EXPECT_EQ(reinterpret_cast<double (*)(double)>(function)(9), 3);
  EXPECT_EQ(DlLoadFunc(handle, u"no_such_function", 0, &function), DL_NOT_FOUND);
  EXPECT_EQ(DlLoadFunc(32, u"sqrt", 0, &function), DL_INVALID);
  EXPECT_EQ(DlLoadFunc(-1, u"sqrt", 0, &function), DL_INVALID);

  int copy = handle;
  EXPECT_EQ(DlUnloadLib(&handle), DL_OK);
  EXPECT_EQ(handle, -1);
  EXPECT_EQ(DlUnloadLib(&handle), DL_INVALID);
  EXPECT_EQ(DlUnloadLib(&copy), DL_INVALID);
}

TEST(SharedLibraries, RefuseWhatCannotBeLoaded) {
  const struct {
    std::u16string name;
    int code;
  } cases[] = {
      {u"no_such_library", DL_NOT_FOUND},
      {u"", DL_NOT_FOUND},  // the system would take it for the program itself
      {std::u16string(99, u'x'), DL_NOT_FOUND},
      {std::u16string(100, u'x'), DL_INVALID},
  };
  int handle = 7;
  for (const auto& c : cases) {
    EXPECT_EQ(DlLoadLib(c.name.c_str(), &handle), c.code);
    EXPECT_EQ(handle, -1);
  }
  for (int i = 0; i < 32; ++i) ASSERT_EQ(DlLoadLib(u"libm.so.6", &handle), DL_OK);
  EXPECT_EQ(DlLoadLib(u"libm.so.6", &handle), DL_NO_FREE_HANDLE);
  EXPECT_EQ(handle, -1);
}

TEST(SharedLibraries, StayLoadedWhenTheSystemRefuses) {
  int handle;
  DlLoadLib(u"libm.so.6", &handle);
  const auto close_library = platform::services.close_library;
  platform::services.close_library = [](void*) { return false; };
  EXPECT_EQ(DlUnloadLib(&handle), DL_NOT_UNLOADED);
  platform::services.close_library = close_library;
  EXPECT_EQ(DlUnloadLib(&handle), DL_OK);
}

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
