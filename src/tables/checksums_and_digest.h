// checksums_and_digest.h
// Check values of types, the digest of logon data, and the scrambler of passwords in containers.
#pragma once

#include "platform/types.h"

// Two CRC-32 values over the same bytes. Both start as 0 and may be continued piece by piece.
void ox_Crc32Dual(const void* data, i32 length, u32* value_a, u32* value_b);
void update_crc32(const void* data, i32 length, u32* value_a);  // the first of them alone

// The library's own 160-bit digest, in 16 + extra_rounds rounds. It borrows the constants of SHA-1
// but gives other values; partners compute the same. Answers 0.
int ox_Sha1(const void* data, u32 length, u32 digest[5], u32 extra_rounds);

// Its steps. The bounds say at which rounds the next function and constant begin.
struct DigestBounds {
  u64 rounds;
  u64 end1, end2, end3;
};
DigestBounds digest_bounds(u32 extra_rounds);
u32 digest_constant(u64 round, const DigestBounds& bounds);
u32 digest_function(u64 round, u32 b, u32 c, u32 d, const DigestBounds& bounds);
// The word of a round, which takes the place of an older one: ask round by round.
u32 digest_word(u64 round, u32 words[16]);
void digest_round(u64 round, u32 words[16], const u32 before[5], u32 after[5],
                  const DigestBounds& bounds);
void digest_block(const u32 block[16], u32 state[5], const DigestBounds& bounds);
// Fills size bytes of words, most significant byte first: the data, the byte 0x80 and zeros.
void digest_pack(u32* words, u32 size, const void* data, u32 length);

// Hides bytes from a casual reader, in place; the same call brings them back. It protects nothing:
// secrets need a protected connection.
void ox_scramble(void* bytes, u32 length, u32 seed);
