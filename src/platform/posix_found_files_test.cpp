#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "platform/files.h"
#include "platform/sockets.h"
#include "platform/test_folder.h"

namespace posix_found_files_test {

using enum platform::FoundFile;
constexpr platform::FoundFile kAll[] = {kTables, kSettings, kLog, kOwnLog};

struct FoundFiles : testing::Test {
  static constexpr uid_t kStranger = 65534;

  std::string place(const char* name) const { return folder.path / name; }
  std::string text_of(const char* name) const {
    std::ifstream file(folder.path / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  static int error_of(const std::string& path, platform::FoundFile kind) {
    std::FILE* const file = platform::open_found_file(path.c_str(), kind);
    if (file == nullptr) return errno;
    std::fclose(file);
    return 0;
  }
  static void append(std::FILE* file, const char* text, bool succeeds = true) {
    std::fputs(text, file);
    EXPECT_EQ(std::fflush(file) == 0, succeeds);
  }

  const TestFolder folder;
};

TEST_F(FoundFiles, NeverWaitsAndTakesRegularFilesOnly) {
  ASSERT_EQ(mkfifo(place("pipe").c_str(), 0666), 0);
  for (const auto kind : kAll) {
    EXPECT_NE(error_of(place("pipe"), kind), 0);
    EXPECT_NE(error_of("/dev/null", kind), 0);
    EXPECT_EQ(error_of(folder.path, kind), EISDIR);
  }
  EXPECT_EQ(error_of(place("missing"), kTables), ENOENT);
  EXPECT_EQ(error_of(place("missing"), kSettings), ENOENT);
}

TEST_F(FoundFiles, FollowsOwnLinks) {
  std::filesystem::create_directory(folder.path / "logs");
  std::filesystem::create_symlink("logs/shared", folder.path / "relative");
  std::filesystem::create_symlink(folder.path / "relative", folder.path / "absolute");
  std::filesystem::create_symlink("loop", folder.path / "loop");
  std::FILE* const file = platform::open_found_file(place("absolute").c_str(), kLog);
  ASSERT_NE(file, nullptr);
  append(file, "text");
  std::fclose(file);
  EXPECT_EQ(text_of("logs/shared"), "text");
  EXPECT_NE(error_of(place("loop"), kLog), 0);
  platform::empty_found_file(place("absolute").c_str());
  EXPECT_EQ(text_of("logs/shared"), "text");
  platform::empty_found_file(place("logs/shared").c_str());
  EXPECT_EQ(text_of("logs/shared"), "");
}

TEST_F(FoundFiles, WhatBelongsToOthers) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make files of another user";
  std::ofstream(folder.path / "file") << "text";
  ASSERT_EQ(chown(place("file").c_str(), kStranger, kStranger), 0);
  std::ofstream(folder.path / "profile") << "precious";
  std::filesystem::create_symlink("profile", folder.path / "link");
  std::filesystem::create_symlink("/dev/stderr", folder.path / "to_stream");
  for (const char* name : {"link", "to_stream"}) {
    ASSERT_EQ(lchown(place(name).c_str(), kStranger, kStranger), 0);
  }
  ASSERT_EQ(chmod(folder.path.c_str(), 0777), 0);
  for (const auto kind : kAll) {
    const bool welcome = kind == kTables || kind == kLog;
    EXPECT_EQ(error_of(place("file"), kind), welcome ? 0 : EPERM);
    EXPECT_EQ(error_of(place("link"), kind), EPERM);
    EXPECT_EQ(error_of(place("to_stream"), kind), EPERM);
  }
}

TEST_F(FoundFiles, WhatIsReadMayComeFromWhoeverDeploysIt) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make files of another user";
  std::filesystem::create_directory(folder.path / "program");
  std::filesystem::current_path(folder.path / "program");
  std::ofstream("file") << "text";
  std::ofstream("../profile") << "precious";
  std::filesystem::create_symlink("../profile", "link");
  for (const char* name : {"file", "link"}) ASSERT_EQ(lchown(name, kStranger, kStranger), 0);
  const auto expect_settings = [](int error) {
    EXPECT_EQ(error_of("file", kSettings), error);
    for (const auto kind : {kTables, kSettings}) EXPECT_EQ(error_of("link", kind), error);
    EXPECT_EQ(error_of("file", kOwnLog), EPERM);
    for (const auto kind : {kLog, kOwnLog}) EXPECT_EQ(error_of("link", kind), EPERM);
  };
  for (const mode_t mode : {0755, 02775, 0777}) {
    ASSERT_EQ(chmod(".", mode), 0);
    expect_settings(mode == 0777 ? EPERM : 0);
  }
  ASSERT_EQ(chown(".", kStranger, kStranger), 0);
  expect_settings(0);
  ASSERT_EQ(setegid(kStranger), 0);  // as daemons do
  expect_settings(0);
  ASSERT_EQ(seteuid(1234), 0);
  EXPECT_EQ(error_of("file", kSettings), 0);
  ASSERT_EQ(seteuid(0), 0);
}

// The test runs itself once more, as a program of root's that another user starts.
TEST(FoundFilesOfTheStarter, CountOnlyWhenAProgramHasGivenUpItsRights) {
  constexpr uid_t kStarter = 65534;
  const std::pair<const char*, uid_t> files[] = {{"starters", kStarter}, {"others", 1234}};
  if (getenv("IS_STARTED") != nullptr) {
    if (getuid() == geteuid()) GTEST_SKIP() << "such programs get no rights here";
    const auto expect_settings = [&](int error) {
      for (const auto& [name, owner] : files) {
        EXPECT_EQ(FoundFiles::error_of(name, kSettings), error) << name << geteuid();
      }
    };
    expect_settings(EACCES);  // they may ask for protection, and are not passed over
    EXPECT_EQ(setuid(0), 0);
    expect_settings(EACCES);
    EXPECT_EQ(setresuid(kStarter, kStarter, 0), 0);  // and could go back
    expect_settings(EACCES);
    EXPECT_EQ(setresuid(kStarter, kStarter, kStarter), 0);
    expect_settings(0);
    _exit(HasFailure() ? 1 : 0);  // a sanitizer cannot search such a process for lost memory
  }
  if (geteuid() != 0) GTEST_SKIP() << "only root can make such programs";
  const TestFolder folder;
  std::filesystem::current_path(folder.path);
  for (const auto& [name, owner] : files) {
    std::ofstream(name) << "text";
    ASSERT_EQ(chown(name, owner, owner), 0);
  }
  std::filesystem::copy_file("/proc/self/exe", "program");
  ASSERT_EQ(chmod("program", 04755), 0);
  ASSERT_EQ(chmod(".", 0755), 0);
  const pid_t child = fork();
  if (child == 0) {
    setenv("IS_STARTED", "1", 1);
    if (setresuid(kStarter, kStarter, kStarter) != 0) _exit(1);
    execl("program", "program", "--gtest_filter=FoundFilesOfTheStarter.*", nullptr);
    _exit(1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST_F(FoundFiles, WhyAFileMayNotBeRead) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  std::filesystem::current_path(folder.path);
  std::ofstream("file") << "text";
  ASSERT_EQ(chmod("file", 0600), 0);
  for (const auto& [mode, owner, error] :
       {std::tuple(0755, 0, EACCES), {0700, 0, ENOENT}, {0777, 1234, EPERM}}) {
    ASSERT_EQ(chown("file", owner, 0), 0);
    ASSERT_EQ(chmod(".", mode), 0);
    ASSERT_EQ(seteuid(kStranger), 0);
    EXPECT_EQ(error_of("file", kSettings), error);
    EXPECT_EQ(error_of("file", kLog), EACCES);
    ASSERT_EQ(seteuid(0), 0);
  }
}

TEST_F(FoundFiles, NothingTakesTheNumberOfAClosedStandardStream) {
  std::ofstream(folder.path / "file") << "text";
  i32 listener, caller, accepted;
  platform::SocketAddress address = {.ipv4 = 0x0100007F}, peer;
  const int old_input = dup(0);
  close(0);
  std::FILE* const named = platform::open_file(place("file").c_str(), "r");
  std::FILE* const found = platform::open_found_file(place("file").c_str(), kTables);
  int lowest = std::min(fileno(named), fileno(found));
  for (i32* const socket : {&listener, &caller}) {
    ASSERT_EQ(platform::socket_open(SI_AF_INET, SI_SOCK_STREAM, 0, socket), 0);
    lowest = std::min(lowest, *socket);
  }
  ASSERT_EQ(platform::socket_bind(listener, address), 0);
  ASSERT_EQ(platform::socket_listen(listener, 1), 0);
  ASSERT_EQ(platform::socket_name(listener, &address), 0);
  ASSERT_EQ(platform::socket_connect(caller, address), 0);
  ASSERT_EQ(platform::socket_accept(listener, &peer, &accepted), 0);
  EXPECT_GT(std::min(lowest, accepted), 2);
  dup2(old_input, 0);
  char text[5] = "";
  EXPECT_STREQ(std::fgets(text, sizeof text, named), "text");
}

}  // namespace posix_found_files_test
