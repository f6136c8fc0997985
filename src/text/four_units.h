// four_units.h
// Four 16-bit units taken as one 64-bit word, for loops that compare or fill long texts.
#pragma once

#include <cstring>

#include "platform/types.h"

constexpr u64 four_times(VEM_UC value) { return 0x0001'0001'0001'0001 * u64{value}; }

inline u64 read_four(const VEM_UC* units) {
  u64 word;
  std::memcpy(&word, units, sizeof word);
  return word;
}

inline void write_four(VEM_UC* units, u64 word) { std::memcpy(units, &word, sizeof word); }
