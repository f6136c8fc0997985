#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "platform/error_numbers.h"
#include "platform/failing_allocations.h"
#include "platform/platform.h"
#include "platform/sockets.h"
#include "platform/test_folder.h"

namespace posix_files_test {

TEST(Files, OnlyStandardStreamsReachChildPrograms) {
  const TestFolder folder;
  const std::string in = folder.path / "in";
  const std::string out = folder.path / "out";
  std::ofstream(in) << "word\n";
  const auto copy_by_child = [&] {
    platform::open_file(in.c_str(), "r", stdin);
    platform::open_file(out.c_str(), "w", stdout);
    std::FILE* const own = platform::open_file(in.c_str(), "r", std::tmpfile());
    const std::string command = "cat && test ! -e /proc/self/fd/" + std::to_string(fileno(own));
    std::_Exit(std::system(command.c_str()) == 0 ? 0 : 1);
  };
  EXPECT_EXIT(copy_by_child(), testing::ExitedWithCode(0), "");
  std::string copied;
  std::ifstream(out) >> copied;
  EXPECT_EQ(copied, "word");
}

TEST(Files, AFileIsReadWholeThoughItIsBeingRewritten) {
  static std::string path;
  static int pauses = 0;
  const TestFolder folder;
  path = folder.path / "a.ini";
  const auto read = [] {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> copy(
        platform::settled_copy(std::fopen(path.c_str(), "r")), std::fclose);
    char text[100] = {};
    return std::string(text, std::fread(text, 1, sizeof text, copy.get()));
  };
  platform::services.sleep_until_ns = [](i64) {
    if (++pauses == 1) std::ofstream(path, std::ios::app) << "QAP_MODE=1\n";
  };
  std::ofstream(path) << "DEST=D\n";
  EXPECT_EQ(read(), "DEST=D\nQAP_MODE=1\n");
  EXPECT_EQ(pauses, 2);

  std::filesystem::last_write_time(
      path, std::filesystem::file_time_type::clock::now() - std::chrono::seconds(1));
  EXPECT_EQ(read(), "DEST=D\nQAP_MODE=1\n");
  EXPECT_EQ(pauses, 2);
  EXPECT_EQ(platform::settled_copy(std::fopen("/", "r")), nullptr);
  EXPECT_EQ(errno, EISDIR);
}

TEST(Platform, AnswersACodeWithoutMemory) {
  const auto directory = []() -> i64 {
    std::vector<std::string> names;
    const i32 error = platform::read_directory("/proc/self", &names);
    EXPECT_EQ(names.empty(), error != 0);
    return error;
  };
  EXPECT_TRUE(survives_failing_allocations(directory, 0, {ENOMEM}));

  const auto priority = [] {
    return platform::set_process_niceness(platform::process_number(), 19);
  };
  EXPECT_TRUE(survives_failing_allocations(priority, 0, {ENOMEM}));

  platform::HostEntry host;
  const FailingAllocation failure(1);
  EXPECT_EQ(platform::host_by_name("127.0.0.1", SI_AF_INET, &host), WSAENOBUFS);
}

}  // namespace posix_files_test
