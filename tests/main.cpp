// Part of every test program. Much of the library's state lives as long as its process, so each
// test gets a process of its own, also where the program is started directly.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace {

constexpr int kNoTestLeft = 77;

// The test library runs every n-th of the tests that its filter lets pass: here, that is one.
int run_alone(int index, int tests) {
  setenv("GTEST_TOTAL_SHARDS", std::to_string(tests).c_str(), 1);
  setenv("GTEST_SHARD_INDEX", std::to_string(index).c_str(), 1);
  const int result = RUN_ALL_TESTS();
  return testing::UnitTest::GetInstance()->test_to_run_count() == 0 ? kNoTestLeft : result;
}

int run_each_alone(int tests) {
  int failed = 0, run = 0;
  for (int index = 0; index < tests; ++index) {
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) std::exit(run_alone(index, tests));
    int status = 0;
    if (child < 0 || waitpid(child, &status, 0) != child) return EXIT_FAILURE;
    if (WIFEXITED(status) && WEXITSTATUS(status) == kNoTestLeft) break;
    ++run;
    if (WIFSIGNALED(status)) std::printf("[  FAILED  ] by signal %d\n", WTERMSIG(status));
    failed += status != 0;
  }
  std::printf("%d of %d tests failed\n", failed, run);
  return failed == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  const std::string filter = GTEST_FLAG_GET(filter);
  const bool names_one = filter.find_first_of("*?:-") == filter.npos;
  if (names_one || GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();
  return run_each_alone(testing::UnitTest::GetInstance()->total_test_count());
}
