#include "base/time_values.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "base/continuous_local_time.h"
#include "base/wall_clock.h"
#include "text/formatted_text.h"

namespace {

constexpr i64 kSecond = 1'000'000;  // in microseconds
constexpr i32 kDay = 86'400;        // in seconds

i64 microseconds_of(RstrTimeVal value) { return value.seconds * kSecond + value.microseconds; }

// Both fields carry the sign.
RstrTimeVal time_value(i64 microseconds) {
  return {static_cast<i32>(microseconds / kSecond), static_cast<i32>(microseconds % kSecond)};
}

template <typename... Arguments>
std::u16string format(Format<Arguments...> pattern, Arguments... arguments) {
  VEM_UC text[48];
  snprintfTruncU16(text, std::size(text), pattern, arguments...);
  return text;
}

// Puts a text into the caller's buffer, with blanks before it up to the width.
void put(const std::u16string& text, std::size_t width, VEM_UC* buffer) {
  const std::size_t blanks = width > text.size() ? width - text.size() : 0;
  std::fill_n(buffer, blanks, u' ');
  text.copy(buffer + blanks, text.size());
  buffer[blanks + text.size()] = 0;
}

std::u16string stars(std::size_t width) { return std::u16string(width, u'*'); }

// A text of `whole` units and a fraction, cut to the width. No point stands at its end.
std::u16string cut(const std::u16string& text, std::size_t whole, std::size_t width) {
  if (width < whole) return stars(width);
  if (width == whole + 1) return u' ' + text.substr(0, whole);
  return text.substr(0, width);
}

}  // namespace

void RstrGetTimeOfDay(RstrTimeVal* time) { NTHrClockGetTime(time, nullptr); }

void RstrFormatTime(RstrTimeVal time, VEM_UC* buffer, i32 width) {
  constexpr std::size_t kClock = 8;
  constexpr std::size_t kClockAndFraction = 15;
  const std::time_t seconds = time.seconds;
  const std::tm* local = localtime_cont(&seconds);
  const std::u16string clock = format(u"%2d:%02d:%02d.%06d", local->tm_hour, local->tm_min,
                                      local->tm_sec, time.microseconds);
  std::u16string date;
  if (width < -19) {
    date = format(u"%2d.%02d.%04d ", local->tm_mday, local->tm_mon + 1, local->tm_year + 1900);
  }
  std::size_t size = width < 0 ? -i64{width} : width;
  if (size == 0) size = kClockAndFraction;
  put(date + cut(clock, kClock, size - date.size()), size, buffer);
}

void RstrFormatDuration(RstrTimeVal duration, VEM_UC* buffer, i32 width) {
  const bool below_second = duration.seconds == 0;
  const bool negative = duration.microseconds < 0;
  std::size_t size = width < 0 ? 0 : width;
  std::u16string whole;
  if (!below_second) {
    whole = format(u"%d", duration.seconds);
  } else if (size == 0 || (negative && size > 8)) {
    whole = negative ? u"-0" : u"0";
  } else {  // the 0 before the point gives way to the fraction
    whole = negative ? u"-" : u"";
    if (size < whole.size() + 2) return put(negative ? stars(size) : u"0", size, buffer);
  }
  const std::u16string fraction = format(u".%06d", std::abs(duration.microseconds));
  if (size == 0) size = whole.size() + fraction.size();
  put(cut(whole + fraction, whole.size(), size), size, buffer);
}

void RstrTimeAdd(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b) {
  *result = time_value(microseconds_of(a) + microseconds_of(b));
}
void RstrTimeSub(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b) {
  *result = time_value(microseconds_of(a) - microseconds_of(b));
}
void RstrTimeDiff(RstrTimeVal* result, RstrTimeVal a, RstrTimeVal b) {
  *result = time_value(std::max<i64>(microseconds_of(a) - microseconds_of(b), 0));
}
void RstrTimeHalve(RstrTimeVal* value) { *value = time_value(microseconds_of(*value) / 2); }
void RstrTimeDayBack(RstrTimeVal* value) { value->seconds -= kDay; }
void RstrTimeDayFwd(RstrTimeVal* value) { value->seconds += kDay; }
