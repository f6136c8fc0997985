#include "host/directory_streams.h"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "platform/platform.h"
#include "text/system_names.h"
#include "text/text16.h"

struct DirectoryStream {
  std::vector<std::string> names;
  std::size_t next = 0;
  DirectoryEntry entry;
};

DirectoryStream* NTOpenDir(const VEM_UC* path) try {
  if (path == nullptr) {
    errno = EFAULT;
    return nullptr;
  }
  auto stream = std::make_unique<DirectoryStream>();
  const i32 error = platform::read_directory(system_path(path).c_str(), &stream->names);
  if (error == 0) return stream.release();
  errno = error == ENOENT ? ENOTDIR : error;
  return nullptr;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

const DirectoryEntry* NTReadDir(DirectoryStream* stream) try {
  errno = stream == nullptr ? EFAULT : 0;
  if (stream == nullptr || stream->next == stream->names.size()) return nullptr;
  const std::u16string name = text_from_system(stream->names[stream->next]);
  ++stream->next;
  DirectoryEntry& entry = stream->entry;
  const std::size_t length = std::min(name.size(), std::size(entry.name) - 1);
  memcpyU16(entry.name, name.c_str(), length)[length] = 0;
  entry.name_length = static_cast<u16>(length);
  return &entry;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

i32 NTCloseDir(DirectoryStream* stream) {
  if (stream == nullptr) {
    errno = EFAULT;
    return -1;
  }
  delete stream;
  return 0;
}
