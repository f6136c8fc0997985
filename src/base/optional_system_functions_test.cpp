#include "base/optional_system_functions.h"

#include <gtest/gtest.h>

namespace optional_system_functions_test {

TEST(OptionalSystemFunctions, TheNativeSystemIsThisOne) {
  platform::SystemInfo info = {};
  GetNativeSystemInfo(&info);
  EXPECT_GE(info.processors, 1u);
}

}  // namespace optional_system_functions_test
