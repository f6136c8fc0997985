// text16.h
// Memory and string functions over 16-bit units. Counts are in units unless the name says Bytes.
// As in the C library, a search answers a pointer without const into the given text.
#pragma once

#include "platform/types.h"

// A count that came with a sign; one below 0 counts nothing.
constexpr std::size_t count_of(i32 n) { return n < 0 ? 0 : static_cast<std::size_t>(n); }

VEM_UC* memsetU16(VEM_UC* buffer, VEM_UC value, std::size_t n);
// 0 when all n units are equal, else the difference of the first pair that is not.
int memcmpU16(const VEM_UC* a, const VEM_UC* b, std::size_t n);
VEM_UC* memchrU16(const VEM_UC* buffer, VEM_UC value, std::size_t n);  // null: not there
VEM_UC* memcpyU16(VEM_UC* target, const VEM_UC* source, std::size_t n);
// First place of the m pattern units among the n buffer units, or null.
VEM_UC* memmemU16(const VEM_UC* buffer, std::size_t n, const VEM_UC* pattern, std::size_t m);
// Number of leading units that equal the value.
std::size_t ox_memspnU16(const VEM_UC* buffer, std::size_t n, VEM_UC value);

// Memory of the C library, released with free; null when there is none.
VEM_UC* mallocU16(std::size_t n);
VEM_UC* reallocU16(VEM_UC* buffer, std::size_t n);
VEM_UC* callocU16(std::size_t count, std::size_t n);  // count * n units, all 0

// No program's call leads here yet.
// Copies into a target of the given size: 0, or ERANGE with the whole target cleared when the
// source does not fit. The move forms allow the areas to overlap.
int memcpy_sU16(VEM_UC* target, std::size_t target_size, const VEM_UC* source, std::size_t n);
int memmove_sU16(VEM_UC* target, std::size_t target_size, const VEM_UC* source, std::size_t n);
int memcpy_sBytes(void* target, std::size_t target_size, const void* source, std::size_t n);
int memmove_sBytes(void* target, std::size_t target_size, const void* source, std::size_t n);

std::size_t strlenU16(const VEM_UC* string);
// Copies the string and, where it still fits into n units, its terminator; the number copied.
std::size_t strncpyLenU16(VEM_UC* target, const VEM_UC* source, std::size_t n);
// Last place of the pattern in the string, or null. An empty pattern is found at the end.
VEM_UC* ox_strrstrU16(const VEM_UC* string, const VEM_UC* pattern);

// Turn underscores into blanks in place, all of them or those at the end; the string.
VEM_UC* underscore2blankU16(VEM_UC* string);
VEM_UC* trailunderscore2blankU16(VEM_UC* string);
