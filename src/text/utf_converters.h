// utf_converters.h
// Converters between UTF-16, UTF-8, UTF-32 and UCS-2. Units are in native order unless the
// name says Sw (swapped).
//
// Each takes the address of the source position, the source end, the address of the target position
// and the target end, and moves both positions to where it stopped. It answers 0 or the reason why
// it stopped (ConverterResult in platform/error_numbers.h); the source is then at the first element
// not converted, and nothing of that character has been written.
//
// Callers rely on: UTF-8 is read and written in forms of up to six bytes. Overlong forms and
// surrogates in three bytes are accepted and give their value. utf8.h compares all conversions.
#pragma once

#include "platform/error_numbers.h"
#include "platform/types.h"

// Strict: an unpaired surrogate stops the conversion. The Prn forms, for printable text, also stop
// at a control character.
i32 rscpUtf16ToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end);
i32 rscpUtf16ToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                       u8* target_end);
i32 rscpUtf32ToUtf8(const u32** source, const u32* source_end, u8** target, u8* target_end);
i32 rscpUtf32ToUtf8Prn(const u32** source, const u32* source_end, u8** target, u8* target_end);

// Validating. Invalid input stops the conversion, or becomes the replacement when one is given; the
// counter, when given, is raised by one for each. A form cut off by the source end always stops.
i32 rscpUtf8ToUtf16(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                    const VEM_UC* replacement, u32* replaced);
i32 rscpUtf8ToUtf32(const u8** source, const u8* source_end, u32** target, u32* target_end,
                    const u32* replacement, u32* replaced);

// No program's call leads here yet.
// Lenient: lone surrogates are encoded by themselves, following bytes are taken unchecked, and
// values that the target cannot hold become U+FFFD.
i32 rscpUtf16ToUtf8Lax(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                       u8* target_end);
i32 rscpUtf32ToUtf8Lax(const u32** source, const u32* source_end, u8** target, u8* target_end);
i32 rscpUtf8ToUtf16Lax(const u8** source, const u8* source_end, VEM_UC** target,
                       VEM_UC* target_end);
i32 rscpUtf8ToUtf32Lax(const u8** source, const u8* source_end, u32** target, u32* target_end);

// ---- The same with swapped units; a replacement is given in native order -----------------------
i32 rscpUtf16SwToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end);
i32 rscpUtf16SwToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                         u8* target_end);
i32 rscpUtf16SwToUtf8Lax(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                         u8* target_end);
i32 rscpUtf32SwToUtf8(const u32** source, const u32* source_end, u8** target, u8* target_end);
// Callers rely on: unlike its native twin, this writes U+FFFD for a value above 0x7FFFFFFF.
i32 rscpUtf32SwToUtf8Prn(const u32** source, const u32* source_end, u8** target, u8* target_end);
i32 rscpUtf32SwToUtf8Lax(const u32** source, const u32* source_end, u8** target, u8* target_end);

i32 rscpUtf8ToUtf16Sw(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                      const VEM_UC* replacement, u32* replaced);
i32 rscpUtf8ToUtf32Sw(const u8** source, const u8* source_end, u32** target, u32* target_end,
                      const u32* replacement, u32* replaced);
// Raw is lenient.
i32 rscpUtf8ToUtf16SwRaw(const u8** source, const u8* source_end, VEM_UC** target,
                         VEM_UC* target_end);
i32 rscpUtf8ToUtf32SwRaw(const u8** source, const u8* source_end, u32** target, u32* target_end);

// ---- UCS-2: every unit is a character, and there is none above U+FFFF --------------------------
i32 rscpUcs2ToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end);
i32 rscpUcs2ToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end);
i32 rscpUcs2SwToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end);
i32 rscpUcs2SwToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                        u8* target_end);

i32 rscpUtf8ToUcs2(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                   const VEM_UC* replacement, u32* replaced);
i32 rscpUtf8ToUcs2Sw(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                     const VEM_UC* replacement, u32* replaced);
i32 rscpUtf8ToUcs2Raw(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end);
i32 rscpUtf8ToUcs2SwRaw(const u8** source, const u8* source_end, VEM_UC** target,
                        VEM_UC* target_end);
