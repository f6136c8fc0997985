// posix_system_files.h
// For the files of this folder that read what the system tells under /proc. The streams of C++
// would take a lack of memory for the file's end, and half a list would pass for the whole.
#pragma once

#include <fcntl.h>

#include <algorithm>
#include <span>
#include <string>
#include <string_view>

#include "platform/posix_descriptors.h"

namespace platform {

// As much of a file as fits, with a terminator behind it. Empty when it cannot be read.
inline std::string_view read_start_of_file(const char* path, std::span<char> buffer) {
  const Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
  const ssize_t size = std::max<ssize_t>(read(file.get(), buffer.data(), buffer.size() - 1), 0);
  buffer[size] = '\0';
  return {buffer.data(), static_cast<std::size_t>(size)};
}

// Empty when it cannot be read. Throws std::bad_alloc.
inline std::string read_whole_file(const char* path) {
  const Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
  std::string text;
  char piece[4096];
  for (ssize_t size; (size = read(file.get(), piece, sizeof piece)) != 0;) {
    if (size < 0) return {};
    text.append(piece, static_cast<std::size_t>(size));
  }
  return text;
}

// Takes the first piece off a text, and the separator behind it.
inline std::string_view take_until(char separator, std::string_view* text) {
  const std::string_view piece = text->substr(0, text->find(separator));
  text->remove_prefix(std::min(piece.size() + 1, text->size()));
  return piece;
}

}  // namespace platform
