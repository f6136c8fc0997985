// table_entries.h
// The entries of the convert tables. Input: a chain of T1s, one for each byte of a character.
// Output: a T2 by character / 128, then a T3 by character % 128. Zero is "not convertible".
#pragma once

#include "platform/types.h"

constexpr u32 kT1Size = 1032;       // T1 number n lies at offset n * kT1Size
constexpr u32 kT3Size = 516;        // and T3 number n at n * kT3Size
constexpr u32 kT1EndOfInput = 256;  // the entry for input that ends after the bytes read so far
constexpr u32 kT3Characters = 128;
constexpr u32 kLongestCode = 126;

// How a character is computed from its bytes, or its bytes from the character.
enum TableRule : u32 {
  kRuleU2h = 10,   // UCS-2, most significant byte first
  kRuleU4h = 11,   // UCS-4
  kRuleU8_1 = 12,  // UTF-8 of one byte
  kRuleU22h = 13,  // a surrogate pair
  kRuleU2l = 14,   // the same, least significant byte first
  kRuleU4l = 15,
  kRuleU22l = 16,
  kRuleU8_2 = 50,
  kRuleU8_3 = 51,
  kRuleU8_4 = 52,
  kRuleUIconh = 53,  // an icon as three characters: in UTF-16,
  kRuleUIconl = 54,
  kRuleUIcon8 = 55,  // in UTF-8,
  kRuleUIconH = 56,  // and in UTF-32
  kRuleUIconL = 57,
  kRuleShiftedDouble = 58,  // output: + shift pair 0..9; the attribute is the code
  kRuleRange = 68,          // the attribute is the index of a RangeRule
  kRuleSwitchState = 71,    // input: the attribute is the new shift state
  kRuleDrop = 72,           // output
  kRuleShiftedSingle = 73,  // output: + shift pair 0..9; the attribute is the code
};

struct T1Entry {
  enum Kind : u32 { kEmpty, kCode, kLink, kRule, kOneByte, kTwoBytes };
  static constexpr u32 kLongestStated = 31;

  u32 bits;

  constexpr Kind kind() const { return static_cast<Kind>(bits >> 29); }
  // Of the whole character; 0: as many bytes as were walked.
  constexpr u32 length() const { return bits >> 24 & kLongestStated; }
  constexpr u32 character() const { return bits & 0xFFFFFF; }               // kCode
  constexpr u32 table() const { return bits & 0xFFFFFF; }                   // kLink
  constexpr u32 rule() const { return bits & 0x1FFF; }                      // kRule
  constexpr u32 attribute() const { return bits >> 13 & 15; }               // kRule
  constexpr u8 first_of_two() const { return static_cast<u8>(bits >> 8); }  // kTwoBytes
  constexpr u8 last_byte() const { return static_cast<u8>(bits); }          // kOneByte, kTwoBytes
  constexpr bool operator==(const T1Entry&) const = default;

  static constexpr T1Entry make(Kind kind, u32 length, u32 value) {
    return {kind << 29 | (length & kLongestStated) << 24 | (value & 0xFFFFFF)};
  }
  static constexpr T1Entry code(u32 character, u32 length = 0) {
    return make(kCode, length, character);
  }
  static constexpr T1Entry link(u32 table) { return make(kLink, 0, table); }
  static constexpr T1Entry by_rule(u32 rule, u32 attribute, u32 length) {
    return make(kRule, length, (attribute & 15) << 13 | (rule & 0x1FFF));
  }
  // Only in shortcuts: the output itself.
  static constexpr T1Entry one_byte(u8 byte, u32 length) { return make(kOneByte, length, byte); }
  static constexpr T1Entry two_bytes(u8 first, u8 second, u32 length) {
    return make(kTwoBytes, length, first << 8 | second);
  }
};

struct T2Entry {
  static constexpr u32 kHighestAttribute = 63;

  u16 bits;

  constexpr bool is_table() const { return bits >= 0x8000; }
  constexpr bool is_rule() const { return bits >> 13 == 2; }  // one for all 128 characters
  constexpr u32 table() const { return bits & 0x7FFF; }
  constexpr u32 rule() const { return bits & 127; }
  constexpr u32 attribute() const { return bits >> 7 & kHighestAttribute; }

  static constexpr T2Entry link(u32 table) { return {static_cast<u16>(0x8000 | table)}; }
  static constexpr T2Entry by_rule(u32 rule, u32 attribute) {
    return {static_cast<u16>(0x4000 | attribute << 7 | rule)};
  }
};

struct T3Entry {
  static constexpr u32 kLongestInline = 3;

  u32 bits;

  constexpr bool is_rule() const { return bits >> 31 != 0; }
  constexpr u32 rule() const { return bits & 127; }
  constexpr u32 attribute() const { return bits >> 8 & 0xFFFF; }
  // Of the code; 0: there is none. A rule gives 128.
  constexpr u32 length() const { return bits >> 24; }
  constexpr u8 byte(u32 index) const { return static_cast<u8>(bits >> (16 - 8 * index)); }
  constexpr u32 long_code() const { return bits & 0xFFFFFF; }  // offset of a code not inline
  constexpr bool operator==(const T3Entry&) const = default;

  static constexpr T3Entry code(u32 length, const u8* bytes) {
    u32 bits = length << 24;
    for (u32 i = 0; i < length; ++i) bits |= bytes[i] << (16 - 8 * i);
    return {bits};
  }
  static constexpr T3Entry code_at(u32 length, u32 offset) { return {length << 24 | offset}; }
  static constexpr T3Entry by_rule(u32 rule, u32 attribute) {
    return {1u << 31 | (attribute & 0xFFFF) << 8 | (rule & 127)};
  }
};
