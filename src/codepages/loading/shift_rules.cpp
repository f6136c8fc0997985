#include "codepages/loading/shift_rules.h"

#include <algorithm>

#include "codepages/cache/cache_queries.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/japanese_encodings.h"
#include "codepages/loading/segment_loader.h"
#include "text/digits.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpdl";
constexpr const VEM_UC* kTable = u"ISO-2022";
constexpr u8 kFirstLeadBeyondJis = 0xF0;

// Empty at the end of the text.
std::u16string_view take_word(std::u16string_view* text) {
  text->remove_prefix(std::min(text->find_first_not_of(u" ,"), text->size()));
  const std::u16string_view word = text->substr(0, text->find_first_of(u" ,"));
  text->remove_prefix(word.size());
  return word;
}

// The next word, behind a keyword that may stand before it.
std::u16string_view take_sequence_word(std::u16string_view* text, ShiftRule* rule) {
  const std::u16string_view word = take_word(text);
  const bool unsj = word == u"unsj" || word == u"UNSJ";
  const bool uneuc = word == u"uneuc" || word == u"UNEUC";
  rule->unsj |= unsj;
  rule->uneuc |= uneuc;
  return unsj || uneuc ? take_word(text) : word;
}

u16 read_sequence(std::u16string_view word, u8* bytes) {
  const auto length = static_cast<u16>(word.size() / 2);
  for (u32 i = 0; i < std::min<u32>(length, ShiftPair::kLongest); ++i)
    bytes[i] = static_cast<u8>(take_hex_number(&word, 2));
  return length;
}

i32 find_pair(const ShiftPair& pair) {
  return rscpi2f__iso2022_find_pair(pair.start_length, pair.start, pair.back_length, pair.back);
}

bool uses_pair(const CatalogueRow& row, u32 pair) { return (row.flags >> pair & 1) != 0; }

u32 enter_switches_in_state(const CatalogueRow& row, T1Entry* input, i32 state, EntryMode mode,
                            CopyMode copy) REQUIRES(converter_cache_lock) {
  const auto enter = [&](u32 length, const u8* bytes, u32 new_state) UNCHECKED_LOCKING -> u32 {
    if (length == 0) return 0;
    return rscpeir__enter_in_rule(input, kTable, copy, kRuleSwitchState, new_state, length, bytes,
                                  mode, false, state);
  };
  const CacheImage& image = *rscpgcb_get_ccc_buffer();
  for (u32 number = 0; number < image.noof_iso2022_pairs; ++number) {
    if (!uses_pair(row, number)) continue;
    const ShiftPair& pair = image.shift_pairs[number];
    if (const u32 result = enter(pair.start_length, pair.start, number + 1)) return result;
    if (const u32 result = enter(pair.back_length, pair.back, 0)) return result;
  }
  return 0;
}

// Brings a point into the form that the page has; false when the page lacks it.
bool unshift(const ShiftRule& rule, MappingPoint& point) {
  if (point.length == 2 && rule.unsj) {
    if (point.code[0] >= kFirstLeadBeyondJis) return false;
    nlsjcnv_sjis_to_jis(&point.code[0], &point.code[1]);
  } else if (point.length == 2 && rule.uneuc) {
    point.code[0] -= 0x80;
    point.code[1] -= 0x80;
  } else if (rule.unsj || rule.uneuc) {
    VEM_UC name[kSegmentNameLength];
    std::ranges::copy(rule.segment, name);
    report_fault(kModule, kTolerateAll,
                 {RSCPENOCONV, 52, u"CPU", u"rscpeor__enter_out_rule unshift only 2 bytes",
                  FaultText(u"TCPSPTS&MBLEN&%.5s&%06lX&", name, point.character)});
  }
  return true;
}

u32 enter_point(TableLoad& load, const MappingPoint& point, u32 pair, EntryMode mode)
    REQUIRES(converter_cache_lock) {
  if (!load.is_output()) {
    return load.tally(rscpeic__enter_in_code(load.input, kTable, point.character, load.copy,
                                             point.length, point.code, mode,
                                             static_cast<i32>(pair) + 1));
  }
  const bool single = point.length == 1;
  const u32 result = load.tally(rscpeor__enter_out_rule(
      load.output, u"TCPSRULE", point.character,
      (single ? kRuleShiftedSingle : kRuleShiftedDouble) + pair,
      single ? point.code[0] : point.code[0] << 8 | point.code[1], mode, load.copy));
  if (result == 0) return 0;
  return report_fault(kModule, kTolerateAll,
                      {result, 37, u"F5L", u"rscpeor__enter_out_rule problem", load.row->name()});
}

}  // namespace

u32 parse_shift_rule(const VEM_UC* code_page, const RuleAttributes& attributes, ShiftRule* rule) {
  *rule = {};
  std::u16string_view text = attributes.joined();
  const std::u16string_view name = take_word(&text);
  std::ranges::fill(rule->segment, ' ');
  std::ranges::copy(name.substr(0, kSegmentNameLength), rule->segment);
  ShiftPair& pair = rule->pair;
  pair.start_length = read_sequence(take_sequence_word(&text, rule), pair.start);
  pair.back_length = read_sequence(take_sequence_word(&text, rule), pair.back);

  const struct {
    bool fails;
    i32 location;
    const VEM_UC* text;
  } checks[] = {
      {!take_word(&text).empty(), 39, u"STRT-BACK-rule: too many words"},
      {rule->unsj && rule->uneuc, 40, u"STRT-BACK-rule: Don't un-shift twice"},
      {std::max(pair.start_length, pair.back_length) > ShiftPair::kLongest, 41,
       u"STRT-BACK-rule: sequence too long"},
      {name.size() > kSegmentNameLength, 42, u"STRT-BACK-rule: segment name too long"},
  };
  u32 result = 0;
  for (const auto& check : checks) {
    if (!check.fails) continue;
    result = report_fault(
        kModule, kTolerateAll,
        {RSCPENOCONV, check.location, u"F5L", check.text,
         FaultText(u"TCPSRULE&ATTR1/2&%d/%d&%.4s,%d&", static_cast<int>(attributes.first().size()),
                   static_cast<int>(attributes.second().size()), code_page, 6)});
  }
  return result;
}

u32 number_shift_pair(const ShiftPair& pair, u32* number) {
  if (find_pair(pair) < 0) {
    const u32 result =
        rscpess_enter_shift_sequence(pair.start_length, pair.start, pair.back_length, pair.back);
    if (result != 0) return result;
  }
  *number = find_pair(pair);
  return 0;
}

u32 rscpdl2s__enter_2022_switch_rules(const CatalogueRow* row, T1Entry* input, EntryMode mode,
                                      CopyMode copy) {
  for (i32 state = 0; state <= rscpgcb_get_ccc_buffer()->noof_iso2022_pairs; ++state) {
    if (state != 0 && !uses_pair(*row, state - 1)) continue;
    if (const u32 result = enter_switches_in_state(*row, input, state, mode, copy)) return result;
  }
  return 0;
}

u32 enter_shift_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode) {
  ShiftRule rule;
  u32 pair;
  if (const u32 result = parse_shift_rule(load.row->code_page, attributes, &rule)) return result;
  if (const u32 result = number_shift_pair(rule.pair, &pair)) return result;
  const std::string_view name(rule.segment, kSegmentNameLength);
  const Segment* const segment = load.find_segment(name);
  if (segment == nullptr || segment->kind != SegmentKind::kMapping)
    return report_missing_segment(name);

  // A page that was known to be stateful has had its codes entered into group 0 from the start.
  if (!load.is_output() && load.plain_group() == kNoGroup &&
      rscpgr1__group_root_t1(t1_number_of(load.input)) == 0) {
    return report_image_full(kModule, 71);
  }
  load.row->flags |= 1u << pair;

  MappingCursor cursor(segment->mapping);
  for (MappingPoint point; cursor.next(&point);) {
    if (point.length > 2) continue;
    count_records(kTCPSPTS);
    if (!unshift(rule, point)) continue;
    if (const u32 result = enter_point(load, point, pair, mode)) return result;
  }
  return load.is_output()
             ? 0
             : rscpdl2s__enter_2022_switch_rules(load.row, load.input, mode, load.copy);
}
