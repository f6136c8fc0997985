// ascii_and_ebcdic.h
// Conversions between bytes and 16-bit units for text that is known to be plain: ASCII and one
// fixed EBCDIC code page. What has no counterpart becomes '#' unless a function says otherwise.
//
// A count below 1 converts nothing; counted conversions write no terminator, those of strings do.
// A target needs as many elements as are converted.
#pragma once

#include "platform/types.h"

// ---- ASCII -------------------------------------------------------------------------------------
// Bytes into units, each with its own value (0 to 255).
void rscpb7_bytes_to_u16(VEM_UC* output, const void* bytes, i32 n);
void rscpb7_str_to_u16(VEM_UC* output, const char* string);

// Units into bytes.
u8 rscpb7_u16_to_byte(VEM_UC unit);
void rscpb7_u16_to_bytes(void* output, const VEM_UC* units, i32 n);
void rscpb7_u16_str_to_bytes(char* output, const VEM_UC* string);

// No program's call leads here yet.
// Single characters with a count of those that became '#'; the count belongs to the process.
u8 rscpa7_byte_to_byte(u8 byte);
u8 rscpa7_u16_to_byte(VEM_UC unit);
u32 rscpa7_get_count();
void rscpa7_reset_count();

// No program's call leads here yet.
void rscpa7_str_to_u16(VEM_UC* output, const char* string);
void rscpa7_bytes_to_u16(VEM_UC* output, const void* bytes, i32 n);
// At most n bytes of the string, the terminator included when it comes within them. The number of
// units before the terminator.
i32 rscpa7_strn_to_u16(VEM_UC* output, const char* string, i32 n);

void rscpa7_u16_to_bytes(void* output, const VEM_UC* units, i32 n);
// With a replacement instead of '#', when it is ASCII itself.
void rscpa7_u16_str_to_bytes(char* output, const VEM_UC* string, VEM_UC replacement);
void rscpa7_u16_to_bytes_repl(void* output, const VEM_UC* units, i32 n, VEM_UC replacement);
// With a stop at the first unit that is not ASCII: 1 then, else 0.
i32 rscpa7_u16_str_to_bytes_chk(char* output, const VEM_UC* string);
i32 rscpa7_u16_to_bytes_chk(void* output, const VEM_UC* units, i32 n);

// ---- EBCDIC ------------------------------------------------------------------------------------
// The library has two tables. New code converts with this one: rscpc4_bytes_to_u16 and
// rscpc4_u16_to_bytes.
//
//   table                      code page  control characters        used for
//   rscpc4_ (here)             500        most keep their meaning   data of partners
//   DpHexCharE2A, DpHexCharA2E 273        blanks, but tab and LF    the text column of hex dumps
//
// They agree on the letters A to Z, a to z and the digits, but not on [ ] { } \ @ ~ and umlauts.
//
// The code page holds the units U+0000 to U+00FF.
// Callers rely on: control characters without an EBCDIC byte of their own, and the soft hyphen,
// become blanks in both directions.
VEM_UC rscpc4_byte_to_u16(u8 ebcdic);
bool rscpc4_byte_defined(u8 ebcdic);  // false for the byte 0 alone
u8 rscpc4_u16_to_byte(VEM_UC unit);
u8 rscpc4_latin1_to_ebcdic_byte(u8 byte);
u8 rscpc4_ascii_to_ebcdic_byte(u8 ascii);
u8 rscpc4_ebcdic_to_ascii_byte(u8 ebcdic);
// How many of these single characters became '#', in the whole process.
u32 rscpc4_get_count();
void rscpc4_reset_count();

void rscpc4_str_to_u16(VEM_UC* output, const char* ebcdic_string);
void rscpc4_bytes_to_u16(VEM_UC* output, const void* ebcdic, i32 n);

// No program's call leads here yet.
void rscpc4_u16_to_bytes(void* output, const VEM_UC* units, i32 n);
// With a replacement for units above U+00FF, when it is not above it itself.
void rscpc4_u16_str_to_bytes(char* output, const VEM_UC* string, VEM_UC replacement);
void rscpc4_u16_to_bytes_repl(void* output, const VEM_UC* units, i32 n, VEM_UC replacement);
// With a stop at the first unit above U+00FF: 1 then, else 0.
i32 rscpc4_u16_str_to_bytes_chk(char* output, const VEM_UC* string);
i32 rscpc4_u16_to_bytes_chk(void* output, const VEM_UC* units, i32 n);

// ASCII and EBCDIC bytes, in place.
void rscpc4_ascii_to_ebcdic(void* buffer, i32 n);
void rscpc4_ebcdic_to_ascii(void* buffer, i32 n);
