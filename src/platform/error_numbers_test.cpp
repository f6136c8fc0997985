#include <cerrno>
#include <cstring>

#include <gtest/gtest.h>

#include "platform/error_numbers.h"
#include "platform/platform.h"

namespace error_numbers_test {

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

TEST(ErrorNumbers, NeverPassForAnotherError) {
  for (int system = 1; system <= EHWPOISON; ++system) {
    const i32 runtime = platform::runtime_error(system);
    const char* const text = strerrordesc_np(system);
    EXPECT_EQ(platform::system_errno(runtime), system);
    EXPECT_EQ(platform::runtime_error_text(runtime), text != nullptr ? text : "");
    // The numbers between are those of system calls and sockets.
    EXPECT_TRUE(runtime <= RT_EILSEQ || runtime > WSANO_DATA) << system;
  }
  EXPECT_EQ(platform::runtime_error_text(SYS_INVALID_PARAMETER), "");
}

}  // namespace error_numbers_test
