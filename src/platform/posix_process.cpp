#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <syslog.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <limits>

#include "platform/diagnostics.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/memory.h"
#include "platform/posix_services.h"
#include "platform/posix_system_files.h"
#include "platform/process.h"
#include "platform/services.h"
#include "platform/threads.h"

namespace platform {

// Containers set variables to nothing that nobody has chosen a value for. Nor may whoever starts a
// set-user-id program choose what it loads and where it writes. But a wish for protection must not
// get lost there: it is refused where the program itself names no library.
const char* posix_environment(const char* name) {
  const bool is_wish = std::strcmp(name, "QAP_MODE") == 0;
  const char* const value = is_wish ? std::getenv(name) : secure_getenv(name);
  return value != nullptr && *value != '\0' ? value : nullptr;
}

bool set_environment(const char* name, const char* value) {
  if (value == nullptr || *value == '\0') return unsetenv(name) == 0;
  return setenv(name, value, 1) == 0;
}

u32 process_number() { return static_cast<u32>(getpid()); }

std::string program_path() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::vector<std::string> process_arguments() {
  std::vector<std::string> arguments;
  const std::string command_line = read_whole_file("/proc/self/cmdline");
  for (std::string_view rest = command_line; !rest.empty();) {
    arguments.emplace_back(take_until('\0', &rest));
  }
  return arguments;
}

void posix_log_event(EventType type, const char* source, const char* text) {
  const int priority = type == EVENT_ERROR     ? LOG_ERR
                       : type == EVENT_WARNING ? LOG_WARNING
                                               : LOG_INFO;
  syslog(LOG_USER | priority, "%s: %s", source, text);
}

void system_info(SystemInfo* info) {
  info->page_size = info->allocation_granularity = static_cast<u32>(page_size());
  info->processors = processor_count();
}

bool kill_process(u32 number) {
  // Others, taken as negative numbers, and 0 mean whole groups of processes.
  const bool one_process = number != 0 && number <= std::numeric_limits<i32>::max();
  return one_process && kill(static_cast<pid_t>(number), SIGKILL) == 0;
}

void thread_times(i64* system_us, i64* user_us) {
  const auto microseconds = [](const timeval& t) { return i64{t.tv_sec} * 1'000'000 + t.tv_usec; };
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  *system_us = microseconds(usage.ru_stime);
  *user_us = microseconds(usage.ru_utime);
}

i64 process_time_us(u32 process) {
  clockid_t clock;
  timespec used;
  const bool known = process != 0 &&
                     clock_getcpuclockid(static_cast<pid_t>(process), &clock) == 0 &&
                     clock_gettime(clock, &used) == 0;
  return known ? i64{used.tv_sec} * 1'000'000 + used.tv_nsec / 1000 : -1;
}

namespace {

// The system keeps processors and priorities for each thread. Calls `change` with the number of
// every thread of a process until one fails.
template <typename Change>
i32 change_threads(u32 process, Change change) {
  char threads[32];
  std::snprintf(threads, sizeof threads, "/proc/%u/task", process);
  std::vector<std::string> numbers;
  if (const i32 error = read_directory(threads, &numbers)) return error == ENOENT ? ESRCH : error;
  for (const std::string& number : numbers) {
    const pid_t thread = std::atoi(number.c_str());  // 0 for "." and ".."
    if (thread != 0 && change(thread) != 0 && errno != ESRCH) return runtime_error(errno);
  }
  return 0;
}

}  // namespace

i32 set_process_affinity(u32 process, u64 processors) {
  cpu_set_t set;
  CPU_ZERO(&set);
  for (u32 i = 0; i < 64; ++i) {
    if ((processors >> i & 1) != 0) CPU_SET(i, &set);
  }
  return change_threads(
      process, [&set](pid_t thread) { return sched_setaffinity(thread, sizeof set, &set); });
}

i32 set_process_niceness(u32 process, i32 niceness) {
  return change_threads(process, [niceness](pid_t thread) {
    return setpriority(PRIO_PROCESS, static_cast<id_t>(thread), niceness);
  });
}

bool set_console_echo(bool on) {
  termios mode;
  if (tcgetattr(STDIN_FILENO, &mode) != 0) return false;
  const bool was_on = (mode.c_lflag & ECHO) != 0;
  mode.c_lflag = on ? mode.c_lflag | ECHO : mode.c_lflag & ~tcflag_t{ECHO};
  tcsetattr(STDIN_FILENO, TCSANOW, &mode);
  return was_on;
}

}  // namespace platform
