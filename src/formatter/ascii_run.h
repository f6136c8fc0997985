// ascii_run.h
// Nearly all that is formatted is ASCII text of unknown length. It is looked at in whole blocks of
// eight units.
#pragma once

#include <bit>
#include <cstring>

#include "platform/types.h"

namespace formatter {

struct AsciiRun {
  u64 bytes;  // the units, the first one lowest; behind `length` anything
  std::size_t length;
  bool ended;  // by `stop`, by the text's end or by a unit that is not ASCII
};

// The ASCII units at the start of a text, as far as one block shows them. The block lies at a
// multiple of its size, so it never reaches into another page of memory, and it does no harm that
// it may begin before the text or go on behind it. Sanitizers cannot know that.
__attribute__((no_sanitize("address", "thread"))) inline AsciiRun ascii_run(const VEM_UC* text,
                                                                            VEM_UC stop) {
  using Units [[gnu::vector_size(16), gnu::may_alias]] = u16;
  using Bytes [[gnu::vector_size(8)]] = u8;
  const auto address = reinterpret_cast<std::uintptr_t>(text);
  if (address % sizeof *text != 0) [[unlikely]] {  // no block begins there: one unit at a time
    const bool ended = *text - 1U >= 0x7F || *text == stop;
    return {*text, ended ? 0U : 1U, ended};
  }
  const std::size_t before = address % sizeof(Units) / sizeof *text;
  const Units units = *reinterpret_cast<const Units*>(text - before);
  const auto in_bytes = [before](Units lanes) {
    return std::bit_cast<u64>(__builtin_convertvector(lanes, Bytes)) >> (8 * before);
  };
  const u64 ends = in_bytes((units - 1 >= 0x7F) | (units == stop));
  const std::size_t length = ends != 0 ? std::countr_zero(ends) / 8U : 8 - before;
  return {in_bytes(units), length, ends != 0};
}

}  // namespace formatter
