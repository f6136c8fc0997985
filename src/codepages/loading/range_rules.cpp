#include "codepages/loading/range_rules.h"

#include <algorithm>

#include "codepages/cache/converter_cache.h"
#include "codepages/loading/character_walks.h"
#include "text/digits.h"
#include "text/fields.h"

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

}  // namespace

CodeRange rscpdlrr__parse_range_rule(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2,
                                     u32 length2) {
  std::u16string_view text(attr1, length1), limits(attr2, length2);
  CodeRange range{};
  range.first = take_character(&text);
  range.last = take_character(&text);
  while (range.length < std::size(range.first_code) && !text.empty() && text[0] != u' ')
    range.first_code[range.length++] = take_byte(&text);
  for (u32 i = 0; i < range.length; ++i) range.minimum[i] = take_byte(&limits);
  skip_separator(&limits);
  for (u32 i = 0; i < range.length; ++i) range.maximum[i] = take_byte(&limits);
  return range;
}

i32 rscpdlri__register_rule_info(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2,
                                 u32 first, u32 last, u32 code_length, const u8* first_code,
                                 const u8* minimum, const u8* maximum) {
  RangeRule rule{.kind = {u'6', u'8'}, .first = first, .last = last};
  rule.attr1_length = std::min<u32>(length1, std::size(rule.attr1));
  rule.attr2_length = std::min<u32>(length2, std::size(rule.attr2));
  rscpMemToField(rule.attr1, std::size(rule.attr1), attr1, rule.attr1_length);
  rscpMemToField(rule.attr2, std::size(rule.attr2), attr2, rule.attr2_length);
  rule.seqLg = std::min<u32>(code_length, std::size(rule.positions));
  for (u32 i = 0; i < rule.seqLg; ++i) rule.positions[i] = {first_code[i], minimum[i], maximum[i]};
  derive_weights(rule);

  CacheImage& image = *rscpgcb_get_ccc_buffer();
  for (i32 index = 0; index < image.ruleInfo_count; ++index)
    if (same_texts(image.range_rules[index], rule)) return index;
  if (image.ruleInfo_count == CacheImage::kMaxRangeRules) {
    report_fault(u"rscpdl", kTolerateAll,
                 {RSCPETOOLONG, 54, u"CP6", u"Too many distinct range rules",
                  FaultText(u"More than %d distinct range rules", CacheImage::kMaxRangeRules)});
    return -1;
  }
  image.range_rules[image.ruleInfo_count] = rule;
  return image.ruleInfo_count++;
}

u32 enter_range_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode) {
  const std::u16string_view text = attributes.first(), limits = attributes.second();
  const auto [first, last, length, first_code, minimum, maximum] =
      rscpdlrr__parse_range_rule(text.data(), text.size(), limits.data(), limits.size());
  const i32 index =
      rscpdlri__register_rule_info(text.data(), text.size(), limits.data(), limits.size(), first,
                                   last, length, first_code, minimum, maximum);
  if (index < 0) return RSCPETOOLONG;

  const bool as_rule = last - first >= kMostExplicitCodes;
  if (as_rule && load.is_output())
    return enter_output_rule_for_range(load, first, last, kRuleRange, index);

  MultiByteWalk walk =
      rscpimi__iter_mb_init(first, last, static_cast<int>(length), first_code, minimum, maximum);
  u8 code[4];
  for (u32 character; rscpimn__iter_mb_next(&walk, &character, code);) {
    const u32 answer = as_rule ? rscpeir__enter_in_rule(load.input, kTable, load.copy, kRuleRange,
                                                        index, length, code, mode, true, kNoGroup)
                               : load.enter_code(kTable, character, length, code, kKeepFirst);
    if (const u32 result = load.tally(answer)) return result;
  }
  return 0;
}
