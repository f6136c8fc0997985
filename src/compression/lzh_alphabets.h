// lzh_alphabets.h
// The LZH format. It is DEFLATE (RFC 1951) with a window of 16 KiB and without stored blocks. In
// front of the first block stand a 2-bit count and so many bits of any value; behind the last one
// stands a zero byte.
#pragma once

#include <array>
#include <span>

#include "platform/types.h"

namespace compression {

constexpr u32 kWindowSize = 16384;
constexpr u32 kMinMatch = 3;
constexpr u32 kMaxMatch = 258;
constexpr u32 kMaxCodeBits = 15;

enum BlockType : u32 { kFixedBlock = 1, kDynamicBlock = 2 };

// Literals, the end of a block and the lengths of matches share one alphabet.
constexpr u32 kEndOfBlock = 256;
constexpr u32 kFirstLengthSymbol = 257;
constexpr u32 kLiteralSymbols = 286;
constexpr u32 kDistanceSymbols = 30;

// A symbol that stands for several values: the first, and how many bits tell which.
struct Range {
  u16 base;
  u8 extra_bits;
};

inline constexpr Range kLengthRanges[kLiteralSymbols - kFirstLengthSymbol] = {
    {3, 0},  {4, 0},  {5, 0},  {6, 0},   {7, 0},   {8, 0},   {9, 0},   {10, 0},  {11, 1}, {13, 1},
    {15, 1}, {17, 1}, {19, 2}, {23, 2},  {27, 2},  {31, 2},  {35, 3},  {43, 3},  {51, 3}, {59, 3},
    {67, 4}, {83, 4}, {99, 4}, {115, 4}, {131, 5}, {163, 5}, {195, 5}, {227, 5}, {258, 0}};

inline constexpr Range kDistanceRanges[kDistanceSymbols] = {
    {1, 0},     {2, 0},     {3, 0},     {4, 0},      {5, 1},      {7, 1},
    {9, 2},     {13, 2},    {17, 3},    {25, 3},     {33, 4},     {49, 4},
    {65, 5},    {97, 5},    {129, 6},   {193, 6},    {257, 7},    {385, 7},
    {513, 8},   {769, 8},   {1025, 9},  {1537, 9},   {2049, 10},  {3073, 10},
    {4097, 11}, {6145, 11}, {8193, 12}, {12289, 12}, {16385, 13}, {24577, 13}};

// The alphabet in which a dynamic block tells its code lengths: 0 to 15, and three kinds of runs.
constexpr u32 kHeaderSymbols = 19;
constexpr u32 kMaxHeaderCodeBits = 7;
enum RunSymbol : u32 { kRepeatLast = 16, kFewZeros = 17, kManyZeros = 18 };
inline constexpr Range kRunRanges[] = {{3, 2}, {3, 3}, {11, 7}};
inline constexpr u8 kHeaderOrder[kHeaderSymbols] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                    11, 4,  12, 3, 13, 2, 14, 1, 15};

// Each fixed code has two symbols more than its alphabet, which never occur.
inline constexpr auto kFixedLiteralLengths = [] {
  std::array<u8, kLiteralSymbols + 2> lengths{};
  for (u32 s = 0; s < lengths.size(); s++) lengths[s] = s < 144 ? 8 : s < 256 ? 9 : s < 280 ? 7 : 8;
  return lengths;
}();
inline constexpr auto kFixedDistanceLengths = [] {
  std::array<u8, kDistanceSymbols + 2> lengths{};
  lengths.fill(5);
  return lengths;
}();

constexpr u16 reverse_bits(u32 code, u32 length) {
  code = (code & 0x5555) << 1 | (code >> 1 & 0x5555);
  code = (code & 0x3333) << 2 | (code >> 2 & 0x3333);
  code = (code & 0x0F0F) << 4 | (code >> 4 & 0x0F0F);
  code = (code & 0x00FF) << 8 | code >> 8;
  return u16(code >> (16 - length));
}

// The canonical code of each symbol that has a length, with its first bit lowest. False when the
// lengths leave codes unused or ask for more than there are.
constexpr bool assign_codes(std::span<const u8> lengths, u16* codes) {
  u32 counts[kMaxCodeBits + 1] = {};
  for (const u8 length : lengths) counts[length]++;
  u32 next[kMaxCodeBits + 1] = {};
  for (u32 bits = 1; bits < kMaxCodeBits; bits++) next[bits + 1] = (next[bits] + counts[bits]) * 2;
  if (next[kMaxCodeBits] + counts[kMaxCodeBits] != 1u << kMaxCodeBits) return false;
  for (const u8 length : lengths) *codes++ = length != 0 ? reverse_bits(next[length]++, length) : 0;
  return true;
}

}  // namespace compression
