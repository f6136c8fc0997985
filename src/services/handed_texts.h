// handed_texts.h
// Texts as the services hand them to programs and partners.
#pragma once

#include <span>
#include <string>

#include "text/record_texts.h"

// Into a place of so many units, at least one: cut to fit and terminated. What lies behind the
// terminator is not touched.
inline void copy_cut(TextView text, VEM_UC* place, std::size_t units) {
  place[text.copy(place, units - 1)] = 0;
}

// Two upper-case digits for each byte. May throw std::bad_alloc.
inline std::u16string hex_text(std::span<const u8> bytes) {
  constexpr TextView kDigits = u"0123456789ABCDEF";
  std::u16string text;
  for (const u8 byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 0xF]};
  return text;
}
