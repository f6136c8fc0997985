#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <bit>
#include <cerrno>
#include <climits>
#include <new>
#include <string>

#include "platform/errors.h"
#include "platform/files.h"
#include "platform/posix_descriptors.h"

#if defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#endif

namespace platform {
namespace {

bool is_trusted(const struct stat& status) {
  return status.st_uid == geteuid() || status.st_uid == 0;
}

// Whoever may write a folder sets up the programs that run there. Where everybody may, that is its
// owner. With the rights of another user a program trusts no third one: the one who has started it
// chooses the folder.
bool comes_with_folder(const std::string& path, const struct stat& status) {
  if (getuid() != geteuid() || getgid() != getegid()) return false;
  const std::string name = path.substr(0, path.rfind('/') + 1) + '.';  // npos + 1 is 0
  struct stat folder;
  return stat(name.c_str(), &folder) == 0 &&
         (folder.st_uid == status.st_uid || (folder.st_mode & S_IWOTH) == 0);
}

bool is_trusted(FoundFile kind, const std::string& path, const struct stat& status) {
  const bool is_read = kind == FoundFile::kTables || kind == FoundFile::kSettings;
  return is_trusted(status) || (is_read && comes_with_folder(path, status));
}

// Puts the place where a link leads to into the path. What is looked at stays the same link,
// whatever others do to its name meanwhile.
bool follow_link(std::string* path, FoundFile kind) {
  const Descriptor link(open(path->c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (link.get() == -1 || fstat(link.get(), &status) != 0) return false;
  if (!is_trusted(kind, *path, status)) {
    errno = EPERM;
    return false;
  }
  char target[PATH_MAX];
  const ssize_t length = readlinkat(link.get(), "", target, sizeof target);
  if (length <= 0) return false;
  const std::size_t name = target[0] == '/' ? 0 : path->rfind('/') + 1;  // npos + 1 is 0
  path->replace(name, path->npos, target, static_cast<std::size_t>(length));
  return true;
}

Descriptor open_regular(std::string path, int flags, mode_t permissions, FoundFile kind) {
  constexpr int kMostLinks = 40;  // as for the system
  int opened, links = 0;
  for (;; ++links) {
    opened =
        open(path.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, permissions);
    if (opened != -1 || errno != ELOOP || links == kMostLinks || !follow_link(&path, kind)) break;
  }
  Descriptor file(above_standard_streams(opened));
  struct stat status;
  if (file.get() == -1 || fstat(file.get(), &status) != 0) return Descriptor();
  // What a link of somebody trusted has chosen may belong to anybody.
  const bool is_for_all = kind == FoundFile::kTables || kind == FoundFile::kLog || links != 0;
  const bool is_refused = !is_for_all && !is_trusted(kind, path, status);
  if (S_ISREG(status.st_mode) && !is_refused) return file;
  errno = S_ISDIR(status.st_mode) ? EISDIR : is_refused ? EPERM : EACCES;
  return Descriptor();
}

// ---- Streams to append -------------------------------------------------------------------------

// All that the functions of such a stream get. It takes no memory: tools that search for lost
// memory do not look into streams.
struct Log {
  int file;
  u32 mark;  // of what was opened under that number
};

u32 mark_of(int file) {
  struct stat status;
  return fstat(file, &status) == 0 ? static_cast<u32>(status.st_ino * 31 + status.st_dev) : 0;
}

bool is_still_open(Log log) { return mark_of(log.file) == log.mark; }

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

// Turns the signal for a file that has grown too large, which ends a process, into an error.
class NoSizeSignal {
 public:
  NoSizeSignal() {
    sigemptyset(&signal_);
    sigaddset(&signal_, SIGXFSZ);
    pthread_sigmask(SIG_BLOCK, &signal_, &before_);
  }
  ~NoSizeSignal() {
    constexpr timespec kNow = {};
    if (!sigismember(&before_, SIGXFSZ)) sigtimedwait(&signal_, nullptr, &kNow);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }

 private:
  sigset_t signal_, before_;
};

ssize_t write_log(void* cookie, const char* bytes, std::size_t size) {
  const StreamTurn turn;
  const Log log = std::bit_cast<Log>(cookie);
  if (!is_still_open(log)) return 0;
  const NoSizeSignal guard;
  std::size_t done = 0;
  for (ssize_t written; done < size; done += static_cast<std::size_t>(written)) {
    written = write(log.file, bytes + done, size - done);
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

std::FILE* log_stream(Descriptor file) {
  const StreamTurn turn;
  lseek(file.get(), 0, SEEK_END);  // for file_size before anything is written
  const Log log = {file.get(), mark_of(file.get())};
  std::FILE* const stream =
      fopencookie(std::bit_cast<void*>(log), "a", {nullptr, write_log, seek_log, close_log});
  if (stream != nullptr) file.release();
  return stream;
}

std::FILE* open_found(const char* path, FoundFile kind) {
  if (kind != FoundFile::kLog && kind != FoundFile::kOwnLog) {
    Descriptor file = open_regular(path, O_RDONLY, 0, kind);
    struct stat status;
    // A folder that may not be searched has no files for this program.
    if (file.get() == -1 && errno == EACCES && lstat(path, &status) != 0) errno = ENOENT;
    std::FILE* const stream = file.get() != -1 ? fdopen(file.get(), "r") : nullptr;
    if (stream != nullptr) file.release();
    return stream;
  }
  const mode_t permissions = kind == FoundFile::kOwnLog ? 0600 : 0666;
  Descriptor file = open_regular(path, O_WRONLY | O_APPEND | O_CREAT, permissions, kind);
  return file.get() != -1 ? log_stream(std::move(file)) : nullptr;
}

}  // namespace

FileId file_id(const char* path) {
  struct stat status;
  return stat(path, &status) == 0 ? FileId{status.st_dev, status.st_ino} : FileId{};
}

std::FILE* open_found_file(const char* path, FoundFile kind) try {
  std::FILE* const stream = open_found(path, kind);
  if (stream == nullptr) errno = runtime_error(errno);
  return stream;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

void empty_found_file(const char* path) {
  const Descriptor file(open(path, O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (file.get() != -1 && ftruncate(file.get(), 0) != 0) return;  // it stays as it is
}

}  // namespace platform
