#include "codepages/cache/cache_queries.h"

#include <gtest/gtest.h>

#include "codepages/cache/converter_cache.h"
#include "codepages/host_hooks.h"
#include "codepages/test_lines.h"

namespace cache_queries_test {

const u8* bytes(const char* text) { return reinterpret_cast<const u8*>(text); }

TEST(CacheQueries, BeforeTheCacheExists) {
  u32 value = 9;
  EXPECT_EQ(rscpGetDBCodePages(nullptr, 0, &value), RSCPEBUSY);
  EXPECT_EQ(value, 0u);
  value = 9;
  EXPECT_EQ(rscpgug__get_utf8gui(&value), RSCPETOOLONG);
  EXPECT_EQ(value, 0u);
  EXPECT_EQ(rscpi2b__iso2022_find_back(1, bytes("x")), -1);
  EXPECT_EQ(narrow(rscpicpa__attach_internal_code_page().data(), 4), "4102");
}

TEST(CacheQueries, DatabaseCodePagesUpToTheCapacity) {
  rscpHooks.profile_parameter.set([](const VEM_UC* name) {
    return name == std::u16string_view(u"rscp/operride/TCPDB") ? u"14018000" : nullptr;
  });
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  const std::tuple<i32, u32, const char*> cases[] = {{10, 0, "410314018000"},
                                                     {2, RSCPETOOLONG, "41031401"},
                                                     {0, RSCPETOOLONG, ""},
                                                     {-1, RSCPETOOLONG, ""}};
  VEM_UC pages[60 * 4];
  u32 count;
  for (const auto& [capacity, result, expected] : cases) {
    EXPECT_EQ(rscpGetDBCodePages(pages, capacity, &count), result);
    EXPECT_EQ(narrow(pages, 4 * count), expected);
  }
  const CacheLock lock;
  rscpgcb_get_ccc_buffer()->db_cp_count = 60;
  EXPECT_EQ(rscpGetDBCodePages(pages, 60, &count), 0u);
  EXPECT_EQ(count, 50u);
}

TEST(CacheQueries, OptionsComeFromTheCurrentImage) {
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  const auto options = [] {
    std::array<u32, 3> values;
    EXPECT_EQ(rscpgug__get_utf8gui(&values[0]) | rscpgrl__get_rtlinltr(&values[1]) |
                  rscpgbf__get_bidi_ctrl_filter(&values[2]),
              0u);
    return values;
  };
  const CacheLock lock;
  rscpgcb_get_ccc_buffer()->utf8gui_allow = 3;
  rscpgcb_get_ccc_buffer()->bidi_ctrl_filter = 1;
  EXPECT_EQ(options(), (std::array{3u, 0u, 1u}));
  rscpict3_invalidate_convert_tables(nullptr, 0, u"test", -1, kTolerateAll);
  EXPECT_EQ(options(), (std::array{0u, 0u, 0u}));
  EXPECT_EQ(rscpgcb_get_ccc_buffer()->noof_reorgs, 1u);
}

TEST(CacheQueries, OnlyUtf16IsASystemCodePage) {
  VEM_UC allowed[6];
  EXPECT_EQ(rscpcpa_codepage_allowed(u"4103", nullptr, 0), 0u);
  EXPECT_EQ(rscpcpa_codepage_allowed(u"1100", allowed, RSCPENOOBJ), RSCPENOOBJ);
  EXPECT_EQ(system_name(allowed), "4103.");
}

TEST(CacheQueries, ShiftPairs) {
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  const CacheLock lock;
  rscpess_enter_shift_sequence(2, bytes("$B"), 2, bytes("(B"));
  rscpess_enter_shift_sequence(2, bytes("$@"), 2, bytes("(J"));
  rscpess_enter_shift_sequence(2, bytes("$B"), 2, bytes("(J"));
  EXPECT_EQ(rscpi2b__iso2022_find_back(2, bytes("(J")), 1);
  EXPECT_EQ(rscpi2b__iso2022_find_back(1, bytes("(")), -1);
  EXPECT_EQ(rscpi2f__iso2022_find_pair(2, bytes("$B"), 2, bytes("(J")), 2);
  EXPECT_EQ(rscpi2f__iso2022_find_pair(2, bytes("$@"), 2, bytes("(B")), -1);

  u32 start_length, back_length;
  const u8 *start, *back;
  const auto pair = [&](i32 index) {
    return rscpi2p__iso2022_pair(index, &start_length, &start, &back_length, &back);
  };
  ASSERT_TRUE(pair(1));
  EXPECT_EQ(std::string(start, start + start_length) + std::string(back, back + back_length),
            "$@(J");
  EXPECT_FALSE(pair(-1));
  EXPECT_FALSE(pair(3));
  rscpgcb_get_ccc_buffer()->noof_iso2022_pairs = 12;
  EXPECT_FALSE(pair(10));
}

}  // namespace cache_queries_test
