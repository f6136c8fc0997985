// utf8_strings_and_fields.h
// Strings and fields between 16-bit text and UTF-8, into buffers of the caller.
//
// Results are those of utf_converters.h. To UTF-8 the conversion is strict and stops at an unpaired
// surrogate; from UTF-8 invalid input becomes U+FFFD. Sizes are bytes for UTF-8 and units for
// 16-bit text; the count of elements written is optional and leaves out the terminator.
// New code takes utf8.h, which compares all conversions.
#pragma once

#include "platform/error_numbers.h"
#include "platform/types.h"

// ---- Strings -----------------------------------------------------------------------------------
// The output is terminated after what was written; with a size below 1 nothing is written and the
// answer is 32. The Tmp forms allow output and input to overlap.
i32 Utf8FromU16Str(char* output, i32 size, u32* written, const VEM_UC* string);
i32 Utf8FromU16StrTmp(char* output, i32 size, u32* written, const VEM_UC* string);
i32 U16FromUtf8Str(VEM_UC* output, i32 size, u32* written, const char* string);
i32 U16FromUtf8StrTmp(VEM_UC* output, i32 size, u32* written, const char* string);

// n counted elements, without a terminator.
i32 Utf8FromU16N(void* output, i32 size, u32* written, const VEM_UC* text, i32 n);
i32 U16FromUtf8N(VEM_UC* output, i32 size, u32* written, const void* text, i32 n);
inline i32 rscpe8_u16_to_utf8(void* output, i32 size, u32* written, const VEM_UC* text, i32 n) {
  return Utf8FromU16N(output, size, written, text, n);
}
inline i32 rscpe8_utf8_to_u16(VEM_UC* output, i32 size, u32* written, const void* text, i32 n) {
  return U16FromUtf8N(output, size, written, text, n);
}

// ---- Positions, target first -------------------------------------------------------------------
// Each moves both positions to where it stopped. The first argument is not read: it completes the
// form that tables of converters ask for.
i32 rscpUtf8ToU16Pos(void* unused, VEM_UC** target, VEM_UC* target_end, const u8** source,
                     const u8* source_end);
i32 rscpU16ToUtf8Pos(void* unused, u8** target, u8* target_end, const VEM_UC** source,
                     const VEM_UC* source_end);
i32 rscpuc3_c2u(void* unused, VEM_UC** target, VEM_UC* target_end, const u8** source,
                const u8* source_end);
i32 rscpuc3_u2c(void* unused, u8** target, u8* target_end, const VEM_UC** source,
                const VEM_UC* source_end);
// Without a replacement: it stops at invalid input.
// Callers rely on: only the source position tells of that.
void rscpuc3_c2u_strict(void* unused, VEM_UC** target, VEM_UC* target_end, const u8** source,
                        const u8* source_end);
// A plain copy: 32 when not all units fitted, else 0.
i32 rscpuc3_u2u(void* unused, VEM_UC** target, VEM_UC* target_end, const VEM_UC** source,
                const VEM_UC* source_end);
// A copy in which '#' takes the place of lone surrogates.
void rscpuc3_u2u_check(void* unused, VEM_UC** target, VEM_UC* target_end, const VEM_UC** source,
                       const VEM_UC* source_end);

// ---- Fields ------------------------------------------------------------------------------------
// Convert what fits and fill the rest of the target with blanks; its position ends at its end.
i32 rscpuc3_c2u_pad(VEM_UC** target, VEM_UC* target_end, const u8** source, const u8* source_end);
i32 rscpuc3_u2c_pad(u8** target, u8* target_end, const VEM_UC** source, const VEM_UC* source_end);
// Starters of the field converters, which need none: 0.
inline i32 rscpuc3_init_c2u() { return 0; }
inline i32 rscpuc3_init_u2c() { return 0; }
// The code pages that the field converters serve.
inline const VEM_UC* rscpuc3_cplist() { return u"41034102410341100000Y/5"; }

// ---- 16-bit units ------------------------------------------------------------------------------
// No program's call leads here yet.
// A scratch buffer of at least size bytes. The calling thread has 40 of them in turn: a buffer
// stays valid until its 40th request from here, and no longer than the thread.
void* rscpTmpBuf(i32 size);
[[noreturn]] void rscpAbort();
void rscpStrCpyU16(VEM_UC* target, const VEM_UC* source);
void rscpMemCpyU16(VEM_UC* target, const VEM_UC* source, i32 n);
// Swap the two bytes of each unit: in place, into another area, or either.
void rscpSwapU16(VEM_UC* buffer, i32 n);
void rscpSwapCpyU16(VEM_UC* target, const VEM_UC* source, i32 n);
void rscpSwapCpyU16Safe(VEM_UC* target, const VEM_UC* source, i32 n);
// Brings text of a partner's UTF-16 code page (4 digits) into native order. 0, 512 for a code page
// that is none of 4100 to 4103, 128 for one that is no number.
i32 rscpCheckUtf16Cp(const VEM_UC codepage[4], VEM_UC* buffer, i32 n);
