#include "codepages/converting/output_codes.h"

#include <algorithm>
#include <span>

#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/host_hooks.h"
#include "codepages/icon_characters.h"
#include "codepages/loading/internal_characters.h"
#include "text/utf8_units.h"

namespace {

// The bytes that a rule computes.
class Code {
 public:
  Code& unit(u32 value, u32 width, bool big_endian) {
    for (u32 i = 0; i < width; i++) {
      bytes_[length_++] = static_cast<u8>(value >> 8 * (big_endian ? width - 1 - i : i));
    }
    return *this;
  }
  Code& byte(u32 value) { return unit(value, 1, true); }
  Code& bytes(const u8* first, u32 count) {
    std::copy_n(first, count, bytes_ + length_);
    length_ += count;
    return *this;
  }
  Code& utf8(u32 value, u32 length) {
    byte((0xF00 >> length) | value >> 6 * (length - 1));
    while (--length != 0) byte(0x80 | (value >> 6 * (length - 1) & 0x3F));
    return *this;
  }
  Code& surrogates(i32 value, bool big_endian) {
    return unit(high_surrogate(value), 2, big_endian).unit(low_surrogate(value), 2, big_endian);
  }
  std::span<const u8> all() const { return {bytes_, length_}; }
  Verdict write(Conversion& c) const { return c.write(bytes_, length_); }

 private:
  u8 bytes_[2 * ShiftPair::kLongest + 2];
  u32 length_ = 0;
};

Code icon_code(u32 character, u32 rule) {
  const IconForm form = rscpicon_char_to_id(character);
  Code code;
  if (rule == kRuleUIcon8) {
    code.utf8(icon_intro(), 3).byte(form.bytes[3]).byte(form.bytes[5]);
  } else {
    const u32 width = rule == kRuleUIconh || rule == kRuleUIconl ? 2 : 4;
    for (u32 i = 0; i < form.length; i += 2) {
      code.unit(read_unit(form.bytes + i, true), width, rule == kRuleUIconh || rule == kRuleUIconH);
    }
  }
  return code;
}

Verdict write_in_range(Conversion& c, u32 character, u32 index) {
  if (index >= CacheImage::kMaxRangeRules) return impossible_rule(c, kRuleRange);
  u8 bytes[4];
  u32 length = 0;
  const RangeOutcome outcome =
      rscpore__out_range(c.image->range_rules[index], character, bytes, &length, sizeof bytes);
  return outcome == kInRange ? c.write(bytes, length) : Verdict::kNotConvertible;
}

Verdict write_by_rule(Conversion& c, u32 character, u32 rule, u32 attribute) {
  switch (rule) {
    case kRuleU2h:
    case kRuleU2l:
      return Code().unit(character, 2, rule == kRuleU2h).write(c);
    case kRuleU4h:
    case kRuleU4l:
      return Code().unit(character, 4, rule == kRuleU4h).write(c);
    case kRuleU22h:
    case kRuleU22l:
      return Code().surrogates(static_cast<i32>(character), rule == kRuleU22h).write(c);
    case kRuleU8_1:
      return Code().byte(character & 0x7F).write(c);
    case kRuleU8_2:
    case kRuleU8_3:
    case kRuleU8_4:
      return Code().utf8(character, 2 + rule - kRuleU8_2).write(c);
    case kRuleRange:
      return write_in_range(c, character, attribute);
  }
  if (rule >= kRuleUIconh && rule <= kRuleUIconL) return icon_code(character, rule).write(c);
  if (rule - kRuleShiftedDouble < kShiftPairs) {
    return write_shifted(c, rule - kRuleShiftedDouble, attribute, 2);
  }
  if (rule - kRuleShiftedSingle < kShiftPairs) {
    return write_shifted(c, rule - kRuleShiftedSingle, attribute, 1);
  }
  return impossible_rule(c, rule);
}

u32 report(u32 code, i32 location, const VEM_UC* id, const VEM_UC* text,
           std::u16string_view parameter1, std::u16string_view parameter2 = {}) {
  return report_fault(kConverterModule, kTolerateAll,
                      {code, location, id, text, parameter1, parameter2});
}

// A parameter that would show converted text is left out for a secret.
FaultText unless_secret(const VEM_UC* format, u32 character, u32 more = 0) {
  return FaultText(rscptd_thread_data()->hide_data ? u"" : format, character, more);
}

}  // namespace

u32 hold_output_tables(rscpCObj_t& obj, HeldTables& tables) {
  TracedCall trace(u"rscppos__prepare_out_side");
  const u32 result = tables.hold(obj, HeldTables::kOutput);
  return trace.leave(result == 0 && obj.out_no == 0 ? report_missing_parameter(172) : result);
}

// Every shifted character closes its state, so that the output is complete wherever it ends. The
// next one takes that shift back again: a run has one sequence before it and one behind it.
Verdict write_shifted(Conversion& c, u32 pair_number, u32 value, u32 width) {
  const ShiftPair& pair = c.image->shift_pairs[pair_number];
  const u32 last = c.obj.iso2022.out_last_2022_used;
  const bool continues = c.after_shift_back != nullptr && c.out == c.after_shift_back;
  const u32 taken_back = continues ? c.image->shift_pairs[last - 1].back_length : 0;

  Code code;
  if (!continues || last != pair_number + 1) code.bytes(pair.start, pair.start_length);
  code.unit(value, width, true).bytes(pair.back, pair.back_length);
  c.out -= taken_back;
  if (code.write(c) == Verdict::kFull) {
    c.out += taken_back;
    return Verdict::kFull;
  }
  c.obj.iso2022.out_last_2022_used = pair_number + 1;
  c.after_shift_back = c.out;
  return Verdict::kDone;
}

Verdict drop_character(Conversion& c, u32 character, bool* missing) {
  switch (c.obj.on_drop) {
    case DROP_STOP:
      *missing = false;
      return Verdict::kNotConvertible;
    case DROP_LIKE_MISS:
      return Verdict::kNotConvertible;
    case DROP_REMOVE:
      return Verdict::kDone;
    case DROP_BLANK:
      if (character == u' ') return Verdict::kNotConvertible;
      return c.counted(write_code(c, u' ', missing));
    default:
      return Verdict::kFull;
  }
}

Verdict write_code(Conversion& c, u32 character, bool* missing) {
  *missing = true;
  const CacheImage& image = *c.image;
  if (character > image.max_enhanced_uchar) return Verdict::kNotConvertible;
  const T3Entry entry = output_entry(image, image.t2(c.obj.out_no), character);
  if (entry.is_rule()) {
    if (entry.rule() == kRuleDrop) return drop_character(c, character, missing);
    return write_by_rule(c, character, entry.rule(), entry.attribute());
  }
  const u32 length = entry.length();
  if (length == 0) return Verdict::kNotConvertible;
  if (length > T3Entry::kLongestInline) return c.write(image.at(entry.long_code()), length);
  const u8 bytes[] = {entry.byte(0), entry.byte(1), entry.byte(2)};
  return c.write(bytes, length);
}

u32 encode_character(Conversion& c, u32 character) {
  const u32 highest = c.image->max_enhanced_uchar;
  if (character > highest) {
    return report(RSCPENOCONV, 82, u"F40", u"character number out of range",
                  unless_secret(u"UChar %08lx > %08lx (uchar_max)", character, highest));
  }
  bool missing = false;
  switch (write_code(c, character, &missing)) {
    case Verdict::kDone:
      return 0;
    case Verdict::kFailed:
      return c.failure;
    case Verdict::kFull:
      return report(RSCPETOOLONG, 33, u"F42", u"char code longer than output buffer",
                    FaultText(u"want&%d&must&%d&", static_cast<int>(c.offending),
                              static_cast<int>(c.room())));
    default:
      break;
  }
  if (missing && c.obj.use_c_subst && character != c.obj.subst_code_U4) {
    c.obj.noof_subst++;  // Callers rely on: counted whether it succeeds or not
    return encode_character(c, c.obj.subst_code_U4);
  }
  return report(RSCPENOCONV, 179, u"CPP", u"character not possible", {c.obj.outcode, 4},
                unless_secret(u"&%08lx&", character));
}

u32 encode_internal_number(Conversion& c, u16 vemchar) {
  const u32 character = c.image->character_of_number(vemchar);
  if (character == 0) return report_number_without_character(vemchar);
  return encode_character(c, character);
}

Verdict verdict_of(Conversion& c, u32 result) {
  if (result == 0) return Verdict::kDone;
  return result == RSCPETOOLONG ? Verdict::kFull : c.fail(result);
}

Verdict write_substitute(Conversion& c) {
  const u32 substitute = c.obj.subst_code_U4;
  if (c.image != nullptr) return c.counted(verdict_of(c, encode_character(c, substitute)));

  HeldTables tables;
  if (const u32 result = hold_output_tables(c.obj, tables)) return c.fail(result);
  c.image = tables.image();
  const Verdict verdict = write_substitute(c);
  c.image = nullptr;
  return verdict;
}

void rscpoic__out_icon_seq(u32 character, u32 rule, u16, u8** out, u8* out_end, bool* full) {
  const Code code = icon_code(character, rule);
  *full = out_end - *out < std::ssize(code.all());
  if (!*full) *out = std::ranges::copy(code.all(), *out).out;
}

RangeOutcome rscpore__out_range(const RangeRule& range, u32 character, u8* out, u32* length,
                                std::size_t room) {
  if (room < range.seqLg) return kRangeNoRoom;
  u32 index = character - range.uidFirst;
  if (static_cast<i32>(index) < 0) return kBelowRange;
  if (character > range.last) return kAboveRange;
  if (range.seqLg < 1 || range.seqLg > std::size(range.positions)) return kBadRangeLength;
  for (u32 i = 0; i < range.seqLg; i++) {
    const RangeRule::Position& position = range.positions[i];
    out[i] = static_cast<u8>(position.minV + index / position.weight);
    index %= position.weight;
  }
  *length = range.seqLg;
  return kInRange;
}
