// posix_found_files.h
// What stands behind open_found_file (files.h): posix_found_files.cpp opens files to read,
// posix_log_files.cpp those to append to.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <string_view>

#include "platform/files.h"

namespace platform {

inline bool is_own_or_roots(const struct stat& status) {
  return status.st_uid == geteuid() || status.st_uid == 0;
}

// The number of the process's own stream for output or errors that has this path, where containers
// have their logs; -1 for any other. Under such a name a socket cannot be opened, nor anything
// after a change of user.
int stream_named(std::string_view path);

// Puts the place where a link leads to into the path. False, with errno in the system's numbers,
// when it leads nowhere or belongs to somebody whom this kind of file does not trust.
bool follow_link(std::string* path, FoundFile kind);

// Null, with such an errno, when it cannot be had. May throw std::bad_alloc.
std::FILE* open_log(const char* path, FoundFile kind);

}  // namespace platform
