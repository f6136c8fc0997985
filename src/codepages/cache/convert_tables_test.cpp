#include "codepages/cache/convert_tables.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <vector>

#include "codepages/test_host.h"

namespace convert_tables_test {

class ConvertTables : public testing::Test, public TestHost {
 protected:
  void SetUp() override {
    profile = {{u"rsts/ccc/cachesize", u"400000"}, {u"rsts/ccc/cache07", u"208"}};
    ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
    ASSERT_EQ(rscpnts__new_table_set(5, &input, nullptr, kTolerateAll), 0u);
    ASSERT_EQ(rscpnts__new_table_set(21, nullptr, &output, kTolerateAll), 0u);
  }

  static const u8* bytes(std::string_view text) { return reinterpret_cast<const u8*>(text.data()); }
  u32 in_code(std::string_view code, u32 character, EntryMode mode = kKeepFirst,
              i32 group = kNoGroup) {
    return rscpeic__enter_in_code(input, u"T", character, copy, code.size(), bytes(code), mode,
                                  group);
  }
  u32 in_rule(std::string_view code, u32 rule, EntryMode mode, bool at_prefix = true) {
    return rscpeir__enter_in_rule(input, u"T", copy, rule, 0, code.size(), bytes(code), mode,
                                  at_prefix, kNoGroup);
  }
  u32 out_code(u32 character, std::string code, EntryMode mode = kKeepFirst) {
    const auto length = static_cast<u32>(code.size());
    if (length > 4)
      return rscpeo126__enter_out_126code(output, u"T", character, length, bytes(code), mode, copy);
    code.resize(4);
    return rscpeo4__enter_out_4code(output, u"T", character, length, code[0], code[1], code[2],
                                    code[3], mode, copy);
  }
  u32 out_rule(u32 character, u32 rule, u32 attribute = 0) {
    return rscpeor__enter_out_rule(output, u"T", character, rule, attribute, kKeepFirst, copy);
  }
  u32 read(std::string_view code) { return input_entry(input, code).bits; }

  // Changes a copy of the tables, and expects that nothing of the original changes.
  void expect_a_variant_to_leave_its_source_alone() {
    in_code("ab", 1);
    in_code("xyz", 2);
    out_code('A', "a");
    const std::vector before(image().at(image().first_t1), image().at(image().end_t1));
    const T2Entry* const source = output;
    take_save_point();
    copy = kCopyOnWrite;
    {
      const TableMarks marks;
      const u32 root = rscpct1__copy_t1(t1_number_of(input));
      rscpmls__set_mark(static_cast<u16>(root));
      input = image().t1(root);
      in_code("ab", 9);  // changes nothing, so copies nothing
      in_code("x", 3);
      in_code("xyw", 4);
      in_rule("xq", kRuleU2h, kReplace);
      u16 t1s;
      rscpcsr__counts_since_rollback_point(&t1s, nullptr, nullptr);
      EXPECT_EQ(t1s, 3);
    }
    EXPECT_EQ(read("xyq"), T1Entry::code(3, 1).bits);
    EXPECT_EQ(read("xyz"), T1Entry::code(2).bits);
    EXPECT_TRUE(std::equal(before.begin(), before.end(), image().at(image().first_t1)));

    const TableMarks marks;
    output = image().t2(rscpct2__copy_t2(image().first_t2));
    out_code('A', "x", kReplace);
    out_code('B', "b");
    EXPECT_EQ(output_code(output, 'A') + output_code(output, 'B'), "xb");
    EXPECT_EQ(output_code(source, 'A') + output_code(source, 'B'), "a");
  }

  T1Entry* input = nullptr;
  T2Entry* output = nullptr;
  CopyMode copy = kChangeInPlace;
};

TEST_F(ConvertTables, TheFirstCodeStaysUnlessItIsReplaced) {
  in_code("A", 65);
  in_code("A", 66);
  EXPECT_EQ(input['A'].bits, 0x20000000u + 65);
  in_code("A", 67, kReplace);
  EXPECT_EQ(input['A'].bits, 0x20000000u + 67);

  out_code(65, "xy");
  out_code(65, "z");
  EXPECT_EQ(output_entry(output, 65).bits, 0x02787900u);
  rscpeo1__enter_out_1code(output, u"T", 65, 'z', kReplace, copy);
  EXPECT_EQ(output_entry(output, 65).bits, 0x017A0000u);
}

TEST_F(ConvertTables, AShorterCodeAnswersForAllContinuationsThatAreNotEntered) {
  in_code("a", 200);
  in_code("ab", 300, kReplace);
  in_code("ac", 301);
  EXPECT_EQ(read("ab"), 0x20000000u + 300);
  for (const char* other : {"a", "ac", "az"}) EXPECT_EQ(read(other), 0x21000000u + 200) << other;

  // The other way round, and the longest of the shorter ones wins.
  in_code("xyz", 3);
  in_code("x", 1);
  in_code("xy", 2);
  EXPECT_EQ(read("xyz"), T1Entry::code(3).bits);
  for (const char* other : {"xy", "xyq"}) EXPECT_EQ(read(other), T1Entry::code(2, 2).bits);
  for (const char* other : {"x", "xq"}) EXPECT_EQ(read(other), T1Entry::code(1, 1).bits);
}

TEST_F(ConvertTables, ACodeTooLongToStateItsLengthCannotBeginAnother) {
  const std::string code(33, 'a');
  EXPECT_EQ(in_code(code, 1), 0u);
  EXPECT_EQ(in_code(code + "b", 2, kReplace), RSCPEUNIQ);
  EXPECT_EQ(in_code(code.substr(1), 3), RSCPEUNIQ);
  EXPECT_EQ(read(code + "b"), T1Entry::code(1).bits);
}

TEST_F(ConvertTables, AnInputRuleStandsAtItsPrefixAndYieldsToCodes) {
  in_code("c", 1);
  in_rule("cd", kRuleU2h, kReplace);
  in_rule("ab", kRuleU2h, kKeepFirst);
  in_rule("ab", kRuleU2l, kKeepFirst);
  in_rule("esc", kRuleSwitchState, kKeepFirst, false);
  EXPECT_EQ(read("cd"), T1Entry::code(1).bits);
  EXPECT_EQ(input['a'].bits, 0x62000000u + kRuleU2h);
  EXPECT_EQ(read("esc"), 0x63000000u + kRuleSwitchState);
  EXPECT_EQ(read("esx"), 0u);
}

TEST_F(ConvertTables, AReplacingRuleTakesOnlyOneCharacterFromTheRuleBefore) {
  in_rule("abcd", kRuleU4h, kKeepFirst);
  in_rule("abcdefghijkl", kRuleUIconH, kReplace);
  EXPECT_EQ(input_entry(input, "abcd").rule(), kRuleUIconH);
  for (const char* other : {"axcd", "abxd", "abcx"})
    EXPECT_EQ(read(other), T1Entry::by_rule(kRuleU4h, 0, 4).bits) << other;
}

TEST_F(ConvertTables, EachGroupHasTablesOfItsOwn) {
  in_code("A", 1);
  const u32 unshifted = rscpgr1__group_root_t1(t1_number_of(input));
  in_code("A", 2, kKeepFirst, 11);
  EXPECT_EQ(input[0], T1Entry::link(unshifted));
  EXPECT_EQ(input['A'].bits, 0u);
  EXPECT_EQ(image().t1(unshifted)['A'], T1Entry::code(1));
  EXPECT_EQ(image().t1(input[11].table())['A'], T1Entry::code(2));
}

TEST_F(ConvertTables, RefusesWhatItCannotHold) {
  EXPECT_EQ(in_code("A", 1, kKeepFirst, 12), RSCPEINTERN);
  EXPECT_EQ(in_code("", 1), RSCPEINTERN);
  EXPECT_EQ(in_code(std::string(127, 'a'), 1), RSCPEINTERN);
  EXPECT_EQ(in_rule("", kRuleU2h, kKeepFirst), RSCPEINVAL);
  EXPECT_EQ(out_code(1, ""), RSCPEINTERN);
  EXPECT_EQ(out_code(1, std::string(127, 'a')), RSCPEINTERN);
  EXPECT_EQ(out_code(0xFFFFFF, "a"), RSCPENOOBJ);
  EXPECT_EQ(out_rule(0xFFFFFF, kRuleU2h), RSCPENOOBJ);
  profile[u"rscp/ignore_error/tcp07_cpcodelen"] = u"1";
  EXPECT_EQ(out_code(1, std::string(127, 'a')), RSCPENOOBJ);
  EXPECT_EQ(image().noof_t1 + image().noof_t3, 1);
}

TEST_F(ConvertTables, LongCodesFillTheirAreaFromTheTop) {
  out_code(1, "abcd");
  EXPECT_EQ(output_entry(output, 1).bits, 0x04000000u + image().length - 4);
  const std::string longest(126, 'x');
  EXPECT_EQ(out_code(2, longest), 0u);
  EXPECT_EQ(output_code(output, 1) + output_code(output, 2), "abcd" + longest);
  EXPECT_EQ(out_code(3, longest), RSCPETOOLONG);
  EXPECT_EQ(last_error(), "VEMPARAM(rsts/ccc/cache07) small");
  EXPECT_EQ(image().was_overflow, 1);
  EXPECT_EQ(output_entry(output, 3).bits, 0u);
}

TEST_F(ConvertTables, ABlockOfOneRuleGivesItsTableBackAndTakesOneForACode) {
  for (u32 character = 128; character < 256; ++character) out_rule(character, kRuleRange, 3);
  EXPECT_EQ(output[1].bits, 0x4000 + 3 * 128 + kRuleRange);
  EXPECT_EQ(image().noof_t3, 0);
  EXPECT_EQ(out_rule(130, kRuleRange, 3), 0u);
  EXPECT_EQ(out_rule(130, kRuleU2h), RSCPEUNIQ);

  const u32 released = image().free_t3;
  out_code('A', "a");  // takes the spare half
  EXPECT_EQ(out_rule('A', kRuleU2h), RSCPEUNIQ);
  EXPECT_EQ(out_code(130, "x", kReplace), 0u);
  EXPECT_EQ(output[1].table(), released);
  EXPECT_EQ(output_code(output, 130), "x");
  EXPECT_EQ(output_entry(output, 255), T3Entry::by_rule(kRuleRange, 3));
}

TEST_F(ConvertTables, AVariantLeavesItsSourceAlone) {
  expect_a_variant_to_leave_its_source_alone();
}

TEST_F(ConvertTables, AVariantIsCompleteWithoutMemoryForMarks) {
  rscpHooks.alloc.set([](i32, i32, const VEM_UC*, std::size_t, i32, i32) -> void* { return {}; });
  expect_a_variant_to_leave_its_source_alone();
  rscpHooks.alloc.set(nullptr);
}

TEST_F(ConvertTables, AFullImageIsRolledBackToZeros) {
  take_save_point();
  const u32 end_t1 = image().end_t1, first_t2 = image().first_t2;
  output = image().t2(rscpat2__alloc_t2());
  u32 result = 0;
  for (u32 character = 0; result == 0; character += 128) result = out_code(character, "x");
  EXPECT_EQ(result, RSCPETOOLONG);
  EXPECT_EQ(image().was_overflow, 1);
  EXPECT_EQ(in_code("ab", 1), RSCPETOOLONG);
  EXPECT_EQ(in_rule("ab", kRuleU2h, kKeepFirst, false), RSCPETOOLONG);
  EXPECT_LE(image().end_t1, image().first_t2);

  EXPECT_EQ(rscpat2__alloc_t2(), 0u);
  EXPECT_EQ(image().end_t1, end_t1);
  EXPECT_EQ(image().first_t2, first_t2);
  EXPECT_EQ(image().frag_t3 + image().noof_t3, 0u);
  EXPECT_EQ(std::count(image().at(end_t1), image().at(first_t2), 0), first_t2 - end_t1);
}

TEST(ConvertTablesDeathTest, TheEndOfTheProcessSaysWhy) {
  EXPECT_EXIT(end_process_over_tables("T1 is damaged"), testing::KilledBySignal(SIGABRT),
              "T1 is damaged");
}

TEST(ConvertTablesHex, ReadsUpperCaseOnly) {
  EXPECT_EQ(rscphxb__hex_byte(u"7F"), 127);
  EXPECT_EQ(rscphxb__hex_byte(u"7f"), 112);
  EXPECT_EQ(rscphxb__hex_byte(u" 9"), 9);
}

}  // namespace convert_tables_test
