#include <cerrno>
#include <ctime>

#include "platform/clocks.h"
#include "platform/posix_services.h"
#include "platform/services.h"

namespace platform {
namespace {

i64 read_clock(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return i64{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

}  // namespace

i64 posix_wall_clock_ns() { return read_clock(CLOCK_REALTIME); }
i64 posix_monotonic_ns() { return read_clock(CLOCK_MONOTONIC); }

void posix_sleep_until_ns(i64 deadline) {
  const timespec end = {deadline / 1'000'000'000, deadline % 1'000'000'000};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
  }
}

void sleep_ms(i64 milliseconds) {
  if (milliseconds > 0) services.sleep_until_ns(monotonic_ns() + milliseconds * 1'000'000);
}

i32 utc_offset() {
  tzset();
  return static_cast<i32>(-timezone);
}

i32 Deadline::until_end_ms() const {
  const i64 left = end_ns_ - monotonic_ns();
  return left <= 0 ? 0 : static_cast<i32>((left + 999'999) / 1'000'000);
}

}  // namespace platform
