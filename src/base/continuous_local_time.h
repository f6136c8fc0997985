// continuous_local_time.h
// Local time that never runs backwards. Where daylight saving ends, the local clock repeats a
// stretch of time (an hour in most zones).
// Callers rely on: it runs on at half speed through both passes, so converted times stay ordered.
#pragma once

#include <ctime>

#include "platform/types.h"

// The continuous local time, in a record of the calling thread or in the caller's. Null, and errno
// ERANGE, for a time that has no local time.
std::tm* localtime_cont(const std::time_t* time);
std::tm* localtime_r_cont(const std::time_t* time, std::tm* result);

// The inverse; -1, like mktime, when there is none. The record stays as it is.
std::time_t mktime_cont(const std::tm* local);

// The continuous local time as 25 characters that end with a newline, in a text of the calling
// thread or in the caller's of 26 units. Null when there is none.
VEM_UC* ctime_cont(const std::time_t* time);
VEM_UC* ctime_r_cont(const std::time_t* time, VEM_UC* text);

// Plain local time: its daylight-saving flag, and the whole record (null when there is none).
int localtime_isdst(std::time_t time);
std::tm* localtime_copy(const std::time_t* time, std::tm* result);

// The stretch [start, end) around the end of daylight saving in which a time lies: both passes over
// the repeated local time. 1 found, 0 the time's local time does not repeat, -1 no local time.
int dst_window(std::time_t time, std::time_t* start, std::time_t* end);
int in_dst_window(std::time_t time);
// The same where the clock is known to go back by `shift` seconds; `local` is not needed here.
int dst_window_at(std::time_t time, const std::tm* local, std::time_t shift, std::time_t* start,
                  std::time_t* end);
