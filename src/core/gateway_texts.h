// gateway_texts.h
// Conversions in place, for the texts that a gateway reads and writes in EBCDIC.
#pragma once

#include "platform/types.h"

// Both answer the length of the result in bytes. Only the low 16 bits of the given length count. A
// text that cannot be converted is replaced by as much of a message as fits.
u32 ox_tosys_from_ebcdic(void* buffer, u32 length, u16 room);  // into UTF-16
u32 ox_toebcdic_from_sys(void* buffer, u32 length);            // from code page 1100

// Between any two pages of one character size; '#' stands for what the target lacks, and a missing
// source page is 1100. Answers 0, or the ConversionCode of a failure, which without error_key is a
// runtime error.
u32 ox_zopcnvc(void* text, u16 length, const VEM_UC* to_page, const VEM_UC* from_page,
               const VEM_UC** error_key);
