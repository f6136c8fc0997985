#include "codepages/cache/converter_cache.h"

#include <gtest/gtest.h>

#include <deque>
#include <thread>
#include <vector>

#include "codepages/cache/cache_check.h"
#include "codepages/cache/cache_parameters.h"
#include "codepages/loading/code_page_loader.h"
#include "codepages/private_use_characters.h"
#include "codepages/test_host.h"
#include "platform/platform.h"

namespace converter_cache_test {

class ConverterCache : public testing::Test, public TestHost {
 protected:
  static u32 start() { return rscpi_init(kTolerateAll); }
  static u32 set(u32 option, i32 value) { return rscpso_set_option(option, value, kTolerateAll); }
  static u32 info(u32 item) {
    u32 value = 0xDEAD;
    EXPECT_EQ(rscpgi_get_info(item, &value), 0u) << item;
    return value;
  }
};

TEST_F(ConverterCache, StartsOnceWithASoundImage) {
  ASSERT_EQ(start(), 0u);
  ASSERT_EQ(start(), 0u);
  EXPECT_EQ(cache_state(), kCacheInitialised);
  EXPECT_EQ(image().attaches, 1u);
  EXPECT_EQ(image().length, 6'000'000u);
  EXPECT_EQ(image().end_t2, 5'400'000u);
  EXPECT_EQ(image().max_vem_code, 65278u);
  EXPECT_EQ(image().rows().size(), 377u);
  EXPECT_GE(image().first_t1, image().tcp01_offset + 3 * (image().tcp01_mappings + 1u));
  EXPECT_EQ(image().character_of_number(35), u32{'#'});
  EXPECT_EQ(image().find_row(u"9999"), nullptr);

  u32 errors = 1, warnings = 1;
  const FindingWriter ignore = [](const VEM_UC*, i32, void*) {};
  rscpqc_quality_check(ignore, nullptr, ignore, nullptr, 3, &errors, &warnings);
  EXPECT_EQ(errors + warnings, 0u);
  EXPECT_EQ(written, "");
}

TEST_F(ConverterCache, ThreadsThatArriveDuringTheStartWait) {
  std::atomic<int> failures = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([&] { failures += start() != 0; });
  threads.clear();
  EXPECT_EQ(failures, 0);
  EXPECT_EQ(image().attaches, 1u);
}

TEST_F(ConverterCache, TakesItsSizesFromTheHost) {
  const struct {
    const VEM_UC *size, *cache07;
    u32 length, cache07_size;
  } cases[] = {{u"500001", u"", 500'016, 50'016},
               {u"500000", u"201", 500'000, 208},
               {u"99999999999", u"1600", kLargestImage, 1600}};
  for (const auto& one : cases) {
    reset_cache();
    profile = {{u"rsts/ccc/cachesize", one.size}, {u"rsts/ccc/cache07", one.cache07}};
    ASSERT_EQ(start(), 0u);
    EXPECT_EQ(image().length, one.length);
    EXPECT_EQ(image().cache07_size, one.cache07_size);
  }
}

TEST_F(ConverterCache, TheHostCanRaiseTheHighestCodesButNotLowerThem) {
  const struct {
    const VEM_UC* given;
    u32 number, character;
  } cases[] = {
      {u"-1", 2442, 1'200'000}, {u"2443", 2443, 1'200'000}, {u"1200001", 1'200'001, 1'200'001}};
  for (const auto& [given, number, character] : cases) {
    profile = {{u"rscp/ccc/max_intern_code", given}, {u"rscp/ccc/max_intern_uchar", given}};
    u32 highest_number = 0, highest_character = 0;
    EXPECT_EQ(find_vemcode_max(&highest_number) | find_uchar_max(&highest_character), 0u);
    EXPECT_EQ(highest_number, number);
    EXPECT_EQ(highest_character, character);
  }
}

TEST_F(ConverterCache, RefusesSizesThatCannotWork) {
  constexpr char kSize[] = "VEMPARAM(rsts/ccc/cachesize) too small";
  constexpr char kLoop[] = "char code converter init loop";
  constexpr char kDamaged[] = "char code converter damaged";
  const struct {
    const VEM_UC *size, *cache07;
    const char *first_error, *later_error;
  } cases[] = {{u"19999", u"", kSize, kLoop},
               {u"500000", u"199", "VEMPARAM(rsts/ccc/cache07) too small", kLoop},
               {u"50000", u"", kSize, kDamaged},     // not for the rows
               {u"92000", u"200", kSize, kDamaged},  // not for the number map
               {u"500000", u"600000", kSize, kDamaged}};
  for (const auto& one : cases) {
    reset_cache();
    profile = {{u"rsts/ccc/cachesize", one.size}, {u"rsts/ccc/cache07", one.cache07}};
    EXPECT_EQ(start(), RSCPEINTERN);
    EXPECT_EQ(last_error(), one.first_error);
    EXPECT_EQ(start(), RSCPEINTERN);
    EXPECT_EQ(last_error(), one.later_error);
    EXPECT_FALSE(ImageGuard());
  }
  EXPECT_EQ(rscpf_finish(kTolerateAll), RSCPEINTERN);
}

TEST_F(ConverterCache, TakesOnlyPrivateUseCharactersForItsIntros) {
  profile = {{u"rscp/pua/icon2intro", u"e001"},
             {u"rscp/pua/frame1intro", u"F900"},
             {u"rscp/pua/DBC_replacement", u"E00"}};
  ASSERT_EQ(start(), 0u);
  ASSERT_EQ(rscplcc__load_control_codes(9, image().find_row(u"4102")), 0u);
  const T1Entry* const root = image().t1(image().find_row(u"4102")->slot(9).table);
  EXPECT_EQ(input_entry(root, "\xE0\x01").rule(), kRuleUIconh);
  EXPECT_EQ(input_entry(root, "\xF8\xFD").rule(), kRuleU2h);
  const PrivateUseCharacters read = std::exchange(private_use_characters, {});
  EXPECT_EQ(read.icon2intro, 0xE001);
  EXPECT_EQ(std::string(read.icon2intro_utf8, read.icon2intro_utf8 + 3), "\xEE\x80\x81");
  EXPECT_EQ(read.frame1intro, 0xF8FC);
  EXPECT_EQ(read.DBC_replacement, 0xF8FE);
  EXPECT_TRUE(wrote("E16 : rscp/pua/frame1intro&range:E000..F8FF&"));
  EXPECT_TRUE(wrote("E16 : rscp/pua/DBC_replacement&length != 4&"));
}

TEST_F(ConverterCache, AReaderOutlivesTheEndAndItsTablesDoNotPassForTheNextStart) {
  ASSERT_EQ(start(), 0u);
  const ImageGuard reader;
  const u32 timestamp = reader->reorg_version;
  EXPECT_EQ(rscpf_finish(kTolerateAll), 0u);
  EXPECT_EQ(cache_state(), kCacheFresh);
  EXPECT_FALSE(ImageGuard());
  EXPECT_NE(reader->find_row(u"1100"), nullptr);
  ASSERT_EQ(start(), 0u);
  EXPECT_FALSE(image().serves(timestamp));
}

TEST_F(ConverterCache, HandsOutLongCodesUntilTheAreaIsFull) {
  ASSERT_EQ(start(), 0u);
  u32 offset;
  void* place;
  ASSERT_EQ(rscpa07__alloc_cache07("abcde", 5, &offset, &place), 0u);
  EXPECT_EQ(offset, image().length - 8);
  EXPECT_STREQ(static_cast<char*>(place), "abcde");
  for (const u32 too_much : {600'000u - 7, 0xFFFFFFFFu}) {
    EXPECT_EQ(rscpa07__alloc_cache07(nullptr, too_much, &offset, &place), RSCPETOOLONG);
    EXPECT_EQ(place, nullptr);
  }
  EXPECT_EQ(rscpa07__alloc_cache07(nullptr, 600'000 - 8, &offset, &place), 0u);
  EXPECT_EQ(offset, image().end_t2);
}

TEST_F(ConverterCache, HoldsTenShiftPairsOfTenBytes) {
  ASSERT_EQ(start(), 0u);
  const u8 bytes[11] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  EXPECT_EQ(rscpess_enter_shift_sequence(1, bytes, 11, bytes), RSCPEINTERN);
  for (u32 i = 1; i <= 10; ++i)
    EXPECT_EQ(lock_and_enter_shift_sequence(i, bytes, 1, bytes + 4), 0u);
  EXPECT_EQ(rscpess_enter_shift_sequence(1, bytes, 2, bytes), RSCPETOOLONG);
  EXPECT_EQ(image().shift_pairs[9].start[9], 10);
  EXPECT_EQ(image().shift_pairs[9].back[0], 5);
}

TEST_F(ConverterCache, AReorganisationDropsTheTablesAndKeepsHistoryAndSettings) {
  ASSERT_EQ(start(), 0u);
  ASSERT_EQ(rscplcc__load_control_codes(5, image().find_row(u"1100")), 0u);
  rscptd_thread_data()->input_bytes = 17;
  set(kOptionTraceConversions, 3);
  set(kOptionMbcCopy, 1);
  image().createdate[3] = u'0';
  const ImageGuard old;
  const u32 version = old->reorg_version;

  ASSERT_EQ(rscpict3_invalidate_convert_tables(nullptr, 0, u"xy", 1, kTolerateAll), 0u);
  EXPECT_EQ(std::u16string(old->reorg_reason, 36), u"x" + std::u16string(35, u' '));
  EXPECT_FALSE(old->serves(version));
  ASSERT_EQ(rscpnr__need_reorg(false, kTolerateAll), 0u);

  EXPECT_TRUE(image().serves(version + 1));
  EXPECT_EQ(image().find_row(u"1100")->input[0].table, 0u);
  EXPECT_EQ(image().noof_reorgs, 1u);
  EXPECT_EQ(image().bytes_in, 17u);
  EXPECT_EQ(image().records_read[kTCP00], 2 * 377u);
  EXPECT_EQ(image().createdate[3], u'0');
  EXPECT_EQ(info(kOptionTraceConversions), 3u);
  EXPECT_EQ(info(kOptionMbcCopy), 1u);
  EXPECT_TRUE(wrote("Syslog: i E14 : RSCPCCC   6000000x "));

  // The reader's tables are untouched, and do not pass for the new ones.
  EXPECT_EQ(old->t1(old->find_row(u"1100")->input[0].table)['A'], T1Entry::code('A'));
  EXPECT_FALSE(old->serves(version + 1));

  const CacheImage* const second = &image();
  ASSERT_EQ(rscpnr__need_reorg(false, kTolerateAll), 0u);
  EXPECT_EQ(&image(), second);
}

TEST_F(ConverterCache, ADamagedHeaderIsLaidOutFromTheParametersEvenIfTheyHaveGrown) {
  profile[u"rsts/ccc/cachesize"] = u"500000";
  ASSERT_EQ(start(), 0u);
  const u32 version = image().reorg_version;
  image().layout_version = kLayoutThreeQuarterCooked;
  profile[u"rsts/ccc/cachesize"] = u"800000";
  ASSERT_EQ(reorganise(), 0u);
  EXPECT_EQ(image().length, 800'000u);
  EXPECT_EQ(image().reorg_version, version + 2);
  EXPECT_EQ(image().noof_reorgs, 1u);

  image().eye_catcher[0] = u'?';
  profile[u"rsts/ccc/cachesize"] = u"30000";
  EXPECT_EQ(reorganise(), RSCPEINTERN);
  EXPECT_EQ(cache_state(), kCacheFailed);
  EXPECT_EQ(rscpict3_invalidate_convert_tables(nullptr, 0, nullptr, 0, kTolerateAll), RSCPEINTERN);
  EXPECT_EQ(last_error(), "CCC in illegal state");
  EXPECT_EQ(set(kOptionMbcCopy, 1), RSCPEINTERN);
  u32 value;
  EXPECT_EQ(rscpgi_get_info(kOptionMbcCopy, &value), 1u);
}

TEST_F(ConverterCache, WithoutRoomForANewImageTheOldOneWaitsForTheNextTry) {
  profile[u"rsts/ccc/cachesize"] = u"400000";
  ASSERT_EQ(start(), 0u);
  std::deque<ImageGuard> readers(1);
  while (readers.size() < kMostImages) {
    ASSERT_EQ(reorganise(), 0u);
    readers.emplace_back();
  }
  EXPECT_EQ(reorganise(), RSCPEINTERN);
  EXPECT_EQ(last_error(), "cannot malloc for char code convert cache");
  EXPECT_EQ(&image(), readers.back().get());

  readers.pop_front();  // the last reader of an image frees it
  EXPECT_EQ(rscpnr__need_reorg(false, kTolerateAll), 0u);
  EXPECT_NE(&image(), readers.back().get());
}

TEST_F(ConverterCache, AReorganisationCountsAsUnderWayWhileItLaysOut) {
  ASSERT_EQ(start(), 0u);
  static u32 during_layout;
  rscpHooks.timestamp.set([](VEM_UC* stamp) {
    during_layout = nested_reorganisations();
    std::copy_n(u"2026010112000000", 16, stamp);
  });
  invalidate_convert_tables(nullptr, 0, nullptr, 0, kTolerateAll);
  EXPECT_EQ(reorganise_cache_if_needed(kTolerateAll), 0u);
  rscpHooks.timestamp.set(nullptr);
  EXPECT_EQ(during_layout, 1u);
  EXPECT_EQ(nested_reorganisations(), 0u);
}

TEST_F(ConverterCache, ADictionaryTableStartsANewGeneration) {
  ASSERT_EQ(start(), 0u);
  rscpict4_invalidate_convert_tables(u"TCP02", 5, nullptr, 0, nullptr, 0, kTolerateAll);
  EXPECT_EQ(image().dd_reorg_version, 0u);
  rscpict4_invalidate_convert_tables(u"DD*", 3, nullptr, 0, nullptr, 0, kTolerateAll);
  ASSERT_EQ(rscpnr__need_reorg(false, kTolerateAll), 0u);
  EXPECT_EQ(image().dd_reorg_version, 1u);
  EXPECT_EQ(image().dd_reorg_done, 1);
}

TEST_F(ConverterCache, OptionsAreReadBackAsItems) {
  EXPECT_EQ(info(kOptionTraceLanguages), 0u);
  EXPECT_EQ(info(kOptionMbcCopy), 0xDEADu);  // not before the start
  ASSERT_EQ(start(), 0u);
  const struct {
    CacheOption option;
    i32 value;
    u32 item;
  } cases[] = {{kOptionMbcInSbcs, 0x101, 1},  {kOptionMbcCopy, 0xFFFF, ~0u},
               {kOptionIntu, 2, 2},           {kOptionOnErrorLevel, -1, ~0u},
               {kOptionTraceLanguages, 7, 7}, {kOptionDatabase, 0, 0},
               {kOptionDatabase, 5, 1},       {kOptionProtection, 5, 0},
               {kOptionProtection, 1, 1},     {kOptionCache07Size, 1001, 1001}};
  for (const auto& [option, value, item] : cases) {
    EXPECT_EQ(set(option, value), 0u) << option;
    EXPECT_EQ(info(option), item) << option;
  }
  ASSERT_EQ(rscpnr__need_reorg(false, kTolerateAll), 0u);
  EXPECT_EQ(image().end_t2, image().length - 1008);

  EXPECT_EQ(set(kOptionIntu, 3), RSCPEINTERN);
  EXPECT_EQ(set(kOptionTraceFlagA, 1), RSCPEINTERN);
  u32 value;
  EXPECT_EQ(rscpgi_get_info(8, &value), 1u);
}

TEST_F(ConverterCache, BeforeTheStartOnlyDatabaseAndProtectionCanBeSet) {
  EXPECT_EQ(work_without_database(kTolerateAll), 0u);
  EXPECT_EQ(set(kOptionProtection, 5) | set(kOptionMbcCopy, 1), 0u);
  ASSERT_EQ(start(), 0u);
  EXPECT_EQ(info(kOptionDatabase), 0u);
  EXPECT_EQ(image().protection, 0u);
  EXPECT_EQ(info(kOptionMbcCopy), 2u);
  EXPECT_EQ(written, "");
  set(kOptionDatabase, 1);
  set(kOptionProtection, 1);
}

TEST_F(ConverterCache, TheTraceLevelOutlastsReorganisations) {
  profile[u"rdisp/TRACE"] = u"1";
  ASSERT_EQ(start(), 0u);
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; ++i) reorganise();
  EXPECT_NE(testing::internal::GetCapturedStderr().find("read_ZOPDES was called"),
            std::string::npos);
  EXPECT_EQ(info(kOptionTraceFlagA), 1u);
  EXPECT_EQ(info(kOptionTraceFlagB), 0u);
  set(kOptionTraceLevel, 0);
}

TEST_F(ConverterCache, ComplainsOfTextEnvironmentParametersThatAreNotOne) {
  profile = {{u"oxil/set_text_env_at_new_mode", u"1 "}, {u"install/collate/active", u"10"}};
  ASSERT_EQ(start(), 0u);
  EXPECT_FALSE(wrote("oxil/set_text_env_at_new_mode != 1"));
  EXPECT_TRUE(wrote("install/collate/active != 1"));
  EXPECT_TRUE(wrote("oxil/set_text_env_at_new_mode != install"));
}

}  // namespace converter_cache_test
