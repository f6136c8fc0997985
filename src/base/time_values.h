// time_values.h
// No program's call leads here yet.
// Arithmetic and text forms of times in seconds and microseconds.
#pragma once

#include "base/time_of_day.h"

// The current time, from the clock that never runs backwards.
void RstrGetTimeOfDay(RstrTimeVal* time);

// Clock time, and with a width below -19 the date before it: "31.12.1999 23:59:59.123456". Width 0
// takes the natural length; a smaller width drops digits from the right, and what cannot be shown
// at all is filled with '*'. The buffer holds the width and a terminator.
void RstrFormatTime(RstrTimeVal time, VEM_UC* buffer, i32 width);
// A duration, as "12.500000", by the same rules.
void RstrFormatDuration(RstrTimeVal duration, VEM_UC* buffer, i32 width);

void RstrTimeAdd(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b);
void RstrTimeSub(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b);
// Callers rely on: a - b is 0 where it would be negative.
void RstrTimeDiff(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b);
void RstrTimeHalve(RstrTimeVal* value);
void RstrTimeDayBack(RstrTimeVal* value);
void RstrTimeDayFwd(RstrTimeVal* value);
