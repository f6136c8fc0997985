#include "base/optional_system_functions.h"

#include <gtest/gtest.h>

TEST(OptionalSystemFunctions, TheNativeSystemIsThisOne) {
  platform::SystemInfo info = {};
  GetNativeSystemInfo(&info);
  EXPECT_GE(info.processors, 1u);
}
