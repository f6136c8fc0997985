#include "base/time_of_day.h"

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace time_of_day_test {

TEST(TimeOfDay, MovesInMillisecondsAndTellsTheZone) {
  platform::services.wall_clock_ns = [] { return i64{1'700'000'000'123'999'999}; };
  platform::set_environment("TZ", "EST5EDT,M3.2.0,M11.1.0");
  RstrTimeVal time;
  TimeZoneOffset zone;
  EXPECT_EQ(NTGetTimeOfDay(&time, &zone), 0);
  EXPECT_EQ(time.seconds, 1'700'000'000);
  EXPECT_EQ(time.microseconds, 123'000);
  EXPECT_EQ(zone.minutes_west, 300);
  EXPECT_EQ(zone.daylight, -60);
}

TEST(TimeOfDay, SleepsWholeSeconds) {
  static i64 deadline;
  platform::services.monotonic_ns = [] { return i64{5}; };
  platform::services.sleep_until_ns = [](i64 end) { deadline = end; };
  EXPECT_EQ(NTSleep(0xFFFFFFFF), 0);
  EXPECT_EQ(deadline, 4'294'967'295'000'000'005);
}

}  // namespace time_of_day_test
