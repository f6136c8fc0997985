#include "tables/date_conversions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "platform/platform.h"

namespace date_conversions_test {

std::u16string date_of(i32 days, u32 format) {
  std::u16string digits(format == kFullDate ? 8 : 6, u'?');
  return ox_DaysToDate(digits.data(), format, days) == 1 ? digits : u"none";
}

u32 day_of(const VEM_UC* digits, u32 format = kFullDate) {
  u32 days = 0;
  return ox_DateToDays(digits, format, &days) == 1 ? days : 0;
}

// Sets the clock and the time zone for one test.
struct FixedClock {
  static inline i64 now_ns;
  explicit FixedClock(const char* zone, i64 seconds) {
    now_ns = seconds * 1'000'000'000;
    platform::services.wall_clock_ns = [] { return now_ns; };
    platform::set_environment("TZ", zone);
    tzset();
  }
};

TEST(Dates, EveryDayHasItsDateAndBack) {
  EXPECT_EQ(day_of(u"19700101"), 719'164u);
  EXPECT_EQ(date_of(577'736, kFullDate), u"15821004");
  EXPECT_EQ(date_of(577'737, kFullDate), u"15821015");
  EXPECT_EQ(date_of(1, kFullDate), u"00010102");
  EXPECT_EQ(date_of(3'652'060, kFullDate), u"99991231");
  EXPECT_EQ(date_of(3'652'061, kFullDate), u"none");

  i32 wrong = 0;
  VEM_UC digits[8], before[8] = {};
  const i32 year_2401 = static_cast<i32>(day_of(u"24010101"));  // the calendar repeats from here
  for (i32 day = 1; day < year_2401; day++) {
    ox_DaysToDate(digits, kFullDate, day);
    const bool is_later = std::lexicographical_compare(before, before + 8, digits, digits + 8);
    if (!is_later || day_of(digits) != static_cast<u32>(day)) wrong++;
    std::copy_n(digits, 8, before);
  }
  EXPECT_EQ(wrong, 0);
}

TEST(Dates, LayoutsDifferInOrderAndYear) {
  EXPECT_EQ(day_of(u"500101", kYearMonthDay), day_of(u"20500101"));
  EXPECT_EQ(day_of(u"010151", kDayMonthYear), day_of(u"19510101"));
  EXPECT_EQ(date_of(0, kFullDate), u"00000000");
  EXPECT_EQ(date_of(-5, kDayMonthYear), u"000000");
  EXPECT_EQ(date_of(0, 3), u"none");
  EXPECT_EQ(date_of(static_cast<i32>(day_of(u"15821010")), kFullDate), u"15821020");
}

TEST(Dates, CalendarRulesDecideWhatIsValid) {
  const struct {
    const VEM_UC* digits;
    bool valid;
  } cases[] = {{u"20000229", true},  {u"19000229", false}, {u"15000229", true},
               {u"20231301", false}, {u"20230431", false}, {u"2023010x", false},
               {u"00000101", false}, {u"20230100", false}};
  for (const auto& c : cases)
    EXPECT_EQ(ox_DateDigitsValid(c.digits, kFullDate), c.valid) << c.valid;

  EXPECT_EQ(ox_DateTimeValid(nullptr, nullptr), 1);
  EXPECT_EQ(ox_DateTimeValid(u"20230101", u"235959"), 1);
  EXPECT_EQ(ox_DateTimeValid(nullptr, u"240000"), 0);
  EXPECT_EQ(ox_DateTimeValid(u"20231301", nullptr), 0);

  u32 days = 0;
  EXPECT_EQ(ox_DaysInMonth(1582, 10, &days), 1);
  EXPECT_EQ(days, 21u);
  EXPECT_EQ(ox_DaysInMonth(2023, 13, &days), 0);
}

TEST(Dates, CountDaysBetweenAndAhead) {
  i32 difference = 0;
  EXPECT_EQ(ox_DateDiff(u"991231", kYearMonthDay, u"20000101", kFullDate, &difference), 1);
  EXPECT_EQ(difference, -1);
  EXPECT_EQ(ox_DateDiff(u"20000230", kFullDate, u"20000101", kFullDate, &difference), 0);
  EXPECT_EQ(difference, -1);

  VEM_UC out[9] = {};
  EXPECT_EQ(ox_DateAddDays(u"19991231", kFullDate, out, kDayMonthYear, 60), 1);
  EXPECT_EQ(out, std::u16string(u"290200"));
  EXPECT_EQ(ox_DateAddDays(u"19991231", kFullDate, out, kFullDate, 0xFFFFFFFF), 0);
  EXPECT_EQ(ox_DateSubDays(u"00010103", kFullDate, out, kFullDate, 0xFFFFFFFF), 1);
  EXPECT_EQ(out, std::u16string(u"00000000"));
}

TEST(Dates, KnowEaster) {
  const struct {
    i32 year;
    u32 month, day, day_of_year;
  } cases[] = {{2024, 3, 31, 91}, {2025, 4, 20, 110}, {2000, 4, 23, 114}, {1818, 3, 22, 81}};
  for (const auto& c : cases) {
    u32 month, day, day_of_year;
    EXPECT_EQ(ox_EasterDate(c.year, &month, &day), 1);
    EXPECT_EQ(month, c.month) << c.year;
    EXPECT_EQ(day, c.day) << c.year;
    EXPECT_EQ(ox_EasterDayOfYear(c.year, &day_of_year), 1);
    EXPECT_EQ(day_of_year, c.day_of_year) << c.year;
  }
  u32 day;
  EXPECT_EQ(ox_EasterDayOfYear(1582, &day), 0);
}

TEST(Times, ConvertBetweenDigitsAndSeconds) {
  EXPECT_EQ(ox_TimeDigitsToSeconds(u"235959"), 86'399);
  EXPECT_EQ(ox_TimeDigitsToSeconds(u"12a000"), 0);
  EXPECT_EQ(ox_SecondsToTimeDigits(-1), std::u16string(u"235959"));
  EXPECT_EQ(ox_SecondsToTimeDigits(86'400), std::u16string(u"000000"));
}

TEST(TimeStamps, FollowTheClockAndTheZone) {
  FixedClock clock("XST-1XDT,M3.5.0,M10.5.0/3", 1'720'000'000);  // 3 July 2024, 09:46:40 UTC
  VEM_UC digits[] = u"              |";  // what follows the 14 digits is not theirs
  EXPECT_EQ(ox_DateTimeDigits(digits, ox_Now(), 1), 1);
  EXPECT_EQ(digits, std::u16string(u"20240703094640|"));
  EXPECT_EQ(ox_NowDigits(digits), 1);
  EXPECT_EQ(digits, std::u16string(u"20240703114640|"));
  EXPECT_EQ(ox_DateTimeDigits(digits, INT64_MAX, 0), 0);
  EXPECT_EQ(digits, std::u16string(u"00000000000000|"));
  EXPECT_EQ(ox_TodayDigits(digits, kDayMonthYear), 1);
  EXPECT_EQ(ox_NowTimeDigits(digits + 8), 1);
  EXPECT_EQ(digits, std::u16string(u"03072400114640|"));

  TsvTimeInfo now, again;
  EXPECT_EQ(ox_TimeInfo(nullptr, &now), 0);
  EXPECT_EQ(ox_TimeInfo(now.digits, &again), 0);
  for (const TsvTimeInfo& info : {now, again}) {
    EXPECT_EQ(std::u16string(info.digits, 14), u"20240703114640");
    EXPECT_EQ(info.utcOffset, 3600);
    EXPECT_EQ(info.weekDay, 3);
    EXPECT_EQ(info.yearDay, 184);
    EXPECT_EQ(info.dst, 1);
    EXPECT_EQ(info.time, 1'720'000'000);
  }
}

TEST(TimeStamps, AreZerosForAYearWithoutFourDigits) {
  constexpr i64 kYear0 = -62'167'219'200;
  constexpr i64 kYear10000 = 253'402'300'800;
  const struct {
    i64 time;
    int result;
    const VEM_UC* digits;
  } cases[] = {{kYear0 - 1, 0, u"00000000000000"},
               {kYear0, 1, u"00000101000000"},
               {kYear10000 - 1, 1, u"99991231235959"},
               {kYear10000, 0, u"00000000000000"}};
  for (const auto& c : cases) {
    VEM_UC digits[15] = {};
    EXPECT_EQ(ox_DateTimeDigits(digits, c.time, 1), c.result) << c.time;
    EXPECT_EQ(digits, std::u16string(c.digits));
  }
}

}  // namespace date_conversions_test
