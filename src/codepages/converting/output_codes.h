// output_codes.h
// From a character to its bytes in the output page: the walk through T2 and T3, and the rules that
// compute bytes. Every method that has an output table ends here.
#pragma once

#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/held_tables.h"

constexpr u32 kShiftPairs = 10;

// Holds the object's output tables, after looking them up if they are missing or stale.
u32 hold_output_tables(rscpCObj_t& obj, HeldTables& tables);

// The entry of a character up to the image's highest; a rule for its whole block counts as its own.
inline T3Entry output_entry(const CacheImage& image, const T2Entry* root, u32 character) {
  const T2Entry block = root[character / kT3Characters];
  if (block.is_table()) [[likely]]
    return image.t3(block.table())[character % kT3Characters];
  return block.is_rule() ? T3Entry::by_rule(block.rule(), block.attribute()) : T3Entry{};
}

constexpr bool is_short_code(T3Entry entry) { return entry.length() - 1 < 2; }

// The usual codes, of one or two bytes, into room for two. Answers the length; 0 for other entries.
inline u32 write_short_code(T3Entry entry, u32 character, u8* out) {
  const u32 length = entry.length();
  if (is_short_code(entry)) [[likely]] {
    out[length - 1] = entry.byte(1);  // no branch, and nothing behind a single byte is touched
    out[0] = entry.byte(0);
    return length;
  }
  const bool little_endian = entry == T3Entry::by_rule(kRuleU2l, 0);
  if (!little_endian && entry != T3Entry::by_rule(kRuleU2h, 0)) return 0;
  out[little_endian ? 0 : 1] = static_cast<u8>(character);
  out[little_endian ? 1 : 0] = static_cast<u8>(character >> 8);
  return 2;
}

// Writes the character's code, or does what the drop policy says; nothing is reported. With
// kNotConvertible, *missing tells whether the miss policy may step in.
Verdict write_code(Conversion& c, u32 character, bool* missing);

// The same with the substitute for a missing character, if the object asks for it, and with
// reports. Answers 0, 32 or 2048.
u32 encode_character(Conversion& c, u32 character);
u32 encode_internal_number(Conversion& c, u16 vemchar);

// Two of write_code's cases: the drop policy, and a code of `width` bytes inside a shift pair.
Verdict drop_character(Conversion& c, u32 character, bool* missing);
Verdict write_shifted(Conversion& c, u32 pair_number, u32 value, u32 width);

// Such a result as a verdict.
Verdict verdict_of(Conversion& c, u32 result);

// Writes and counts the substitute. Also serves the methods that hold no image.
Verdict write_substitute(Conversion& c);

// ---- Rules that need no object -----------------------------------------------------------------

// An icon by one of the rules kRuleUIconh to kRuleUIconL. With *full nothing is written.
void rscpoic__out_icon_seq(u32 character, u32 rule, u16 attribute, u8** out, u8* out_end,
                           bool* full);

enum RangeOutcome : u32 { kInRange, kRangeNoRoom, kBelowRange, kAboveRange, kBadRangeLength };
RangeOutcome rscpore__out_range(const RangeRule& range, u32 character, u8* out, u32* length,
                                std::size_t room);
