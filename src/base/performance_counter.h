// performance_counter.h
// No program's call leads here yet, except to NTTimerRead and NTTimerFreq.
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

// The system's clock rests on the processors' time stamps where they can be trusted, and knows
// their rate. So the choice of a counter always falls on it.
inline int NTTimerSelect(i64* counter) { return NTTimerQpc(counter); }

int NTTimerRdtsc(i64* counter);  // the processor's time stamp; answers 1
int NTTimerTscRate();            // whether it is within a tenth of the counter
// Whether the counter, or else the time stamp, rises from each processor to the next. The time
// stamp must pass NTTimerTscRate too. 1 when the thread cannot be moved.
int NTTimerTscCheck(u32 of_performance_counter);
