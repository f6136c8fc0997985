// test_lines.h
// For tests: a hook that keeps what is written to it.
#pragma once

#include <cstdarg>
#include <string>

#include "text/formatted_text.h"

inline std::string collected_lines;

inline void collect_line(const VEM_UC* format, ...) {
  VEM_UC text[256];
  va_list arguments;
  va_start(arguments, format);
  const int length = vsprintfU16(text, format, arguments);
  va_end(arguments);
  collected_lines.append(text, text + length);
}
