// ini_lines.h
// Reads the lines that count in an ini file of UTF-8, behind its byte order mark: not the empty
// ones, and not those that begin with '*', '/', '#', ';' or a blank. An indented wish for
// protection is read nevertheless.
#pragma once

#include <cstdio>
#include <memory>

#include "platform/types.h"

class IniLines {
 public:
  static constexpr u32 kLongestLine = 256;

  // false: errno tells why. Without a name of the program's choice it is a FoundFile::kSettings.
  bool open(const VEM_UC* path, bool is_named = true);

  // Without its line end, and good until the next call. Null at the end.
  VEM_UC* next();
  bool is_cut() const { return is_cut_; }  // the line has more than that, which is lost

 private:
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_ = {nullptr, std::fclose};
  VEM_UC line_[kLongestLine + 2];
  bool is_cut_ = false;
};
