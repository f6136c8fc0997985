// counter_operations.h
// No program's call leads here yet.
// Operations on the counters that the message server keeps for its clients. Values and steps are
// not negative.
// Their forms and results are those of administration_requests.h.
#pragma once

#include "groups/administration_requests.h"

// The caller's array with the id of a counter, of up to 40 units. The id of a reply is written back
// into it: 40 units, which end with a terminator only if the id is shorter.
struct MsCounterId {
  MsCounterId(std::nullptr_t) {}
  template <std::size_t N>
  MsCounterId(VEM_UC (&id)[N]) : units(id) {
    static_assert(N >= kMsNameLength);
  }
  std::span<VEM_UC> units;
};

// An entry of the list, as it travels; MsStrFromNet reads its id.
struct MsCounterEntry {
  u8 id[kMsNameLength];
  u8 values[8];
};

i32 MsCreateCounter(MsCounterId id, i32 initial, u8 option, bool wait, i32 timeout, u8* buffer,
                    i32* buffer_length);
inline i32 MsCreateCounterSnd(MsCounterId id, i32 initial, u8 option, bool wait, i32 timeout) {
  return MsCreateCounter(id, initial, option, wait, timeout, nullptr, nullptr);
}
inline i32 MsCreateCounterBuf(MsCounterId id, i32 initial, u8 option, u8* buffer,
                              i32* buffer_length) {
  return MsCreateCounter(id, initial, option, false, 0, buffer, buffer_length);
}

i32 MsDeleteCounter(MsCounterId id, bool wait, i32 timeout, u8* buffer, i32* buffer_length);
inline i32 MsDeleteCounterSnd(MsCounterId id, bool wait, i32 timeout) {
  return MsDeleteCounter(id, wait, timeout, nullptr, nullptr);
}
inline i32 MsDeleteCounterBuf(MsCounterId id, u8* buffer, i32* buffer_length) {
  return MsDeleteCounter(id, false, 0, buffer, buffer_length);
}

i32 MsIncrementCounter(MsCounterId id, i32 step, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length);
inline i32 MsIncrementCounterSnd(MsCounterId id, i32 step, bool wait, i32 timeout) {
  return MsIncrementCounter(id, step, wait, timeout, nullptr, nullptr);
}
inline i32 MsIncrementCounterBuf(MsCounterId id, i32 step, u8* buffer, i32* buffer_length) {
  return MsIncrementCounter(id, step, false, 0, buffer, buffer_length);
}

i32 MsDecrementCounter(MsCounterId id, i32 step, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length);
inline i32 MsDecrementCounterSnd(MsCounterId id, i32 step, bool wait, i32 timeout) {
  return MsDecrementCounter(id, step, wait, timeout, nullptr, nullptr);
}
inline i32 MsDecrementCounterBuf(MsCounterId id, i32 step, u8* buffer, i32* buffer_length) {
  return MsDecrementCounter(id, step, false, 0, buffer, buffer_length);
}

i32 MsRegisterCounter(MsCounterId id, i32 threshold, bool wait, i32 timeout, u8* buffer,
                      i32* buffer_length);
inline i32 MsRegisterCounterSnd(MsCounterId id, i32 threshold, bool wait, i32 timeout) {
  return MsRegisterCounter(id, threshold, wait, timeout, nullptr, nullptr);
}
inline i32 MsRegisterCounterBuf(MsCounterId id, i32 threshold, u8* buffer, i32* buffer_length) {
  return MsRegisterCounter(id, threshold, false, 0, buffer, buffer_length);
}

// A failure stores 0 in both values.
i32 MsGetCounter(MsCounterId id, i32* value, i32* second_value, bool wait, i32 timeout, u8* buffer,
                 i32* buffer_length);
inline i32 MsGetCounterSnd(MsCounterId id, i32* value, i32* second_value, bool wait, i32 timeout) {
  return MsGetCounter(id, value, second_value, wait, timeout, nullptr, nullptr);
}
inline i32 MsGetCounterBuf(MsCounterId id, u8* buffer, i32* buffer_length) {
  return MsGetCounter(id, nullptr, nullptr, false, 0, buffer, buffer_length);
}

// The entries lie in the reply, and may be fewer than there are counters. A failure stores 0.
i32 MsLstCounter(i32* total, i32* count, const MsCounterEntry** entries, bool wait, i32 timeout,
                 u8* buffer, i32* buffer_length);
inline i32 MsLstCounterSnd(i32* total, i32* count, const MsCounterEntry** entries, bool wait,
                           i32 timeout) {
  return MsLstCounter(total, count, entries, wait, timeout, nullptr, nullptr);
}
inline i32 MsLstCounterBuf(u8* buffer, i32* buffer_length) {
  return MsLstCounter(nullptr, nullptr, nullptr, false, 0, buffer, buffer_length);
}
