#include "platform/posix_found_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <new>
#include <string>

#include "platform/errors.h"
#include "platform/posix_descriptors.h"

namespace platform {
namespace {

// 0 for what belongs to somebody trusted, else an error. Whoever may write a folder sets up the
// programs that run there. Where everybody may, that is its owner. With the rights of another user
// a program trusts no third one: the one who has started it chooses the folder.
int owner_error(FoundFile kind, const std::string& path, const struct stat& status) {
  if (is_own_or_roots(status)) return 0;
  if (kind >= FoundFile::kLog) return EPERM;
  const std::string name = path.substr(0, path.rfind('/') + 1) + '.';  // npos + 1 is 0
  struct stat folder;
  if (stat(name.c_str(), &folder) != 0) return EACCES;
  const bool is_for_all = (folder.st_mode & S_IWOTH) != 0;
  const bool lends_rights = getuid() != geteuid() || getgid() != getegid();
  if (!lends_rights && (!is_for_all || folder.st_uid == status.st_uid)) return 0;
  return is_for_all ? EPERM : EACCES;
}

}  // namespace

// What is looked at stays the same link, whatever others do to its name meanwhile.
bool follow_link(std::string* path, FoundFile kind) {
  const Descriptor link(open(path->c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (link.get() == -1 || fstat(link.get(), &status) != 0) return false;
  if (const int error = owner_error(kind, *path, status)) {
    errno = error;
    return false;
  }
  char target[PATH_MAX];
  const ssize_t length = readlinkat(link.get(), "", target, sizeof target);
  if (length <= 0) return false;
  const std::size_t name = target[0] == '/' ? 0 : path->rfind('/') + 1;  // npos + 1 is 0
  path->replace(name, path->npos, target, static_cast<std::size_t>(length));
  return true;
}

namespace {

Descriptor open_to_read(std::string path, FoundFile kind) {
  constexpr int kMostLinks = 40;  // as for the system
  int opened, links = 0;
  for (;; ++links) {
    opened = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    if (opened != -1 || errno != ELOOP || links == kMostLinks || !follow_link(&path, kind)) break;
  }
  Descriptor file(above_standard_streams(opened));
  struct stat status;
  if (file.get() == -1 || fstat(file.get(), &status) != 0) return Descriptor();
  // What a link of somebody trusted has chosen may belong to anybody.
  const bool may_be_anybodys = kind == FoundFile::kTables || links != 0;
  const int refusal = may_be_anybodys ? 0 : owner_error(kind, path, status);
  if (S_ISREG(status.st_mode) && refusal == 0) return file;
  errno = S_ISDIR(status.st_mode) ? EISDIR : refusal != 0 ? refusal : EACCES;
  return Descriptor();
}

std::FILE* open_found(const char* path, FoundFile kind) {
  if (kind >= FoundFile::kLog) return open_log(path, kind);
  Descriptor file = open_to_read(path, kind);
  struct stat status;
  if (file.get() == -1 && errno == EACCES) {
    // A folder that may not be searched has no files for this program.
    const int reason = lstat(path, &status) != 0 ? ENOENT : owner_error(kind, path, status);
    errno = reason != 0 ? reason : EACCES;
  }
  std::FILE* const stream = file.get() != -1 ? fdopen(file.get(), "r") : nullptr;
  if (stream != nullptr) file.release();
  return stream;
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
