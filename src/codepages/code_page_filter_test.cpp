#include "codepages/code_page_filter.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "platform/platform.h"
#include "text/ascii_and_ebcdic.h"

namespace code_page_filter_test {

i32 verdict(const VEM_UC* source, const VEM_UC* destination, bool unification = false) {
  return rscpfcp_check_codepage_pair(source, destination, nullptr, nullptr, unification);
}

std::vector<FilterRow> allowed_rows() {
  std::vector<FilterRow> rows;
  FilterRow row;
  for (bool more = rscpf1_first_allowed(&row); more; more = rscpf1_next_allowed(&row))
    rows.push_back(row);
  return rows;
}

// What changes the filter does so for good: it runs in a process of its own.
void in_own_process(void (*test)()) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((test(), std::_Exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

TEST(CodePageFilter, Verdicts) {
  const struct {
    const VEM_UC* source;
    const VEM_UC* destination;
    i32 plain;
    i32 unified;
    std::u16string table = u"";
  } cases[] = {
      {u"1100", u"1100", 0, 0},
      {u"1100", u"4711", 4, 4},
      {u"4711", u"1100", 1, 1},
      {u"4711", u"4712", 5, 5},
      {u"1100", u"1160", 0, 0},
      {u"1101", u"1160", 0, 0},
      {u"4110", u"1100", 0, 0},
      {u"1127", u"1103", 11, 11},
      {u"1100", u"8000", 16, 32},
      {u"6100", u"1100", 16, 64},
      {u"1100", u"0120", 17, 17, u"t_1100_to_0120"},
      {u"\xF1\xF1\xF6\xF0", u"\xF0\xF1\xF0\xF0", 17, 17, u"t_1100_to_0100"},
      {u"1101", u"0410", 17, 17, u"t_1100_to_0120"},
      {u"0160", u"1504", 17, 17, u"t_0120_to_1100"},
      {u"6173", u"6170", 17, 17, u"t_1703_to_1700"},
      {u"1824", u"1810", 17, 17, u"t_1804_to_1800"},
      {u"1401", u"1504", 16, 49, u"t_1401_to_1404"},
      {u"8000", u"0120", 16, 49, u"t_1100_to_0120"},
      {u"6100", u"1704", 16, 81, u"t_1700_to_1704"},
      // The content of 1180 and 1810 is not known.
      {u"0410", u"1180", 11, 11},
      {u"1810", u"1804", 11, 11},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(verdict(c.source, c.destination), c.plain);
    EXPECT_EQ(verdict(c.source, c.destination, true), c.unified);
    const VEM_UC* name = u"";
    EXPECT_EQ(rscpf1_check_basic(c.source, c.destination, nullptr, &name), c.unified & 31);
    EXPECT_EQ(std::u16string(name).substr(0, 14), c.table);
  }
}

TEST(CodePageFilter, TablesKeepTheCharacter) {
  const u8* table = nullptr;
  ASSERT_EQ(rscpf1_check_basic(u"1100", u"0120", &table, nullptr), kFilterTable);
  EXPECT_EQ(std::vector(table, table + 16),
            (std::vector<u8>{0, 1, 2, 3, 0x37, 0x2D, 0x2E, 0x2F, 0x16, 9, 10, 11, 12, 13, 14, 15}));
  for (VEM_UC c = u' '; c <= u'~'; c++) EXPECT_EQ(table[c], rscpc4_u16_to_byte(c));

  ASSERT_EQ(rscpf1_check_basic(u"1504", u"1500", &table, nullptr), kFilterTable);
  EXPECT_EQ(table[0xC0], 0xB0);  // the first Cyrillic capital
  EXPECT_EQ(table[0x88], 0x88);  // the euro sign has no counterpart
  EXPECT_EQ(table[0x98], 0x98);  // unused
}

TEST(CodePageFilter, ThreadsAskForAllPairsAtOnce) {
  const std::vector<FilterRow> rows = allowed_rows();
  ASSERT_EQ(rows.size(), 81u);
  std::vector<const u8*> tables[3];
  std::vector<std::jthread> threads;
  for (auto& found : tables) {
    threads.emplace_back([&] {
      for (const FilterRow& source : rows) {
        for (const FilterRow& destination : rows) {
          const u8* table = nullptr;
          const i32 answer = rscpf1_check_basic(source.key, destination.key, &table, nullptr);
          EXPECT_EQ(table != nullptr, answer == kFilterTable);
          found.push_back(table);
        }
        EXPECT_EQ(verdict(source.key, u"9999"), kFilterDestinationUnknown);
      }
    });
  }
  threads.clear();
  EXPECT_TRUE(tables[0] == tables[1] && tables[1] == tables[2]);
}

TEST(CodePageFilter, PairsAndPagesCanBeTakenOut) {
  in_own_process([] {
    EXPECT_EQ(rscpfsp_stop_codepage_pair(u"1100", u"1150"), nullptr);
    EXPECT_EQ(rscpfsp_stop_codepage_pair(u"1100", u"1504"), nullptr);
    EXPECT_NE(rscpfsp_stop_codepage_pair(u"1700", u"1704"), nullptr);
    EXPECT_EQ(rscpfsp_stop_codepage_pair(u"1700", u"1704"), nullptr);
    EXPECT_EQ(verdict(u"6170", u"6174"), kFilterNotSure);
    EXPECT_EQ(verdict(u"1704", u"1700"), kFilterTable);
    EXPECT_EQ(verdict(u"1500", u"1504"), kFilterTable);

    EXPECT_EQ(rscpf1_disallow(u"0100"), 0);
    EXPECT_EQ(verdict(u"0100", u"0100"), 10);
    EXPECT_EQ(verdict(u"4711", u"0100"), 9);
    FilterRow row;
    EXPECT_EQ(rscpf1_lookup(u"0100", &row), 2);
    EXPECT_EQ(row.status, 0);
    EXPECT_EQ(allowed_rows().size(), 80u);
  });
}

TEST(CodePageFilter, TheSwitchMakesModifiedPagesTheirOriginals) {
  in_own_process([] {
    platform::set_environment("NLS_F1_FILTER_OFF", "1");
    rscpf1_init();
    platform::set_environment("NLS_F1_FILTER_OFF", "0");  // too late
    EXPECT_EQ(verdict(u"1810", u"1800"), kFilterNoTranslation);
    EXPECT_EQ(verdict(u"1810", u"1824"), kFilterTable);
  });
  in_own_process([] {
    platform::set_environment("NLS_F1_FILTER_OFF", "0");
    FilterRow row;
    EXPECT_EQ(rscpf1_lookup(u"1824", &row), 0);
    EXPECT_EQ(row.manufacturer, 14);
    EXPECT_EQ(rscpf1_get_row(u"1824", &row), 0);
    EXPECT_EQ(row.manufacturer, 5);
  });
}

TEST(CodePageFilter, Texts) {
  using Text = std::u16string;
  EXPECT_EQ(Text(rscpf1_class_text(26)), u"Western Europe& East");
  EXPECT_EQ(Text(rscpf1_class_text(24)), u"rscpf1: character set 24");
  EXPECT_EQ(Text(rscpf1_vendor_text(14)), u"slightly modified Microsoft");
  EXPECT_EQ(Text(rscpf1_vendor_text(INT32_MIN)), u"rscpf1: manufacturer -2147483648");
  EXPECT_EQ(Text(rscpf1_verdict_text(49)), u"table translation will be half-hearted");
  EXPECT_EQ(Text(rscpf1_verdict_text(3)), u"rscpf1: error code 3");
}

}  // namespace code_page_filter_test
