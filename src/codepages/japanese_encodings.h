// japanese_encodings.h
// Shift-JIS, EUC and JIS hold the same double-byte characters and differ only in arithmetic.
//
// The "narrow" forms are for pages that keep only the Shift-JIS leads 81 to 9F for Japanese: they
// take a byte from E0 on as a single one, and compute every JIS row as if it were one of those.
#pragma once

#include "platform/error_numbers.h"
#include "platform/types.h"

// ---- One pair, rewritten in place --------------------------------------------------------------

void nlsjcnv_sjis_to_jis(u8* first, u8* second);
u8 nlsjcnv_sjis_to_jis_narrow(u8* first, u8* second);  // answers what it took from the second
u8 nlsjcnv_sjis_to_euc(u8* first, u8* second);         // answers the JIS row
u8 nlsjcnv_sjis_to_euc_narrow(u8* first, u8* second);  // answers what it took from the second
u8 nlsjcnv_jis_to_sjis(u8* first, u8* second);         // these three answer the new first byte
u8 nlsjcnv_jis_to_sjis_narrow(u8* first, u8* second);
u8 nlsjcnv_euc_to_sjis(u8* first, u8* second);
void nlsjcnv_euc_to_sjis_narrow(u8* first, u8* second);
void nlsjcnv_jis_to_euc(u8* first, u8* second);
void nlsjcnv_euc_to_jis(u8* first, u8* second);

// ---- Texts -------------------------------------------------------------------------------------
// *output_length is the room on entry and the number of bytes written on return. Bytes that form
// no character are copied. The answer is 0 only when the whole input is converted, and
// CONV_TARGET_FULL when the room does not hold it. The buffers must not overlap.
using JapaneseConverter = i32(u8* output, i32* output_length, const u8* input, i32* input_length);

// This one also works in place; it then takes at most 256 bytes and cuts *input_length to that.
// Callers rely on: an *input_length of 2 becomes 1 when the text starts with a half-width katakana.
JapaneseConverter nlsjcnv_sjis_to_euc_str;
// Narrow pairs only: CONV_NOT_CONVERTIBLE at the first byte that starts none.
JapaneseConverter nlsjcnv_sjis_to_euc_dbcs;

JapaneseConverter nlsjcnv_euc_to_sjis_str;
JapaneseConverter nlsjcnv_euc_to_sjis_narrow_str;  // a half-width katakana becomes '#'

// JIS with escapes: ESC $ B leads to pairs, ESC ( J or ESC ( B back to single bytes. Every text
// starts with single bytes, and every text that is written ends with them.
JapaneseConverter nlsjcnv_jis_to_sjis_str;
JapaneseConverter nlsjcnv_jis_to_sjis_narrow_str;
JapaneseConverter nlsjcnv_jis_to_euc_str;
// These write ESC ( J also before single bytes at the start.
JapaneseConverter nlsjcnv_euc_to_jis_str;
JapaneseConverter nlsjcnv_sjis_to_jis_esc_str;
JapaneseConverter nlsjcnv_sjis_to_jis_esc_narrow_str;

// JIS for devices, with FS & and FS . as shifts.
JapaneseConverter nlsjcnv_sjis_to_jis_fs_str;
JapaneseConverter nlsjcnv_sjis_to_jis_fs_narrow_str;
// With GS 1;1smM and GS 0;1smM.
JapaneseConverter nlsjcnv_sjis_to_jis_gs_str;
JapaneseConverter nlsjcnv_sjis_to_jis_gs_narrow_str;
// Without shifts: a single byte gets a zero byte before it.
JapaneseConverter nlsjcnv_sjis_to_jis_pad_str;
JapaneseConverter nlsjcnv_sjis_to_jis_pad_narrow_str;

// ---- Lengths in bytes; 0 when the n bytes begin with nothing complete --------------------------

i32 nlsjcnv_euc_char_len(const u8* text, i32 n);
// 1 for a byte from 0x20 on, 3 for the shift back; for the shift to pairs the whole run with its
// closing shift, or n when it is not closed. 0 for any other control byte.
i32 nlsjcnv_jis_seq_len(const u8* text, i32 n);
