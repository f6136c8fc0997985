// digits.h
// Reading a number off the front of a text. Hexadecimal digits may be of either case.
#pragma once

#include <optional>
#include <string_view>

#include "platform/types.h"

// The decimal number behind blanks, tabs and a sign. One that is too large stops at 2147483647,
// with its sign.
std::optional<i32> number_at_start(std::u16string_view text);
inline i32 leading_number(std::u16string_view text) { return number_at_start(text).value_or(0); }
// The digits to a base of up to 16 that the text begins with, as a number that stops at the
// largest.
u32 leading_digits(std::u16string_view text, u32 base);

// -1 for a unit that is no digit.
constexpr int hex_digit_value(VEM_UC unit) {
  if (unit >= u'0' && unit <= u'9') return unit - u'0';
  if (unit >= u'A' && unit <= u'F') return unit - u'A' + 10;
  if (unit >= u'a' && unit <= u'f') return unit - u'a' + 10;
  return -1;
}

// Takes at most that many digits away; 0 when there is none.
constexpr u32 take_hex_number(std::u16string_view* text, int most_digits) {
  u32 number = 0;
  for (; most_digits > 0 && !text->empty() && hex_digit_value(text->front()) >= 0; --most_digits) {
    number = number * 16 + hex_digit_value(text->front());
    text->remove_prefix(1);
  }
  return number;
}
