// The room's calls when memory runs out; those of the threads stand in threads_test.cpp.
#include <gtest/gtest.h>

#include <string_view>

#include "base/profile_parameters.h"
#include "base/runtime_calls.h"
#include "base/shared_libraries.h"
#include "base/time_values.h"
#include "platform/failing_allocations.h"
#include "platform/process.h"

namespace without_memory_test {

TEST(WithoutMemory, LibrariesAreNotFound) {
  // The system's loader is not under test.
  platform::services.open_library = [](const char*) -> void* { return nullptr; };
  const auto missing = []() -> i64 {
    int handle;
    void* function;
    EXPECT_EQ(NTDLoadFunc("function", u"a library that is missing", &function), nullptr);
    return DlLoadLib(u"a library that is missing", &handle);
  };
  EXPECT_TRUE(survives_failing_allocations(missing, DL_NOT_FOUND, {}));
}

TEST(WithoutMemory, ParametersAndLocalesAreNull) {
  platform::set_environment("a_parameter_with_a_long_name", "a value that is no shorter");
  EXPECT_TRUE(survives_failing_allocations(
      [] { return ParamGet(u"a/parameter/with/a/long/name") != nullptr; }, true, {false}));
  EXPECT_TRUE(survives_failing_allocations(
      [] { return RstrSetlocale(0, u"a locale that does not exist") != nullptr; }, false, {}));
}

TEST(WithoutMemory, TimesAreReadAndWritten) {
  const auto road = [] {
    RstrTimeVal now;
    VEM_UC text[41];
    RstrGetTimeOfDay(&now);
    RstrFormatTime(now, text, -40);
    RstrFormatDuration({123456, 789}, text, 0);
    return std::u16string_view(text) == u"123456.000789";
  };
  ASSERT_TRUE(road());  // loads the formatter, without which the process ends
  EXPECT_TRUE(survives_failing_allocations(road, true, {}));
}

}  // namespace without_memory_test
