// test_output.h
// What tests read back: text that a function writes to a stream, and Unicode messages.
#pragma once

#include <cstdio>
#include <string>

#include "text/unicode_messages.h"

template <typename Write>
std::string written_by(Write write) {
  std::FILE* const stream = std::tmpfile();
  write(stream);
  std::rewind(stream);
  std::string text;
  for (int byte; (byte = std::getc(stream)) != EOF;) text += static_cast<char>(byte);
  std::fclose(stream);
  return text;
}

// The messages since this was last cleared, a line each. There are none until a test sets their
// level.
inline std::string reported;
inline void collect_unicode_messages() {
  silence_unicode_messages();
  u16aux_setLevel(
      [](const char* text, std::size_t length) {
        reported.append(text, length) += '\n';
        return 0;
      },
      U16AUX_NONE);
}
