// checksums_and_digest.h
// Check values of types, the digest of logon data, and the scrambler of passwords in containers.
#pragma once

#include "platform/types.h"

// Two CRC-32 values over the same bytes. Both start as 0 and may be continued piece by piece.
void ox_Crc32Dual(const void* data, i32 length, u32* value_a, u32* value_b);
void update_crc32(const void* data, i32 length, u32* value_a);  // the first of them alone

// The library's own 160-bit digest, in 16 + extra_rounds rounds. Answers 0. Callers rely on: it
// borrows the constants of SHA-1 but gives other values, and partners compute the same.
int ox_Sha1(const void* data, u32 length, u32 digest[5], u32 extra_rounds);

// Hides bytes from a casual reader, in place; the same call brings them back. It protects nothing:
// secrets need a protected connection.
void ox_scramble(void* bytes, u32 length, u32 seed);
