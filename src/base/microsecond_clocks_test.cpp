#include "base/microsecond_clocks.h"

#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "platform/platform.h"

namespace microsecond_clocks_test {

// A monotonic clock that every reading moves on.
i64 now_ns;
i64 step_ns;
i64 next_ns() { return now_ns += step_ns; }

TEST(MicrosecondClocks, AreChosenByTheEnvironmentOnce) {
  const struct {
    const char* value;
    i32 kind;
    const char* message;
  } cases[] = {
      {nullptr, CLOCK_HIGH_RESOLUTION, ""},
      {"vem_clock", CLOCK_HIGH_RESOLUTION, ""},
      {"gettimeofday", CLOCK_TIME_OF_DAY, ""},
      {"GETTIMEOFDAY", CLOCK_HIGH_RESOLUTION,
       "*** ERROR => bad PFSTATCLOCK variable >GETTIMEOFDAY<\n"},
  };
  EXPECT_EQ(PfGetStatClockKind(), CLOCK_TIME_OF_DAY);
  for (const auto& c : cases) {
    // Each choice lasts as long as its process.
    EXPECT_EXIT(
        {
          platform::set_environment("PFSTATCLOCK", c.value);
          PfStatClock();
          platform::set_environment("PFSTATCLOCK", "bad");
          PfStatClock();
          std::exit(PfGetStatClockKind());
        },
        testing::ExitedWithCode(c.kind), testing::StrEq(c.message));
  }
}

TEST(MicrosecondClocks, CountMicrosecondsAndWrap) {
  platform::services.monotonic_ns = next_ns;
  PfSetCalibration(10, 0);
  now_ns = i64{0xFFFFFFF0} * 1000;
  const u32 earlier = PfStatClock();
  now_ns += 0x20 * 1000;
  const u32 later = PfStatClock();
  EXPECT_EQ(earlier, 0xFFFFFFF0);
  EXPECT_EQ(later, 0x10U);
  EXPECT_EQ(PfClockDelta(earlier, later), 0x20U);
  EXPECT_EQ(PfMaxClock - earlier + later + 1, 0x20U);
}

TEST(MicrosecondClocks, MeasureWhatTheirReadingCosts) {
  platform::services.monotonic_ns = next_ns;
  step_ns = 700;
  EXPECT_EQ(PfGetOverhead(), 7U);
  EXPECT_EQ(PfGetOverheadUs(), 1U);
  step_ns = 8000;  // as if every reading had been interrupted
  EXPECT_EQ(PfCalibrate(), 0U);
  PfSetClock(CLOCK_TIME_OF_DAY);  // its steps are longer than 20 readings
  EXPECT_EQ(PfCalibrate(), 0U);

  PfSetCalibration(30, 14);
  EXPECT_EQ(PfGetResolutionUs(), 3U);
  EXPECT_EQ(PfGetOverheadUs(), 1U);
}

TEST(MicrosecondClocks, ElapsedTimeBeginsWithTheFirstReading) {
  platform::services.monotonic_ns = next_ns;
  PfSetCalibration(10, 0);
  now_ns = 5'000'000;
  u32 last = 0, elapsed = 1;
  PfClockElapsed(CLOCK_HIGH_RESOLUTION, &last, &elapsed);
  EXPECT_EQ(elapsed, 0U);
  EXPECT_EQ(last, 5000U);
  now_ns += 42'000;
  PfClockElapsed(CLOCK_HIGH_RESOLUTION, &last, &elapsed);
  EXPECT_EQ(elapsed, 42U);
  EXPECT_EQ(PfTimevalDiff({5, 900'000}, {6, 100'000}), 200'000U);
}

TEST(MicrosecondClocks, MayBeReadFirstByManyThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) threads.emplace_back([] { PfStatClock(); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(PfGetStatClockKind(), CLOCK_HIGH_RESOLUTION);
}

}  // namespace microsecond_clocks_test
