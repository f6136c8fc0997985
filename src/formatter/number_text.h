// number_text.h
// The digits of numbers as the printf family writes them, without sign, padding and prefix.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string_view>
#include <system_error>

#include "platform/types.h"

namespace formatter {

// The fraction of a double has at most this many digits; more would all be zeros and are left out.
constexpr int kMostFractionDigits = 1074;
constexpr std::size_t kFloatingSize = 310 + 1 + kMostFractionDigits + 8;
constexpr std::size_t kWholeSize = 22;  // 64 bits in octal digits

using FloatingBuffer = char[kFloatingSize];
using WholeBuffer = char[kWholeSize];

inline void make_upper(char* begin, char* end) {
  for (; begin != end; begin++) {
    if (*begin >= 'a' && *begin <= 'z') *begin -= 'a' - 'A';
  }
}

inline std::string_view whole_number_text(u64 value, int base, bool upper, WholeBuffer& buffer) {
  char* end = std::to_chars(buffer, buffer + kWholeSize, value, base).ptr;
  if (upper) make_upper(buffer, end);
  return {buffer, static_cast<std::size_t>(end - buffer)};
}

// "%#g" keeps the zeros at the end, which std::to_chars cannot; so its choice between the two plain
// forms is made here: by the exponent that the value has once it is rounded.
inline char* general_text_with_zeros(double value, int precision, FloatingBuffer& buffer) {
  const int digits = std::max(precision, 1);
  char* const limit = buffer + kFloatingSize;
  char* end = std::to_chars(buffer, limit, value, std::chars_format::scientific, digits - 1).ptr;
  const char* sign = std::find(buffer, end, 'e') + 1;
  int exponent = 0;
  std::from_chars(sign + 1, end, exponent);
  if (*sign == '-') exponent = -exponent;
  if (exponent < -4 || exponent >= digits) return end;
  return std::to_chars(buffer, limit, value, std::chars_format::fixed, digits - 1 - exponent).ptr;
}

// A value that is not negative. `form` is the conversion letter e, f or g; with keep_point there is
// always a decimal point.
inline std::string_view floating_text(double value, char form, int precision, bool keep_point,
                                      bool upper, FloatingBuffer& buffer) {
  if (precision < 0) precision = 6;
  precision = std::min(precision, kMostFractionDigits);
  char* end;
  if (form == 'g' && keep_point && std::isfinite(value)) {
    end = general_text_with_zeros(value, precision, buffer);
  } else {
    const std::chars_format format = form == 'f'   ? std::chars_format::fixed
                                     : form == 'e' ? std::chars_format::scientific
                                                   : std::chars_format::general;
    end = std::to_chars(buffer, buffer + kFloatingSize, value, format, precision).ptr;
  }
  if (keep_point && std::isfinite(value) && std::find(buffer, end, '.') == end) {
    char* exponent = std::find(buffer, end, 'e');
    std::copy_backward(exponent, end, end + 1);
    *exponent = '.';
    end++;
  }
  if (upper) make_upper(buffer, end);
  return {buffer, static_cast<std::size_t>(end - buffer)};
}

}  // namespace formatter
