#include "base/continuous_local_time.h"

#include <cerrno>
#include <cstdlib>
#include <limits>
#include <string>

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace continuous_local_time_test {

std::string clock_of(std::time_t time) {
  char text[32] = "";
  const std::tm* local = localtime_cont(&time);
  if (local != nullptr) std::strftime(text, sizeof text, "%d. %H:%M:%S", local);
  return text;
}

void set_zone(const char* zone) {
  platform::set_environment("TZ", zone);
  tzset();
}

constexpr char kBerlin[] = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr std::time_t kBerlinWinter = 1698541200;  // 2023-10-29 01:00 UTC

TEST(ContinuousLocalTime, RunsAtHalfSpeedThroughTheRepeatedHour) {
  set_zone(kBerlin);
  const struct {
    int seconds;
    const char* shown;
  } cases[] = {{-3601, "29. 01:59:59"}, {-3600, "29. 02:00:00"}, {-3598, "29. 02:00:01"},
               {0, "29. 02:30:00"},     {3599, "29. 02:59:59"},  {3600, "29. 03:00:00"}};
  for (const auto& c : cases) EXPECT_EQ(clock_of(kBerlinWinter + c.seconds), c.shown);
}

struct Zone {
  const char* rule;
  std::time_t change;
  std::time_t shift;  // of the clock, 0 when no local time repeats
};

TEST(ContinuousLocalTime, StaysOrderedAndConvertsBackInEveryZone) {
  const Zone zones[] = {
      {kBerlin, kBerlinWinter, 3600},
      {kBerlin, 1679792400, 0},                             // spring
      {"IST-1GMT0,M10.5.0,M3.5.0/1", kBerlinWinter, 3600},  // Dublin: daylight saving in winter
      {"<+1030>-10:30<+11>-11,M10.1.0,M4.1.0", 1680361200, 1800},  // half an hour
      {"<+00>0<+02>-2,M3.5.0/1,M10.5.0/3", kBerlinWinter, 7200},
      {"AAA-3BBB-3,M3.5.0,M10.5.0/4", kBerlinWinter, 0},  // it ends, and the clock stays
  };
  for (const Zone& zone : zones) {
    SCOPED_TRACE(zone.rule);
    set_zone(zone.rule);
    std::time_t last_shown = 0;
    for (std::time_t time = zone.change - 10000; time < zone.change + 10000; time += 7) {
      std::tm local;
      ASSERT_NE(localtime_r_cont(&time, &local), nullptr);
      const bool repeated = time >= zone.change - zone.shift && time < zone.change + zone.shift;
      ASSERT_EQ(in_dst_window(time), repeated) << time - zone.change;
      const std::time_t back = mktime_cont(&local);
      ASSERT_TRUE(back == time || (repeated && back == time - 1)) << time - zone.change;
      const std::time_t shown = timegm(&local);
      ASSERT_GE(shown, last_shown) << time - zone.change;
      last_shown = shown;
    }
  }
}

TEST(ContinuousLocalTime, GivesTextsAndRefusesTimesWithoutAYear) {
  set_zone(kBerlin);
  const std::time_t time = kBerlinWinter;
  EXPECT_EQ(std::u16string(ctime_cont(&time)), u"Sun Oct 29 02:30:00 2023\n");
  EXPECT_EQ(localtime_isdst(time - 1), 1);

  const std::time_t never = std::numeric_limits<std::time_t>::max() / 2;
  errno = 0;
  EXPECT_EQ(ctime_cont(&never), nullptr);
  EXPECT_EQ(errno, ERANGE);
}

}  // namespace continuous_local_time_test
