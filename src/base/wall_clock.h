// wall_clock.h
// No program's call leads here yet.
// The time of day in microseconds, which never runs backwards. A counter carries the time on from a
// base that is taken from the system's time once in an interval. Where the system's time has fallen
// behind what readers were told already, the clock stands still until it has caught up.
// Callers rely on: that is so even after the system's time was set back by hours.
#pragma once

#include <cstdio>
#include <ctime>

#include "base/time_of_day.h"

i32 NTHrClockGetTime(RstrTimeVal* time, TimeZoneOffset* zone);  // zone may be null; answers 0

void NTHrClockInit();  // every call here does so by itself

// Takes the base from memory that all processes of one system and instance share (null keeps the
// name as it is). It must come before the first reading; answers 0.
i32 NTHrClockSetSystem(const VEM_UC* system_id, const VEM_UC* instance);

i32 NTHrClockSetInterval(i32 seconds);  // an hour at first; answers 0

// The base: its time and the correction in microseconds, the counter then and its frequency, and
// the second after which it is taken anew; answers 0.
i32 NTHrClockGetBase(i64* time, i64* frequency, i64* counter, i64* next_sync, i64* correction);

void NTHrClockDump(std::FILE* stream);

// Widens seconds to the C library's time, in a value of the calling thread.
const std::time_t* NTThreadTimeT(i32 seconds);
