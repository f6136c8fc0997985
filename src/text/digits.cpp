#include "text/digits.h"

#include <algorithm>
#include <limits>

std::optional<i32> number_at_start(std::u16string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(u" \t"), text.size()));
  const bool negative = text.starts_with(u'-');
  if (negative || text.starts_with(u'+')) text.remove_prefix(1);
  if (text.empty() || text[0] < u'0' || text[0] > u'9') return std::nullopt;
  constexpr u32 kLargest = std::numeric_limits<i32>::max();
  const auto number = static_cast<i32>(std::min(leading_digits(text, 10), kLargest));
  return negative ? -number : number;
}

u32 leading_digits(std::u16string_view text, u32 base) {
  u64 number = 0;
  for (const VEM_UC unit : text) {
    const auto digit = static_cast<u32>(hex_digit_value(unit));
    if (digit >= base) break;
    number = std::min<u64>(number * base + digit, std::numeric_limits<u32>::max());
  }
  return static_cast<u32>(number);
}
