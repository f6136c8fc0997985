#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/auxv.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/error_numbers.h"
#include "platform/memory.h"
#include "platform/platform.h"
#include "platform/programs.h"
#include "platform/test_folder.h"

namespace posix_process_test {

TEST(Process, AllThreadsAreBoundToTheProcessors) {
  cpu_set_t allowed;
  ASSERT_EQ(sched_getaffinity(0, sizeof allowed, &allowed), 0);
  u32 first = 0;
  while (!CPU_ISSET(first, &allowed)) ++first;

  std::atomic<bool> bound = false;
  cpu_set_t of_thread;
  std::thread thread([&] {
    bound.wait(false);
    sched_getaffinity(0, sizeof of_thread, &of_thread);
  });
  EXPECT_EQ(platform::set_process_affinity(platform::process_number(), u64{1} << first), 0);
  bound = true;
  bound.notify_one();
  thread.join();
  EXPECT_EQ(CPU_COUNT(&of_thread), 1);
  EXPECT_TRUE(CPU_ISSET(first, &of_thread));
  EXPECT_EQ(platform::set_process_affinity(0, 1), ESRCH);
}

TEST(Process, EventsReachTheSystemsLogWithTheirWeight) {
  openlog("test", LOG_PERROR, LOG_USER);
  setlogmask(LOG_MASK(LOG_WARNING));
  testing::internal::CaptureStderr();
  platform::log_event(platform::EVENT_ERROR, "source", "masked");
  platform::log_event(platform::EVENT_WARNING, "source", "100%s");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "test: source: 100%s\n");
}

TEST(Process, CountsTheForksThatShareItsFiles) {
  const u32 before = platform::fork_count();
  EXPECT_EQ(platform::start_program({{"true"}}, {}), 0);
  EXPECT_EQ(platform::fork_count(), before);
  const pid_t child = fork();
  if (child == 0) _exit(platform::fork_count() == before ? 1 : 0);
  EXPECT_NE(platform::fork_count(), before);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

// The test runs itself once more, as programs that have more rights than whoever starts them.
TEST(Environment, OfProgramsWithMoreRightsIsNotForTheStarterToChoose) {
  if (const char* const kind = getenv("KIND")) {
    if (getauxval(AT_SECURE) == 0) GTEST_SKIP() << "such programs get no rights here";
    const bool runs_as_another = *kind == 'u';
    EXPECT_EQ(platform::is_started_with_anothers_rights(), runs_as_another);
    EXPECT_EQ(platform::environment("QAP_LIB"), nullptr);
    EXPECT_EQ(platform::environment("PATH"), nullptr);
    EXPECT_STREQ(platform::environment("QAP_MODE"), "1");
    EXPECT_STREQ(platform::environment("ZOP_INI"), runs_as_another ? nullptr : "settings");
    EXPECT_EQ(platform::newly_ignored_variables(),
              runs_as_another ? " QAP_LIB ZOP_INI" : " QAP_LIB");
    EXPECT_EQ(platform::environment("QAP_LIB"), nullptr);
    EXPECT_EQ(platform::newly_ignored_variables(), "");
    _exit(HasFailure() ? 1 : 0);  // a sanitizer cannot search such a process for lost memory
  }
  if (geteuid() != 0) GTEST_SKIP() << "only root can make such programs";
  const TestFolder folder;
  std::filesystem::permissions(folder.path, std::filesystem::perms(0755));
  const std::string program = folder.path / "program";
  std::filesystem::copy_file("/proc/self/exe", program);
  const auto run = [&](const std::string& kind) {
    const std::string command =
        "KIND=" + kind + " ZOP_INI=settings QAP_LIB=library QAP_MODE=1 " + program +
        " --gtest_filter=Environment.OfProgramsWithMoreRightsIsNotForTheStarterToChoose";
    EXPECT_EQ(std::system(command.c_str()), 0) << kind;
  };
  constexpr uid_t kOther = 65534;
  ASSERT_EQ(chown(program.c_str(), kOther, kOther), 0);
  ASSERT_EQ(chmod(program.c_str(), 04755), 0);
  run("user");

  ASSERT_EQ(chmod(program.c_str(), 0755), 0);
  const vfs_cap_data rights = {.magic_etc = VFS_CAP_REVISION_2 | VFS_CAP_FLAGS_EFFECTIVE,
                               .data = {{.permitted = 1 << CAP_NET_BIND_SERVICE}}};
  if (setxattr(program.c_str(), "security.capability", &rights, sizeof rights, 0) != 0) {
    GTEST_SKIP() << "files cannot have capabilities here";
  }
  const pid_t child = fork();
  if (child == 0) {
    if (setresgid(kOther, kOther, kOther) != 0 || setresuid(kOther, kOther, kOther) != 0) _exit(1);
    run("capability");
    _exit(HasFailure() ? 1 : 0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(SharedMemory, OfADeadProcessIsForgotten) {
  const std::string name = "shared_memory_test_" + std::to_string(platform::process_number());
  i32 memory;
  const pid_t child = fork();
  if (child == 0) {
    const i32 error = platform::create_shared_memory(name.c_str(), 100, platform::kNoFile, &memory);
    if (error == 0) *static_cast<u8*>(platform::map_shared_memory(memory, 100)) = 1;
    _exit(error);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  ASSERT_EQ(status, 0);
  EXPECT_EQ(platform::open_shared_memory(name.c_str(), 100, &memory), SYS_FILE_NOT_FOUND);
  ASSERT_EQ(platform::create_shared_memory(name.c_str(), 100, platform::kNoFile, &memory), 0);
  void* const address = platform::map_shared_memory(memory, 100);
  EXPECT_EQ(*static_cast<const u8*>(address), 0);
  EXPECT_TRUE(platform::release_memory(address, 100));
  platform::close_shared_memory(name.c_str(), memory, platform::kNoFile);
}

// Anybody may create an object under a name that others will ask for, and keep its lock.
TEST(SharedMemory, OfAnotherUserIsRefusedAtOnce) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
  const std::string name = "foreign_memory_" + std::to_string(platform::process_number());
  const std::string path = "/dev/shm/" + name;
  constexpr uid_t kOther = 65534;
  const int foreign = open(path.c_str(), O_CREAT | O_EXCL | O_RDWR, 0666);
  ASSERT_GE(foreign, 0);
  ASSERT_EQ(ftruncate(foreign, 100), 0);
  ASSERT_EQ(fchown(foreign, kOther, kOther), 0);
  ASSERT_EQ(flock(foreign, LOCK_EX), 0);
  i32 memory;
  EXPECT_EQ(platform::create_shared_memory(name.c_str(), 100, platform::kNoFile, &memory),
            SYS_ACCESS_DENIED);
  EXPECT_EQ(platform::open_shared_memory(name.c_str(), 100, &memory), SYS_ACCESS_DENIED);
  close(foreign);
  unlink(path.c_str());
}

}  // namespace posix_process_test
