// log_files.h
// What the error file, the traces and the transaction log have in common.
#pragma once

#include <array>
#include <cstdio>
#include <string>

#include "platform/types.h"

namespace log_files {

constexpr i32 kUsualSizeLimit = 8 * 1024 * 1024;
constexpr i32 kNoSizeLimit = -1;
i32 size_limit();  // $ZOP_MAX_TRACE

// The name in $ZOP_TRACE_DIR. The bare name, and false, when that is not set or the path too long.
using Path = VEM_UC[256];
bool path_in_trace_directory(Path& path, const VEM_UC* name);

// Renames a file to its name with ".log", in place of an older one. One that cannot be renamed is
// emptied, but never through a link.
void set_aside(const std::string& path);
void set_aside(const VEM_UC* path);
void remove(const VEM_UC* path);

// Local time as "20240131 235959 CET".
std::array<VEM_UC, 32> opening_time(i64 second);

// The first line after an opening; kind is the file's name for itself.
void write_header(std::FILE* file, const VEM_UC* kind, i64* last_second);
// A line with the time, if the second has changed.
void write_time_line(std::FILE* file, i64* last_second);

// The system's number of the calling thread.
std::array<VEM_UC, 24> thread_number();

}  // namespace log_files
