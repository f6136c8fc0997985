// character_output.h
// No program's call leads here yet, except to rscpCEncodeU4.
// Writes single characters in the output page of a converter object, by its policies. *out moves
// behind what was written. Results: 0, 32 when the code does not fit, 2048 when the page has none,
// or a code of activation when the output side had to be looked up first.
#pragma once

#include "codepages/converting/converter_object.h"

u32 rscpCEncodeU4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character);
// The same for an internal character number; one without a Unicode value gives 2048.
u32 rscpCEncodeVEMchar(rscpCObj_t* obj, u8** out, u8* out_end, u16 vemchar);
// *length is the room before the call and the bytes written after it.
u32 rscpCEncodeVEMcharL(u8* out, u32* length, u16 vemchar, rscpCObj_t* obj);

// Not provided: says so and answers 1.
u32 rscpCDecodeU4();

// ---- The steps of the above, which the thread's statistics leave out ---------------------------

// Looks the output side up if it is missing or stale. Every operation here does so itself.
u32 rscppos__prepare_out_side(rscpCObj_t* obj);

u32 rscpeu4__encode_u4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character);

// What the drop policy makes of a character. Only kDropFull and kDropFailed come with a result.
enum DropVerdict : u32 { kDropDone, kDropNotConvertible, kDropFull, kDropFailed };
u32 rscpodp__out_drop(rscpCObj_t* obj, u8** out, u8* out_end, DropVerdict* verdict);

// A code of two bytes or one, inside the shift pair that the rule names (kRuleShiftedDouble or
// kRuleShiftedSingle plus its number). When the text from out_start on ends with the object's last
// shift back, that is taken back first. 0, or 32 with nothing changed.
u32 rscpo2d__out_2022_double(rscpCObj_t* obj, u32 character, const u8* out_start, u8** out,
                             u8* out_end, u32 rule, u16 code);
u32 rscpo2s__out_2022_single(rscpCObj_t* obj, u32 character, const u8* out_start, u8** out,
                             u8* out_end, u32 rule, u8 code);
