#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <new>
#include <string>

#include "platform/clocks.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/posix_descriptors.h"

namespace platform {
namespace {

bool read_all(std::FILE* file, std::string& bytes) {
  bytes.clear();
  char block[4096];
  while (const std::size_t n = std::fread(block, 1, sizeof block, file)) bytes.append(block, n);
  return std::ferror(file) == 0;
}

bool has_changed_since(std::FILE* file, i64 time_ns) {
  struct stat status;
  return fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode) &&
         status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec >= time_ns;
}

std::FILE* above_standard_streams(std::FILE* stream, const char* mode) {
  if (fileno(stream) > STDERR_FILENO) return stream;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> low(stream, std::fclose);
  Descriptor moved(fcntl(fileno(stream), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  std::FILE* const high = moved.get() != -1 ? fdopen(moved.get(), mode) : nullptr;
  if (high != nullptr) moved.release();
  return high;
}

}  // namespace

std::FILE* open_file(const char* path, const char* mode, std::FILE* old_stream) {
  const bool standard = old_stream == stdin || old_stream == stdout || old_stream == stderr;
  char own_mode[16];  // "e" closes the descriptor when another program starts
  std::snprintf(own_mode, sizeof own_mode, "%.14s%s", mode, standard ? "" : "e");
  std::FILE* stream =
      old_stream == nullptr ? std::fopen(path, own_mode) : std::freopen(path, own_mode, old_stream);
  if (stream != nullptr && old_stream == nullptr) stream = above_standard_streams(stream, mode);
  if (stream == nullptr) errno = runtime_error(errno);
  return stream;
}

std::FILE* settled_copy(std::FILE* file) try {
  constexpr int kMostReadings = 20;
  constexpr i64 kPauseUs = 5'000;
  constexpr i64 kLatelyNs = 20'000'000;  // some file systems count in steps of 10 ms
  if (file == nullptr) return nullptr;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> original(file, std::fclose);
  std::string bytes, earlier;
  for (int reading = 1;; ++reading) {
    const i64 start = wall_clock_ns();
    if (!read_all(file, bytes)) {
      errno = runtime_error(errno);
      return nullptr;
    }
    const bool is_confirmed = reading > 1 && bytes == earlier;
    if (is_confirmed || reading == kMostReadings || !has_changed_since(file, start - kLatelyNs)) {
      break;
    }
    bytes.swap(earlier);
    sleep_us(kPauseUs);
    std::rewind(file);
  }
  std::FILE* const copy = fmemopen(nullptr, bytes.size() + 1, "w+");
  if (copy == nullptr) return nullptr;
  std::fwrite(bytes.data(), 1, bytes.size(), copy);
  std::rewind(copy);
  return copy;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

int open_descriptor(const char* path, int flags, int permissions) {
  constexpr struct {
    int flag;
    int system_flag;
  } kFlags[] = {{OPEN_WRITE, O_WRONLY}, {OPEN_READ_WRITE, O_RDWR}, {OPEN_APPEND, O_APPEND},
                {OPEN_CREATE, O_CREAT}, {OPEN_TRUNCATE, O_TRUNC},  {OPEN_EXCLUSIVE, O_EXCL}};
  int system_flags = O_CLOEXEC;
  for (const auto& known : kFlags) {
    if (flags & known.flag) system_flags |= known.system_flag;
  }
  const int descriptor = above_standard_streams(open(path, system_flags, permissions));
  if (descriptor < 0) errno = runtime_error(errno);
  return descriptor;
}

i64 file_size(std::FILE* stream) {
  struct stat status;
  if (fileno(stream) == -1) return std::ftell(stream);  // of open_found_file, at its end
  return fstat(fileno(stream), &status) == 0 ? i64{status.st_size} : -1;
}

i64 write_descriptor(int descriptor, const void* buffer, std::size_t size) {
  const i64 written = write(descriptor, buffer, size);
  if (written < 0) errno = runtime_error(errno);
  return written;
}

i64 read_descriptor(int descriptor, void* buffer, std::size_t size) {
  const i64 bytes = read(descriptor, buffer, size);
  if (bytes < 0) errno = runtime_error(errno);
  return bytes;
}

bool is_open(std::FILE* stream) {
  const int descriptor = fileno(stream);
  return descriptor != -1 && fcntl(descriptor, F_GETFD) != -1;
}

FileKind file_kind(const char* path) {
  struct stat status;
  if (stat(path, &status) != 0) return FileKind::kNone;
  return S_ISDIR(status.st_mode) ? FileKind::kDirectory : FileKind::kOther;
}

bool free_disk_space(const char* path, u64* bytes) {
  struct statvfs volume;
  if (statvfs(path, &volume) != 0) return false;
  *bytes = u64{volume.f_bavail} * volume.f_frsize;
  return true;
}

i32 read_directory(const char* path, std::vector<std::string>* names) try {
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(path), closedir);
  if (directory == nullptr) return runtime_error(errno);
  std::vector<std::string> found;
  for (;;) {
    errno = 0;
    const dirent* const entry = readdir(directory.get());
    if (entry == nullptr) break;
    found.emplace_back(entry->d_name);
  }
  if (errno != 0) return runtime_error(errno);
  *names = std::move(found);
  return 0;
} catch (const std::bad_alloc&) {
  return ENOMEM;
}

}  // namespace platform
