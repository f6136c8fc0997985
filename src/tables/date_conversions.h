// date_conversions.h
// Dates and times as digit strings without terminator, as day numbers and as calendar time.
//
// Dates before 15 October 1582 are Julian, later ones Gregorian. Two-digit years lie between 1951
// and 2050. Local time runs on evenly when daylight saving ends (base/continuous_local_time.h).
// Operations answer 1, or 0 when they fail, unless they say otherwise.
#pragma once

#include "platform/types.h"

enum DateFormat : u32 {
  kDayMonthYear = 1,  // DDMMYY
  kYearMonthDay = 2,  // YYMMDD
  kFullDate = 'D',    // YYYYMMDD
};

struct TsvTimeInfo {
  VEM_UC digits[14];  // YYYYMMDDhhmmss
  i32 utcOffset;      // seconds east of UTC, without daylight saving
  i32 weekDay;        // 0 for Sunday
  i32 yearDay;        // 0 for 1 January
  i32 dst;            // 1 while daylight saving is in force
  i64 time;           // seconds since 1970
};

// ---- Dates -----------------------------------------------------------------------------------
int ox_DateParse(const VEM_UC* digits, u32 format, i32* day, i32* month, i32* year);  // no checks
int ox_DateFormat(VEM_UC* digits, u32 format, i32 day, i32 month, i32 year);
int ox_DateValid(i32 day, i32 month, i32 year);
int ox_DateDigitsValid(const VEM_UC* digits, i32 format);
// 8 digits of a date and 6 of a time; null is not looked at.
int ox_DateTimeValid(const VEM_UC* date, const VEM_UC* time);

// No program's call leads here yet.
// Day numbers count from 1 January 0001, which is 0. Callers rely on: a number of 0 or less is
// written as zeros, the initial date, so that this first day does not come back.
int ox_DateToDays(const VEM_UC* digits, u32 format, u32* days);
int ox_DaysToDate(VEM_UC* digits, u32 format, i32 days);
int ox_DateDiff(const VEM_UC* digits1, u32 format1, const VEM_UC* digits2, u32 format2,
                i32* difference);
int ox_DateAddDays(const VEM_UC* digits, u32 format, VEM_UC* out, u32 out_format, u32 days);
int ox_DateSubDays(const VEM_UC* digits, u32 format, VEM_UC* out, u32 out_format, u32 days);

// No program's call leads here yet.
int ox_IsLeapYear(i32 year);
int ox_DaysInMonth(i32 year, i32 month, u32* days);
int ox_EasterDate(i32 year, u32* month, u32* day);
int ox_EasterDayOfYear(i32 year, u32* day);  // 1 for 1 January; from 1583 on

// ---- Times -----------------------------------------------------------------------------------
int ox_IsDigits(const VEM_UC* text, i32 n);
int ox_TimeParse(const VEM_UC* digits, i32* hours, i32* minutes, i32* seconds);  // no checks; 0
int ox_TimeFormat(VEM_UC* digits, i32 hours, i32 minutes, i32 seconds);          // 0
i32 ox_TimeDigitsToSeconds(const VEM_UC* digits);
// 6 digits and a terminator, valid until the thread's next call.
const VEM_UC* ox_SecondsToTimeDigits(i32 seconds);

// ---- Time stamps -----------------------------------------------------------------------------
struct tm* ox_DateTimeToTm(const VEM_UC* digits);  // no checks; valid until the thread's next call
// 14 digits, local time unless utc. Zeros and 0 for a year below 0 or above 9999.
int ox_DateTimeDigits(VEM_UC* digits, i64 time, int utc);
int ox_NowDigits(VEM_UC* digits);
int ox_TodayDigits(VEM_UC* digits, u32 format);
int ox_NowTimeDigits(VEM_UC* digits);
i64 ox_Now();
i32 ox_UtcOffset();  // seconds east of UTC, without daylight saving
int ox_TimeInfo(const VEM_UC* digits, TsvTimeInfo* info);  // of now when digits is null; answers 0
