// protection_keywords.h
// The keywords by which lines and arguments ask for protected conversations. None may be
// overlooked.
#pragma once

#include <algorithm>

#include "text/character_classes.h"
#include "text/text_case.h"

inline std::u16string_view behind_unseen(std::u16string_view text) {
  return text.substr(std::min(text.find_first_not_of(kUnseen), text.size()));
}

// Whether it begins with "QAP_", in any case and behind whatever nobody sees.
inline bool names_protection(std::u16string_view text) {
  text = behind_unseen(text);
  return text.size() >= 4 && strncasecmpU16(text.data(), u"QAP_", 4) == 0;
}
