#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/platform.h"

namespace platform {

std::FILE* open_file(const char* path, const char* mode) {
  std::FILE* stream = std::fopen(path, (std::string(mode) + "e").c_str());
  if (stream == nullptr) errno = runtime_error(errno);
  return stream;
}

i64 file_size(std::FILE* stream) {
  struct stat status;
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

}  // namespace platform
