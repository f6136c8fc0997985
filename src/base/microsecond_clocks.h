// microsecond_clocks.h
// Clocks for timing and statistics: microseconds in 32 bits that wrap after 4294 seconds. Each is
// served by the time of day or by the high-resolution counter; the environment variables PFCLOCK
// and PFSTATCLOCK ("gettimeofday" or "vem_clock") choose at the first call.
#pragma once

#include "base/time_of_day.h"

enum ClockKind : i32 {
  CLOCK_CONFIGURED = 0,
  CLOCK_TIME_OF_DAY = 1,
  CLOCK_HIGH_RESOLUTION = 2,
};

// The clocks. The high-resolution one computes in 64 bits, of which its users keep the low 32.
u32 PfGetTimeOfDayClock();
i64 PfHighResClock();
u32 PfClock();
u32 PfStatClock();
u32 PfClockOfKind(i32 kind);  // 0 for an unknown kind

// No program's call leads here yet.
// Choose the source of PfClock, PfStatClock and of CLOCK_CONFIGURED; answer 0. An unknown kind
// changes nothing.
i32 PfSetClock(i32 kind);
i32 PfSetStatClock(i32 kind);
i32 PfSetKindClock(i32 kind);  // Callers rely on: CLOCK_CONFIGURED chooses the counter
i32 PfGetStatClockKind();
i32 PfGetKindClockKind();

// Differences, right across a wrap at PfMaxClock.
constexpr u32 PfMaxClock = 0xFFFFFFFF;
u32 PfClockDelta(u32 earlier, u32 later);
// The time since the last call with the same slot (null: one of the module's own); 0 at the first.
i32 PfClockElapsed(i32 kind, u32* last, u32* elapsed);
i32 PfClockElapsedGlobal(i32 kind, u32* elapsed);
u32 PfTimevalDiff(RstrTimeVal earlier, RstrTimeVal later);
u32 PfBusyWait(u32 microseconds);  // the time it took

// No program's call leads here yet.
// Seconds after which a clock wraps; 0 for an unknown kind.
u32 PfGetTimeOfDayWrap();
u32 PfGetHighResWrap();
u32 PfGetWrapOfKind(i32 kind);

// What one reading costs, and the resolution: in tenths of a microsecond, with Us in whole ones.
u32 PfCalibrate();
void PfInit();
i32 PfMeasure(u32* resolution, u32* overhead);
u32 PfDefaultResolution();
u32 PfGetResolution();
u32 PfGetResolutionUs();
u32 PfGetOverhead();
u32 PfGetOverheadUs();
i32 PfGetCalibration(u32* resolution, u32* overhead);
i32 PfGetCalibrationUs(u32* resolution, u32* overhead);
i32 PfSetCalibration(u32 resolution, u32 overhead);
