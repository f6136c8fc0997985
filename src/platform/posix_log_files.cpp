#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <optional>
#include <string>

#include "platform/posix_descriptors.h"
#include "platform/posix_found_files.h"

#if defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#endif

namespace platform {
namespace {

// ---- Finding the file --------------------------------------------------------------------------

int open_unless_link(const std::string& path, mode_t permissions) {
  if (const int stream = stream_named(path); stream != -1) {
    return fcntl(stream, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  }
  // Links there hold no path: only the system can follow them.
  const bool is_open_file = path.starts_with("/proc/") || path.starts_with("/dev/fd/");
  const int no_links = is_open_file ? 0 : O_NOFOLLOW;
  constexpr int kFlags = O_WRONLY | O_APPEND | O_CREAT | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
  return above_standard_streams(open(path.c_str(), kFlags | no_links, permissions));
}

// Where a link of somebody trusted leads, a log may be anything and anybody's.
bool may_be_log(int file, FoundFile kind) {
  struct stat status;
  if (fstat(file, &status) != 0) return false;
  const bool is_regular = S_ISREG(status.st_mode);
  if (is_regular && (kind == FoundFile::kLog || is_own_or_roots(status))) return true;
  errno = is_regular ? EPERM : EACCES;
  return false;
}

mode_t permissions_of(FoundFile kind) {
  return kind == FoundFile::kLog ? 0666 : kind == FoundFile::kOwnLog ? 0660 : 0600;
}

Descriptor find_log(std::string path, FoundFile kind) {
  constexpr int kMostLinks = 40;  // as for the system
  for (int links = 0;; ++links) {
    Descriptor file(open_unless_link(path, permissions_of(kind)));
    if (file.get() != -1) {
      return links != 0 || may_be_log(file.get(), kind) ? std::move(file) : Descriptor();
    }
    if (errno != ELOOP || links == kMostLinks || !follow_link(&path, kind)) return Descriptor();
  }
}

// ---- Writing to it -----------------------------------------------------------------------------

// All that the functions of such a stream get. It takes no memory: tools that search for lost
// memory do not look into streams.
struct Log {
  u32 file : 30;
  u32 may_wait : 1;  // for a reader, when it is written
  u32 may_signal : 1;
  u32 mark;  // of what was opened under that number
};

u32 mark_of(const struct stat& status) {
  return static_cast<u32>(status.st_ino * 31 + status.st_dev);
}

bool is_still_open(Log log) {
  struct stat status;
  return fstat(log.file, &status) == 0 && mark_of(status) == log.mark;
}

// Whoever is in the functions of a stream has its lock, which ThreadSanitizer does not see.
struct StreamTurn {
#if defined(__SANITIZE_THREAD__)
  StreamTurn() { __tsan_acquire(&mark); }
  ~StreamTurn() { __tsan_release(&mark); }
  static inline char mark = 0;
#else
  StreamTurn() {}
#endif
};

// Turns the signals that end a process into errors: for a file that has grown too large, and for a
// pipe or socket that nobody reads any more.
class NoSignals {
 public:
  NoSignals() {
    sigemptyset(&signals_);
    sigaddset(&signals_, SIGXFSZ);
    sigaddset(&signals_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals_, &before_);
  }
  ~NoSignals() {
    for (const int number : {SIGXFSZ, SIGPIPE}) {
      if (sigismember(&before_, number)) sigdelset(&signals_, number);
    }
    constexpr timespec kNow = {};
    sigtimedwait(&signals_, nullptr, &kNow);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }

 private:
  sigset_t signals_, before_;
};

// Whatever has room takes PIPE_BUF bytes at once.
bool has_room(u32 file) {
  pollfd question = {.fd = static_cast<int>(file), .events = POLLOUT, .revents = 0};
  return poll(&question, 1, 0) > 0;
}

ssize_t write_log(void* cookie, const char* bytes, std::size_t size) {
  const StreamTurn turn;
  const Log log = std::bit_cast<Log>(cookie);
  if (!is_still_open(log)) return 0;
  std::optional<NoSignals> guard;
  if (log.may_signal) guard.emplace();
  const std::size_t most = log.may_wait ? PIPE_BUF : size;
  std::size_t done = 0;
  for (ssize_t written; done < size; done += static_cast<std::size_t>(written)) {
    if (log.may_wait && !has_room(log.file)) break;
    written = write(log.file, bytes + done, std::min(size - done, most));
    if (written <= 0) break;
  }
  return static_cast<ssize_t>(done);
}

int seek_log(void* cookie, off64_t* place, int origin) {
  const StreamTurn turn;
  const Log log = std::bit_cast<Log>(cookie);
  *place = is_still_open(log) ? lseek64(log.file, *place, origin) : -1;
  return *place == -1 ? -1 : 0;
}

int close_log(void* cookie) {
  const StreamTurn turn;
  const Log log = std::bit_cast<Log>(cookie);
  return is_still_open(log) ? close_descriptor(log.file) : 0;
}

bool has_size_limit() {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) != 0 || limit.rlim_cur != RLIM_INFINITY;
}

}  // namespace

int stream_named(std::string_view path) {
  if (path == "/dev/stdout" || path == "/dev/fd/1" || path == "/proc/self/fd/1") {
    return STDOUT_FILENO;
  }
  if (path == "/dev/stderr" || path == "/dev/fd/2" || path == "/proc/self/fd/2") {
    return STDERR_FILENO;
  }
  return -1;
}

std::FILE* open_log(const char* path, FoundFile kind) {
  Descriptor file = find_log(path, kind);
  struct stat status;
  if (file.get() == -1 || fstat(file.get(), &status) != 0) return nullptr;
  lseek(file.get(), 0, SEEK_END);  // for file_size before anything is written
  const bool is_regular = S_ISREG(status.st_mode);
  const Log log = {.file = static_cast<u32>(file.get()),
                   .may_wait = !is_regular,
                   .may_signal = !is_regular || has_size_limit(),
                   .mark = mark_of(status)};
  const StreamTurn turn;
  std::FILE* const stream =
      fopencookie(std::bit_cast<void*>(log), "a", {nullptr, write_log, seek_log, close_log});
  if (stream != nullptr) file.release();
  return stream;
}

}  // namespace platform
