#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <string_view>

#include "platform/errors.h"
#include "platform/lock.h"
#include "platform/posix_descriptors.h"
#include "platform/process.h"
#include "platform/programs.h"

namespace platform {
namespace {

constexpr int kNoOutput = -1;

std::vector<char*> pointers_to(std::span<const std::string> texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  return pointers;
}

std::vector<char*> environment_with(std::span<const std::string> variables) {
  std::vector<char*> all = pointers_to(variables);
  for (char** inherited = environ; inherited != nullptr && *inherited != nullptr; ++inherited) {
    const std::string_view entry = *inherited;
    const auto replaces = [name = entry.substr(0, entry.find('=') + 1)](const std::string& given) {
      return given.starts_with(name);
    };
    if (std::ranges::none_of(variables, replaces)) all.push_back(*inherited);
  }
  return all;
}

// A session of its own, the usual treatment of signals, and no file but /dev/null and the output.
class Detached {
 public:
  explicit Detached(int output) {
    posix_spawnattr_init(&attributes);
    posix_spawn_file_actions_init(&files);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigfillset(&signals);
    if (output != kNoOutput) sigdelset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    if (output != kNoOutput)
      error = posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    if (error == 0) error = posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    for (int file = STDIN_FILENO; file <= STDERR_FILENO && error == 0; ++file) {
      if (file == STDOUT_FILENO && output != kNoOutput) continue;
      error = posix_spawn_file_actions_addopen(&files, file, "/dev/null", O_RDWR, 0);
    }
  }
  ~Detached() {
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
  }
  Detached(const Detached&) = delete;
  Detached& operator=(const Detached&) = delete;

  posix_spawnattr_t attributes;
  posix_spawn_file_actions_t files;
  int error = 0;
};

constinit std::atomic<u32> forks = 1;
constinit std::atomic<u32> ancestors = 0;
constinit std::atomic<const void*> forker = nullptr;
thread_local constinit bool starting_program = false;

__attribute__((constructor)) void count_forks() {
  const auto count = [] {
    if (!starting_program) ++forks;
  };
  const auto note_child = [] {
    if (starting_program) return;
    ++ancestors;
    forker = thread_mark();
  };
  pthread_atfork(count, nullptr, note_child);  // unloading takes it back
}

// Around a fork whose child only starts a program. No handler of this one runs in the child.
class ForkToStart {
 public:
  ForkToStart() {
    starting_program = true;
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~ForkToStart() {
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    starting_program = false;
  }

 private:
  sigset_t before_;
};

// As exec takes them.
struct Invocation {
  Invocation(std::span<const std::string> arguments, std::span<const std::string> variables)
      : argv(pointers_to(arguments)), envp(environment_with(variables)) {
    argv.push_back(nullptr);
    envp.push_back(nullptr);
  }
  std::vector<char*> argv, envp;
};

// A child that ends at once starts the program. The system then adopts that, and nobody here has to
// wait for its end. The result comes through a pipe, since the program around the library may
// collect the child itself.
i32 spawn(const Invocation& invocation, int output) {
  const auto& [argv, envp] = invocation;
  const Detached detached(output);
  if (detached.error != 0) return runtime_error(detached.error);
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return runtime_error(errno);
  const Descriptor from_child(ends[0]), to_parent(ends[1]);

  const ForkToStart guard;
  const pid_t child = fork();
  if (child == -1) return runtime_error(errno);
  int error;
  if (child == 0) {
    signal(SIGPIPE, SIG_IGN);  // a program with an output inherits that, and outlives its reader
    pid_t program;
    error = posix_spawnp(&program, argv[0], &detached.files, &detached.attributes, argv.data(),
                         envp.data());
    _exit(write(to_parent.get(), &error, sizeof error) != sizeof error);
  }
  waitpid(child, nullptr, 0);  // it has ended also when this fails
  if (read(from_child.get(), &error, sizeof error) != sizeof error) error = ECHILD;
  return runtime_error(error);
}

// ---- Held programs: posix_spawn cannot wait in the middle, so its work is done by hand ----------

// Not left to execvp, which would hand a file of unknown form to a shell.
std::string find_program(const std::string& name) {
  const char* const path = environment("PATH");
  std::string_view folders = path != nullptr && name.find('/') == name.npos ? path : "";
  while (!folders.empty()) {
    const std::string_view folder = folders.substr(0, folders.find(':'));
    std::string place = std::string(folder.empty() ? "." : folder) + '/' + name;
    if (access(place.c_str(), X_OK) == 0) return place;
    folders.remove_prefix(std::min(folder.size() + 1, folders.size()));
  }
  return name.find('/') == name.npos ? "" : name;
}

bool send_number(int link, int number) {
  return send(link, &number, sizeof number, MSG_NOSIGNAL) == sizeof number;
}

// False at the end of the link.
bool receive_number(int link, int* number) {
  return TEMP_FAILURE_RETRY(recv(link, number, sizeof *number, MSG_WAITALL)) == sizeof *number;
}

// Behind a fork, so only calls that a signal handler may make. It tells its number, waits for any
// number, and then tells why it could not become the program.
[[noreturn]] void hold_then_run(int link, const char* path, const Invocation& invocation) {
  constexpr int kLink = STDERR_FILENO + 1;
  if (link != kLink && dup3(link, kLink, O_CLOEXEC) == -1) _exit(1);
  closefrom(kLink + 1);
  for (int file = STDIN_FILENO; file <= STDERR_FILENO; ++file) {
    close(file);
    if (open("/dev/null", O_RDWR) != file) _exit(1);
  }
  setsid();
  for (int number = 1; number < NSIG; ++number) signal(number, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  if (int go; send_number(kLink, getpid()) && receive_number(kLink, &go)) {
    execve(path, invocation.argv.data(), invocation.envp.data());
    send_number(kLink, errno);
  }
  _exit(1);
}

}  // namespace

u32 fork_count() { return forks; }
u32 process_mark() { return ancestors; }
const void* forked_thread() { return forker; }

i32 start_program(std::span<const std::string> arguments, std::span<const std::string> variables) {
  return spawn({arguments, variables}, kNoOutput);
}

PipedProgram::~PipedProgram() { const Descriptor reading(ends_[0]), writing(ends_[1]); }

i32 PipedProgram::open_pipe() {
  if (pipe2(ends_, O_CLOEXEC) != 0) return runtime_error(errno);
  for (int& end : ends_) end = above_standard_streams(end);
  return 0;
}

i32 PipedProgram::start(std::span<const std::string> arguments,
                        std::span<const std::string> variables) {
  const Descriptor writing(std::exchange(ends_[1], -1));
  return spawn({arguments, variables}, writing.get());
}

i32 PipedProgram::read(std::span<u8> buffer, const Deadline& deadline, u32* length) {
  pollfd output = {ends_[0], POLLIN};
  const auto ready = TEMP_FAILURE_RETRY(poll(&output, 1, deadline.remaining_ms()));
  if (ready == 0) return kTimeIsOver;
  const ssize_t count = ready > 0 ? ::read(ends_[0], buffer.data(), buffer.size()) : -1;
  if (count < 0) return runtime_error(errno);
  *length = static_cast<u32>(count);
  return 0;
}

HeldProgram::~HeldProgram() { const Descriptor link(link_); }

i32 HeldProgram::start(std::span<const std::string> arguments,
                       std::span<const std::string> variables) {
  const Invocation invocation(arguments, variables);
  const std::string path = find_program(arguments[0]);
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return runtime_error(errno);
  link_ = above_standard_streams(ends[0]);
  {
    const Descriptor far_end(ends[1]);
    const ForkToStart guard;
    const pid_t child = fork();
    if (child == -1) return runtime_error(errno);
    if (child == 0) {
      if (fork() == 0) hold_then_run(far_end.get(), path.c_str(), invocation);
      _exit(0);
    }
    waitpid(child, nullptr, 0);
  }
  int number;
  if (!receive_number(link_, &number)) return runtime_error(ECHILD);
  process_number_ = static_cast<u32>(number);
  return 0;
}

i32 HeldProgram::resume() {
  if (!send_number(link_, 0)) return runtime_error(errno);
  int error;
  return receive_number(link_, &error) ? runtime_error(error) : 0;
}

}  // namespace platform
