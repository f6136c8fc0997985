#include "base/microsecond_clocks.h"

#include <sched.h>

#include <limits>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include "base/performance_counter.h"
#include "platform/platform.h"
#include "platform/processors.h"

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

TEST(MicrosecondClocks, KeepAMeasurementOnlyWhenToldTo) {
  platform::services.monotonic_ns = next_ns;
  step_ns = 700;
  std::pair<u32, u32> told;
  PfMeasure(&told.first, &told.second);
  EXPECT_EQ(told, std::pair(PfDefaultResolution(), 7U));
  PfGetCalibration(&told.first, &told.second);
  EXPECT_EQ(told, std::pair(10U, 0U));
  PfSetCalibration(34, 15);
  PfGetCalibration(&told.first, &told.second);
  EXPECT_EQ(told, std::pair(34U, 15U));
  PfGetCalibrationUs(&told.first, &told.second);
  EXPECT_EQ(told, std::pair(3U, 2U));
}

TEST(MicrosecondClocks, EachHaveASourceOfTheirOwn) {
  platform::services.monotonic_ns = [] { return i64{7'000}; };
  platform::services.wall_clock_ns = [] { return i64{2'000'000}; };
  platform::set_environment("PFCLOCK", "vem_clock");
  EXPECT_EQ(PfClockOfKind(CLOCK_TIME_OF_DAY), 2000U);
  EXPECT_EQ(PfGetKindClockKind(), CLOCK_HIGH_RESOLUTION);

  const auto readings = [] { return std::vector{PfClock(), PfStatClock(), PfClockOfKind(0)}; };
  PfSetStatClock(CLOCK_TIME_OF_DAY);
  EXPECT_THAT(readings(), testing::ElementsAre(7, 2000, 7));
  PfSetKindClock(CLOCK_TIME_OF_DAY);
  PfSetStatClock(CLOCK_CONFIGURED);
  EXPECT_THAT(readings(), testing::ElementsAre(7, 2000, 2000));
  PfSetKindClock(CLOCK_CONFIGURED);
  EXPECT_THAT(readings(), testing::ElementsAre(7, 2000, 7));

  EXPECT_EQ(PfClockOfKind(3), 0U);
  EXPECT_THAT((std::vector{PfGetWrapOfKind(0), PfGetWrapOfKind(1), PfGetWrapOfKind(2),
                           PfGetTimeOfDayWrap(), PfGetHighResWrap()}),
              testing::ElementsAre(0, 4294, 4294, 4294, 4294));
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
  PfClockElapsedGlobal(CLOCK_HIGH_RESOLUTION, &elapsed);
  EXPECT_EQ(elapsed, 0U);
  now_ns += 9'000;
  PfClockElapsed(CLOCK_HIGH_RESOLUTION, nullptr, &elapsed);
  EXPECT_EQ(elapsed, 9U);
  EXPECT_EQ(PfTimevalDiff({5, 900'000}, {6, 100'000}), 200'000U);
}

TEST(MicrosecondClocks, MayBeReadFirstByManyThreads) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) threads.emplace_back([] { PfStatClock(); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(PfGetStatClockKind(), CLOCK_HIGH_RESOLUTION);
}

TEST(MicrosecondClocks, ABusyWaitEndsAtTheFirstReadingBeyondIt) {
  platform::services.wall_clock_ns = next_ns;
  now_ns = 997'000'000;
  step_ns = 1'000'000;
  EXPECT_EQ(PfBusyWait(3000), 4000U);
}

TEST(PerformanceCounter, MustRiseFromProcessorToProcessor) {
  cpu_set_t before, after;
  sched_getaffinity(0, sizeof before, &before);
  if (!CPU_ISSET(0, &before)) GTEST_SKIP() << "the first processor is not ours";
  platform::services.monotonic_ns = next_ns;
  EXPECT_EQ(NTTimerTscCheck(1), 0);
  step_ns = 100;
  EXPECT_EQ(NTTimerTscCheck(1), 1);
  i64 readings;
  NTTimerSelect(&readings);
  EXPECT_EQ(readings, platform::processor_count() + 2);
  EXPECT_EQ(NTTimerTscCheck(0), 0);  // the time stamp is far ahead
  sched_getaffinity(0, sizeof after, &after);
  EXPECT_TRUE(CPU_EQUAL(&before, &after));
}

#if defined(__x86_64__)  // elsewhere the clock itself is the time stamp
TEST(PerformanceCounter, IsComparedWithTheTimeStamp) {
  const i64 stamp = platform::time_stamp_counter();
  if (stamp > std::numeric_limits<i64>::max() / 200) GTEST_SKIP() << "no clock can be that far";
  platform::services.monotonic_ns = next_ns;
  for (const int percent : {0, 50, 105, 200}) {
    now_ns = stamp * percent;
    EXPECT_EQ(NTTimerTscRate(), percent == 105) << percent;
  }
}
#endif

}  // namespace microsecond_clocks_test
