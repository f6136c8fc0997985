// character_lengths.h
// How many bytes the next input character has.
#pragma once

#include "codepages/converting/converter_object.h"

// By the object's input tables where they tell, else by its kind. Results: 0; 512 when the input
// ends inside the character; 2048 when the bytes start none; or a code of activation.
u32 rscpCLengthOfChar(const u8* input, i32 length, rscpCObj_t* obj, i32* character_length,
                      u32 errmask);

// By the structure of the kind alone; 0 when that cannot tell. Only `available` bytes are read, but
// the answer may be larger.
i32 rscpcln__char_len_by_kind(const u8* input, std::size_t available, u32 kind);

// ---- The pairs of the double-byte kinds ----
constexpr bool is_level_1_lead(u8 byte) { return byte >= 0x81 && byte <= 0x9F; }
constexpr bool is_shift_jis_lead(u8 byte) { return is_level_1_lead(byte) || byte >= 0xE0; }
constexpr bool is_shift_jis_trail(u8 byte) { return byte >= 0x40 && byte != 0x7F; }
constexpr bool is_shift_jis_pair(const u8* pair) {
  return is_shift_jis_lead(pair[0]) && is_shift_jis_trail(pair[1]);
}
constexpr bool is_level_1_pair(const u8* pair) {
  return is_level_1_lead(pair[0]) && is_shift_jis_trail(pair[1]) && pair[1] <= 0xFC;
}
constexpr bool is_chinese_or_korean_pair(const u8* pair) {
  return pair[0] >= 0x81 && pair[1] >= 0x40;
}
// Traditional Chinese beside the first level of Shift-JIS.
constexpr bool is_mixed_chinese_pair(const u8* pair) {
  return is_level_1_pair(pair) || (pair[0] >= 0xA0 && pair[1] >= 0x40);
}
