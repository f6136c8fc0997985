#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace posix_log_files_test {

using enum platform::FoundFile;

struct LogFiles : testing::Test {
  std::string place(const char* name) const { return folder.path / name; }
  std::string text_of(const char* name) const {
    std::ifstream file(folder.path / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  std::FILE* open_log(const char* name) const {
    return platform::open_found_file(place(name).c_str(), kLog);
  }
  static void append(std::FILE* file, const char* text, bool succeeds = true) {
    std::fputs(text, file);
    EXPECT_EQ(std::fflush(file) == 0, succeeds);
  }
  static std::string read_from(int file) {
    char text[20];
    const ssize_t length = read(file, text, sizeof text);
    return {text, static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
  }

  const TestFolder folder;
};

TEST_F(LogFiles, ALinkToAStandardStreamMeansThatOfTheProcess) {
  const int old_stderr = dup(STDERR_FILENO);
  for (const char* const stream : {"/dev/stderr", "/dev/fd/2", "/proc/self/fd/2"}) {
    int ends[2];  // a socket, which cannot be opened by its name
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    std::filesystem::remove(place("log"));
    std::filesystem::create_symlink(stream, place("log"));
    // Images are often built by another user than runs them.
    if (geteuid() == 0) {
      ASSERT_EQ(lchown(place("log").c_str(), 65534, 65534), 0);
    }
    dup2(ends[0], STDERR_FILENO);
    std::FILE* const log = open_log("log");
    dup2(old_stderr, STDERR_FILENO);
    ASSERT_NE(log, nullptr) << stream;
    append(log, "text");
    EXPECT_EQ(read_from(ends[1]), "text");
    std::fputs(std::string(1'000'000, 'x').c_str(), log);  // more than it holds
    EXPECT_NE(std::ferror(log), 0);
    close(ends[1]);
    append(log, "nobody reads that", false);  // which would end the process by a signal
    std::fclose(log);
  }
}

TEST_F(LogFiles, ALinkMayLeadToAnythingThatMakesNobodyWait) {
  ASSERT_EQ(mkfifo(place("pipe").c_str(), 0600), 0);
  std::filesystem::create_symlink("pipe", folder.path / "to_pipe");
  std::filesystem::create_symlink("/dev/null", folder.path / "to_device");
  std::filesystem::create_symlink(folder.path, folder.path / "to_folder");
  EXPECT_EQ(open_log("to_pipe"), nullptr);
  EXPECT_EQ(errno, ENXIO);
  const int reader = open(place("pipe").c_str(), O_RDONLY | O_NONBLOCK);
  const std::string of_process = "/proc/" + std::to_string(getpid()) + "/fd/";
  std::filesystem::create_symlink(of_process + std::to_string(reader), folder.path / "to_number");
  for (const char* link : {"to_pipe", "to_number"}) {
    std::FILE* const log = open_log(link);
    ASSERT_NE(log, nullptr) << link;
    append(log, "text");
    EXPECT_EQ(read_from(reader), "text");
    std::fputs(std::string(100'000, 'x').c_str(), log);  // more than it holds
    EXPECT_NE(std::ferror(log), 0);
    while (!read_from(reader).empty()) continue;
    std::fclose(log);
  }
  std::FILE* const device = open_log("to_device");
  ASSERT_NE(device, nullptr);
  append(device, "text");
  std::fclose(device);
  EXPECT_EQ(open_log("to_folder"), nullptr);
  EXPECT_EQ(errno, EISDIR);
}

TEST_F(LogFiles, WhoMayReadThem) {
  for (const auto& [kind, mask, mode] :
       {std::tuple(kLog, 0u, 0666u), std::tuple(kOwnLog, 0u, 0660u),
        std::tuple(kOwnLog, 022u, 0640u), std::tuple(kPartnersLog, 0u, 0600u)}) {
    umask(mask);
    std::fclose(platform::open_found_file(place("new").c_str(), kind));
    struct stat status;
    ASSERT_EQ(stat(place("new").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, mode);
    std::filesystem::remove(folder.path / "new");
  }
}

TEST_F(LogFiles, LeaveADescriptorAloneThatTheHostHasTakenOver) {
  const int number = dup(0);  // the next free one
  close(number);
  std::FILE* const log = open_log("log");
  append(log, "one");
  EXPECT_EQ(platform::file_size(log), 3);
  ASSERT_EQ(close(number), 0);
  std::FILE* const host = std::fopen(place("host").c_str(), "w");
  ASSERT_EQ(fileno(host), number);
  append(log, "two", false);
  std::fclose(log);
  append(host, "data");
  EXPECT_EQ(text_of("log"), "one");
  EXPECT_EQ(text_of("host"), "data");
  std::fclose(host);
}

TEST_F(LogFiles, AreNotWrittenBeyondTheUsersLimit) {
  const rlimit limit = {.rlim_cur = 5, .rlim_max = RLIM_INFINITY};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
  std::FILE* const log = open_log("log");
  append(log, "1234567", false);
  append(log, "89", false);
  std::fclose(log);
  EXPECT_EQ(text_of("log"), "12345");
}

}  // namespace posix_log_files_test
