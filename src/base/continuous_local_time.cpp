#include "base/continuous_local_time.h"

#include <cerrno>
#include <limits>

#include "base/threads.h"
#include "text/formatted_text.h"

namespace {

constexpr std::time_t kLongestShift = 7200;  // no daylight saving moves the clock further

thread_local constinit std::tm last_local_time = {};
thread_local constinit VEM_UC last_text[26] = {};

}  // namespace

int dst_window(std::time_t time, std::time_t* start, std::time_t* end) {
  if (time <= kLongestShift) return 0;
  if (time > std::numeric_limits<std::time_t>::max() - kLongestShift) return 0;

  const std::time_t low = time - kLongestShift;
  const std::time_t high = time + kLongestShift;
  std::tm before, after;
  if (ThrLocaltime(&low, &before) == nullptr) return -1;
  if (ThrLocaltime(&high, &after) == nullptr) return -1;
  // Some zones call their winter time daylight saving, others end it without touching the clock:
  // only the offset tells whether local time repeats.
  const std::time_t shift = before.tm_gmtoff - after.tm_gmtoff;
  if (before.tm_isdst == after.tm_isdst || shift <= 0) return 0;
  return dst_window_at(time, nullptr, shift, start, end);
}

int dst_window_at(std::time_t time, const std::tm* /*local*/, std::time_t shift, std::time_t* start,
                  std::time_t* end) {
  std::time_t low = time - shift;
  std::time_t high = time + shift;
  std::tm before, after;
  if (ThrLocaltime(&low, &before) == nullptr) return -1;
  if (ThrLocaltime(&high, &after) == nullptr) return -1;
  if (before.tm_gmtoff - after.tm_gmtoff != shift) return 0;

  while (high - low > 1) {  // `high` becomes the first second of the new offset
    const std::time_t middle = low + (high - low) / 2;
    std::tm local;
    if (ThrLocaltime(&middle, &local) == nullptr) return -1;
    (local.tm_gmtoff == after.tm_gmtoff ? high : low) = middle;
  }
  *start = high - shift;
  *end = high + shift;
  return 1;
}

int in_dst_window(std::time_t time) {
  std::time_t start, end;
  return dst_window(time, &start, &end);
}

std::tm* localtime_r_cont(const std::time_t* time, std::tm* result) {
  std::time_t shown = *time;
  std::time_t start, end;
  const int window = dst_window(shown, &start, &end);
  if (window == 1) shown = start + (shown - start) / 2;
  std::tm* local = window == -1 ? nullptr : ThrLocaltime(&shown, result);
  if (local == nullptr) errno = ERANGE;
  return local;
}

std::tm* localtime_cont(const std::time_t* time) {
  return localtime_r_cont(time, &last_local_time);
}

std::time_t mktime_cont(const std::tm* local) {
  std::tm copy = *local;
  std::time_t time = std::mktime(&copy);
  std::time_t start, end;
  switch (dst_window(time, &start, &end)) {
    case 0:
      return time;
    case 1: {
      const std::time_t shift = (end - start) / 2;
      if (time >= start + shift) time -= shift;  // the first pass is the one that was shown
      return 2 * time - start;
    }
    default:
      fprintfU16(stderr, u"mktime_cont: got NULL from localtime(&t)\n");
      return 0;
  }
}

VEM_UC* ctime_r_cont(const std::time_t* time, VEM_UC* text) {
  std::tm local;
  return localtime_r_cont(time, &local) != nullptr ? ThrAsctime(&local, text) : nullptr;
}

VEM_UC* ctime_cont(const std::time_t* time) { return ctime_r_cont(time, last_text); }

std::tm* localtime_copy(const std::time_t* time, std::tm* result) {
  return ThrLocaltime(time, result);
}

int localtime_isdst(std::time_t time) {
  std::tm local;
  return ThrLocaltime(&time, &local) != nullptr ? local.tm_isdst : 0;
}
