// big_endian.h
// Numbers as they stand in messages and files: the highest byte first, at any address.
#pragma once

#include "platform/types.h"

constexpr u16 get16(const u8* at) { return static_cast<u16>(at[0] << 8 | at[1]); }
constexpr u32 get32(const u8* at) {
  return u32{at[0]} << 24 | u32{at[1]} << 16 | u32{at[2]} << 8 | at[3];
}

// These answer the place behind the number. Higher bytes than fit are dropped.
constexpr u8* put16(u8* at, u64 value) {
  at[0] = static_cast<u8>(value >> 8);
  at[1] = static_cast<u8>(value);
  return at + 2;
}
constexpr u8* put32(u8* at, u64 value) { return put16(put16(at, value >> 16), value); }
