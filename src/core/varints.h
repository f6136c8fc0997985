// varints.h
// The numbers in descriptions of structures: seven bits a byte, the lowest first, and the top bit
// set in every byte but the last.
#pragma once

#include "platform/types.h"

constexpr u32 kLongestVarint = 5;

// Answers the position behind the number.
constexpr u8* zop_varint_put_ptr(u32 value, u8* out) {
  for (; value >= 0x80; value >>= 7) *out++ = static_cast<u8>(value | 0x80);
  *out++ = static_cast<u8>(value);
  return out;
}
constexpr void zop_varint_put(u32 value, u8* out, u32* count) {
  *count = static_cast<u32>(zop_varint_put_ptr(value, out) - out);
}

// Answers the position behind the number, or null when the bytes end inside it. A fifth byte ends
// it in any case.
constexpr const u8* zop_varint_get_ptr(const u8* in, const u8* end, u32* value) {
  *value = 0;
  for (u32 i = 0; i < kLongestVarint; ++i) {
    if (in == end) return nullptr;
    const u32 byte = *in++;
    *value |= (byte & 0x7F) << 7 * i;
    if (byte < 0x80) break;
  }
  return in;
}
// The count is 0 when the bytes end inside the number.
constexpr void zop_varint_get(const u8* in, const u8* end, u32* value, u32* count) {
  const u8* const behind = zop_varint_get_ptr(in, end, value);
  *count = behind != nullptr ? static_cast<u32>(behind - in) : 0;
}
