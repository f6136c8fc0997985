#include "base/shared_libraries.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/libraries.h"
#include "platform/platform.h"
#include "text/system_names.h"
#include "trace/trace.h"

namespace shared_libraries_test {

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
      {std::u16string(100, u'x'), DL_NOT_FOUND},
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

TEST(SharedLibraries, MayHaveLongPaths) {
  void* const module = platform::open_library("libm.so.6");
  const std::string path = std::string(300, '/') + platform::library_path(module);
  int handle;
  EXPECT_EQ(DlLoadLib(text_from_system(path).c_str(), &handle), DL_OK);
  EXPECT_EQ(DlUnloadLib(&handle), DL_OK);
  platform::close_library(module);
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

TEST(SharedLibraries, AreLetGoWhenTheyLackTheOneFunction) {
  static int closed = 0;
  platform::services.close_library = [](void*) { return ++closed != 0; };
  void* function = nullptr;
  ASSERT_NE(NTDLoadFunc("sqrt", u"libm.so.6", &function), nullptr);
  EXPECT_EQ(reinterpret_cast<double (*)(double)>(function)(9), 3);
  EXPECT_EQ(closed, 0);
  EXPECT_EQ(NTDLoadFunc("no_such_function", u"libm.so.6", &function), nullptr);
  EXPECT_EQ(NTDLoadFunc("sqrt", u"no_such_library", &function), nullptr);
  EXPECT_EQ(closed, 1);
}

TEST(SharedLibraries, KnowOneOption) {
  EXPECT_EQ(DlSetParam(0, -1), DL_OK);
  EXPECT_EQ(DlSetParam(1, 0), DL_UNKNOWN_OPTION);
}

TEST(SharedLibraries, TraceTheSystemsOwnReason) {
  DpTraceLevel = 1;
  testing::internal::CaptureStderr();
  int handle;
  DlLoadLib(u"no_such_library", &handle);
  const std::string trace = testing::internal::GetCapturedStderr();
  EXPECT_NE(trace.find("DlLoadLib: LoadLibrary(no_such_library) Error 126"), trace.npos) << trace;
  EXPECT_NE(trace.find("        Error 126 = \"no_such_library: "), trace.npos) << trace;
}

}  // namespace shared_libraries_test
