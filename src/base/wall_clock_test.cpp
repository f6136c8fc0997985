#include "base/wall_clock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "base/memory_block_registry.h"
#include "platform/memory.h"
#include "platform/platform.h"
#include "text/test_output.h"

namespace wall_clock_test {

constexpr i64 kSecond = 1'000'000;
constexpr i64 kStart = 1'000'000'000 * kSecond;  // 2001-09-09 01:46:40 UTC

i64 system_us = kStart;
i64 counter_us = 0;

class WallClock : public testing::Test {
 protected:
  WallClock() {
    system_us = kStart;
    counter_us = 7 * kSecond;
    platform::services.wall_clock_ns = [] { return system_us * 1000; };
    platform::services.monotonic_ns = [] { return counter_us * 1000; };
  }
  static void pass(i64 microseconds, i64 counter_runs_fast = 0) {
    system_us += microseconds;
    counter_us += microseconds + counter_runs_fast;
  }
  static i64 now() {
    RstrTimeVal time;
    EXPECT_EQ(NTHrClockGetTime(&time, nullptr), 0);
    return time.seconds * kSecond + time.microseconds;
  }
  struct ClockBase {
    i64 time, frequency, counter, next_sync, correction;
  };
  static ClockBase base() {
    ClockBase b;
    EXPECT_EQ(NTHrClockGetBase(&b.time, &b.frequency, &b.counter, &b.next_sync, &b.correction), 0);
    return b;
  }
};

TEST_F(WallClock, CountsMicrosecondsFromItsBase) {
  EXPECT_EQ(now(), kStart + 1000);  // the first millisecond stands still
  pass(999);
  EXPECT_EQ(now(), kStart + 1000);
  pass(2345);
  EXPECT_EQ(now(), kStart + 3344);
}

// The counter runs fast; after hours without a reading several readings take the base anew.
TEST_F(WallClock, NeverRunsBackwards) {
  i64 last = now();
  for (const i64 hours : {1, 5, 1, 3}) {
    pass(hours * 3600 * kSecond, hours * 72'000);
    for (int i = 0; i < 8; ++i) {
      const i64 time = now();
      EXPECT_GE(time, last);
      last = time;
      pass(1);
    }
  }
  // It has waited for the system's time and goes with it again.
  pass(10 * kSecond);
  EXPECT_NEAR(static_cast<double>(now()), static_cast<double>(system_us), 20'000);
}

// A host that started in 1970 learns the date.
TEST_F(WallClock, FollowsALargeCorrectionAtOnce) {
  system_us = 100 * kSecond;
  now();
  system_us = kStart;
  pass(3600 * kSecond);
  for (int i = 0; i < 1000; ++i) now();
  EXPECT_NEAR(static_cast<double>(now()), static_cast<double>(system_us), 3000);
  EXPECT_GT(base().next_sync, system_us / kSecond);
}

TEST_F(WallClock, ShortensTheIntervalWhenTheTimesDriftApart) {
  now();
  EXPECT_EQ(base().next_sync, 1'000'000'800);  // the next full hour
  pass(3600 * kSecond, -600'000);
  now();
  EXPECT_EQ(base().next_sync, 1'000'000'800 + 1800);
  pass(1800 * kSecond, -600'000);
  now();
  EXPECT_EQ(base().next_sync, 1'000'000'800 + 3600);
}

TEST_F(WallClock, IntervalsBeginAtTheirMultiples) {
  now();
  pass(200 * kSecond);  // 01:50:00
  pass(20 * kSecond);
  EXPECT_EQ(NTHrClockSetInterval(600), 0);
  EXPECT_EQ(base().next_sync, 1'000'000'000 + 800);  // 02:00:00
}

TEST_F(WallClock, CanBeSharedByProcesses) {
  const std::string number = std::to_string(platform::process_number());
  EXPECT_EQ(NTHrClockSetSystem(std::u16string(number.begin(), number.end()).c_str(), u"07"), 0);
  EXPECT_EQ(now(), kStart + 1000);
  std::FILE* const stream = std::tmpfile();
  EXPECT_EQ(NTMemBlockDump(stream), MEM_BLOCK_OK);
  std::fclose(stream);
  // The clock keeps its memory to the end of the process, and the system beyond.
  EXPECT_TRUE(std::filesystem::remove("/dev/shm/VEM_HIGH_RES_TIME_" + number + "_07"));
}

TEST_F(WallClock, IsTakenOverFromAProcessThatDiedInAnUpdate) {
  const std::string number = std::to_string(platform::process_number());
  NTHrClockSetSystem(std::u16string(number.begin(), number.end()).c_str(), u"08");
  now();
  const std::string path = "/dev/shm/VEM_HIGH_RES_TIME_" + number + "_08";
  std::fstream(path).seekp(static_cast<i64>(platform::page_size())) << "dead";  // the owner
  std::filesystem::remove(path);

  const auto base_after = [](i64 seconds) {
    pass(seconds * kSecond);
    now();
    now();
    return base().time;
  };
  EXPECT_EQ(base_after(3600), kStart);  // it may still be at it
  EXPECT_EQ(base_after(3600), kStart + 7200 * kSecond);
}

TEST_F(WallClock, Dump) {
  platform::set_environment("TZ", "CET-1");
  tzset();
  now();
  pass(5000);
  EXPECT_EQ(written_by(NTHrClockDump),
            "High Resolution Clock\n=====================\nTimezone  : 00 / -60\n"
            "Base Time : 09.09.2001 02:46:40,000000\nBase Freq.: 10000000\nBase Clock: 70000000\n"
            "Curr.Time : 09.09.2001 02:46:40,005000\nNext Sync.: 09.09.2001 03:00:00\n"
            "Diff.Time : 1000 usec\n");
}

// With the real clocks, while the base is taken anew all the time.
TEST(WallClockThreads, SeeTheSameTime) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([t] {
      RstrTimeVal last = {};
      for (int i = 0; i < 3000; ++i) {
        if (i % 100 == 0) NTHrClockSetInterval(1 + (i + t) % 2);
        RstrTimeVal time;
        NTHrClockGetTime(&time, nullptr);
        EXPECT_GE(time.seconds * kSecond + time.microseconds,
                  last.seconds * kSecond + last.microseconds);
        last = time;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace wall_clock_test
