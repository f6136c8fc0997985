// digest_steps.h
// The steps of the digest ox_Sha1 (checksums_and_digest.h). Its state is five words, its blocks are
// sixteen.
#pragma once

#include <algorithm>
#include <array>
#include <bit>

#include "platform/types.h"

// How many rounds a block takes, and at which the next function and constant begin.
struct DigestBounds {
  u64 rounds;
  u64 end1, end2, end3;
};

inline DigestBounds digest_bounds(u32 extra_rounds) {
  const u64 rounds = u64{extra_rounds} + 16;
  const u64 quarter = rounds / 4;
  return {rounds, quarter, 2 * quarter, 6 * quarter};
}

inline u32 digest_constant(u64 round, const DigestBounds& bounds) {
  if (round < bounds.end1) return 0x5A827999;
  if (round < bounds.end2) return 0x6ED9EBA1;
  if (round < bounds.end3) return 0x8F1BBCDC;
  return 0xCA62C1D6;
}

inline u32 digest_function(u64 round, u32 b, u32 c, u32 d, const DigestBounds& bounds) {
  if (round < bounds.end1) return (b & c) | (~b & d);
  if (round >= bounds.end2 && round < bounds.end3) return (b & c) | (b & d) | (c & d);
  return b ^ c ^ d;
}

// The word of a round, which takes the place of an older one: ask round by round. Each word from
// the 16th on is the exclusive or of four before it, so the last 16 suffice.
inline u32 digest_word(u64 round, u32 words[16]) {
  u32& word = words[round % 16];
  if (round >= 16) {
    word ^= words[(round - 3) % 16] ^ words[(round - 8) % 16] ^ words[(round - 14) % 16];
  }
  return word;
}

inline void digest_round(u64 round, u32 words[16], const u32 before[5], u32 after[5],
                         const DigestBounds& bounds) {
  const auto [a, b, c, d, e] = std::array{before[0], before[1], before[2], before[3], before[4]};
  after[0] = std::rotl(a, 5) + e + digest_constant(round, bounds) + digest_word(round, words) +
             digest_function(round, b, c, d, bounds);
  after[1] = a;
  after[2] = std::rotl(b, 30);
  after[3] = c;
  after[4] = d;
}

inline void digest_block(const u32 block[16], u32 state[5], const DigestBounds& bounds) {
  u32 words[16];
  std::copy_n(block, 16, words);
  for (u64 round = 0; round < bounds.rounds; round++) {
    digest_round(round, words, state, state, bounds);
  }
}

// Fills size bytes of words, most significant byte first: the data, the byte 0x80 and zeros.
inline void digest_pack(u32* words, u32 size, const void* data, u32 length) {
  const auto byte = [=, bytes = static_cast<const u8*>(data)](u32 i) -> u32 {
    if (i < length) return bytes[i];
    return i == length ? 0x80 : 0;
  };
  for (u32 i = 0; i < size; i += 4) {
    *words++ = byte(i) << 24 | byte(i + 1) << 16 | byte(i + 2) << 8 | byte(i + 3);
  }
}
