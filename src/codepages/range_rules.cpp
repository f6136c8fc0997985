#include "codepages/range_rules.h"

#include <algorithm>

#include "codepages/character_walks.h"
#include "codepages/converter_cache.h"
#include "codepages/hex_digits.h"

namespace {

constexpr const VEM_UC* kTable = u"TCPSRULE";
constexpr u32 kMostExplicitCodes = 101;  // a longer range is entered as a rule

void skip_separator(std::u16string_view* text) {
  if (text->starts_with(u',') || text->starts_with(u';')) text->remove_prefix(1);
}

u32 take_character(std::u16string_view* text) {
  const u32 character = take_hex_number(text, 6);
  skip_separator(text);
  return character;
}

u8 take_byte(std::u16string_view* text) { return static_cast<u8>(take_hex_number(text, 2)); }

void derive_weights(RangeRule& rule) {
  u32 weight = 1;
  rule.uidFirst = rule.first;
  for (u32 i = rule.seqLg; i-- > 0;) {
    RangeRule::Position& position = rule.positions[i];
    position.byteWidth = position.maxV - position.minV + 1;
    position.weight = weight;
    rule.uidFirst -= (position.byteOf1 - position.minV) * weight;
    weight *= position.byteWidth;
  }
}

bool same_texts(const RangeRule& a, const RangeRule& b) {
  return a.attr1_length == b.attr1_length && a.attr2_length == b.attr2_length &&
         std::ranges::equal(a.attr1, b.attr1) && std::ranges::equal(a.attr2, b.attr2);
}

MultiByteWalk walk_over(const RangeRule& rule) {
  u8 start[4], minimum[4], maximum[4];
  std::ranges::transform(rule.positions, start, &RangeRule::Position::byteOf1);
  std::ranges::transform(rule.positions, minimum, &RangeRule::Position::minV);
  std::ranges::transform(rule.positions, maximum, &RangeRule::Position::maxV);
  return rscpimi__iter_mb_init(rule.first, rule.last, static_cast<int>(rule.seqLg), start, minimum,
                               maximum);
}

}  // namespace

RangeRule rscpdlrr__parse_range_rule(const RuleAttributes& attributes) {
  RangeRule rule{.kind = {u'6', u'8'}};
  std::u16string_view range = attributes.first(), limits = attributes.second();
  std::ranges::fill(std::ranges::copy(range, rule.attr1).out, std::end(rule.attr1), u' ');
  std::ranges::fill(std::ranges::copy(limits, rule.attr2).out, std::end(rule.attr2), u' ');
  rule.attr1_length = static_cast<u8>(range.size());
  rule.attr2_length = static_cast<u8>(limits.size());

  rule.first = take_character(&range);
  rule.last = take_character(&range);
  while (rule.seqLg < std::size(rule.positions) && !range.empty() && range[0] != u' ')
    rule.positions[rule.seqLg++].byteOf1 = take_byte(&range);
  const std::span positions(rule.positions, rule.seqLg);
  for (RangeRule::Position& position : positions) position.minV = take_byte(&limits);
  skip_separator(&limits);
  for (RangeRule::Position& position : positions) position.maxV = take_byte(&limits);
  derive_weights(rule);
  return rule;
}

u32 rscpdlri__register_rule_info(const RangeRule& rule, u32* index) {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  for (*index = 0; *index < image.ruleInfo_count; ++*index)
    if (same_texts(image.range_rules[*index], rule)) return 0;
  if (*index == CacheImage::kMaxRangeRules) {
    return report_fault(u"rscpdl", kTolerateAll,
                        {RSCPETOOLONG, 54, u"CP6", u"Too many distinct range rules",
                         FaultText(u"More than %d distinct range rules", *index)});
  }
  image.range_rules[image.ruleInfo_count++] = rule;
  return 0;
}

u32 enter_range_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode) {
  const RangeRule rule = rscpdlrr__parse_range_rule(attributes);
  u32 index;
  if (const u32 result = rscpdlri__register_rule_info(rule, &index)) return result;
  const bool as_rule = rule.last - rule.first >= kMostExplicitCodes;
  if (as_rule && load.is_output())
    return enter_output_rule_for_range(load, rule.first, rule.last, kRuleRange, index);

  MultiByteWalk walk = walk_over(rule);
  u8 code[4];
  for (u32 character; rscpimn__iter_mb_next(&walk, &character, code);) {
    const u32 answer = as_rule
                           ? rscpeir__enter_in_rule(load.input, kTable, load.copy, kRuleRange,
                                                    index, rule.seqLg, code, mode, true, kNoGroup)
                           : load.enter_code(kTable, character, rule.seqLg, code, kKeepFirst);
    if (const u32 result = load.tally(answer)) return result;
  }
  return 0;
}
