// hex_text.h
// Bytes as the services show them in texts.
#pragma once

#include <span>
#include <string>

#include "text/record_texts.h"

// Two upper-case digits for each byte. May throw std::bad_alloc.
inline std::u16string hex_text(std::span<const u8> bytes) {
  constexpr TextView kDigits = u"0123456789ABCDEF";
  std::u16string text;
  for (const u8 byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 0xF]};
  return text;
}
