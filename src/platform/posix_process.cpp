#include <sched.h>
#include <signal.h>
#include <sys/auxv.h>
#include <sys/resource.h>
#include <syslog.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <limits>
#include <new>

#include "platform/diagnostics.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/lasting.h"
#include "platform/lock.h"
#include "platform/memory.h"
#include "platform/posix_services.h"
#include "platform/posix_system_files.h"
#include "platform/process.h"
#include "platform/services.h"
#include "platform/threads.h"

namespace platform {
namespace {

// What a program loads and starts, and where it writes.
constexpr std::string_view kCodeAndPlaces[] = {"QAP_LIB",        "qap_gssapi_lib",  "DIRODI",
                                               "PATH",           "LD_LIBRARY_PATH", "ZOP_TRACE_DIR",
                                               "CPIC_TRACE_DIR", "XDG_RUNTIME_DIR"};
constexpr std::string_view kOfEveryProcess[] = {"PATH", "LD_LIBRARY_PATH", "XDG_RUNTIME_DIR",
                                                "USERNAME"};

bool is_among(std::span<const std::string_view> names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

// Whoever starts a program that has more rights than he must not choose its code and its files, and
// nothing at all where it runs as somebody else. But a wish for protection must not get lost there.
bool is_ignored(std::string_view name) {
  if (getauxval(AT_SECURE) == 0) return false;
  return is_started_with_anothers_rights() ? name != "QAP_MODE" : is_among(kCodeAndPlaces, name);
}

struct IgnoredVariables {
  std::vector<std::string> names;
  std::size_t told = 0;  // so many of them
};
constinit Lock ignored_lock = {};
constinit Lasting<IgnoredVariables> ignored GUARDED_BY(ignored_lock);

void note_ignored(const char* name) try {
  if (is_among(kOfEveryProcess, name)) return;
  const LockGuard guard(ignored_lock);
  if (std::ranges::find(ignored->names, name) == ignored->names.end()) {
    ignored->names.emplace_back(name);
  }
} catch (const std::bad_alloc&) {  // the next to ask for it tries again
}

}  // namespace

bool is_started_with_anothers_rights() {
  return getauxval(AT_UID) != getauxval(AT_EUID) || getauxval(AT_GID) != getauxval(AT_EGID);
}

const char* posix_environment(const char* name) {
  const char* const value = std::getenv(name);
  // Containers set variables to nothing that nobody has chosen a value for.
  if (value == nullptr || *value == '\0') return nullptr;
  if (!is_ignored(name)) return value;
  note_ignored(name);
  return nullptr;
}

std::string newly_ignored_variables() {
  const LockGuard guard(ignored_lock);
  std::string names;
  for (std::size_t i = ignored->told; i < ignored->names.size(); ++i) {
    names += ' ' + ignored->names[i];
  }
  ignored->told = ignored->names.size();
  return names;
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
