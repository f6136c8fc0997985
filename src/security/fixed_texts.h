// fixed_texts.h
// The layer's 8-bit texts on their way into buffers of a fixed size. What does not fit is cut, and
// the terminator is always written; a buffer has room for at least that.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "text/ascii_and_ebcdic.h"

inline const char* or_empty(const char* text) { return text != nullptr ? text : ""; }

inline void copy_cut(std::span<char> buffer, std::string_view text) {
  buffer[text.copy(buffer.data(), buffer.size() - 1)] = 0;
}

// Each byte becomes the unit of its value, so names that differ stay different. Answers the copy.
inline VEM_UC* widen_cut(std::span<VEM_UC> buffer, std::string_view text) {
  const std::size_t length = std::min(text.size(), buffer.size() - 1);
  rscpb7_bytes_to_u16(buffer.data(), text.data(), static_cast<i32>(length));
  buffer[length] = 0;
  return buffer.data();
}
