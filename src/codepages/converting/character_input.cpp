#include "codepages/converting/character_input.h"

#include <algorithm>
#include <optional>

#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/output_codes.h"
#include "codepages/icon_characters.h"
#include "codepages/loading/internal_characters.h"
#include "text/formatted_text.h"
#include "text/utf8_units.h"

namespace {

using enum InputCharacter::Kind;

constexpr InputCharacter kCutOff = {kCut};
constexpr u32 kBlanksKeepWidth = 2;  // of the option mbc_copy

// ---- Rules -------------------------------------------------------------------------------------

InputCharacter unit_at(const u8* in, std::size_t rest, u32 width, bool big_endian) {
  if (rest < width) return kCutOff;
  u32 value = 0;
  for (u32 i = 0; i < width; i++) value = value << 8 | in[big_endian ? i : width - 1 - i];
  return {kValue, width, value};
}

// Without its partner a surrogate is a character by itself.
InputCharacter surrogate_pair(const u8* in, std::size_t rest, bool big_endian) {
  const InputCharacter high = unit_at(in, rest, 2, big_endian);
  if (!is_high_surrogate(high.value)) return high;
  if (rest < 4) return kCutOff;
  const u32 low = read_unit(in + 2, big_endian);
  if (!is_low_surrogate(low)) return high;
  return {kValue, 4, joined_surrogates(high.value, low)};
}

InputCharacter utf8_form(const u8* in, std::size_t rest, u32 length) {
  if (rest < length) return kCutOff;
  u32 value = in[0] & 0x7F >> length;
  for (u32 i = 1; i < length; i++) {
    if ((in[i] & 0xC0) != 0x80) return {kBroken, i + 1};
    value = value << 6 | (in[i] & 0x3F);
  }
  return {kValue, length, value};
}

// Without an identifier behind it the intro is a character by itself.
InputCharacter icon(const u8* in, std::size_t rest, u32 rule) {
  const u32 width = rule == kRuleUIcon8 ? 1 : rule < kRuleUIcon8 ? 2 : 4;
  const bool big_endian = rule == kRuleUIconh || rule == kRuleUIconH;
  const InputCharacter intro =
      width == 1 ? utf8_form(in, rest, 3) : unit_at(in, rest, width, big_endian);
  if (intro.value != icon_intro()) return intro;
  u32 id[] = {'0', '0'};
  std::size_t length = intro.length;
  for (u32& unit : id) {
    const InputCharacter next = unit_at(in + length, rest - length, width, big_endian);
    if (next.kind == kCut) return kCutOff;
    unit = next.value;
    length += width;
    if (icon_of(id[0], id[1]) == 0) return intro;
  }
  return {kValue, length, icon_of(id[0], id[1])};
}

InputCharacter by_rule(Conversion& c, T1Entry entry, std::size_t walked) {
  const u32 rule = entry.rule();
  switch (rule) {
    case kRuleU2h:
    case kRuleU2l:
      return unit_at(c.in, c.rest(), 2, rule == kRuleU2h);
    case kRuleU4h:
    case kRuleU4l:
      return unit_at(c.in, c.rest(), 4, rule == kRuleU4h);
    case kRuleU22h:
    case kRuleU22l:
      return surrogate_pair(c.in, c.rest(), rule == kRuleU22h);
    case kRuleU8_1:
      return {kValue, 1, *c.in & 0x7Fu};
    case kRuleU8_2:
    case kRuleU8_3:
    case kRuleU8_4:
      return utf8_form(c.in, c.rest(), 2 + rule - kRuleU8_2);
    case kRuleRange: {
      const RangeRule& range = c.image->range_rules[entry.attribute()];
      if (c.rest() < range.seqLg) return kCutOff;
      u32 value = 0;
      if (rscpird__in_range(range, &value, c.in, c.rest()) != 0) return {kBroken, walked};
      return {kValue, range.seqLg, value};
    }
    case kRuleSwitchState:
      c.obj.iso2022.in_last_2022_used = entry.attribute();
      return {kNothing, walked};
  }
  if (rule >= kRuleUIconh && rule <= kRuleUIconL) return icon(c.in, c.rest(), rule);
  return {kImpossible, walked, rule};
}

InputCharacter by_entry(Conversion& c, T1Entry entry, std::size_t walked) {
  const auto found = [&](InputCharacter::Kind kind) {
    const std::size_t length = entry.length() != 0 ? entry.length() : walked;
    return length <= c.rest() ? InputCharacter{kind, length, entry.character()} : kCutOff;
  };
  switch (entry.kind()) {
    case T1Entry::kCode:
      return found(kValue);
    case T1Entry::kOneByte:
      return found(kOneByte);
    case T1Entry::kTwoBytes:
      return found(kTwoBytes);
    case T1Entry::kRule:
      return by_rule(c, entry, walked);
    default:
      return {kBroken, walked};
  }
}

// None while the character goes on.
std::optional<InputCharacter> read_byte(Conversion& c, TableWalk& walk) {
  const T1Entry entry = c.image->t1(walk.table)[c.in[walk.walked++]];
  if (entry.kind() != T1Entry::kLink) return by_entry(c, entry, walk.walked);
  if (entry.table() == walk.start_table) return InputCharacter{kNothing, walk.walked};
  walk.table = entry.table();
  return {};
}

// ---- Policies ----------------------------------------------------------------------------------

std::size_t broken_piece(const Conversion& c, std::size_t read, std::size_t broken_length) {
  const std::size_t length = read > broken_length ? read - 1 : broken_length;
  return std::clamp<std::size_t>(length, 1, c.rest());
}

Verdict convert_value(Conversion& c, const InputCharacter& character) {
  bool missing = false;
  const Verdict verdict = write_code(c, character.value, &missing);
  if (verdict != Verdict::kNotConvertible) return c.consume(character.length, verdict);
  if (!missing) return c.not_convertible(character.length);
  if (c.obj.method == VEMCCM_tab_mbcopy && character.length >= 2) {
    return c.copy_unchanged(character.length);
  }
  return replace_piece(c, character.length);
}

}  // namespace

InputCharacter read_character(Conversion& c, u32 start_table, bool shorter_at_end) {
  TableWalk walk = {start_table};
  while (walk.walked < c.rest()) {
    if (const std::optional<InputCharacter> character = read_byte(c, walk)) return *character;
  }
  const T1Entry at_end = c.image->t1(walk.table)[kT1EndOfInput];
  if (!shorter_at_end || at_end.kind() != T1Entry::kCode) return kCutOff;
  return by_entry(c, at_end, walk.walked);
}

Verdict convert_character(Conversion& c, const InputCharacter& character,
                          std::size_t broken_length) {
  const u8 bytes[] = {static_cast<u8>(character.value >> 8), static_cast<u8>(character.value)};
  switch (character.kind) {
    case kValue:
      return convert_value(c, character);
    case kOneByte:
      return c.consume(character.length, c.write(bytes + 1, 1));
    case kTwoBytes:
      return c.consume(character.length, c.write(bytes, 2));
    case kNothing:
      return c.consume(character.length);
    case kBroken:
      // The rest of the piece is yet to come, and would be taken for the start of a character.
      if (c.obj.broken == BROKEN_RESTARTABLE && c.rest() < broken_length) return Verdict::kPartial;
      return replace_piece(c, broken_piece(c, character.length, broken_length));
    case kCut:
      return Verdict::kPartial;
    default:
      return impossible_rule(c, character.value);
  }
}

Verdict convert_through_tables(Conversion& c) {
  return convert_character(c, read_character(c, c.obj.in_no), c.obj.in_space.length);
}

Verdict rscpmcs__mb_char_step(Conversion& c, TableWalk& walk, std::size_t broken_length) {
  if (walk.walked == c.rest()) return Verdict::kPartial;
  const std::optional<InputCharacter> character = read_byte(c, walk);
  if (!character) return Verdict::kDone;
  walk = {walk.start_table};
  if (character->kind != kBroken) return convert_character(c, *character, broken_length);
  return replace_keeping_width(c, broken_piece(c, character->length, broken_length));
}

Verdict rscpmcl__mb_char_loop(Conversion& c, u32 start_table, std::size_t broken_length) {
  if (c.rest() == 0) return Verdict::kDone;
  for (TableWalk walk = {start_table};;) {
    const Verdict verdict = rscpmcs__mb_char_step(c, walk, broken_length);
    if (verdict != Verdict::kDone || walk.table == start_table) return verdict;
  }
}

Verdict replace_piece(Conversion& c, std::size_t length) {
  if (c.obj.use_c_subst) return c.consume(length, write_substitute(c));
  if (c.obj.use_1_copy) return c.counted(c.copy_unchanged(length));
  return c.not_convertible(length);
}

Verdict replace_keeping_width(Conversion& c, std::size_t length) {
  const std::size_t unit = c.obj.in_space.length;
  if (!c.obj.use_c_subst || c.image->mbc_copy != kBlanksKeepWidth || unit == 0) {
    return replace_piece(c, length);
  }
  u8* const before = c.out;
  Verdict verdict = write_substitute(c);
  for (std::size_t i = 1; i < length / unit && verdict == Verdict::kDone; i++) {
    verdict = verdict_of(c, encode_internal_number(c, kInternalBlank));
  }
  if (verdict != Verdict::kDone) c.out = before;
  return c.consume(length, verdict);
}

u32 table_of_shift_state(Conversion& c, i32 location) {
  const u32 state = c.obj.iso2022.in_last_2022_used;
  const T1Entry entry = c.image->t1(c.obj.in_no)[state];
  if (entry.kind() == T1Entry::kLink) return entry.table();
  c.fail(report_fault(kConverterModule, kTolerateAll,
                      {RSCPEINTERN, location, u"???", u"T1 not prepared for ISO-2022 status",
                       u"JIS? &", FaultText(u"%d", state)}));
  return 0;
}

u32 icon_of(u32 first, u32 second) {
  if (first > 0xFF || second > 0xFF) return 0;
  return rscpicon_id_to_char(static_cast<u8>(first), static_cast<u8>(second));
}

u32 rscpird__in_range(const RangeRule& range, u32* character, const u8* in, std::size_t available) {
  if (range.seqLg < 1 || range.seqLg > std::size(range.positions)) return 5;
  if (available < range.seqLg) return 1;
  u32 value = range.uidFirst;
  for (u32 i = 0; i < range.seqLg; i++) {
    const RangeRule::Position& position = range.positions[i];
    if (in[i] < position.minV || in[i] > position.maxV) return 1;
    value += (in[i] - position.minV) * position.weight;
  }
  if (static_cast<i32>(value) < static_cast<i32>(range.first)) return 3;
  if (value > range.last) return 4;
  *character = value;
  return 0;
}

void rscphdx__hex_dump(VEM_UC* text, const u8* bytes, std::size_t length) {
  constexpr std::size_t kMostShown = 10;
  text += sprintfU16(text, u"len=%d", static_cast<int>(length));
  if (rscptd_thread_data()->hide_data) return;
  text += sprintfU16(text, u",data=");
  for (std::size_t i = 0; i < std::min(length, kMostShown); i++) {
    text += sprintfU16(text, u"%02x", bytes[i]);
  }
}

FaultText hex_dump(const u8* bytes, std::size_t length) {
  VEM_UC text[kHexDumpRoom];
  rscphdx__hex_dump(text, bytes, length);
  return FaultText(u"%s", text);
}
