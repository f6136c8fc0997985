// character_walks.h
// Walks over the characters of an encoding form; they fix what a page built from rules converts.
//
// A "first" or "init" operation gives the cursor. "next" delivers the character under it, for some
// walks with its bytes, and steps on; it answers false when the walk is over.
#pragma once

#include "platform/types.h"

// UCS-2: U+0020 to U+FFFD without the control characters.
u32 rscpi2f__iter_u2_first();
bool rscpi2n__iter_u2_next(u32* cursor, u32* character);

// The same without surrogates and U+FDD0 to U+FDEF.
u32 rscpi6i__iter_u6_init();
bool rscpi6n__iter_u6_next(u32* cursor, u32* character);

// That, and U+10000 to U+10FFFF.
u32 rscpi4i__iter_u4_init();
bool rscpi4n__iter_u4_next(u32* cursor, u32* character);

// U+10000 to U+10FFFF with the four bytes of UTF-16, high byte first.
u32 rscpisf__iter_supp_first();
bool rscpisn__iter_supp_next(u32* cursor, u32* character, u8* bytes);

// No program's call leads here yet.
// The characters of the full walk by the length of their UTF-8 form, with that form.
u32 rscpi1i__iter_ascii_init();
bool rscpi1n__iter_ascii_next(u32* cursor, u32* character, u8* bytes);
u32 rscpi82i__iter_u8_2_init();
bool rscpi82n__iter_u8_2_next(u32* cursor, u32* character, u8* bytes);
u32 rscpi83i__iter_u8_3_init();
bool rscpi83n__iter_u8_3_next(u32* cursor, u32* character, u8* bytes);
u32 rscpi84i__iter_u8_4_init();
bool rscpi84n__iter_u8_4_next(u32* cursor, u32* character, u8* bytes);

// The characters from first to last with codes of `length` bytes (1 to 4) that count like an
// odometer: from `start` on, each position between its minimum and its maximum.
struct MultiByteWalk {
  u32 next;
  u32 last;
  int length;
  u8 minimum[4];
  u8 maximum[4];
  u8 code[4];  // of `next`
};
MultiByteWalk rscpimi__iter_mb_init(u32 first, u32 last, int length, const u8* start,
                                    const u8* minimum, const u8* maximum);
bool rscpimn__iter_mb_next(MultiByteWalk* walk, u32* character, u8* bytes);
