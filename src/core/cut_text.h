// cut_text.h
// A formatted text of at most N units; what goes beyond is cut off. It takes no heap memory.
#pragma once

#include <algorithm>
#include <cstdarg>

#include "text/formatted_text.h"
#include "text/record_texts.h"

template <int N>
class CutText {
 public:
  CutText(const VEM_UC* format, va_list arguments) {
    units_[N] = 0;
    const int result = vswprintfU16(units_, N + 1, format, arguments);
    const bool overflowed = units_[N] != 0;  // the result may then be negative
    length_ = overflowed ? N : std::clamp(result, 0, N);
    units_[length_] = 0;
  }

  TextView view() const { return {units_, static_cast<std::size_t>(length_)}; }
  const VEM_UC* c_str() const { return units_; }

 private:
  VEM_UC units_[N + 1];
  int length_;
};
