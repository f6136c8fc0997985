#include "codepages/loading/loader_steps.h"

#include <gtest/gtest.h>

#include "codepages/loading/code_page_files.h"
#include "codepages/loading/conversion_rules.h"
#include "codepages/test_host.h"

namespace loader_steps_test {

class LoaderSteps : public testing::Test, public TestHost {
 protected:
  void SetUp() override {
    ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
    row = image().find_row(u"0120");
    rscpnts__new_table_set(5, &input, nullptr, kTolerateAll);
    rscpnts__new_table_set(21, nullptr, &output, kTolerateAll);
  }

  CatalogueRow* row;
  T1Entry* input;
  T2Entry* output;
};

TEST_F(LoaderSteps, EachSideFollowsItsOwnModeAndCountsInItsSlot) {
  write_file("S0120.CPA", "TCP02\n00066 C1\n");
  for (const u32 kind : {5, 21}) {
    ASSERT_EQ(rscpdlcp__load_codepage(kind, row, u"0120", input, output, 5, kKeepFirst, kKeepFirst,
                                      10, kChangeInPlace),
              0u);
    const u32 entered = row->slot(kind).characters;
    EXPECT_GT(entered, 180u);
    ASSERT_EQ(rscpdlff__load_from_file(kind, row, u"0120", input, output, 5, kKeepFirst, kReplace,
                                       10, kChangeInPlace),
              0u);
    EXPECT_EQ(row->slot(kind).characters, entered + 1);
  }
  EXPECT_EQ(input_entry(input, "\xC1"), T1Entry::code('B'));
  EXPECT_EQ(output_code(output, 'B'), "\xC2");
  EXPECT_EQ(output_code(output, '\n'), "");
}

TEST_F(LoaderSteps, SegmentsAndRulesAreLoadedByThemselves) {
  ASSERT_EQ(
      rscpdlgs__get_segment_recursively(22, row, u"0120T", nullptr, output, 6, SegmentClass::kTop,
                                        kKeepFirst, kKeepFirst, 9, kChangeInPlace),
      0u);
  EXPECT_EQ(output_code(output, '\n') + output_code(output, 'A'), "\x25");
  ASSERT_EQ(rscpdlrs__enter_rule_segment(kRuleDrop, 21, row, u"DROP ", nullptr, output, kKeepFirst,
                                         kKeepFirst, 9, kChangeInPlace, u"200B", 4, u"200F0", 4),
            0u);
  EXPECT_EQ(row->slot(21).characters, 5u);
  EXPECT_EQ(rscpdlhu__hex_of_u_notation(u"U+20AC", 6), 0x20ACu);
}

TEST_F(LoaderSteps, TheCompiledInSourceKnowsNoFile) {
  write_file("S1102.CPA", "TCP02\n00066 C1\n");
  for (const auto& [page, result] : {std::pair{u"1102", u32{RSCPENOOBJ}}, {u"0120", 0u}}) {
    EXPECT_EQ(rscpdlf5__load_from_f5(5, image().find_row(page), page, input, nullptr, 5, kKeepFirst,
                                     kKeepFirst, 9, kChangeInPlace),
              result);
  }
  EXPECT_EQ(input_entry(input, "\xC1"), T1Entry::code('A'));
}

TEST_F(LoaderSteps, AMappingFollowsItsMaskAndARuleItsKind) {
  const auto enter_ascii = [&](u32 mask) {
    EXPECT_EQ(
        rscpdlms__enter_mapping_segment(21, row, u"ASCII", rscpf5gs__get_segment("ASCII"), nullptr,
                                        output, mask, kKeepFirst, kKeepFirst, 9, kChangeInPlace),
        0u);
    return output_code(output, 'A');
  };
  EXPECT_EQ(enter_ascii(kOnlyOwnCharacters), "");
  EXPECT_EQ(enter_ascii(kOnlyUnicodeCharacters), "A");

  // A variant with own characters has its Unicode form from the one that it is a copy of.
  for (const auto& [kind, entry] :
       {std::pair{9, T1Entry{}}, {5, T1Entry::by_rule(kRuleU8_1, 0, 1)}}) {
    EXPECT_EQ(rscpdler__enter_rule(kRuleU8_1, kind, row, u"U8   ", input, nullptr, kKeepFirst,
                                   kKeepFirst, 9, kChangeInPlace, u"", 0, u"", 0),
              0u);
    EXPECT_EQ(input_entry(input, "A"), entry);
  }
}

TEST(LoaderKeys, AreComparedByTwoUnits) {
  EXPECT_EQ(rscpdlc1__compare_keys(u"aaaaaaaaaa19", u"zzzzzzzzzz31"), -2);
  EXPECT_EQ(rscpdlc1__compare_keys(u"aaaaaaaaaa19", u"zzzzzzzzzz11"), 8);
}

TEST_F(LoaderSteps, EqualShiftPairsShareANumber) {
  bool unsj, uneuc;
  ShiftPair pair;
  VEM_UC segment[6] = {};
  for (const auto& [sequences, expected] :
       {std::pair{u"1B2442,1B284A", 0u}, {u"1B2440,1B284A", 1u}, {u"1b2442 1b284a", 0u}}) {
    u32 number;
    ASSERT_EQ(rscpdlsp__shift_pair_of_rule(u"8200", u"SJ1,unsj,", 9, sequences, 13, &unsj, &uneuc,
                                           &pair, segment, &number),
              0u);
    EXPECT_EQ(number, expected);
  }
  EXPECT_TRUE(unsj && !uneuc && std::u16string_view(segment) == u"SJ1  ");
  EXPECT_EQ(std::string(pair.back, pair.back + pair.back_length), "\x1B(J");
}

TEST_F(LoaderSteps, RowsOfADatabaseTableAreEnteredOnBothSides) {
  const VEM_UC *one = u"012000065C1", *two = u"01200006628240", *five = u"0120000670058384858687";
  EXPECT_EQ(rscpll2i__enter_TCP02_in(input, one, kKeepFirst), 0u);
  EXPECT_EQ(rscpll3i__enter_TCP03_in(input, kChangeInPlace, two, kKeepFirst), 0u);
  EXPECT_EQ(rscpll7i__enter_TCP07_in(input, kChangeInPlace, five, kKeepFirst), 0u);
  EXPECT_EQ(rscpll2o__enter_TCP02_out(output, kChangeInPlace, one, kKeepFirst), 0u);
  EXPECT_EQ(rscpll3o__enter_TCP03_out(output, kChangeInPlace, two, kKeepFirst), 0u);
  EXPECT_EQ(rscpll7o__enter_TCP07_out(output, kChangeInPlace, five, kKeepFirst), 0u);
  for (const auto& [character, code] :
       {std::pair{'A', "\xC1"}, {'B', "\x82\x40"}, {'C', "\x83\x84\x85\x86\x87"}}) {
    EXPECT_EQ(input_entry(input, code), T1Entry::code(character));
    EXPECT_EQ(output_code(output, character), code);
  }

  EXPECT_EQ(rscpll3i__enter_TCP03_in(input, kChangeInPlace, u"012000000141", kKeepFirst),
            RSCPENOOBJ);
  EXPECT_EQ(last_error(), "CPCHARNO out of range");
  EXPECT_EQ(rscpll7i__enter_TCP07_in(input, kChangeInPlace, u"012000068000", kKeepFirst),
            RSCPEINTERN);
}

}  // namespace loader_steps_test
