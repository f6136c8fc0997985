// performance_counter.h
// The high-resolution counter under all clocks: it only rises, and counts in steps of 100 ns.
#pragma once

#include "platform/clocks.h"

// The counter's value; answers 1.
inline int NTTimerRead(i64* counter) {
  *counter = platform::monotonic_ns() / 100;
  return 1;
}

inline int NTTimerQpc(i64* counter) { return NTTimerRead(counter); }

// Counts per second.
inline void NTTimerFreq(i64* frequency) { *frequency = 10'000'000; }
