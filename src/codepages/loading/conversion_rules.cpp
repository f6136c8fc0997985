#include "codepages/loading/conversion_rules.h"

#include <algorithm>

#include "codepages/cache/converter_cache.h"
#include "codepages/icon_characters.h"
#include "codepages/loading/character_walks.h"
#include "codepages/loading/range_rules.h"
#include "codepages/loading/shift_rules.h"
#include "text/digits.h"

namespace {

constexpr const VEM_UC* kTable = u"TCPSRULE";
constexpr u32 kFirstSupplementary = 0x10000;

// The kinds of rule segments that are not also the number of a TableRule.
constexpr u32 kOldShiftRule = 2;
constexpr u32 kLastIconSequenceRule = 46;

// The bytes of one character.
struct Code {
  void add_unit(u32 unit, u32 width, bool big_endian) {
    for (u32 i = 0; i < width; ++i)
      bytes[length++] = static_cast<u8>(unit >> 8 * (big_endian ? width - 1 - i : i));
  }
  u8 bytes[12];
  u32 length = 0;
};

Code utf8_code(u32 character, u32 length) {
  constexpr u8 kLeads[] = {0, 0, 0xC0, 0xE0, 0xF0};
  Code code;
  code.length = length;
  for (u32 i = length - 1; i > 0; --i, character >>= 6) code.bytes[i] = 0x80 | (character & 63);
  code.bytes[0] = static_cast<u8>(kLeads[length] | character);
  return code;
}

Code code_by_rule(u32 rule, u32 character) {
  Code code;
  switch (rule) {
    case kRuleU2h:
    case kRuleU2l:
      code.add_unit(character, 2, rule == kRuleU2h);
      return code;
    case kRuleU4h:
    case kRuleU4l:
      code.add_unit(character, 4, rule == kRuleU4h);
      return code;
    case kRuleU22h:
    case kRuleU22l:
      code.add_unit(0xD800 | (character - kFirstSupplementary) >> 10, 2, rule == kRuleU22h);
      code.add_unit(0xDC00 | (character & 0x3FF), 2, rule == kRuleU22h);
      return code;
    case kRuleU8_1:
      return utf8_code(character, 1);
    default:
      return utf8_code(character, rule - kRuleU8_2 + 2);
  }
}

u32 enter_input_rule(TableLoad& load, u32 rule, const Code& code, EntryMode mode)
    REQUIRES(converter_cache_lock) {
  return load.tally(rscpeir__enter_in_rule(load.input, kTable, load.copy, rule, 0, code.length,
                                           code.bytes, mode, true, kNoGroup));
}

u32 enter_output_rule(TableLoad& load, u32 character, u32 rule, u32 attribute = 0)
    REQUIRES(converter_cache_lock) {
  return load.tally(rscpeor__enter_out_rule(load.output, kTable, character, rule, attribute,
                                            kKeepFirst, load.copy));
}

// ---- Unicode forms ----

// How many consecutive characters, from a multiple of that number on, begin with the same two
// bytes.
u32 characters_alike_in_two_bytes(u32 rule) {
  switch (rule) {
    case kRuleU4h:
      return 0x10000;
    case kRuleU8_4:
      return 0x1000;
    case kRuleU22h:
    case kRuleU22l:
      return 0x400;
    case kRuleU8_3:
      return 0x40;
    default:
      return 1;
  }
}

bool decided_by_two_bytes(const T1Entry* root, const Code& code) REQUIRES(converter_cache_lock) {
  T1Entry entry = root[code.bytes[0]];
  if (entry.kind() == T1Entry::kLink)
    entry = rscpgcb_get_ccc_buffer()->t1(entry.table())[code.bytes[1]];
  return entry.kind() != T1Entry::kLink;
}

// Where one entry answers for a whole run of characters, the rest of the run is only counted.
u32 enter_range(TableLoad& load, u32 first, u32 last, u32 rule, EntryMode mode)
    REQUIRES(converter_cache_lock) {
  if (load.is_output()) return enter_output_rule_for_range(load, first, last, rule, 0);
  const u32 run = characters_alike_in_two_bytes(rule);
  for (u32 character = first; character <= last; ++character) {
    const Code code = code_by_rule(rule, character);
    if (const u32 result = enter_input_rule(load, rule, code, mode)) return result;
    if (run == 1 || character % run != 0 || !decided_by_two_bytes(load.input, code)) continue;
    character += run - 1;
    load.characters += run - 1;
  }
  return 0;
}

u32 enter_walk(TableLoad& load, u32 cursor, bool (*next)(u32*, u32*), u32 rule, EntryMode mode)
    REQUIRES(converter_cache_lock) {
  for (u32 character; next(&cursor, &character) && character < kFirstSupplementary;) {
    const u32 result = load.is_output()
                           ? enter_output_rule(load, character, rule)
                           : enter_input_rule(load, rule, code_by_rule(rule, character), mode);
    if (result != 0) return result;
  }
  return 0;
}

u32 enter_utf8(TableLoad& load, EntryMode mode) REQUIRES(converter_cache_lock) {
  const struct {
    u32 first, last, rule;
  } ranges[] = {{0x20, 0x7E, kRuleU8_1},
                {load.is_output() ? 0xA0u : 0x80u, 0x7FF, kRuleU8_2},
                {0x800, 0xFFFF, kRuleU8_3},
                {kFirstSupplementary, kHighestUnicodeCharacter, kRuleU8_4}};
  for (const auto& [first, last, rule] : ranges)
    if (const u32 result = enter_range(load, first, last, rule, mode)) return result;
  return 0;
}

u32 enter_unicode_form(TableLoad& load, u32 rule, EntryMode mode) REQUIRES(converter_cache_lock) {
  if (rule == kRuleU8_1) return enter_utf8(load, mode);
  if (rule == kRuleU2h || rule == kRuleU2l)
    return enter_walk(load, rscpi2f__iter_u2_first(), rscpi2n__iter_u2_next, rule, mode);

  const u32 result =
      rule == kRuleU4h || rule == kRuleU4l
          ? enter_walk(load, rscpi4i__iter_u4_init(), rscpi4n__iter_u4_next, rule, mode)
          : enter_walk(load, rscpi6i__iter_u6_init(), rscpi6n__iter_u6_next,
                       rule == kRuleU22h ? kRuleU2h : kRuleU2l, mode);
  if (result != 0) return result;
  return enter_range(load, kFirstSupplementary, kHighestUnicodeCharacter, rule, mode);
}

// ---- Icons ----

Code icon_code(u32 rule, const VEM_UC* id) {
  Code code;
  if (rule == kRuleUIcon8) {
    code = utf8_code(icon_intro(), 3);
    for (const VEM_UC unit : {id[0], id[1]}) code.add_unit(unit, 1, true);
    return code;
  }
  const u32 width = rule == kRuleUIconh || rule == kRuleUIconl ? 2 : 4;
  for (const VEM_UC unit : {icon_intro(), id[0], id[1]})
    code.add_unit(unit, width, rule == kRuleUIconh || rule == kRuleUIconH);
  return code;
}

u32 enter_unicode_icons(TableLoad& load, u32 rule, EntryMode mode) REQUIRES(converter_cache_lock) {
  IconWalk walk{};
  rscpiei__icon_enum_init(&walk, 0);
  VEM_UC id[2];
  for (u32 icon; rscpien__icon_enum_next(&walk, &icon, id);) {
    const u32 result = load.is_output() ? enter_output_rule(load, icon, rule)
                                        : enter_input_rule(load, rule, icon_code(rule, id), mode);
    if (result != 0) return result;
  }
  return 0;
}

// An icon's prefix may be a character too; it is read as an icon only where input entries replace.
u32 enter_icon_sequences(TableLoad& load, u16 form, const RuleAttributes& attributes,
                         EntryMode mode) REQUIRES(converter_cache_lock) {
  const std::u16string_view prefix = attributes.first(), suffix = attributes.second();
  IconSequenceWalk walk{};
  rscpisi__icon_seq_init(&walk, 0, form, prefix.data(), static_cast<i32>(prefix.size()),
                         suffix.data(), static_cast<i32>(suffix.size()));
  if (load.is_output()) mode = kKeepFirst;
  u8 code[30];
  i32 length;
  for (u32 icon; rscpisn__icon_seq_next(&walk, &icon, code, sizeof code, &length);)
    if (const u32 result = load.tally(load.enter_code(kTable, icon, length, code, mode)))
      return result;
  return 0;
}

u32 hex_number(std::u16string_view text) { return take_hex_number(&text, 8); }

// It ends at the first character that has an entry.
u32 enter_dropped_range(TableLoad& load, const RuleAttributes& attributes)
    REQUIRES(converter_cache_lock) {
  const std::u16string_view from = attributes.first(), to = attributes.second();
  u32 first, last;
  rscpdlhx__parse_two_hex(from.data(), from.size(), to.data(), to.size(), &first, &last);
  for (u32 character = first; character <= last; ++character) {
    const u32 answer = rscpeor__enter_out_rule(load.output, kTable, character, kRuleDrop, 0,
                                               kKeepFirst, load.copy);
    const u32 result = load.tally(answer);
    if (answer != 0) return result;
  }
  return 0;
}

}  // namespace

template <typename Text>
void RuleAttributes::join(Text first, Text second) {
  VEM_UC* const middle = std::ranges::copy(first.substr(0, kLongest), units_).out;
  first_length_ = middle - units_;
  length_ = std::ranges::copy(second.substr(0, kLongest), middle).out - units_;
}

RuleAttributes::RuleAttributes(const SegmentRule& rule) { join(rule.attr1, rule.attr2); }

RuleAttributes::RuleAttributes(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2) {
  join<std::u16string_view>({attr1, length1}, {attr2, length2});
}

u32 enter_output_rule_for_range(TableLoad& load, u32 first, u32 last, u32 rule, u32 attribute) {
  last = std::min(last, rscpgcb_get_ccc_buffer()->max_enhanced_uchar - 1);
  for (u32 character = first; character <= last; ++character) {
    T2Entry& block = load.output[character / kT3Characters];
    const bool whole = character % kT3Characters == 0 && last - character >= kT3Characters - 1;
    if (whole && !block.is_table()) {
      if (!block.is_rule()) block = T2Entry::by_rule(rule, attribute);
      character += kT3Characters - 1;
      load.characters += kT3Characters;
    } else if (const u32 result = enter_output_rule(load, character, rule, attribute)) {
      return result;
    }
  }
  return 0;
}

u32 load_rule(TableLoad& load, u32 kind, const RuleAttributes& attributes, EntryMode mode) {
  if (kind == kOldShiftRule || kind == kRuleShiftedDouble || kind == kRuleShiftedSingle)
    return enter_shift_rule(load, attributes, mode);
  return load_unshifted_rule(load, kind, attributes, mode);
}

u32 load_unshifted_rule(TableLoad& load, u32 kind, const RuleAttributes& attributes,
                        EntryMode mode) {
  if (kind == kRuleRange) return enter_range_rule(load, attributes, mode);
  if (kind == kRuleDrop) return load.is_output() ? enter_dropped_range(load, attributes) : 0;

  // A variant with own characters starts as a copy of one that has the Unicode form already.
  if ((load.kind & kWithOwnCharacters) == 0)
    return kind >= kRuleU2h && kind <= kRuleU22l ? enter_unicode_form(load, kind, mode) : 0;
  if (kind >= kIconA && kind <= kLastIconSequenceRule)
    return enter_icon_sequences(load, static_cast<u16>(kind), attributes, mode);
  if (kind >= kRuleUIconh && kind <= kRuleUIconL) return enter_unicode_icons(load, kind, mode);
  return 0;
}

void rscpdlhx__parse_two_hex(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2,
                             u32* first, u32* second) {
  *first = hex_number({attr1, length1});
  *second = hex_number({attr2, length2});
}

u32 rscpdlhu__hex_of_u_notation(const VEM_UC* text, u32 length) {
  const std::u16string_view notation(text, length);
  return hex_number(notation.substr(notation.starts_with(u"U+") ? 2 : 0));
}
