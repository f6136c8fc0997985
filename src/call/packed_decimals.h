// packed_decimals.h
// The bodies of the conversions in zop/decimals.h, which tells their rules.
#pragma once

#include "platform/types.h"

constexpr u32 kLongestPacked = 16;  // bytes
constexpr u32 kDecimalsOfText = 0xFFFFFFFF;

enum PackResult : i32 {
  kPacked = 0,
  kPackOverflow = 2,
  kPackInvalidText = 3,
  kPackInvalidLength = 4,
};

PackResult zop_ctobcd(u8* packed, const VEM_UC* text, u32 length, u32 count, u32* decimals);

// A length above kLongestPacked is a runtime error.
void zop_bcdtoc(VEM_UC* text, u32 size, const u8* packed, u32 length, i32 decimals);

// Each half byte as a hexadecimal digit, the sign too: at the right of the text, with zeros before.
void zop_unpack_bcd(VEM_UC* text, u32 size, const u8* packed, u32 length);

bool zop_bcd_is_zero(const u8* packed, u32 length);
