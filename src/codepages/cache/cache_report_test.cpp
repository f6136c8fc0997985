#include "codepages/cache/cache_report.h"

#include <gtest/gtest.h>

#include "codepages/cache/converter_cache.h"
#include "codepages/converting/converter_activation.h"
#include "codepages/converting/converter_object.h"
#include "codepages/test_lines.h"

namespace cache_report_test {

Lines report(u32 sections) {
  EXPECT_EQ(rscpcs_cache_status(sections, keep_line), 0u);
  return take_lines();
}

std::ptrdiff_t starting_with(const Lines& lines, const char* start) {
  return std::ranges::count_if(lines,
                               [&](const std::string& line) { return line.starts_with(start); });
}

TEST(BarGraph, DrawsToHalfAUnit) {
  const std::tuple<i32, i32, const char*> cases[] = {
      {0, 0, "\\____"},   {100, 100, "____/"}, {0, 100, "XXXXX"}, {50, 52, "__/__"},
      {10, 70, "/XX\\_"}, {40, 50, "__\\__"},  {60, 50, "?????"}, {0, 101, "?????"}};
  VEM_UC bar[5];
  for (const auto& [from, to, expected] : cases) {
    rscpcsb_bar_graph(bar, 5, from, to, 100);
    EXPECT_EQ(narrow(bar), expected);
  }
  rscpcsb_bar_graph(bar, 5, 0, 100, 100);
  rscpcsb_bar_graph(bar, 0, 0, 1, 100);
  EXPECT_EQ(narrow(bar), "?XXXX");
}

TEST(CacheReport, BeforeTheStartOnlyStateAndSeparators) {
  EXPECT_EQ(report(0), (Lines{":", ":"}));
  EXPECT_EQ(report(kReportSettings), Lines{":"});
  EXPECT_EQ(report(kReportAreas), (Lines{"-----------------            ---", "| Char code cache",
                                         "| state                        fresh", ":", ":"}));
  EXPECT_EQ(std::ranges::count(report(0xFFFF), ":"), 7);
}

class StartedCacheReport : public testing::Test {
 protected:
  const u32 started = rscpi_init(kTolerateAll);
  const CacheLock lock;
  CacheImage& image = *rscpgcb_get_ccc_buffer();
};

TEST_F(StartedCacheReport, TheStandardSet) {
  const Lines lines = report(kReportStandard);
  for (const char* line :
       {"----------------->>RSCPCCC<< ---", "| state                  initialized",
        "| free                  ---|  600000 bytes ______________________/XX",
        "| length           6000000",
        "| conv.bytes (in)                    0 +                   0",
        "| fill.space(out)         0   or unused", "| utf8gui_allow         yes",
        "| def_country          \"   \"", "|    instance          <not initialized>",
        "|    lang -> MB c.p.   <not initialized>", "| ruleInfo_count  0"})
    EXPECT_TRUE(has_line(lines, line)) << line;
  EXPECT_EQ(starting_with(lines, "| table name") + starting_with(lines, "| name"), 0);
}

TEST_F(StartedCacheReport, ShowsThePagesThatAreLoaded) {
  rscpCObj_t converter;
  rscpCInit(&converter, u"1100", u"0120", MISS_STOP, BROKEN_STOP, FILL_NEVER);
  rscpCSetUseF1(&converter, FILTER_NOT);
  rscpCSetCtrlCode(&converter, CONTROLS_TRY);
  rscpCSetVEMOwnChCv(&converter, OWN_CHARACTERS_IGNORE);
  ASSERT_EQ(rscpCActivate(&converter), 0u);

  const Lines pages = report(kReportCodePages);
  EXPECT_EQ(starting_with(pages, "| 1100 "), 1);
  EXPECT_EQ(starting_with(pages, "| 1100c"), 1);
  EXPECT_EQ(starting_with(pages, "| 11000120"), 1);
  EXPECT_EQ(starting_with(pages, "| 8000"), 0);
  EXPECT_EQ(starting_with(report(kReportSources), "| 1100 |F5-mem|F5-mem|1100T|..........|S"), 1);
  EXPECT_EQ(report(kReportSources | kReportUnloaded).size(), image.noof_char_codes + 8u);
}

TEST_F(StartedCacheReport, CountsSinceTheLastReportStartAnew) {
  const std::string nothing_new =
      "| f.th.process since last stat        0        0        0        0";
  EXPECT_LT(std::ranges::count(report(kReportRecordsRead), nothing_new), 3);
  const Lines second = report(kReportRecordsRead);
  EXPECT_EQ(std::ranges::count(second, nothing_new), 3);
  EXPECT_TRUE(
      has_line(second, "| total for this process            377        0        0        0"));
}

TEST_F(StartedCacheReport, DumpsTheLists) {
  void* place;
  rscpa07__alloc_cache07("\0011100\017DEFGHIJKLMNOPQ", 20, &image.lc_list_offset, &place);
  image.lc_list_size = 20;
  image.instance_languages_state = kListBuilt;
  std::u16string callers(128, u'x');
  callers[64] = 0;
  rscpa07__alloc_cache07(callers.data(), 256, &image.legacy_callers_offset, &place);
  image.legacy_callers_length = 128;

  const Lines lines = report(kReportLanguageLists);
  EXPECT_EQ(Lines(lines.begin() + 1, lines.begin() + 12),
            (Lines{"|    length [Byte]     20",
                   "|    dump:                            |                |",
                   "|    01313130300f4445464748494a4b4c4d |.1100.DEFGHIJKLM|",
                   "|    4e4f5051                         |NOPQ            |", "---",
                   "| ZOP legacy caller Language-Code Page list", "|    length          128",
                   "|    dump (separator 0 mapped to ~):", "|    " + std::string(64, 'x'),
                   "|    ~" + std::string(63, 'x'), "---"}));
}

TEST_F(StartedCacheReport, StaysInsideADamagedImage) {
  const u32 length = image.length;
  std::fill(image.at(offsetof(CacheImage, def_country)), image.at(CacheImage::kFirstRow + 224),
            0x7E);
  image.instance_languages_state = image.mb_cp_state = kListBuilt;
  image.lc_list_offset = length - 1;
  const Lines lines = report(0xFFFF);
  EXPECT_TRUE(has_line(lines, "|       : BACK     (32382) 7e 7e 7e 7e 7e 7e 7e 7e 7e 7e"));
  EXPECT_TRUE(has_line(lines, "|       : minV      7E 7E 7E 7E"));
  EXPECT_TRUE(has_line(lines, "|    D ->126 ->125 ->  <out_of_bounds>  <locale_not_used>"));
  EXPECT_EQ(starting_with(lines, "|       : seqLg"), 30);
}

}  // namespace cache_report_test
