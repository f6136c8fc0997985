#include "tables/checksums_and_digest.h"

#include <algorithm>
#include <array>

#include "tables/digest_steps.h"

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

// ---- Digest ------------------------------------------------------------------------------------

int ox_Sha1(const void* data, u32 length, u32 digest[5], u32 extra_rounds) {
  constexpr u32 kInitialState[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  const DigestBounds bounds = digest_bounds(extra_rounds);
  const u8* bytes = static_cast<const u8*>(data);
  std::copy_n(kInitialState, 5, digest);

  u32 words[32];
  u32 left = length;
  for (; left >= 64; left -= 64, bytes += 64) {
    digest_pack(words, 64, bytes, 64);
    digest_block(words, digest, bounds);
  }
  // The rest ends with the byte 0x80, zeros and the length, which may take a block more.
  const u32 size = left + 8 <= 64 ? 64 : 128;
  digest_pack(words, size, bytes, left);
  words[size / 4 - 1] = length;
  for (u32 i = 0; i < size / 4; i += 16) digest_block(words + i, digest, bounds);
  return 0;
}

void ox_scramble(void* bytes, u32 length, u32 seed) {
  u8* target = static_cast<u8*>(bytes);
  for (u32 i = 0; i < length; i++) {
    target[i] ^= kScramblerTable[(i + seed) % 64] ^ static_cast<u8>(seed >> 8 * (i % 4));
  }
}
