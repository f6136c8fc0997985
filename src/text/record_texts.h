// record_texts.h
// The protocol's records keep their texts in arrays of fixed size. These few operations are the way
// in and out: they take the size from the array, so nothing is ever written or read beyond it.
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "platform/types.h"

using TextView = std::u16string_view;

// The four digits that name a code page, without a terminator; printed with "%.4s".
using CodePage = std::array<VEM_UC, 4>;
constexpr CodePage code_page_of(const VEM_UC* digits) {
  return {digits[0], digits[1], digits[2], digits[3]};
}

// A string that may be missing.
constexpr const VEM_UC* or_empty(const VEM_UC* string) { return string ? string : u""; }
constexpr const char* or_empty(const char* string) { return string ? string : ""; }
constexpr TextView text_or_empty(const VEM_UC* string) { return or_empty(string); }

// At most n units, and none from a terminator on.
constexpr TextView text_within(const VEM_UC* units, std::size_t n) {
  return {units, std::find(units, units + n, u'\0')};
}
template <std::size_t N>
constexpr TextView text_of(const VEM_UC (&field)[N]) {
  return text_within(field, N);
}

constexpr TextView up_to_blank(TextView text) { return text.substr(0, text.find(u' ')); }
constexpr TextView without_trailing_blanks(TextView text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}
constexpr TextView without_leading_blanks(TextView text) {
  return text.substr(std::min(text.find_first_not_of(u' '), text.size()));
}

// Behind an opening double quote, the last unit is taken for the closing one.
constexpr TextView without_quotes(TextView text) {
  return text.starts_with(u'"') ? text.substr(1, text.size() - 2) : text;
}

// 0 for anything but a digit.
constexpr u8 digit_value(VEM_UC unit) { return unit >= u'0' && unit <= u'9' ? unit - u'0' : 0; }

// Records that come from partners say "nothing" in two ways.
constexpr bool is_unset(const VEM_UC* text) { return text[0] == 0 || text[0] == u' '; }

// Stores at most n units of the text, fills the rest of n, and answers how many were stored. The
// text may lie in the field itself.
u32 store_text(VEM_UC* field, std::size_t n, TextView text, VEM_UC fill);

// As a string: cut to leave room for the terminator, zeros behind it.
template <std::size_t N>
u32 set_text(VEM_UC (&field)[N], TextView text) {
  const u32 length = store_text(field, N - 1, text, 0);
  field[N - 1] = 0;
  return length;
}

// As a field: cut to its size, blanks behind it, no terminator.
template <std::size_t N>
u32 set_padded(VEM_UC (&field)[N], TextView text) {
  return store_text(field, N, text, u' ');
}

// ---- Places that come with their size: at least one unit ----------------------------------------
// As a string, cut to fit. What lies behind the terminator is not touched.
inline void copy_cut(std::span<VEM_UC> place, TextView text) {
  place[text.copy(place.data(), place.size() - 1)] = 0;
}
inline void copy_cut(std::span<char> place, std::string_view text) {
  place[text.copy(place.data(), place.size() - 1)] = 0;
}

// Each byte becomes the unit of its value, so names that differ stay different. Answers the copy.
VEM_UC* widen_cut(std::span<VEM_UC> place, std::string_view text);
