#include "tables/date_conversions.h"

#include <algorithm>
#include <ctime>
#include <iterator>

#include "base/continuous_local_time.h"
#include "base/threads.h"
#include "platform/platform.h"

namespace {

// ---- Digits ------------------------------------------------------------------------------------

bool is_digit(VEM_UC unit) { return unit >= u'0' && unit <= u'9'; }

i32 read_number(const VEM_UC* digits, i32 n) {
  i32 value = 0;
  for (i32 i = 0; i < n; i++) value = value * 10 + (digits[i] - u'0');
  return value;
}

// The last n digits of a value.
void write_number(VEM_UC* digits, i32 n, i32 value) {
  for (i32 i = n - 1; i >= 0; i--) {
    digits[i] = static_cast<VEM_UC>(u'0' + value % 10);
    value /= 10;
  }
}

// ---- Layouts of dates --------------------------------------------------------------------------

struct Layout {
  u32 format;
  i32 length;
  i32 day, month, year;  // offsets
  i32 year_digits;
};
constexpr Layout kLayouts[] = {
    {kDayMonthYear, 6, 0, 2, 4, 2},
    {kYearMonthDay, 6, 4, 2, 0, 2},
    {kFullDate, 8, 6, 4, 0, 4},
};

const Layout* find_layout(u32 format) {
  for (const Layout& layout : kLayouts) {
    if (layout.format == format) return &layout;
  }
  return nullptr;
}

i32 month_length(i32 year, i32 month) {
  constexpr i32 kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return kDays[month - 1] + (month == 2 ? ox_IsLeapYear(year) : 0);
}

// ---- Day numbers: whole-number forms of the usual Julian Day formulas --------------------------

constexpr i64 kDayZero = 1'721'424;         // Julian Day Number of day 0
constexpr i64 kGregorianStart = 2'299'161;  // and of 15 October 1582

i64 day_number(i32 day, i32 month, i32 year) {
  const bool is_gregorian = (month + 12 * year) * 31 + day >= (10 + 12 * 1582) * 31 + 15;
  if (month < 3) {  // years begin in March here, so that February is their last month
    year--;
    month += 12;
  }
  i64 number = i64{306'001} * (month + 1) / 10'000 + i64{1461} * year / 4 + day + 1'720'995;
  if (is_gregorian) number += 2 - year / 100 + year / 400;
  return number - kDayZero;
}

int write_day(VEM_UC* digits, u32 format, i64 days) {
  const Layout* layout = find_layout(format);
  if (layout == nullptr) return 0;
  if (days <= 0) {
    std::fill_n(digits, layout->length, u'0');
    return 1;
  }

  i64 number = days + kDayZero;
  if (number >= kGregorianStart) {
    const i64 century = (4 * (days - 145'792) - 1) / 146'097;
    number += 1 + century - century / 4;
  }
  number += 1524;
  const i64 years = (20 * number - 2442) / 7305;
  const i64 day_of_year = number - 365 * years - years / 4;
  const i64 months = day_of_year * 10'000 / 306'001;
  const i64 day = day_of_year - months * 306'001 / 10'000;
  const i64 month = months > 13 ? months - 13 : months - 1;
  const i64 year = years - (month > 2 ? 4716 : 4715);
  if (year > 9999) return 0;
  return ox_DateFormat(digits, format, static_cast<i32>(day), static_cast<i32>(month),
                       static_cast<i32>(year));
}

// Easter Sunday as a day counted from 1 March.
i32 easter_day(i32 year) {
  const i32 golden = year % 19 + 1;
  const i32 century = year / 100 + 1;
  const i32 dropped_leap_days = 3 * century / 4 - 12;
  const i32 moon_correction = (8 * century + 5) / 25 - 5;
  i32 epact = (11 * golden + 20 + moon_correction - dropped_leap_days) % 30;
  if (epact < 0) epact += 30;
  if ((epact == 25 && golden > 11) || epact == 24) epact++;
  i32 full_moon = 44 - epact;
  if (full_moon < 21) full_moon += 30;
  const i64 sunday = i64{5} * year / 4 - dropped_leap_days - 10;
  return full_moon + 7 - static_cast<i32>((sunday + full_moon) % 7);
}

// ---- Broken-down time --------------------------------------------------------------------------

// Gives zeros when written as digits.
constexpr std::tm kNoTime = {.tm_mon = -1, .tm_year = -1900};

std::tm break_down(i64 time, bool utc) {
  const std::time_t seconds = time;
  std::tm result;
  const std::tm* broken_down = utc ? ThrGmtime(&seconds, &result) : localtime_cont(&seconds);
  const bool has_four_digits = broken_down != nullptr && broken_down->tm_year >= 0 - 1900 &&
                               broken_down->tm_year <= 9999 - 1900;
  return has_four_digits ? *broken_down : kNoTime;
}

void write_time(VEM_UC* digits, const std::tm& time) {
  ox_TimeFormat(digits, time.tm_hour, time.tm_min, time.tm_sec);
}

int write_date(VEM_UC* digits, u32 format, const std::tm& time) {
  return ox_DateFormat(digits, format, time.tm_mday, time.tm_mon + 1, time.tm_year + 1900);
}

void write_stamp(VEM_UC* digits, const std::tm& time) {
  write_date(digits, kFullDate, time);
  write_time(digits + 8, time);
}

}  // namespace

// ---- Dates -------------------------------------------------------------------------------------

int ox_DateParse(const VEM_UC* digits, u32 format, i32* day, i32* month, i32* year) {
  const Layout* layout = find_layout(format);
  if (layout == nullptr) return 0;
  *day = read_number(digits + layout->day, 2);
  *month = read_number(digits + layout->month, 2);
  *year = read_number(digits + layout->year, layout->year_digits);
  if (layout->year_digits == 2) *year += *year <= 50 ? 2000 : 1900;
  return 1;
}

int ox_DateFormat(VEM_UC* digits, u32 format, i32 day, i32 month, i32 year) {
  const Layout* layout = find_layout(format);
  if (layout == nullptr) return 0;
  write_number(digits + layout->day, 2, day);
  write_number(digits + layout->month, 2, month);
  write_number(digits + layout->year, layout->year_digits, year);
  return 1;
}

int ox_DateValid(i32 day, i32 month, i32 year) {
  return year >= 1 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 &&
         day <= month_length(year, month);
}

int ox_DateDigitsValid(const VEM_UC* digits, i32 format) {
  const Layout* layout = find_layout(static_cast<u32>(format));
  if (layout == nullptr || !ox_IsDigits(digits, layout->length)) return 0;
  i32 day, month, year;
  ox_DateParse(digits, layout->format, &day, &month, &year);
  return ox_DateValid(day, month, year);
}

int ox_DateTimeValid(const VEM_UC* date, const VEM_UC* time) {
  if (date != nullptr && !ox_DateDigitsValid(date, kFullDate)) return 0;
  if (time == nullptr) return 1;
  i32 hours, minutes, seconds;
  ox_TimeParse(time, &hours, &minutes, &seconds);
  return ox_IsDigits(time, 6) && hours <= 23 && minutes <= 59 && seconds <= 59;
}

int ox_DateToDays(const VEM_UC* digits, u32 format, u32* days) {
  if (!ox_DateDigitsValid(digits, static_cast<i32>(format))) return 0;
  i32 day, month, year;
  ox_DateParse(digits, format, &day, &month, &year);
  *days = static_cast<u32>(day_number(day, month, year));
  return 1;
}

int ox_DaysToDate(VEM_UC* digits, u32 format, i32 days) { return write_day(digits, format, days); }

int ox_DateDiff(const VEM_UC* digits1, u32 format1, const VEM_UC* digits2, u32 format2,
                i32* difference) {
  u32 days1, days2;
  if (!ox_DateToDays(digits1, format1, &days1) || !ox_DateToDays(digits2, format2, &days2)) {
    return 0;
  }
  *difference = static_cast<i32>(days1 - days2);
  return 1;
}

int ox_DateAddDays(const VEM_UC* digits, u32 format, VEM_UC* out, u32 out_format, u32 days) {
  u32 start;
  return ox_DateToDays(digits, format, &start) && write_day(out, out_format, i64{start} + days);
}

int ox_DateSubDays(const VEM_UC* digits, u32 format, VEM_UC* out, u32 out_format, u32 days) {
  u32 start;
  return ox_DateToDays(digits, format, &start) && write_day(out, out_format, i64{start} - days);
}

int ox_IsLeapYear(i32 year) {
  return year % 4 == 0 && (year < 1582 || year % 100 != 0 || year % 400 == 0);
}

int ox_DaysInMonth(i32 year, i32 month, u32* days) {
  if (year < 1 || month < 1 || month > 12) return 0;
  const bool is_reform = year == 1582 && month == 10;
  *days = is_reform ? 21 : static_cast<u32>(month_length(year, month));
  return 1;
}

int ox_EasterDate(i32 year, u32* month, u32* day) {
  const i32 easter = easter_day(year);
  *month = easter <= 31 ? 3 : 4;
  *day = static_cast<u32>(easter <= 31 ? easter : easter - 31);
  return 1;
}

int ox_EasterDayOfYear(i32 year, u32* day) {
  if (year < 1583) return 0;
  *day = static_cast<u32>(easter_day(year) + 59 + ox_IsLeapYear(year));
  return 1;
}

// ---- Times -------------------------------------------------------------------------------------

int ox_IsDigits(const VEM_UC* text, i32 n) {
  return std::all_of(text, text + std::max(n, 0), is_digit);
}

int ox_TimeParse(const VEM_UC* digits, i32* hours, i32* minutes, i32* seconds) {
  *hours = read_number(digits, 2);
  *minutes = read_number(digits + 2, 2);
  *seconds = read_number(digits + 4, 2);
  return 0;
}

int ox_TimeFormat(VEM_UC* digits, i32 hours, i32 minutes, i32 seconds) {
  write_number(digits, 2, hours);
  write_number(digits + 2, 2, minutes);
  write_number(digits + 4, 2, seconds);
  return 0;
}

i32 ox_TimeDigitsToSeconds(const VEM_UC* digits) {
  if (!ox_IsDigits(digits, 6)) return 0;
  i32 hours, minutes, seconds;
  ox_TimeParse(digits, &hours, &minutes, &seconds);
  return hours * 3600 + minutes * 60 + seconds;
}

const VEM_UC* ox_SecondsToTimeDigits(i32 seconds) {
  constexpr i32 kDay = 86'400;
  thread_local VEM_UC digits[7];
  const i32 time = (seconds % kDay + kDay) % kDay;
  ox_TimeFormat(digits, time / 3600, time / 60 % 60, time % 60);
  return digits;
}

// ---- Time stamps -------------------------------------------------------------------------------

std::tm* ox_DateTimeToTm(const VEM_UC* digits) {
  thread_local std::tm result;
  result = {};
  ox_DateParse(digits, kFullDate, &result.tm_mday, &result.tm_mon, &result.tm_year);
  ox_TimeParse(digits + 8, &result.tm_hour, &result.tm_min, &result.tm_sec);
  result.tm_mon -= 1;
  result.tm_year -= 1900;
  result.tm_isdst = -1;
  return &result;
}

int ox_DateTimeDigits(VEM_UC* digits, i64 time, int utc) {
  const std::tm broken_down = break_down(time, utc != 0);
  write_stamp(digits, broken_down);
  return broken_down.tm_mon != kNoTime.tm_mon;
}

int ox_NowDigits(VEM_UC* digits) { return ox_DateTimeDigits(digits, ox_Now(), 0); }

int ox_TodayDigits(VEM_UC* digits, u32 format) {
  return write_date(digits, format, break_down(ox_Now(), false));
}

int ox_NowTimeDigits(VEM_UC* digits) {
  write_time(digits, break_down(ox_Now(), false));
  return 1;
}

i64 ox_Now() { return platform::wall_clock_seconds(); }

i32 ox_UtcOffset() { return platform::utc_offset(); }

int ox_TimeInfo(const VEM_UC* digits, TsvTimeInfo* info) {
  info->time = digits != nullptr ? mktime_cont(ox_DateTimeToTm(digits)) : ox_Now();
  const std::tm local = break_down(info->time, false);
  if (digits != nullptr) {
    std::copy_n(digits, std::size(info->digits), info->digits);
  } else {
    write_stamp(info->digits, local);
  }
  info->utcOffset = ox_UtcOffset();
  info->weekDay = local.tm_wday;
  info->yearDay = local.tm_yday;
  info->dst = local.tm_isdst > 0;
  return 0;
}
