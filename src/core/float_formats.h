// float_formats.h
// A partner's floating-point numbers as doubles of this machine. All values are 8 bytes at any
// address; input and output may be the same. Each conversion answers its output.
#pragma once

#include "platform/types.h"

void* ox_flconv_from_ieee_be(void* native, const void* big_endian);
void* ox_flconv_to_ieee_be(void* big_endian, const void* native);

// From IBM's big-endian hexadecimal format; up to three bits that don't fit are dropped. Null, and
// nothing written, for a value that is not normalised.
void* ox_flconv_from_ibm(void* native, const void* ibm);

// The byte of a double that holds its sign.
i32 ox_flconv_byteorder();
// For the library's start. The compiler knows the order of the bytes, so nothing is left to do.
inline i32 ox_flconv_init() { return 1; }
