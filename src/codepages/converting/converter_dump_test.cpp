#include "codepages/converting/converter_dump.h"

#include <gtest/gtest.h>

#include "codepages/cache/converter_cache.h"
#include "codepages/converting/converter_object.h"
#include "codepages/test_lines.h"

namespace converter_dump_test {

Lines dump(const rscpCObj_t& converter, i32 level) {
  rscpcod_dump_object(&converter, keep_line, level);
  return take_lines();
}

TEST(ObjectDump, ShowsMoreAtEachLevel) {
  rscpCObj_t converter;
  rscpCInit(&converter, u"1100", u"8200", MISS_SUBSTITUTE, BROKEN_STOP, FILL_BLANKS);
  EXPECT_EQ(dump(converter, 0),
            (Lines{"---------------------", "| The contents of a rscpCObj_t is privat.",
                   "---------------------"}));
  for (const auto& [level, lines] : {std::pair{1, 22u}, {2, 44u}, {3, 53u}, {4, 55u}})
    EXPECT_EQ(dump(converter, level).size(), lines);

  converter.iso2022.out_all_2022_used = 0x12;
  converter.iso2022.out_last_2022_used = 2;
  converter.out_major = NLS_JIS;
  converter.out_space = {{0x20}, 1};
  EXPECT_TRUE(has_line(dump(converter, 1), "|out_last_2022_used  2"));
  const Lines lines = dump(converter, 4);
  for (const char* line : {"|outcode             8200", "|                    NLS_JIS",
                           "|out_space           (1) 20 00 00 00", "|all_2022_used       12",
                           "|use_c_subst         TRUE", "|fill_rest           s=spaces"})
    EXPECT_TRUE(has_line(lines, line)) << line;
}

// Tables written by hand into the free space of the image.
class TableDump : public testing::Test {
 protected:
  TableDump() {
    set_text_writer(1, [](const VEM_UC*, i32) {});
  }
  static Lines look(TableLook mode, std::vector<u8> data = {}) {
    EXPECT_EQ(rscpls__look_single(mode, data.data(), keep_line, kTolerateAll), 0u);
    return take_lines();
  }
  const u32 started = rscpi_init(kTolerateAll);
  const CacheLock lock;
  CacheImage& image = *rscpgcb_get_ccc_buffer();
};

TEST_F(TableDump, InputEntries) {
  image.t1(0x400)[0x41] = T1Entry::code(0x3042, 2);
  image.t1(0x400)[256] = T1Entry::by_rule(kRuleRange, 3, 0);
  EXPECT_EQ(look(kLookT1Entry, {4, 0, 0, 0x41}),
            Lines{"T1[1024][41]= code       12354 =    3042           len=2       "});
  EXPECT_EQ(look(kLookWideT1Entry, {0, 0, 4, 0, 1, 0}),
            Lines{"T1[1024][tr]= rule          68 =      44  attr= 3              "});
}

TEST_F(TableDump, OutputTables) {
  const u8 code[] = {1, 2, 3, 4, 5, 6};
  std::ranges::copy(code, image.at(0x300000));
  image.t2(0x200000)[0] = T2Entry::link(0x800);
  image.t2(0x200000)[1] = T2Entry::by_rule(kRuleRange, 2);
  T3Entry* const t3 = image.t3(0x800);
  t3[0] = T3Entry::code(2, code);
  t3[1] = T3Entry::code_at(4, 0x300000);
  t3[2] = T3Entry::code_at(6, 0x300000);
  t3[3] = T3Entry::by_rule(kRuleShiftedDouble, 0x2422);

  EXPECT_EQ(look(kLookT2Entry, {0, 0x20, 0, 0, 0, 0, 0x80}),
            Lines{"T2[2097152][128]   /* [000080..0000ff] */ = out_rule_URange   ( 68) a=  2"});
  EXPECT_EQ(look(kLookT3Entry, {0, 0, 8, 0, 0, 0, 0x80}),
            Lines{"T3[2048][x+  0]=           01 02"});
  const Lines whole = look(kLookT2, {0, 0x20, 0, 0});
  ASSERT_EQ(whole.size(), 1 + 128 + 1 + 3u);
  EXPECT_EQ(Lines(whole.begin(), whole.begin() + 6),
            (Lines{"T2[2097152][  0*128]   /* [000000..00007f] */ = T3 index 0x0800",
                   "T3[2048][x+  0]=           01 02", "T3[2048][x+  1]=           01 02 03 04",
                   "T3[2048][x+  2]= (len=  6) 01 02 03 04 05...",
                   "T3[2048][x+  3]=           Rule 58  (0x2422)",
                   "T3[2048][x+  4]=  (!)   00/00 00 00"}));
  EXPECT_EQ(whole.back(), "T2[2097152][9375*128]   /* [124f80..124fff] */ = *sorry' ");
}

TEST_F(TableDump, TheWholeImage) {
  const Lines lines = look(kLookWholeImage);
  EXPECT_EQ(lines[1], "    10 43 00 50 00 43 00 43 00 43 00 3C 00 3C 00 00 00 |CPCCC<<.|");
  EXPECT_EQ(std::ranges::adjacent_find(lines), lines.end());
  EXPECT_EQ(look(kLookLimits)[1], "max.  U char.no=1200000");
}

TEST_F(TableDump, RefusesWhatLiesOutside) {
  const u8 far[7] = {0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF};
  for (const i32 mode : {0, 1, 2, 4, 5, 6, 7, 9}) {
    EXPECT_EQ(rscpls__look_single(mode, far, keep_line, kTolerateAll), RSCPEINTERN) << mode;
    EXPECT_EQ(newest_error_text(), "illegal parameter");
  }
  image.t3(0x800)[0] = T3Entry::code_at(6, image.length - 5);
  const u8 damaged[] = {0, 0, 8, 0};
  EXPECT_EQ(rscpls__look_single(kLookT3, damaged, keep_line, kTolerateAll), RSCPEINTERN);
  EXPECT_EQ(take_lines(), Lines{});
}

}  // namespace converter_dump_test
