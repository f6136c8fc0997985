#include <cerrno>

#include <gtest/gtest.h>

#include "platform/error_numbers.h"
#include "platform/platform.h"

TEST(ErrorNumbers, AreTheLibrarysOwnAndTranslateBack) {
  const struct {
    int system;
    i32 runtime;
  } cases[] = {{ENOENT, 2},        {ENOMEM, 12}, {ERANGE, 34},    {EDEADLK, 36},
               {ENAMETOOLONG, 38}, {ENOSYS, 40}, {ENOTEMPTY, 41}, {EILSEQ, 42}};
  for (const auto& c : cases) {
    EXPECT_EQ(platform::runtime_error(c.system), c.runtime);
    EXPECT_EQ(platform::system_errno(c.runtime), c.system);
  }
  EXPECT_EQ(platform::runtime_error_text(RT_EILSEQ),
            "Invalid or incomplete multibyte or wide character");
}
