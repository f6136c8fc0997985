#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "platform/errors.h"
#include "platform/posix_descriptors.h"
#include "platform/process.h"

namespace platform {
namespace {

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

// A session of its own, the usual treatment of signals, and no file but /dev/null.
class Detached {
 public:
  Detached() {
    posix_spawnattr_init(&attributes);
    posix_spawn_file_actions_init(&files);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    error = posix_spawn_file_actions_addclosefrom_np(&files, 0);
    for (int file = STDIN_FILENO; file <= STDERR_FILENO && error == 0; ++file) {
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
  int error;
};

// No handler of the program runs in the child of a fork that is made meanwhile.
class BlockedSignals {
 public:
  BlockedSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace

// A child that ends at once starts the program. The system then adopts that, and nobody here has to
// wait for its end. The result comes through a pipe, since the program around the library may
// collect the child itself.
i32 start_program(std::span<const std::string> arguments, std::span<const std::string> variables) {
  std::vector<char*> argv = pointers_to(arguments);
  std::vector<char*> envp = environment_with(variables);
  argv.push_back(nullptr);
  envp.push_back(nullptr);
  const Detached detached;
  if (detached.error != 0) return runtime_error(detached.error);
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return runtime_error(errno);
  const Descriptor from_child(ends[0]), to_parent(ends[1]);

  const BlockedSignals blocked;
  const pid_t child = fork();
  if (child == -1) return runtime_error(errno);
  int error;
  if (child == 0) {
    pid_t program;
    error = posix_spawnp(&program, argv[0], &detached.files, &detached.attributes, argv.data(),
                         envp.data());
    _exit(write(to_parent.get(), &error, sizeof error) != sizeof error);
  }
  waitpid(child, nullptr, 0);  // it has ended also when this fails
  if (read(from_child.get(), &error, sizeof error) != sizeof error) error = ECHILD;
  return runtime_error(error);
}

}  // namespace platform
