#include "base/time_of_day.h"

#include <ctime>

#include "platform/clocks.h"

i32 NTGetTimeOfDay(RstrTimeVal* time, TimeZoneOffset* zone) {
  const i64 milliseconds = platform::wall_clock_ns() / 1'000'000;
  time->seconds = static_cast<i32>(milliseconds / 1000);
  time->microseconds = static_cast<i32>(milliseconds % 1000 * 1000);
  if (zone != nullptr) {
    static const i32 minutes_west = -platform::utc_offset() / 60;
    *zone = {minutes_west, daylight != 0 ? -60 : 0};
  }
  return 0;
}

i32 NTSleep(u32 seconds) {
  platform::sleep_ms(i64{seconds} * 1000);
  return 0;
}
