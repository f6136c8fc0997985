// unit_records.h
// A transactional unit travels as two tables: STATE, with a line for each call, and DATA, with the
// recorded calls (core/playback_driver.h). Texts are padded with blanks and have no terminator.
#pragma once

#include <bit>
#include <cstddef>
#include <cstring>

#include "core/playback_driver.h"
#include "text/record_texts.h"
#include "zop/tables.h"
#include "zop/transactions.h"

using TidText = VEM_UC[ZOP_TID_UNITS];  // with a terminator

// What the lines of both tables begin with.
struct UnitKey {
  VEM_UC tid[ZOP_TID_LENGTH];
  VEM_UC destination[32];
  VEM_UC call_number[8];
};

struct UnitStateLine {
  UnitKey key;
  VEM_UC unused1[8];
  VEM_UC function[30];
  VEM_UC unused2[15];
  VEM_UC user[12];
  VEM_UC unused3[126];
  VEM_UC queue_mark;  // 'I': the unit goes into this queue
  VEM_UC queue[24];
  VEM_UC queue_counter[24];
  VEM_UC unused4[162];

  static UnitStateLine blank() {
    std::array<VEM_UC, 466> blanks;
    blanks.fill(u' ');
    return std::bit_cast<UnitStateLine>(blanks);
  }

  // The width is the partner's choice: what a line lacks is blank. False when there is no such
  // line, or it is too short for an id, since a part of one would be taken for other units' too.
  bool read(ITAB_H state, u32 number) {
    const void* const line = ItGetLineU(state, number);
    if (line == nullptr || ItLengU(state) < sizeof key.tid) return false;
    *this = blank();
    std::memcpy(this, line, std::min<std::size_t>(ItLengU(state), sizeof *this));
    return true;
  }
};
static_assert(offsetof(UnitStateLine, user) == 117 * sizeof(VEM_UC));
static_assert(offsetof(UnitStateLine, queue) == 256 * sizeof(VEM_UC));

struct UnitDataPrefix {
  UnitKey key;
  u8 line_number[4];  // big-endian
};
static_assert(sizeof(UnitDataPrefix) == kPlaybackMaxPrefix);

constexpr u32 kUnitDataWidth = 1918;  // the prefix, kPlaybackChunk bytes, and one of padding

// A program's id as it travels. False when there is none: all such units would share one.
inline bool set_tid(TidText& target, const VEM_UC* tid) {
  const TextView text = tid != nullptr ? text_within(tid, ZOP_TID_LENGTH) : TextView(u"");
  store_text(target, ZOP_TID_LENGTH, text, u' ');
  target[ZOP_TID_LENGTH] = 0;
  return !without_trailing_blanks(text).empty();
}
