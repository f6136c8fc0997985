// byte_blocks.h
// No program's call leads here yet.
// Searches, translations and printable escapes over counted blocks of bytes.
#pragma once

#include "platform/types.h"

// First and last place of the m pattern bytes among the n buffer bytes, or null. An empty pattern
// is found at the start and at the end.
void* ox_memmem(const void* buffer, std::size_t n, const void* pattern, std::size_t m);
void* ox_memrmem(const void* buffer, std::size_t n, const void* pattern, std::size_t m);

// Number of leading bytes that are equal in both blocks, or that equal the value.
std::size_t ox_memeqlen(const void* a, const void* b, std::size_t n);
std::size_t ox_memspnBytes(const void* buffer, std::size_t n, u8 value);

void* ox_memcpynot(void* target, const void* source, std::size_t n);  // bitwise complement

// Each byte b becomes table[b], in place or into another block.
void memxlatBytes(void* buffer, std::size_t n, const u8 table[256]);
void memxlatcpyBytes(void* target, const void* source, std::size_t n, const u8 table[256]);

// Printable form between two '|', as 16-bit text: \0 for a zero, \x and hex digits for what is not
// printable (for bytes: all others). The output has size units, at least 2, and is always
// terminated; a text that does not fit ends before the first escape without room.
void ox_escapeBytes(VEM_UC* output, std::size_t size, const void* source, std::size_t bytes);
// The same for 16-bit text. An odd address or an odd number of bytes is shown as bytes.
void ox_escapeU16(VEM_UC* output, std::size_t size, const void* source, std::size_t bytes);
