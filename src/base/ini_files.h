// ini_files.h
// Reads settings from a text file in the form of Windows, written in UTF-8:
//
//   ; a comment
//   [section]
//   key = "value"
//
// Sections and keys ignore case. Blanks around them and around a value do not count, nor does one
// pair of quotes around a value.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

class IniFile {
 public:
  // Reads all of it; a file that cannot be read has no entries. May throw std::bad_alloc.
  explicit IniFile(const VEM_UC* path);

  int open_error() const { return open_error_; }  // an errno, or 0

  // Of the first such key. Good as long as this object.
  std::optional<std::u16string_view> value(const VEM_UC* section, const VEM_UC* key) const;

 private:
  struct Entry {
    std::u16string section, key, value;
  };
  std::vector<Entry> entries_;
  int open_error_ = 0;
};
