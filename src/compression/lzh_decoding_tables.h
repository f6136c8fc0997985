// lzh_decoding_tables.h
// Tables that tell, from the next bits of an LZH stream, which code they begin with and what it
// means. Short codes take one look, the rare long ones a second.
#pragma once

#include <span>

#include "platform/types.h"

namespace compression {

enum class Alphabet { kLiterals, kDistances, kHeader };

struct Meaning {
  enum Kind : u8 { kPlain, kRange, kBlockEnd, kInvalid, kSecondLook };
  u16 value;  // a literal or a code length; the base of a range; where the second table begins
  u8 code_bits;
  u8 extra_bits : 4;  // of a range, or those that index the second table
  Kind kind : 4;
};

template <Alphabet alphabet>
class DecodingTable {
 public:
  // 0, CS_BAD_DATA when the lengths make no complete code, or CS_TABLES_TOO_LARGE.
  i32 build(std::span<const u8> lengths);

  // Bits that have not arrived may be anything; code_bits tells whether they were needed.
  Meaning look_up(u64 bits) const {
    const Meaning first = entries_[bits % (1 << kFirstBits)];
    if (first.kind != Meaning::kSecondLook) [[likely]]
      return first;
    return entries_[first.value + (u32(bits >> kFirstBits) & ((1u << first.extra_bits) - 1))];
  }

 private:
  static constexpr u32 kFirstBits = alphabet == Alphabet::kLiterals ? 10 : 8;
  static constexpr u32 kSize = 2 << kFirstBits;  // more than any complete code needs

  Meaning entries_[kSize];
};

}  // namespace compression
