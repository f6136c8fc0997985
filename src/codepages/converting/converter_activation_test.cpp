#include "codepages/converting/converter_activation.h"

#include "codepages/converting/character_output.h"
#include "codepages/converting/direct_tables.h"
#include "codepages/converting/method_choice.h"
#include "codepages/test_converter.h"
#include "codepages/test_host.h"
#include "codepages/test_lines.h"
#include "platform/failing_allocations.h"

namespace converter_activation_test {

std::u16string page(const VEM_UC* digits) { return {digits, 4}; }

// From the start over a compiled-in page and a page file to a conversion in a new image.
TEST(Activation, SurvivesAWantOfMemory) {
  const TestHost host;
  // Hooks that take no memory of their own; a small image is laid out sooner.
  rscpHooks.profile_parameter.set([](const VEM_UC* name) -> const VEM_UC* {
    return std::u16string_view(name) == u"rsts/ccc/cachesize" ? u"300000" : nullptr;
  });
  set_text_writer(1, [](const VEM_UC*, i32) {});
  (void)FaultText(u"%d", 0);  // loads the formatter, without which the process ends
  TestHost::write_file("S1102.CPA", "TCP02\n00035 23\n00065 C1\n");
  const auto road = []() -> i64 {
    constexpr i64 kWrongOutput = -1;
    rscpCObj_t obj;
    if (const u32 result = rscpCInit(&obj, u"1100", u"1102", MISS_STOP, BROKEN_STOP, FILL_NEVER))
      return result;
    if (const u32 result = rscpCActivate(&obj)) return result;
    rscpict3_invalidate_convert_tables(nullptr, 0, u"test", -1, kTolerateAll);
    u8 bytes[] = {'A', 0};
    const u8* in = bytes;
    u8* out = bytes + 1;
    if (const u32 result = rscpCConvert(&obj, &out, out + 1, &in, in + 1)) return result;
    return bytes[1] == 0xC1 ? 0 : kWrongOutput;
  };
  EXPECT_TRUE(survives_failing_allocations(road, 0, {RSCPEINTERN, RSCPEIO}));
}

TEST(Activation, ChoosesTheMethodOfThePair) {
  const struct {
    const VEM_UC *from, *to;
    u32 method;
    Policies policies = {};
  } cases[] = {
      {u"9999", u"9999", VEMCCM_direct},
      {u"1100", u"4103", VEMCCM_tab},
      {u"4103", u"1100", VEMCCM_nu16le_get_tab},
      {u"4102", u"6100", VEMCCM_l_nu16be_get_tab},
      {u"4103", u"1100", VEMCCM_ncu16get_tab, {.controls = CONTROLS_ILLEGAL}},
      {u"4103", u"6100", VEMCCM_l_su16get_tab, {.own = OWN_CHARACTERS_TRY}},
      {u"4100", u"4110", VEMCCM_U2sw_to_U8},
      {u"4101", u"4103", VEMCCM_direct},
      {u"4103", u"8401", VEMCCM_tab},
      {u"8100", u"4110", VEMCCM_unknownMeth},
      {u"8100", u"4103", VEMCCM_l_tab},
      {u"8100", u"1100", VEMCCM_tab_mbtunnel},
      {u"8000", u"4000", VEMCCM_tab_mbcopy},
      {u"8200", u"4103", VEMCCM_2022_tab},
      {u"8200", u"8000", VEMCCM_mbconv_2022tab},
      {u"6200", u"8100", VEMCCM_l_mbconv_tab},
      {u"4000", u"4110", VEMCCM_l_mbs16_tab},
      {u"1100", u"0100", VEMCCM_1B_to_1B, {.filter = FILTER_TRY}},
      {u"1100", u"1160", VEMCCM_direct, {.filter = FILTER_TRY}},
      {u"4110", u"1100", VEMCCM_tab, {.filter = FILTER_ENFORCE}},
  };
  for (const auto& [from, to, method, policies] : cases) {
    EXPECT_EQ(active_converter(from, to, policies).method, method)
        << std::string(from, from + 4) << " to " << std::string(to, to + 4);
  }
}

TEST(Activation, SaysWhyItRefuses) {
  const TestHost host;
  const auto refusal = [](const VEM_UC* from, const VEM_UC* to, Policies policies = {}) {
    rscpCObj_t obj = new_converter(from, to, policies);
    const u32 result = rscpCActivate(&obj);
    return std::to_string(result) + " " + TestHost::last_error();
  };
  EXPECT_EQ(refusal(u"9999", u"4103"), "2048 in character code \"9999\" unknown");
  EXPECT_EQ(refusal(u"4103", u"9999"), "2048 out character code \"9999\" unknown");
  EXPECT_EQ(refusal(u"4110", u"8100"),
            "2048 code page '4110'->'8100' unsupported pair NLS_UTF_8->NLS_EUC");
  EXPECT_TRUE(
      refusal(u"8200", u"1100").starts_with("2048 '8200'->'1100': NLS_JIS->NLS_not cannot"));
  EXPECT_EQ(refusal(u"4110", u"1100", {.filter = FILTER_ONLY}), "16 F1 cannot handle pair");
  EXPECT_EQ(refusal(u"1100", u"1500", {MISS_TRY}), "0 Either subst or 1_copy");
  EXPECT_EQ(rscpCActivate(nullptr), RSCPEINVAL);

  host.profile[u"rscp/file/codepage"] = u"+++++";  // a folder opens, but cannot be read
  std::filesystem::create_directory("1102+");
  EXPECT_EQ(refusal(u"1102", u"4103"), "8 Cannot read flat file with database table");
  EXPECT_EQ(refusal(u"1102", u"4103"), "2048 in character code \"1102\" unknown");
}

TEST(Activation, AFinishedObjectIsRefusedUntilItIsActivatedAgain) {
  rscpCObj_t obj = new_converter(u"1100", u"4103");
  EXPECT_EQ(page(rscpCGetIncode(&obj)), u"0000");
  EXPECT_EQ(page(rscpCGetIncodeRaw(&obj)) + page(rscpCGetOutcodeRaw(&obj)), u"11004103");
  EXPECT_EQ(rscpCGetInSpace(&obj).bytes[0], 0xDE);
  EXPECT_EQ(converted(obj, "41"), "|2048 at 0");
  rscpCActivate(&obj);
  EXPECT_EQ(page(rscpCGetOutcode(&obj)), u"4103");
  EXPECT_EQ(rscpCGetInSpace(&obj).length, 1u);
  EXPECT_EQ(rscpCGetOutSpace(&obj).length, 2u);
  rscpCFinish(&obj);
  EXPECT_EQ(converted(obj, "41"), "|2048 at 0");
  EXPECT_EQ(rscpCGetOutSpace(&obj).bytes[0], 0xDE);
  rscpCActivate(&obj);
  EXPECT_EQ(converted(obj, "41"), "41 00");

  u32 saved[2] = {0, 0xF0000000};
  rscpCSave2022(&obj, saved);
  EXPECT_TRUE(rscpCSame2022(&obj, saved));
  EXPECT_EQ(saved[1], 0xF0000000);
  obj.iso2022.out_last_2022_used = 1;
  EXPECT_FALSE(rscpCSame2022(&obj, saved));

  ASSERT_EQ(rscpCInitSubst(&obj, u"1100", u"1500", u'?', 0, 0, kTolerateAll), 0u);
  EXPECT_EQ(converted(obj, "E4"), "3F");
}

TEST(Activation, TheLanguageChoosesAmongThePagesOfAnAmbiguousOne) {
  static VEM_UC language = u'G';
  rscpHooks.logon_language.set([](VEM_UC* key) { return *key = language, 0u; });
  rscpCObj_t follower = active_converter(u"6100", u"4103");
  rscpCObj_t greek = active_converter(u"6100", u"4103", {.language = u'G'});
  EXPECT_EQ(converted(follower, "E1"), "B1 03");
  language = u'D';
  EXPECT_EQ(converted(follower, "E1"), "E1 00");
  EXPECT_EQ(page(follower.used_incode), u"6110");
  rscpHooks.logon_language.set(nullptr);

  ASSERT_EQ(rscpCActivate(&greek), 0u);  // a second time, for the same page
  EXPECT_EQ(converted(greek, "E1"), "B1 03");
  rscpCSetLangu(&greek, u'C');
  EXPECT_EQ(converted(greek, "E8"), "0D 01");
  rscpCUnsetLangu(&greek);
  EXPECT_EQ(converted(greek, "E8"), "E8 00");  // the host's English
}

TEST(Activation, EachSideHasItsOwnAlternatives) {
  const struct {
    const VEM_UC* named;
    VEM_UC language;
    const VEM_UC *input, *output;
  } cases[] = {
      {u"6100", u'L', u"6120", u"6102"}, {u"6100", u'T', u"6190", u"6103"},
      {u"6100", u'R', u"6100", u"6100"}, {u"6200", u'3', u"6250", u"6250"},
      {u"6200", u'D', u"6200", u"6200"}, {u"6500", u'G', u"6570", u"6502"},
      {u"6500", u'R', u"6500", u"6502"}, {u"6300", u'J', u"6300", u"6300"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    EXPECT_EQ(page(rscpaic__alt_in_codepage(one.named, one.language)), one.input);
    EXPECT_EQ(page(rscpaoc__alt_out_codepage(one.named, one.language)), one.output);
  }
}

TEST(Activation, ObjectsOutliveTheirImage) {
  const TestHost host;
  rscpCObj_t by_tables = active_converter(u"1500", u"4103");
  rscpCObj_t by_filter = active_converter(u"1100", u"0100", {.filter = FILTER_TRY});
  rscpCObj_t by_form = active_converter(u"4103", u"4110", kSubstituting);
  host.reorganise();
  active_converter(u"0100", u"1100", {.filter = FILTER_TRY});  // take the places of the old ones
  active_converter(u"1700", u"8000");

  u8 code[1];
  u8* out = code;
  EXPECT_EQ(rscpCEncodeU4(&by_filter, &out, code + 1, u'A'), 0u);
  EXPECT_EQ(converted(by_filter, "41 42", 2), "C1 C2");
  EXPECT_EQ(converted(by_filter, "41 42", 1), "C1 |16 at 1");
  EXPECT_EQ(converted(by_tables, "B0"), "10 04");
  EXPECT_EQ(converted(by_form, "00 DE"), "23");
}

TEST(Activation, AFullCacheIsLaidOutAnewOnce) {
  const TestHost host;
  host.profile[u"rsts/ccc/cachesize"] = u"900000";
  for (const VEM_UC* name : {u"8000", u"8300", u"8400", u"8500", u"8000"}) {
    rscpCObj_t obj = active_converter(u"4103", name);
    EXPECT_EQ(converted(obj, "41 00"), "41");
  }
  EXPECT_GE(host.image().noof_reorgs, 1u);

  host.reset_cache();
  host.profile[u"rsts/ccc/cachesize"] = u"400000";
  rscpCObj_t too_large = new_converter(u"8300", u"8000");
  EXPECT_EQ(rscpCActivate(&too_large), RSCPETOOLONG);
  EXPECT_EQ(host.image().noof_reorgs, 1u);
}

TEST(Activation, ShortcutsAreSharedAndDoneWithoutWhenThereIsNoRoom) {
  const TestHost host;
  const rscpCObj_t first = active_converter(u"1500", u"4103");
  EXPECT_EQ(host.image().t1(first.in_no)[0xB0], T1Entry::two_bytes(0x10, 0x04, 0));
  EXPECT_EQ(active_converter(u"1500", u"4103").in_no, first.in_no);

  CatalogueRow* const input = host.image().find_row(u"1500");
  const ShortcutRecord* record = nullptr;
  ASSERT_TRUE(rscpt1f__find_t1_shortcut(&first, input, nullptr, &record));
  EXPECT_EQ(record->t1, first.in_no);
  const rscpCObj_t strict = active_converter(u"1500", u"4102", {.controls = CONTROLS_ILLEGAL});
  EXPECT_FALSE(rscpt1f__find_t1_shortcut(&strict, input, nullptr, &record));

  rscpCObj_t earlier = active_converter(u"1700", u"1100");
  host.image().first_t2 = host.image().end_t1;
  rscpCObj_t plain = active_converter(u"1700", u"4103");
  EXPECT_EQ(host.image().t1(plain.in_no)[0xE1].kind(), T1Entry::kCode);
  EXPECT_EQ(host.image().noof_reorgs, 0u);
  EXPECT_EQ(converted(plain, "E1"), "B1 03");
  EXPECT_EQ(converted(earlier, "41 A3"), "41 A3");
}

TEST(Activation, AFullListOfFiltersIsLaidOutAnew) {
  const TestHost host;
  rscpCObj_t obj = new_converter(u"1100", u"0100", {.filter = FILTER_TRY});
  host.image().loaded_f1_count = std::size(host.image().filters);
  ASSERT_EQ(rscpCActivate(&obj), 0u);
  EXPECT_EQ(host.image().noof_reorgs, 1u);
  EXPECT_EQ(converted(obj, "41", 1), "C1");
  EXPECT_EQ(active_converter(u"1100", u"0100", {.filter = FILTER_TRY}).ccci_f1_in_7,
            obj.ccci_f1_in_7);
}

TEST(Activation, LooksUpTheSidesThatAreAskedFor) {
  const TestHost host;
  rscpCObj_t obj = new_converter(u"8000", u"9999");
  EXPECT_EQ(rscpCLookup(&obj, 1, 0, 0, kTolerateAll), RSCPEINVAL);
  EXPECT_EQ(host.last_error(), "use rscpcpe_code_page_exists");
  ASSERT_EQ(rscpCLookup(&obj, 1, 1, 0, kTolerateAll), 0u);
  EXPECT_TRUE(obj.in_set && !obj.out_set);
  EXPECT_EQ(obj.method, VEMCCM_unknownMeth);
  obj.method = VEMCCM_tab;
  EXPECT_EQ(converted(obj, "41"), "|2048 at 0");
  EXPECT_EQ(host.last_error(), "missing char code param");

  rscpCObj_t refused = new_converter(u"4110", u"8100");
  EXPECT_EQ(rscpCActivate(&refused), RSCPENOCONV);
  EXPECT_EQ(refused.active_major, NLS_UTF_8);
  EXPECT_EQ(converted(refused, "41"), "|2048 at 0");

  rscpCObj_t filtering = new_converter(u"1500", u"1500");
  rscpCSetFilter(&filtering, 1);
  ASSERT_EQ(rscpCActivate(&filtering), 0u);
  EXPECT_EQ(filtering.method, VEMCCM_tab);

  host.reset_cache();
  EXPECT_EQ(rscpCActivate(&filtering), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "CCC not proper initialized");
  rscpCSetFilter(&filtering, 0);
  EXPECT_EQ(rscpCActivate(&filtering), 0u);  // equal pages need no cache
}

TEST(ConverterObject, SettersKeepWhatTheyDoNotChange) {
  rscpCObj_t obj = new_converter(u"6100", u"4103", {.miss = 4, .language = u'J'});
  EXPECT_FALSE(obj.use_c_subst || obj.use_1_copy);
  rscpCSetMiss(&obj, MISS_TRY);
  rscpCSetSubst(&obj, 0x1F600);
  EXPECT_EQ(obj.subst_code, 0);
  ASSERT_EQ(rscpCActivate(&obj), 0u);
  EXPECT_TRUE(!obj.use_c_subst && obj.use_1_copy);
  EXPECT_EQ(page(obj.used_incode), u"6101");

  rscpCSetLangu(&obj, u'J');
  EXPECT_NE(obj.timestamp, 0u);
  rscpCSetLangu(&obj, u'D');
  EXPECT_EQ(obj.timestamp, 0u);
}

TEST(ConverterObject, PoliciesOfTheConversionChangeWithoutAnActivation) {
  rscpCObj_t obj = active_converter(u"1100", u"1500");
  rscpCSetSubstVEMchar(&obj, u'?');
  rscpCSetFill(&obj, FILL_BLANKS);
  EXPECT_EQ(converted(obj, "E4", 2), "3F 20");
  EXPECT_EQ(rscpCGetFill(&obj), FILL_BLANKS);
  EXPECT_EQ(rscpCGetNoofSubst(&obj), 1u);
  rscpCResetNoofSubst(&obj);
  EXPECT_EQ(rscpCGetNoofSubst(&obj), 0u);
}

TEST(Activation, TellsATracingHostItsPoliciesAndItsResult) {
  rscpCObj_t obj =
      new_converter(u"1100", u"9999", {MISS_SUBSTITUTE, BROKEN_RESTARTABLE, FILL_ZEROS});
  rscpCSetUseF1(&obj, FILTER_ENFORCE);
  EXPECT_EQ(rscpCGetUseF1(&obj), FILTER_ENFORCE);
  EXPECT_EQ(rscpCGetUseF1(nullptr), 0u);
  rscpCLookup(&obj, 1, 1, 0, kTolerateAll);  // so that no loader speaks below

  static constexpr u8 kTracing[] = {0, 1};
  rscpHooks.trace_enter.set([](const VEM_UC* name, i32, const VEM_UC* text, i32, TraceCookie*) {
    write_line(keep_line, u"%s %s", name, text);
  });
  rscpHooks.trace_leave.set(
      [](u32 result, const VEM_UC*, i32, TraceCookie*) { write_line(keep_line, u"%d", result); });
  rscpHooks.trace_flags.set(kTracing);
  rscpCActivate(&obj);
  rscpHooks.trace_flags.set(nullptr);
  EXPECT_EQ(take_lines(), (Lines{"lookup_convert_tables 1100->9999/s(000023)rmeti0", "2048"}));
}

TEST(Activation, AHostMayAskForCrudeMethods) {
  const TestHost host;
  host.profile[u"rscp/shortcut_many_converters"] = u"1";
  expect_conversions({
      {u"1500", u"4102", "B0 41", "00 B0 |0 at 1", {}, 0, 3},
      {u"1500", u"4103", "B0", "B0 00"},
      {u"4102", u"1500", "04 10", "10"},
      {u"4103", u"1500", "10 04", "10"},
      {u"4103", u"4102", "10 04", "04 10"},
      {u"8000", u"4103", "88 9F", "9C 4E"},
  });
}

}  // namespace converter_activation_test
