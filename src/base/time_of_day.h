// time_of_day.h
// The system's time of day in steps of a millisecond, and a sleep in seconds.
#pragma once

#include "platform/types.h"

// A time since 1970 or a duration.
// Callers rely on: a negative duration carries the sign in both fields.
struct RstrTimeVal {
  i32 seconds;
  i32 microseconds;
};

struct TimeZoneOffset {
  i32 minutes_west;  // of UTC, in standard time
  i32 daylight;      // minutes that daylight saving adds to minutes_west
};

i32 NTGetTimeOfDay(RstrTimeVal* time, TimeZoneOffset* zone);  // zone may be null; answers 0
i32 NTSleep(u32 seconds);                                     // answers 0
