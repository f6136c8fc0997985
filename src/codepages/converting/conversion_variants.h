// conversion_variants.h
// No program's call leads here yet.
// Other ways into rscpCConvert. Cursors and results are as there, unless stated.
#pragma once

#include "codepages/converting/converter_object.h"

// With lengths: room and input before the call, bytes produced and consumed after it.
u32 rscpCConvertLen(u8* out, u32* out_length, const u8* in, u32* in_length, rscpCObj_t* obj);

// For callers whose own 16-bit text is always big-endian, also when the page that they name for it
// is little-endian, and may stand at odd addresses. Not in place (16) and not for UTF-32 (2048).
u32 rscpCConvertNeutral(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end);
// The same for fields: 16-bit output skips a byte to start at an even address, and blanks pad the
// output to as many units as the input had.
u32 rscpCConvertNeutralA(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end);

// Converts each basic unit of the input by itself; one that is no character becomes "#". 512 when
// the input ends with a part of a unit.
u32 rscpCConvertByUnits(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end);
// Converts one character; 512 when the input holds no whole one.
u32 rscpCConvertFirstChar(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end);

u32 rscpCDummy();  // 0
