// Segments and the rules in them, loaded from a small directory of the test's own.

#include "codepages/loading/segment_loader.h"

#include <gtest/gtest.h>

#include <vector>

#include "codepages/icon_characters.h"
#include "codepages/loading/range_rules.h"
#include "codepages/loading/shift_rules.h"
#include "codepages/test_host.h"

namespace segment_loader_test {

using namespace std::string_view_literals;

constexpr char32_t kOwn[] = {0x110000, 0};
constexpr MappingRun kLetters[] = {{"A", U"AB"}, {"_-", U" "}, {"O", kOwn}, {"long!", U"L"}};
constexpr MappingRun kOtherLetters[] = {{"A", U"Z"}, {"b", U"B"}};
constexpr MappingRun kControls[] = {{"\n", U"\n"}, {"\x1B", U"\x1B"}};
constexpr MappingRun kShiftJis[] = {{"\x82\xA0", U"あ"}, {"\xF0\x40", U"\uE000"}};
constexpr MappingRun kEuc[] = {{"\xA4\xA2", U"あ"}};
constexpr MappingRun kKana[] = {{"1", U"ｱ"}};

constexpr BuildEntry kPage[] = {{"OTHER", 2, false, false, true}, {"CTRL", 3, true}, {"ABC", 1}};
constexpr BuildEntry kLoop[] = {{"LOOP", 1}};
constexpr BuildEntry kGap[] = {{"GONE", 1}};
constexpr BuildEntry kStateful[] = {{"ABC", 1}, {"KANJI", 2}, {"SINGL", 3}};
const std::vector<BuildEntry> kHundred(100, {"ABC", 1});

const Segment kSegments[] = {
    {"ABC", SegmentKind::kMapping, kLetters},
    {"OTHER", SegmentKind::kMapping, kOtherLetters},
    {"CTRL", SegmentKind::kMapping, kControls},
    {"SJ", SegmentKind::kMapping, kShiftJis},
    {"EUC", SegmentKind::kMapping, kEuc},
    {"KANA", SegmentKind::kMapping, kKana},
    {"KANJI", SegmentKind::kRule, {}, {58, "SJ,unsj,", "1B2442,1B284A"}},
    {"SINGL", SegmentKind::kRule, {}, {73, "KANA 0E 0F", ""}},
    {"PAGE", SegmentKind::kBuildList, {}, {}, kPage},
    {"LOOP", SegmentKind::kBuildList, {}, {}, kLoop},
    {"GAP", SegmentKind::kBuildList, {}, {}, kGap},
    {"MANY", SegmentKind::kBuildList, {}, {}, kHundred},
    {"STATE", SegmentKind::kBuildList, {}, {}, kStateful},
    {"BAD", SegmentKind::kIllegal},
};

const Segment* find_segment(std::string_view name) {
  for (const Segment& segment : kSegments)
    if (segment.name == name.substr(0, name.find(' '))) return &segment;
  return nullptr;
}

class SegmentLoader : public testing::Test, public TestHost {
 protected:
  void SetUp() override {
    ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
    start_page();
  }

  void start_page(u32 mask = 0) {
    row = {.code_page = {u'9', u'9', u'9', u'9'}};
    in = {5, &row, nullptr, nullptr, mask, kChangeInPlace, 0, find_segment};
    out = {21, &row, nullptr, nullptr, mask, kChangeInPlace, 0, find_segment};
    rscpnts__new_table_set(5, &in.input, nullptr, kTolerateAll);
    rscpnts__new_table_set(21, nullptr, &out.output, kTolerateAll);
  }
  void with_own_characters() { in.kind = 9, out.kind = 25; }

  static u32 load(TableLoad& side, std::string_view name) {
    return load_segment(side, name, SegmentClass::kTop, kKeepFirst, 9);
  }
  void load_both(std::string_view name) {
    ASSERT_EQ(load(in, name), 0u);
    ASSERT_EQ(load(out, name), 0u);
  }
  void load_both(const SegmentRule& rule) {
    ASSERT_EQ(load_rule(in, rule.kind, RuleAttributes(rule), kReplace), 0u);
    ASSERT_EQ(load_rule(out, rule.kind, RuleAttributes(rule), kReplace), 0u);
  }

  T1Entry read(std::string_view code) { return input_entry(in.input, code); }
  T1Entry read(u32 state, std::string_view code) {
    return input_entry(image().t1(in.input[state].table()), code);
  }
  T3Entry entry(u32 character) { return output_entry(out.output, character); }
  std::string code(u32 character) { return output_code(out.output, character); }

  CatalogueRow row;
  TableLoad in, out;
};

TEST_F(SegmentLoader, AListAppliesInItsOrderWithTheModeOfEachSide) {
  load_both("PAGE");
  EXPECT_EQ(read("A").character(), u32{'Z'});
  EXPECT_EQ(code('B'), "B");
  EXPECT_EQ(read("long!").character(), u32{'L'});
  EXPECT_EQ(code('L'), "long!");
  EXPECT_EQ(std::string(row.blank, row.blank + row.blank_length), "_-");
  EXPECT_EQ(in.characters, 9u);
  EXPECT_EQ(image().records_read[kTCPSPTL], 2u);
}

TEST_F(SegmentLoader, TheMaskSelectsSegmentsAndCharacters) {
  const std::pair<u32, const char*> cases[] = {{5, "A"}, {6, "\n"}, {9, "O"}, {0, "A\nO"}};
  for (const auto& [mask, codes] : cases) {
    start_page(mask);
    load_both("PAGE");
    EXPECT_EQ(code('A') + code('\n') + code(kOwn[0]), codes) << mask;
  }
}

TEST_F(SegmentLoader, AFaultyDirectoryIsReported) {
  const struct {
    const char* name;
    u32 result;
    const char* text;
  } cases[] = {
      {"GAP", RSCPENOCONV, "in segment \"GONE \"not in F5 memory"},
      {"BAD", RSCPEINTERN, "Illegal TCPSEG-KIND in F5"},
      {"MANY", RSCPEINTERN, "Too many rows in TCPSBUILD"},
      {"LOOP", RSCPEINTERN, "maximum recursion depth (10) for codepage inclusions exceeded"}};
  for (const auto& [name, result, text] : cases) {
    EXPECT_EQ(load(in, name), result);
    EXPECT_EQ(last_error(), text);
  }
}

TEST_F(SegmentLoader, UnicodeFormsCoverTheirCharactersAndNoOthers) {
  const struct {
    u8 form;
    u32 character;
    std::string_view code;
    u32 rule;
    u32 left_out;
    u32 input_count;
  } cases[] = {
      {10, 0xD800, "\xD8\x00"sv, kRuleU2h, 0x10000, 65469},
      {14, 0xFFFD, "\xFD\xFF", kRuleU2l, 0xFFFE, 65469},
      {11, 0x10FFFF, "\0\x10\xFF\xFF"sv, kRuleU4h, 0xD800, 63389 + 0x100000},
      {15, 0x10000, "\0\0\1\0"sv, kRuleU4l, 0xFDD0, 63389 + 0x100000},
      {13, 0x10FFFF, "\xDB\xFF\xDF\xFF", kRuleU22h, 0x9F, 63389 + 0x100000},
      {16, 0x1F441, "\x3D\xD8\x41\xDC", kRuleU22l, 0xDC00, 63389 + 0x100000},
      {16, 0x203D, "\x3D\x20", kRuleU2l, 0x110000, 63389 + 0x100000},
      {12, 0xD800, "\xED\xA0\x80", kRuleU8_3, 0x80, 95 + 0x110000 - 0x80},
      {12, 0x10FFFF, "\xF4\x8F\xBF\xBF", kRuleU8_4, 0x1F, 95 + 0x110000 - 0x80},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(int{one.form});
    start_page();
    load_both({one.form});
    EXPECT_EQ(read(one.code), T1Entry::by_rule(one.rule, 0, one.code.size()));
    EXPECT_EQ(entry(one.character), T3Entry::by_rule(one.rule, 0));
    EXPECT_EQ(entry(one.left_out).bits, 0u);
    EXPECT_EQ(in.characters, one.input_count);
  }
  EXPECT_EQ(read("\xF5").bits + read("\xC1").bits, 0u);
}

TEST_F(SegmentLoader, IconsTakeOnlyTheirIntroFromAUnicodeForm) {
  const struct {
    u8 form, icons;
    std::string_view icon, neighbour;
  } cases[] = {{13, 53, "\xF8\xFD\0A\0B"sv, "\xF8\xFC"},
               {16, 54, "\xFD\xF8z\0z\0"sv, "\xFD\xF7"},
               {12, 55, "\xEF\xA3\xBDzz", "\xEF\xA3\xBC"},
               {11, 56, "\0\0\xF8\xFD"sv, "\0\0\xF8\xFC"sv}};
  for (const auto& [form, icons, icon, neighbour] : cases) {
    start_page();
    load_both({form});
    load_both({icons});
    EXPECT_EQ(entry(kFirstIcon).bits, 0u);
    const T1Entry before = read(neighbour);
    with_own_characters();
    load_both({icons});
    EXPECT_EQ(read(icon).rule(), icons);
    EXPECT_EQ(read(neighbour), before);
    EXPECT_EQ(entry(rscpicon_id_to_char('z', 'z')).rule(), icons);
  }
}

TEST_F(SegmentLoader, AnIconSequenceMayBeginWithACharacter) {
  load_both("ABC");
  with_own_characters();
  load_both({kIconA, "41", "2E"});
  const u32 icon = rscpicon_id_to_char('0', 'x');
  EXPECT_EQ(code(icon), "A0x.");
  EXPECT_EQ(read("A0x."), T1Entry::code(icon));
  EXPECT_EQ(read("A0x!"), T1Entry::code('A', 1));
}

TEST_F(SegmentLoader, ALongRangeIsARuleAndAShortOneCodes) {
  load_both({68, "1000,1064,8130", "8130,FE39"});
  EXPECT_EQ(code(0x1064), "\x8B\x30");
  EXPECT_EQ(read("\x8B\x30"), T1Entry::code(0x1064));

  // A character with a code of its own does not end the range.
  out.enter_code(u"T", 0x2010, 1, reinterpret_cast<const u8*>("x"), kKeepFirst);
  load_both({68, "2000;2065;9030", "8130;FE39"});
  EXPECT_EQ(code(0x2010), "x");
  EXPECT_EQ(entry(0x2065), T3Entry::by_rule(kRuleRange, 1));
  EXPECT_EQ(entry(0x2066).bits, 0u);
  EXPECT_EQ(read("\x9A\x31"), T1Entry::by_rule(kRuleRange, 1, 2));
  EXPECT_EQ(image().ruleInfo_count, 2);
}

TEST_F(SegmentLoader, ARangeCountsItsCodesLikeAnOdometer) {
  VEM_UC text[] = u"10000,10FFFF90308130";
  const VEM_UC limits[] = u"81308130,FE39FE39";
  const CodeRange range = rscpdlrr__parse_range_rule(text, 20, limits, 17);
  const auto index = [&] {
    return rscpdlri__register_rule_info(text, 20, limits, 17, range.first, range.last, range.length,
                                        range.first_code, range.minimum, range.maximum);
  };
  ASSERT_EQ(index(), 0);
  const RangeRule& rule = image().range_rules[0];
  EXPECT_EQ(rule.last, 0x10FFFFu);
  ASSERT_EQ(rule.seqLg, 4u);
  u32 character = rule.uidFirst;
  const u8 last_code[] = {0xE3, 0x32, 0x9A, 0x35};
  for (int i = 0; i < 4; ++i)
    character += (last_code[i] - rule.positions[i].minV) * rule.positions[i].weight;
  EXPECT_EQ(character, 0x10FFFFu);

  for (int i = 0; i < 16; ++i, ++text[0]) EXPECT_EQ(index(), i);
  EXPECT_EQ(index(), -1);
  EXPECT_EQ(first_error_code(rscpges_get_error_stack()), RSCPETOOLONG);
}

TEST_F(SegmentLoader, DroppedCharactersAreMarkedOnTheOutputSide) {
  load_both({72, "200B", "200F"});
  EXPECT_EQ(entry(0x200F).rule(), kRuleDrop);
  EXPECT_EQ(out.characters, 5u);
  EXPECT_EQ(in.characters, 0u);
}

TEST_F(SegmentLoader, AStatefulPageIsTheSameWhicheverSideComesFirst) {
  for (const bool output_first : {false, true}) {
    start_page();
    ASSERT_EQ(load(output_first ? out : in, "STATE"), 0u);
    ASSERT_EQ(load(output_first ? in : out, "STATE"), 0u);
    EXPECT_EQ(row.flags, 3u);
    EXPECT_EQ(image().noof_iso2022_pairs, 2);
    EXPECT_EQ(read(0, "A"), T1Entry::code('A'));
    EXPECT_EQ(read(1, "\x24\x22"), T1Entry::code(U'あ'));
    EXPECT_EQ(read(2, "1"), T1Entry::code(U'ｱ'));
    for (u32 state = 0; state < 3; ++state) {
      EXPECT_EQ(read(state, "\x1B$B"), T1Entry::by_rule(kRuleSwitchState, 1, 3));
      EXPECT_EQ(read(state, "\x0E"), T1Entry::by_rule(kRuleSwitchState, 2, 1));
      EXPECT_EQ(read(state, "\x0F"), T1Entry::by_rule(kRuleSwitchState, 0, 1));
    }
    EXPECT_EQ(entry(U'あ'), T3Entry::by_rule(kRuleShiftedDouble, 0x2422));
    EXPECT_EQ(entry(U'ｱ'), T3Entry::by_rule(kRuleShiftedSingle + 1, '1'));
    EXPECT_EQ(entry(0xE000).bits, 0u);
  }
}

TEST_F(SegmentLoader, EucCodesLoseTheirHighBitsAndSingleBytesStay) {
  load_both({2, "EUC,0E,UNEUC,0F", ""});
  EXPECT_EQ(entry(U'あ').attribute(), 0x2422u);
  load_both({2, "KANA,unsj,0E,0F", ""});
  EXPECT_EQ(last_error(), "rscpeor__enter_out_rule unshift only 2 bytes");
  EXPECT_EQ(read(1, "1"), T1Entry::code(U'ｱ'));
}

TEST_F(SegmentLoader, AFaultyShiftRuleFailsTheLoad) {
  const std::pair<SegmentRule, const char*> cases[] = {
      {{58, "SJ,0E,0F,more", ""}, "STRT-BACK-rule: too many words"},
      {{58, "SJ,unsj,0E,uneuc,0F", ""}, "STRT-BACK-rule: Don't un-shift twice"},
      {{58, "SJ,0102030405060708", "090A0B,0F"}, "STRT-BACK-rule: sequence too long"},
      {{58, "TOOLONG,0E,0F", ""}, "STRT-BACK-rule: segment name too long"},
      {{58, "GONE,0E,0F", ""}, "in segment \"GONE \"not in F5 memory"}};
  for (const auto& [rule, text] : cases) {
    EXPECT_EQ(load_rule(in, rule.kind, RuleAttributes(rule), kKeepFirst), RSCPENOCONV);
    EXPECT_EQ(last_error(), text);
  }
  EXPECT_EQ(row.flags, 0u);
}

}  // namespace segment_loader_test
