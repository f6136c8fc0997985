#include "codepages/cache/cache_check.h"

#include <gtest/gtest.h>

#include <cstring>

#include "codepages/cache/converter_cache.h"
#include "codepages/test_lines.h"

namespace cache_check_test {

// Each with "E " or "W " before it.
Lines findings() {
  const FindingWriter writer = [](const VEM_UC* text, i32 length, void* mark) {
    kept_lines.push_back(static_cast<char*>(mark) + narrow(text, length));
  };
  char error[] = "E ", warning[] = "W ";
  u32 errors, warnings;
  EXPECT_EQ(rscpqc_quality_check(writer, error, writer, warning, 3, &errors, &warnings), 0u);
  const Lines lines = take_lines();
  EXPECT_EQ(errors,
            std::ranges::count(lines, 'E', [](const std::string& line) { return line[0]; }));
  EXPECT_EQ(errors + warnings, lines.size());
  return lines;
}

TEST(CacheCheck, FindsEachDamage) {
  const std::pair<void (*)(CacheImage&), Lines> cases[] = {
      {[](CacheImage&) {}, {}},
      {[](CacheImage& c) { c.layout_version = kLayoutThreeQuarterCooked; },
       {"W CCC version is in three-quarter cooked state: 20409084"}},
      {[](CacheImage& c) { c.layout_version = 255; }, {"E CCC version is bad: 255 = 0xFF"}},
      {[](CacheImage& c) { std::copy_n(u"2004091512000001", 16, c.createdate); },
       {"E CCC createdate damaged: 2004091512000001"}},
      {[](CacheImage& c) { c.reorg_done = 0, c.was_overflow = 1; },
       {"W CCC reorg_done: FALSE: Still waiting for re-org.",
        "W CCC was_overflow: TRUE: Still waiting for re-org."}},
      {[](CacheImage& c) { c.reorg_reason[0] = 7; },
       {"E CCC reorg_reason damaged: \"\a" + std::string(35, ' ') + "\" (0x07000000...)"}},
      {[](CacheImage& c) { c.first_t1 = 1033; },
       {"E CCC: first_t1 not alligned for T1:      1033 (0x409)"}},
      {[](CacheImage& c) { c.first_t7 = 16; },
       {"E CCC: end_t2 > first_t7:   5400000 (0x5265C0) <=!        16 (0x10)"}},
      {[](CacheImage& c) { ++c.end_t7; }, {"E CCC: end_t7 > length:   6000001 (0x5B8D81)"}},
      {[](CacheImage& c) { c.first_t1 = 1032, c.end_t1 = 5160, c.frag_t3 = 2, c.free_t3 = 9; }, {}},
      {[](CacheImage& c) { c.first_t1 = 1032, c.end_t1 = 5160, c.frag_t3 = 1, c.free_t3 = 10; },
       {"W CCC: frag_t3 not in T1 area:         2 <=!         1 <=!         9",
        "W CCC: free_t3 not in T1 area:         2 <=!        10 <=!         9"}},
      {[](CacheImage& c) { c.noof_t1 = 5814, c.noof_t2 = 5859; },
       {"E CCC: noof_t1 too large: 5814"}},
      {[](CacheImage& c) { c.db_cp_count = 31, c.loaded_f1_count = 70; },
       {"W CCC: db_cp_count strange value:        31 (0x1F)"}},
  };
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  const CacheLock lock;
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  const std::vector<u8> sound(image.at(0), image.at(CacheImage::kFirstRow));
  for (const auto& [damage, expected] : cases) {
    damage(image);
    EXPECT_EQ(findings(), expected);
    std::ranges::copy(sound, image.at(0));
  }

  image.length = 10'000;
  const Lines lines = findings();
  EXPECT_TRUE(has_line(lines, "E CCC length too small: 10000"));
  EXPECT_TRUE(has_line(lines, "W CCC length small: 10000"));
}

TEST(CacheCheck, IsAbortedWithoutACache) {
  const FindingWriter writer = [](const VEM_UC* text, i32 length, void*) {
    keep_line(text, length);
  };
  EXPECT_EQ(rscpqc_quality_check(writer, nullptr, writer, nullptr, 3, nullptr, nullptr), 1u);
  EXPECT_EQ(take_lines(), Lines{"rscpqc_quality_check aborted."});
}

TEST(CacheCheck, OnlyTheFirstDigitOfAPairIsLimited) {
  EXPECT_TRUE(rscpcd__check_date(u"2004131512000000"));
  EXPECT_FALSE(rscpcd__check_date(u"2004091512600000"));
  EXPECT_FALSE(rscpcd__check_date(u"2004 91512000000"));
}

}  // namespace cache_check_test
