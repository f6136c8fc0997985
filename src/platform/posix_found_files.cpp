#include "platform/posix_found_files.h"

#include <fcntl.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <new>
#include <string>

#include "platform/errors.h"
#include "platform/posix_descriptors.h"
#include "platform/process.h"

namespace platform {
namespace {

uid_t starting_user() { return static_cast<uid_t>(getauxval(AT_UID)); }

// Also while it has only lowered itself, and can take them back.
bool has_anothers_rights() {
  if (!is_started_with_anothers_rights()) return false;
  uid_t users[3];
  gid_t groups[3];
  getresuid(&users[0], &users[1], &users[2]);
  getresgid(&groups[0], &groups[1], &groups[2]);
  const uid_t user = starting_user();
  const auto group = static_cast<gid_t>(getauxval(AT_GID));
  return std::ranges::any_of(users, [=](uid_t id) { return id != user; }) ||
         std::ranges::any_of(groups, [=](gid_t id) { return id != group; });
}

// 0 for what belongs to somebody trusted, else an error. Whoever may write a folder sets up the
// programs that run there. Where everybody may, that is its owner. With the rights of another user
// a program trusts no third one: the one who has started it chooses the folder.
int owner_error(FoundFile kind, const std::string& path, const struct stat& status) {
  if (kind >= FoundFile::kLog) return is_own_or_roots(status) ? 0 : EPERM;
  const bool lends_rights = has_anothers_rights();
  const bool is_lowered = lends_rights && geteuid() == starting_user();
  const auto own_user = is_lowered ? static_cast<uid_t>(getauxval(AT_EUID)) : geteuid();
  if (status.st_uid == own_user || status.st_uid == 0) return 0;
  const std::string name = path.substr(0, path.rfind('/') + 1) + '.';  // npos + 1 is 0
  struct stat folder;
  if (stat(name.c_str(), &folder) != 0) return EACCES;
  const bool is_for_all = (folder.st_mode & S_IWOTH) != 0;
  if (!lends_rights && (!is_for_all || folder.st_uid == status.st_uid)) return 0;
  return is_for_all ? EPERM : EACCES;
}

}  // namespace

// What is looked at stays the same link, whatever others do to its name meanwhile.
bool follow_link(std::string* path, FoundFile kind) {
  const Descriptor link(open(path->c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (link.get() == -1 || fstat(link.get(), &status) != 0) return false;
  char buffer[PATH_MAX];
  const ssize_t length = readlinkat(link.get(), "", buffer, sizeof buffer);
  if (length <= 0) return false;
  const std::string_view target(buffer, static_cast<std::size_t>(length));
  int error = owner_error(kind, *path, status);
  // Whoever sets up the program may also send its logs into its own streams.
  if (error != 0 && stream_named(target) != -1) {
    error = owner_error(FoundFile::kSettings, *path, status);
  }
  if (error != 0) {
    errno = error;
    return false;
  }
  const std::size_t name = target[0] == '/' ? 0 : path->rfind('/') + 1;  // npos + 1 is 0
  path->replace(name, path->npos, target);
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
