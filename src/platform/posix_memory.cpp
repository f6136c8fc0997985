#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>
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

namespace {

class Object {
 public:
  Object(const char* name, Descriptor descriptor)
      : name_(path_of(name)), descriptor_(std::move(descriptor)) {}
  // None, and errno, on failure. Another user's object is refused before its lock can hold anybody
  // up.
  static Descriptor open(const char* name, int flags) {
    Descriptor opened(shm_open(path_of(name).c_str(), flags | O_RDWR, 0600));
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
           (!is_linked() || shm_unlink(name_.c_str()) == 0);
  }
  // false: it was removed meanwhile.
  bool use() const { return flock(descriptor_.get(), LOCK_SH) == 0 && is_linked(); }
  // Takes the memory now, so that a lack of it is not noticed by a crash at the first access.
  bool resize(u64 size) const {
    return posix_fallocate(descriptor_.get(), 0, static_cast<off_t>(size)) == 0;
  }

  // Leaves the descriptor, and with it the lock, to the caller.
  i32 hand_out(u64 size, i32* memory) {
    struct stat status;
    const bool holds_all =
        fstat(descriptor_.get(), &status) == 0 && static_cast<u64>(status.st_size) >= size;
    if (!holds_all) return SYS_ACCESS_DENIED;
    *memory = descriptor_.release();
    return 0;
  }

 private:
  static std::string path_of(const char* name) { return std::string("/") + name; }
  bool is_linked() const {
    struct stat status;
    return fstat(descriptor_.get(), &status) == 0 && status.st_nlink > 0;
  }

  const std::string name_;
  Descriptor descriptor_;
};

}  // namespace

i32 create_shared_memory(const char* name, u64 size, i32* memory) {
  for (;;) {
    Object created(name, Object::open(name, O_CREAT | O_EXCL));
    if (created.is_open()) {
      if (!created.resize(size)) {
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
  void* const address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
  return address == MAP_FAILED ? nullptr : address;
}

void close_shared_memory(const char* name, i32 memory) {
  Object(name, Descriptor(memory)).remove_unless_used();
}

}  // namespace platform
