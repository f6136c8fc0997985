// wall_clock.h
// The time of day in microseconds, which never runs backwards.
#pragma once

#include "base/time_of_day.h"

i32 NTHrClockGetTime(RstrTimeVal* time, TimeZoneOffset* zone);  // zone may be null; answers 0
