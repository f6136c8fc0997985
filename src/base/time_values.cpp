#include "base/time_values.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "base/continuous_local_time.h"
#include "base/wall_clock.h"
#include "text/formatted_text.h"
#include "text/text16.h"

namespace {

constexpr i64 kSecond = 1'000'000;  // in microseconds
constexpr i32 kDay = 86'400;        // in seconds

i64 microseconds_of(RstrTimeVal value) { return value.seconds * kSecond + value.microseconds; }

// Both fields carry the sign.
RstrTimeVal time_value(i64 microseconds) {
  return {static_cast<i32>(microseconds / kSecond), static_cast<i32>(microseconds % kSecond)};
}

// Short texts are put together on the stack: these calls have no answer for a lack of memory.
using Text = VEM_UC[64];

// Puts a text into the caller's buffer, with blanks before it up to the width.
void put(std::u16string_view text, std::size_t width, VEM_UC* buffer) {
  const std::size_t blanks = width > text.size() ? width - text.size() : 0;
  std::fill_n(buffer, blanks, u' ');
  text.copy(buffer + blanks, text.size());
  buffer[blanks + text.size()] = 0;
}

void put_stars(std::size_t width, VEM_UC* buffer) { *std::fill_n(buffer, width, u'*') = 0; }

// Puts a text of `whole` units and a fraction, cut to the width. No point stands at its end.
void put_cut(std::u16string_view text, std::size_t whole, std::size_t width, VEM_UC* buffer) {
  if (width < whole) return put_stars(width, buffer);
  put(text.substr(0, width == whole + 1 ? whole : width), width, buffer);
}

}  // namespace

void RstrGetTimeOfDay(RstrTimeVal* time) { NTHrClockGetTime(time, nullptr); }

void RstrFormatTime(RstrTimeVal time, VEM_UC* buffer, i32 width) {
  constexpr std::size_t kClock = 8;
  constexpr std::size_t kClockAndFraction = 15;
  const std::time_t seconds = time.seconds;
  const std::tm* local = localtime_cont(&seconds);
  Text clock;
  snprintfTruncU16(clock, std::size(clock), u"%2d:%02d:%02d.%06d", local->tm_hour, local->tm_min,
                   local->tm_sec, time.microseconds);
  std::size_t size = width < 0 ? -i64{width} : width;
  if (size == 0) size = kClockAndFraction;
  if (width >= -19) return put_cut(clock, kClock, size, buffer);

  Text text;
  snprintfTruncU16(text, std::size(text), u"%2d.%02d.%04d ", local->tm_mday, local->tm_mon + 1,
                   local->tm_year + 1900);
  const std::size_t date = strlenU16(text);
  put_cut(clock, kClock, std::min(size - date, std::size_t{strlenU16(clock)}), text + date);
  put(text, size, buffer);
}

void RstrFormatDuration(RstrTimeVal duration, VEM_UC* buffer, i32 width) {
  const bool below_second = duration.seconds == 0;
  const bool negative = duration.microseconds < 0;
  const std::size_t size = width < 0 ? 0 : width;
  Text text;
  if (!below_second) {
    snprintfTruncU16(text, std::size(text), u"%d", duration.seconds);
  } else if (size == 0 || (negative && size > 8)) {
    put(negative ? u"-0" : u"0", 0, text);
  } else {  // the 0 before the point gives way to the fraction
    put(negative ? u"-" : u"", 0, text);
    if (negative && size < 3) return put_stars(size, buffer);
    if (size < 2) return put(u"0", size, buffer);
  }
  const std::size_t whole = strlenU16(text);
  snprintfTruncU16(text + whole, std::size(text) - whole, u".%06d",
                   std::abs(duration.microseconds));
  put_cut(text, whole, size != 0 ? size : strlenU16(text), buffer);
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
