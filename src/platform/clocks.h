// clocks.h
// The system's clocks, sleeping, and deadlines. Nothing here fails or needs memory.
#pragma once

#include "platform/services.h"
#include "platform/types.h"

namespace platform {

// Since 1970. It jumps, also backwards, when the system's time is set.
inline i64 wall_clock_ns() { return services.wall_clock_ns(); }
inline i64 wall_clock_seconds() { return wall_clock_ns() / 1'000'000'000; }

// From an arbitrary start, and never set back: the clock for time limits.
inline i64 monotonic_ns() { return services.monotonic_ns(); }
// The whole time in spite of signals; a cancellation point.
void sleep_ms(i64 milliseconds);
inline void sleep_us(i64 microseconds) {
  services.sleep_until_ns(monotonic_ns() + microseconds * 1000);
}

i32 utc_offset();  // seconds that local standard time is ahead of UTC

// One deadline for a call with a time limit, kept through every retry. Calls that take one can be
// given a time-out as well.
class Deadline {
 public:
  Deadline(i32 timeout_ms)  // below 0: none
      : timeout_ms_(timeout_ms),
        end_ns_(timeout_ms > 0 ? monotonic_ns() + i64{timeout_ms} * 1'000'000 : 0) {}
  i32 timeout_ms() const { return timeout_ms_; }
  void extend(i32 more_ms) {  // one with a limit above 0
    timeout_ms_ += more_ms;
    end_ns_ += i64{more_ms} * 1'000'000;
  }
  bool unlimited() const { return timeout_ms_ < 0; }
  // What is left in whole milliseconds, rounded up; 0 when the time is over, -1 without limit.
  i32 remaining_ms() const { return timeout_ms_ > 0 ? until_end_ms() : timeout_ms_ == 0 ? 0 : -1; }

 private:
  i32 until_end_ms() const;
  i32 timeout_ms_;
  i64 end_ns_;
};

}  // namespace platform
