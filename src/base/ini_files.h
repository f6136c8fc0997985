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

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

class IniFile {
 public:
  // Reads all of it; a file that cannot be read has no entries. Without a name of the program's
  // choice it is a FoundFile::kSettings. May throw std::bad_alloc.
  explicit IniFile(const VEM_UC* path, bool is_named = true);

  int error() const { return error_; }  // why it could not be read: an errno, or 0

  // Of the first such key. Good as long as this object. May throw std::bad_alloc.
  std::optional<std::u16string_view> value(const VEM_UC* section, const VEM_UC* key) const;

 private:
  std::map<std::u16string, std::u16string> values_;  // by section and key
  int error_ = 0;
};
