// test_lines.h
// A text writer for tests: it keeps the lines that it is given.
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "codepages/converter_errors.h"
#include "text/system_names.h"

using Lines = std::vector<std::string>;

inline std::string narrow(const VEM_UC* units, std::size_t length) {
  return system_name(std::u16string(units, length).c_str());
}
template <std::size_t n>
std::string narrow(const VEM_UC (&field)[n]) {
  return narrow(field, n);
}

inline Lines kept_lines;
inline void keep_line(const VEM_UC* text, i32 length) {
  kept_lines.push_back(narrow(text, length));
}
inline Lines take_lines() { return std::exchange(kept_lines, {}); }

inline bool has_line(const Lines& lines, const std::string& line) {
  return std::ranges::count(lines, line) != 0;
}

// The text of the thread's newest error.
inline std::string newest_error_text() {
  const rscpErrEntry_t* const entry = newest_error(rscpges_get_error_stack());
  const std::string text = entry ? narrow(entry->text) : "";
  return text.substr(0, text.find_last_not_of(' ') + 1);
}
