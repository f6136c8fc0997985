#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <utility>

#include "platform/error_numbers.h"
#include "platform/memory.h"
#include "platform/posix_descriptors.h"

namespace platform {

u64 page_size() {
  static const u64 size = static_cast<u64>(sysconf(_SC_PAGESIZE));
  return size;
}

void* reserve_memory(u64 size) {
  void* const address = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return address == MAP_FAILED ? nullptr : address;
}

bool release_memory(void* address, u64 size) { return munmap(address, size) == 0; }

bool set_page_access(void* address, u64 size, PageAccess access) {
  constexpr int kProtections[] = {PROT_NONE, PROT_READ, PROT_READ | PROT_WRITE};
  return mprotect(address, size, kProtections[static_cast<int>(access)]) == 0;
}

// ---- Shared memory ---------------------------------------------------------------------------
// The system keeps an object until somebody removes its name, even when all its users are gone. So
// each user holds a shared lock on it: whoever gets the exclusive one is alone with it, and removes
// it.
//
// An object that stands for a file is marked as executable, and holds only where that file is.

namespace {

constexpr mode_t kStandsForFile = S_IXUSR;

struct FilePlace {
  dev_t device;
  ino_t number;
  char path[PATH_MAX];
  char at_creator[40];  // for a file that has lost its name
};

bool stands_for_file(int object) {
  struct stat status;
  return fstat(object, &status) == 0 && (status.st_mode & kStandsForFile) != 0;
}

// The descriptor of what holds an object's bytes: itself or its file. None on failure.
Descriptor open_content(int object) {
  if (!stands_for_file(object)) return Descriptor(fcntl(object, F_DUPFD_CLOEXEC, 0));
  FilePlace place;
  if (pread(object, &place, sizeof place, 0) != sizeof place) return Descriptor();
  struct stat status;
  const auto is_the_file = [&] {
    return status.st_dev == place.device && status.st_ino == place.number;
  };
  for (const char* path : {place.path, place.at_creator}) {
    if (stat(path, &status) != 0 || !is_the_file()) continue;
    Descriptor file(open(path, O_RDWR | O_CLOEXEC));
    if (fstat(file.get(), &status) == 0 && is_the_file()) return file;
  }
  return Descriptor();
}

// Takes the memory now, so that a lack of it is not noticed by a crash at the first access.
bool lengthen(int descriptor, u64 size) {
  return posix_fallocate(descriptor, 0, static_cast<off_t>(size)) == 0;
}

class Object {
 public:
  Object(const char* name, Descriptor descriptor)
      : name_(name), descriptor_(std::move(descriptor)) {}
  // None, and errno, on failure. Another user's object is refused before its lock can hold anybody
  // up.
  static Descriptor open(const char* name, int flags) {
    Descriptor opened(above_standard_streams(shm_open(name, flags | O_RDWR, 0600)));
    struct stat status;
    const bool foreign =
        opened.get() != -1 && (fstat(opened.get(), &status) != 0 || status.st_uid != geteuid());
    if (foreign) {
      opened = Descriptor();
      errno = EACCES;
    }
    return opened;
  }

  bool is_open() const { return descriptor_.get() != -1; }
  bool remove_unless_used() const {
    return flock(descriptor_.get(), LOCK_EX | LOCK_NB) == 0 &&
           (!is_linked() || shm_unlink(name_) == 0);
  }
  // false: it was removed meanwhile.
  bool use() const { return flock(descriptor_.get(), LOCK_SH) == 0 && is_linked(); }
  bool resize(u64 size) const { return lengthen(descriptor_.get(), size); }
  bool stand_for(int file, u64 size) const {
    struct stat status;
    if (fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) return false;
    FilePlace place = {.device = status.st_dev, .number = status.st_ino};
    std::snprintf(place.at_creator, sizeof place.at_creator, "/proc/%d/fd/%d", getpid(), file);
    return readlink(place.at_creator, place.path, sizeof place.path - 1) > 0 &&
           lengthen(file, size) &&
           pwrite(descriptor_.get(), &place, sizeof place, 0) == sizeof place &&
           fchmod(descriptor_.get(), 0600 | kStandsForFile) == 0;
  }

  // Leaves the descriptor, and with it the lock, to the caller.
  i32 hand_out(u64 size, i32* memory) {
    struct stat status;
    const bool holds_all = fstat(open_content(descriptor_.get()).get(), &status) == 0 &&
                           static_cast<u64>(status.st_size) >= size;
    if (!holds_all) return SYS_ACCESS_DENIED;
    *memory = descriptor_.release();
    return 0;
  }

 private:
  bool is_linked() const {
    struct stat status;
    return fstat(descriptor_.get(), &status) == 0 && status.st_nlink > 0;
  }

  const char* const name_;
  Descriptor descriptor_;
};

}  // namespace

i32 create_shared_memory(const char* name, u64 size, i32 file, i32* memory) {
  for (;;) {
    Object created(name, Object::open(name, O_CREAT | O_EXCL));
    if (created.is_open()) {
      if (!(file == kNoFile ? created.resize(size) : created.stand_for(file, size))) {
        created.remove_unless_used();
        return SYS_ACCESS_DENIED;
      }
      if (created.use()) return created.hand_out(size, memory);
    } else {
      if (errno != EEXIST) return SYS_ACCESS_DENIED;
      const Object existing(name, Object::open(name, 0));
      if (!existing.is_open() && errno != ENOENT) return SYS_ACCESS_DENIED;
      if (existing.is_open() && !existing.remove_unless_used()) return SYS_ALREADY_EXISTS;
    }
  }
}

i32 open_shared_memory(const char* name, u64 size, i32* memory) {
  Object existing(name, Object::open(name, 0));
  if (!existing.is_open()) return errno == ENOENT ? SYS_FILE_NOT_FOUND : SYS_ACCESS_DENIED;
  if (existing.remove_unless_used() || !existing.use()) return SYS_FILE_NOT_FOUND;
  return existing.hand_out(size, memory);
}

void* map_shared_memory(i32 memory, u64 size) {
  const Descriptor content = open_content(memory);
  void* const address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, content.get(), 0);
  return address == MAP_FAILED ? nullptr : address;
}

void close_shared_memory(const char* name, i32 memory, i32 file) {
  Object(name, Descriptor(memory)).remove_unless_used();
  if (file != kNoFile) close_descriptor(file);
}

}  // namespace platform
