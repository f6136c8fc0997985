#include "base/microsecond_clocks.h"

#include <algorithm>
#include <atomic>
#include <string_view>

#include "base/performance_counter.h"
#include "text/formatted_text.h"
#include "text/system_names.h"

namespace {

constexpr u32 kWrapSeconds = 4294;
constexpr u32 kResolution = 10;  // tenths of a microsecond

// A clock's source: CLOCK_CONFIGURED until its first reading chooses one.
struct Source {
  const VEM_UC* variable;
  std::atomic<i32> kind = CLOCK_CONFIGURED;
};
Source performance_source = {.variable = u"PFCLOCK"};
Source statistics_source = {.variable = u"PFSTATCLOCK"};
Source configured_source = {.variable = u"PFCLOCK"};

i32 choose(Source* source) {
  i32 kind = CLOCK_HIGH_RESOLUTION;
  if (const VEM_UC* value = environment_text(source->variable)) {
    if (value == std::u16string_view(u"gettimeofday")) {
      kind = CLOCK_TIME_OF_DAY;
    } else if (value != std::u16string_view(u"vem_clock")) {
      fprintfU16(stderr, u"*** ERROR => bad %s variable >%s<\n", source->variable, value);
    }
  }
  source->kind = kind;
  return kind;
}

i32 chosen(Source* source) {
  const i32 kind = source->kind.load(std::memory_order_relaxed);
  return kind != CLOCK_CONFIGURED ? kind : choose(source);
}

u32 read(Source* source) {
  return chosen(source) == CLOCK_TIME_OF_DAY ? PfGetTimeOfDayClock()
                                             : static_cast<u32>(PfHighResClock());
}

i32 set(Source* source, i32 kind) {
  if (kind == CLOCK_TIME_OF_DAY || kind == CLOCK_HIGH_RESOLUTION) source->kind = kind;
  return 0;
}

i32 kind_of(const Source& source) {
  return source.kind == CLOCK_HIGH_RESOLUTION ? CLOCK_HIGH_RESOLUTION : CLOCK_TIME_OF_DAY;
}

std::atomic<bool> calibrated = false;
std::atomic<u32> resolution = kResolution;
std::atomic<u32> overhead = 0;

void calibrate_once() {
  if (!calibrated.load(std::memory_order_relaxed)) [[unlikely]]
    PfInit();
}

u32 whole_microseconds(u32 tenths) { return (tenths + 5) / 10; }

u32 last_clock = 0;

}  // namespace

u32 PfGetTimeOfDayClock() {
  RstrTimeVal now;
  NTGetTimeOfDay(&now, nullptr);
  return static_cast<u32>(now.seconds) * 1'000'000 + static_cast<u32>(now.microseconds);
}

i64 PfHighResClock() {
  calibrate_once();
  i64 counter, frequency;
  NTTimerRead(&counter);
  NTTimerFreq(&frequency);
  return counter * 1000 / (frequency / 1000);
}

u32 PfClock() { return read(&performance_source); }
u32 PfStatClock() { return read(&statistics_source); }

u32 PfClockOfKind(i32 kind) {
  const i32 configured = chosen(&configured_source);  // at the first call, whatever it asks for
  switch (kind == CLOCK_CONFIGURED ? configured : kind) {
    case CLOCK_TIME_OF_DAY:
      return PfGetTimeOfDayClock();
    case CLOCK_HIGH_RESOLUTION:
      return static_cast<u32>(PfHighResClock());
    default:
      return 0;
  }
}

i32 PfSetClock(i32 kind) { return set(&performance_source, kind); }
i32 PfSetStatClock(i32 kind) { return set(&statistics_source, kind); }
i32 PfSetKindClock(i32 kind) {
  return set(&configured_source, kind == CLOCK_CONFIGURED ? CLOCK_HIGH_RESOLUTION : kind);
}
i32 PfGetStatClockKind() { return kind_of(statistics_source); }
i32 PfGetKindClockKind() { return kind_of(configured_source); }

u32 PfClockDelta(u32 earlier, u32 later) { return later - earlier; }

i32 PfClockElapsed(i32 kind, u32* last, u32* elapsed) {
  const u32 now = PfClockOfKind(kind);
  const u32 before = std::atomic_ref<u32>(last != nullptr ? *last : last_clock).exchange(now);
  *elapsed = before == 0 ? 0 : PfClockDelta(before, now);
  return 0;
}

i32 PfClockElapsedGlobal(i32 kind, u32* elapsed) { return PfClockElapsed(kind, nullptr, elapsed); }

u32 PfTimevalDiff(RstrTimeVal earlier, RstrTimeVal later) {
  const i64 seconds = i64{later.seconds} - earlier.seconds;
  return static_cast<u32>(seconds * 1'000'000 + later.microseconds - earlier.microseconds);
}

u32 PfBusyWait(u32 microseconds) {
  RstrTimeVal start, now;
  NTGetTimeOfDay(&start, nullptr);
  u32 waited;
  do {
    NTGetTimeOfDay(&now, nullptr);
    waited = PfTimevalDiff(start, now);
  } while (waited <= microseconds);
  return waited;
}

u32 PfGetTimeOfDayWrap() { return kWrapSeconds; }
u32 PfGetHighResWrap() { return kWrapSeconds; }
u32 PfGetWrapOfKind(i32 kind) {
  return kind == CLOCK_TIME_OF_DAY || kind == CLOCK_HIGH_RESOLUTION ? kWrapSeconds : 0;
}

// Half the microseconds that 20 readings take are the tenths that one takes. The shortest of many
// trials counts; those that were interrupted take longer.
u32 PfCalibrate() {
  constexpr int kTrials = 200;
  constexpr u32 kInterrupted = 160;
  u32 shortest = kInterrupted;
  for (int trial = 0; trial < kTrials; trial++) {
    const u32 start = PfClock();
    u32 end = start;
    for (int i = 0; i < 20; i++) end = PfClock();
    shortest = std::min(shortest, PfClockDelta(start, end));
  }
  return shortest < kInterrupted ? shortest / 2 : 0;
}

void PfInit() {
  calibrated = true;  // the calibration reads clocks that want to be calibrated
  resolution = kResolution;
  overhead = PfCalibrate();
}

i32 PfMeasure(u32* measured_resolution, u32* measured_overhead) {
  calibrated = true;
  *measured_resolution = kResolution;
  *measured_overhead = PfCalibrate();
  return 0;
}

u32 PfDefaultResolution() { return kResolution; }

u32 PfGetResolution() {
  calibrate_once();
  return resolution;
}
u32 PfGetOverhead() {
  calibrate_once();
  return overhead;
}
u32 PfGetResolutionUs() { return whole_microseconds(PfGetResolution()); }
u32 PfGetOverheadUs() { return whole_microseconds(PfGetOverhead()); }

i32 PfGetCalibration(u32* current_resolution, u32* current_overhead) {
  *current_resolution = resolution;
  *current_overhead = overhead;
  return 0;
}

i32 PfGetCalibrationUs(u32* current_resolution, u32* current_overhead) {
  *current_resolution = PfGetResolutionUs();
  *current_overhead = PfGetOverheadUs();
  return 0;
}

i32 PfSetCalibration(u32 new_resolution, u32 new_overhead) {
  calibrated = true;
  resolution = new_resolution;
  overhead = new_overhead;
  return 0;
}
