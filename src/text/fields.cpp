#include "text/fields.h"

#include <algorithm>
#include <string_view>

#include "text/four_units.h"
#include "text/text16.h"

namespace {

constexpr VEM_UC kBlank = u' ';

std::u16string_view text_of(const VEM_UC* field, i32 n) {
  return {field, count_of(fieldlenU16(field, n))};
}

bool equal(std::u16string_view a, std::u16string_view b) {
  return a.size() == b.size() && memcmpU16(a.data(), b.data(), a.size()) == 0;
}

// The end of a text counts as 0.
int compare(std::u16string_view a, std::u16string_view b) {
  const std::size_t common = std::min(a.size(), b.size());
  const int difference = memcmpU16(a.data(), b.data(), common);
  if (difference != 0 || a.size() == b.size()) return difference;
  return a.size() > b.size() ? a[common] : -b[common];
}

template <typename Char>
i32 copy_word(Char* target, const Char* source, i32 n) {
  i32 length = 0;
  for (; length < n && source[length] != 0 && source[length] != ' '; length++) {
    target[length] = source[length];
  }
  target[length] = 0;
  return length;
}

}  // namespace

void strcpy_blankpadU16(VEM_UC* field, const VEM_UC* string, i32 n) {
  i32 length = 0;
  if (string != nullptr) {
    while (length < n && string[length] != 0) length++;
  }
  strncpy_blankpadU16(field, n, string, length);
}

void strncpy_blankpadU16(VEM_UC* field, i32 n, const VEM_UC* source, i32 m) {
  if (field == nullptr || n < 1) return;
  const std::size_t length = source == nullptr ? 0 : count_of(std::min(n, m));
  memcpyU16(field, source, length);
  memsetU16(field + length, kBlank, count_of(n) - length);
}

void rtrimcpyU16(VEM_UC* target, const VEM_UC* field, i32 n) {
  const std::u16string_view text = text_of(field, n);
  memcpyU16(target, text.data(), text.size());
  target[text.size()] = 0;
}

i32 wordcpyU16(VEM_UC* target, const VEM_UC* source, i32 n) { return copy_word(target, source, n); }

i32 wordcpyBytes(char* target, const char* source, i32 n) { return copy_word(target, source, n); }

i32 fieldlenU16(const VEM_UC* field, i32 n) {
  if (field == nullptr) return 0;
  while (n >= 4 && read_four(field + n - 4) == four_times(kBlank)) n -= 4;
  while (n > 0 && field[n - 1] == kBlank) n--;
  return std::max(n, 0);
}

i32 ox_rtrimlenU16(const VEM_UC* field, i32 n) { return fieldlenU16(field, n); }

bool isblankfieldU16(const VEM_UC* field, i32 n) { return fieldlenU16(field, n) == 0; }

bool isfillfieldU16(const VEM_UC* field, VEM_UC value, i32 n) {
  return std::all_of(field, field + count_of(n), [=](VEM_UC unit) { return unit == value; });
}

bool isfillfieldBytes(const void* field, u8 value, i32 n) {
  const u8* bytes = static_cast<const u8*>(field);
  return std::all_of(bytes, bytes + count_of(n), [=](u8 byte) { return byte == value; });
}

VEM_UC* fieldchrU16(const VEM_UC* field, VEM_UC value, i32 n) {
  return memchrU16(field, value, count_of(n));
}

bool fieldeqstrU16(const VEM_UC* field, const VEM_UC* string, i32 n) {
  if (field == nullptr || string == nullptr) return field == string;
  return equal(text_of(field, n), string);
}

bool fieldeqU16(const VEM_UC* a, i32 na, const VEM_UC* b, i32 nb) {
  if (a == nullptr || b == nullptr) return a == b;
  return equal(text_of(a, na), text_of(b, nb));
}

int fieldcmpstrU16(const VEM_UC* field, const VEM_UC* string, i32 n) {
  if (string == nullptr) return field != nullptr && n > 0 ? field[0] : 0;
  return compare(text_of(field, n), string);
}

int fieldcmpU16(const VEM_UC* a, i32 na, const VEM_UC* b, i32 nb) {
  const bool has_a = a != nullptr && na > 0;
  const bool has_b = b != nullptr && nb > 0;
  if (!has_a || !has_b) return has_a ? a[0] : has_b ? -b[0] : 0;
  return compare(text_of(a, na), text_of(b, nb));
}
