#include "tables/checksums_and_digest.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

// ---- CRC-32, most significant bit first --------------------------------------------------------

using CrcTable = std::array<u32, 256>;

constexpr CrcTable make_crc_table(u32 polynomial) {
  CrcTable table{};
  for (u32 i = 0; i < 256; i++) {
    u32 value = i << 24;
    for (int bit = 0; bit < 8; bit++) value = value << 1 ^ (value >> 31 != 0 ? polynomial : 0);
    table[i] = value;
  }
  return table;
}

constexpr CrcTable kTableA = make_crc_table(0x04C11DB7);
constexpr CrcTable kTableB = make_crc_table(0xDEBB20E3);

u32 continue_crc(const CrcTable& table, const void* data, i32 length, u32 value) {
  const u8* bytes = static_cast<const u8*>(data);
  value = ~value;
  for (i32 i = 0; i < length; i++) value = table[value >> 24 ^ bytes[i]] ^ value << 8;
  return ~value;
}

// ---- Digest ------------------------------------------------------------------------------------

struct Phases {
  u64 rounds;
  u64 end1, end2, end3;  // rounds at which the next function and constant begin
};

// Replaces the state by that after one block. Each round from the 16th on takes the exclusive or of
// four words before it, so the last 16 words are all that is kept.
void digest_block(std::array<u32, 16> words, u32 state[5], const Phases& phases) {
  auto [a, b, c, d, e] = std::array{state[0], state[1], state[2], state[3], state[4]};
  for (u64 round = 0; round < phases.rounds; round++) {
    u32& word = words[round % 16];
    if (round >= 16) {
      word ^= words[(round - 3) % 16] ^ words[(round - 8) % 16] ^ words[(round - 14) % 16];
    }

    u32 mixed, constant;
    if (round < phases.end1) {
      mixed = (b & c) | (~b & d);
      constant = 0x5A827999;
    } else if (round < phases.end2) {
      mixed = b ^ c ^ d;
      constant = 0x6ED9EBA1;
    } else if (round < phases.end3) {
      mixed = (b & c) | (b & d) | (c & d);
      constant = 0x8F1BBCDC;
    } else {
      mixed = b ^ c ^ d;
      constant = 0xCA62C1D6;
    }

    const u32 next = std::rotl(a, 5) + e + constant + word + mixed;
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  }
  state[0] = a, state[1] = b, state[2] = c, state[3] = d, state[4] = e;
}

// ---- Scrambler ---------------------------------------------------------------------------------

// Partners hold the same table: it never changes.
constexpr u8 kScramblerTable[64] = {
    0x62, 0xB0, 0x8F, 0x73, 0xB1, 0x38, 0x71, 0x4C, 0x89, 0x0A, 0x55, 0x4D, 0xA4, 0x6D, 0x6E, 0xB3,
    0x04, 0xDF, 0x7C, 0x82, 0x8A, 0x25, 0xD8, 0xA3, 0xC7, 0x61, 0xB9, 0x0F, 0x9B, 0xF8, 0xB6, 0x1E,
    0x96, 0x11, 0x6A, 0xA6, 0x5F, 0x51, 0xD1, 0x99, 0x20, 0x98, 0xB4, 0x5B, 0x01, 0xB2, 0x42, 0x22,
    0x34, 0x16, 0x76, 0xDA, 0x05, 0xDD, 0x46, 0xC8, 0xC9, 0xF6, 0x07, 0xFE, 0xD6, 0xDC, 0x7E, 0x30,
};

}  // namespace

void ox_Crc32Dual(const void* data, i32 length, u32* value_a, u32* value_b) {
  *value_a = continue_crc(kTableA, data, length, *value_a);
  *value_b = continue_crc(kTableB, data, length, *value_b);
}

void update_crc32(const void* data, i32 length, u32* value_a) {
  *value_a = continue_crc(kTableA, data, length, *value_a);
}

int ox_Sha1(const void* data, u32 length, u32 digest[5], u32 extra_rounds) {
  const u64 rounds = u64{extra_rounds} + 16;
  const u64 quarter = rounds / 4;
  const Phases phases{rounds, quarter, 2 * quarter, 6 * quarter};
  const u8* bytes = static_cast<const u8*>(data);

  // Behind the data come the byte 0x80, zeros and the length, up to a whole block.
  const u64 end = (u64{length} + 8 + 63) / 64 * 64;
  const auto byte_at = [&](u64 place) -> u32 {
    if (place < length) return bytes[place];
    return place == length ? 0x80 : 0;
  };

  constexpr u32 kInitialState[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  std::copy_n(kInitialState, 5, digest);
  for (u64 block = 0; block < end; block += 64) {
    std::array<u32, 16> words;
    for (u64 i = 0; i < 16; i++) {
      const u64 place = block + 4 * i;
      words[i] = byte_at(place) << 24 | byte_at(place + 1) << 16 | byte_at(place + 2) << 8 |
                 byte_at(place + 3);
    }
    if (block + 64 == end) words[15] = length;
    digest_block(words, digest, phases);
  }
  return 0;
}

void ox_scramble(void* bytes, u32 length, u32 seed) {
  u8* target = static_cast<u8*>(bytes);
  for (u32 i = 0; i < length; i++) {
    target[i] ^= kScramblerTable[(i + seed) % 64] ^ static_cast<u8>(seed >> 8 * (i % 4));
  }
}
