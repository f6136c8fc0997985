#include "codepages/loading/code_page_loader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <vector>

#include "codepages/code_page_catalogue.h"
#include "codepages/icon_characters.h"
#include "codepages/test_host.h"

namespace code_page_loader_test {

class CodePageLoader : public testing::Test, public TestHost {
 protected:
  void SetUp() override { ASSERT_EQ(rscpi_init(kTolerateAll), 0u); }

  static CatalogueRow& row(const VEM_UC* page) { return *image().find_row(page); }
  static u32 load(const VEM_UC* page, u32 kind) {
    return rscplcc__load_control_codes(kind, &row(page));
  }
  static T1Entry read(const VEM_UC* page, u32 kind, std::string_view code) {
    return input_entry(image().t1(row(page).slot(kind).table), code);
  }
  static T2Entry* output(const VEM_UC* page, u32 kind) {
    return image().t2(row(page).slot(kind).table);
  }
  static std::vector<u8> tables() {
    return {image().at(image().first_t1), image().at(image().end_t2)};
  }
};

TEST_F(CodePageLoader, EachVariantAddsItsOwnAndLeavesTheOthersAlone) {
  ASSERT_EQ(load(u"4102", 26), 0u);
  EXPECT_EQ(row(u"4102").slot(22).table, 0u);
  ASSERT_EQ(load(u"4102", 22), 0u);
  for (const u32 kind : {21, 22, 25, 26}) {
    const T2Entry* const root = output(u"4102", kind);
    EXPECT_NE(output_entry(root, 'A').bits, 0u);
    EXPECT_EQ(output_entry(root, '\n').bits != 0, (kind & kWithControlCodes) != 0) << kind;
    EXPECT_EQ(output_entry(root, kFirstIcon).bits != 0, (kind & kWithOwnCharacters) != 0) << kind;
  }
  ASSERT_EQ(load(u"0120", 6), 0u);
  EXPECT_EQ(read(u"0120", 6, "\x25"), T1Entry::code('\n'));
  EXPECT_EQ(read(u"0120", 5, "\x25").bits, 0u);
  EXPECT_GT(row(u"0120").slot(6).characters, row(u"0120").slot(5).characters);
  EXPECT_EQ(row(u"0120").slot(6).tables, 1);
}

// Two such pages meet in every activation.
TEST_F(CodePageLoader, EveryKnownPageTakesLessThanHalfOfTheImage) {
  int pages = 0;
  for (const CatalogueRecord& record : catalogue_records()) {
    const std::u16string page(record.codepage, record.codepage + 4);
    if (rscpf5cr__codepage_record(page.c_str()) == nullptr) continue;
    ++pages;
    const auto room = [] { return image().first_t2 - image().end_t1; };
    if (room() < 2'500'000) reorganise();
    const u32 before = room();
    for (const u32 kind : {10, 26})
      ASSERT_EQ(load(page.c_str(), kind), 0u) << std::string(record.codepage, 4) << last_error();
    EXPECT_LT(before - room(), 2'500'000u) << std::string(record.codepage, 4);
  }
  EXPECT_GT(pages, 100);
}

TEST_F(CodePageLoader, AFailedStepLeavesAllOtherTablesAsTheyWere) {
  // The control codes of UTF-32 are long codes.
  ASSERT_EQ(load(u"4104", 21), 0u);
  ASSERT_EQ(load(u"8000", 22), 0u);
  image().first_t7 = image().end_t2 + 16;
  const std::vector before = tables();
  const u32 end_t1 = image().end_t1;

  EXPECT_EQ(load(u"4104", 22), RSCPETOOLONG);
  EXPECT_EQ(last_error(), "T1+T3 overlap with T2 after loading code page");
  EXPECT_EQ(row(u"4104").slot(22).table, 0u);
  EXPECT_EQ(image().end_t1, end_t1);
  std::vector after = tables();
  for (const u32 unused : {image().frag_t3, image().free_t3})  // cleared when they are taken
    if (unused != 0) std::fill_n(&after[unused * kT3Size - image().first_t1], kT3Size, 0);
  EXPECT_TRUE(after == before);

  ASSERT_EQ(reorganise(), 0u);
  ASSERT_EQ(load(u"4104", 22), 0u);
  EXPECT_EQ(output_code(output(u"4104", 22), '\n'), std::string("\0\0\0\n", 4));
}

TEST_F(CodePageLoader, ARuleThatDoesNotFitFailsTheLoad) {
  image().first_t2 = image().end_t1 + 100 * kT1Size;
  for (const VEM_UC* page : {u"4103", u"8401"}) {
    EXPECT_EQ(load(page, 5), RSCPETOOLONG);
    EXPECT_EQ(row(page).slot(5).table, 0u);
    EXPECT_EQ(image().noof_t1, 0);
  }
}

TEST_F(CodePageLoader, APageWithoutContentSaysWhy) {
  EXPECT_EQ(load(u"0110", 5), RSCPEINTERN);
  EXPECT_EQ(last_error(), "code page is empty");
  EXPECT_EQ(load(u"1102", 22), RSCPEIO);
  EXPECT_EQ(last_error(), "Cannot read flat file with database table");
  EXPECT_TRUE(wrote("S1102.CPA"));
  std::filesystem::create_directory("S1102.CPA");
  EXPECT_EQ(load(u"1102", 22), RSCPEIO);
  profile[u"rscp/file/codepage"] = u"+++.CPA";
  EXPECT_EQ(load(u"1102", 5), RSCPEINTERN);
  EXPECT_EQ(last_error(), "profile \"rscp/file/codepage\" miss \"++++\"");
  row(u"1100").source_of_code_page = u'9';
  EXPECT_EQ(load(u"1100", 5), RSCPEINTERN);
  EXPECT_EQ(last_error(), "cp shall be read, but no source available");
  EXPECT_EQ(image().noof_t1 + image().noof_t2, 0);
}

TEST_F(CodePageLoader, APageFileSuppliesAnUnknownPage) {
  const NumberedCharacter* renumbered = numbered_characters();
  while (renumbered->number == renumbered->value || renumbered->value < 0x100) ++renumbered;
  char renumbered_row[16];
  std::snprintf(renumbered_row, sizeof renumbered_row, "%05d E0\n", renumbered->number);

  profile[u"rscp/file/codepage"] = u"p++_++.txt";
  write_file("p11_02.txt", std::string("00067 43 before any section\n"
                                       "TCP02 \xE4 remark\r\n"
                                       "00065 C1\r\n"
                                       "02404 00\n") +
                               renumbered_row +
                               "65601 C2\n"
                               "00000 C3\n"
                               "60000 C4\n"
                               "TCP03\n"
                               "00032 2 81 40 FF FF\n"
                               "00066 2 82 4f\n"
                               "TCP99\n"
                               "00067 43\n"
                               "TCP07\n"
                               "00068 006 838485868788\n"
                               "00069 005 89909a9b9c");
  ASSERT_EQ(load(u"1102", 6), 0u);
  ASSERT_EQ(load(u"1102", 22), 0u);

  using namespace std::string_literals;
  const std::pair<u32, std::string> points[] = {{'A', "\xC1"},
                                                {0, "\0"s},
                                                {renumbered->value, "\xE0"},
                                                {' ', "\x81\x40"},
                                                {'B', "\x82\x4F"},
                                                {'D', "\x83\x84\x85\x86\x87\x88"},
                                                {'E', "\x89\x90\x9A\x9B\x9C"}};
  for (const auto& [character, code] : points) {
    EXPECT_EQ(read(u"1102", 6, code), T1Entry::code(character));
    EXPECT_EQ(output_code(output(u"1102", 22), character), code);
  }
  for (const char* skipped : {"\xC2", "\xC3", "\xC4", "\x43"})
    EXPECT_EQ(read(u"1102", 6, skipped).bits, 0u);
  EXPECT_EQ(row(u"1102").slot(5).characters, std::size(points));
  EXPECT_EQ(std::string(row(u"1102").blank, row(u"1102").blank + 4), "\x81\x40\0\0"s);
  EXPECT_TRUE(wrote("65601&TCP02&1102&"));
  EXPECT_FALSE(wrote("00000&TCP02&1102&"));  // only the first of a load is logged
}

TEST_F(CodePageLoader, RowsOfAnotherFormAreToldAndSkipped) {
  for (const std::string row :
       {"TCP02\n65 C1", "TCP02\n00065 C", "TCP02\n00065 G1", "TCP02\n00065 C1C2",
        "TCP03\n00065 3 C1 C2", "TCP03\n00065 02 C1 C2", "TCP07\n00065 5 C1C2C3C4C5",
        "TCP07\n00065 006 C1C2C3C4C5"}) {
    SCOPED_TRACE(row);
    written.clear();
    write_file("S1102.CPA", "\xEF\xBB\xBFTCP02\n00066 c2\n\n" + row + "\n");
    reorganise();
    ASSERT_EQ(load(u"1102", 5), 0u);
    EXPECT_EQ(this->row(u"1102").slot(5).characters, 1u);
    EXPECT_EQ(read(u"1102", 5, "\xC2"), T1Entry::code('B'));
    EXPECT_TRUE(wrote(row.substr(6)));
  }
}

TEST_F(CodePageLoader, AnImpossibleLengthInAPageFileFailsTheLoad) {
  write_file("S1102.CPA", "TCP03\n00032 9 41 42 43 44\n");
  EXPECT_EQ(load(u"1102", 5), RSCPEINTERN);
  EXPECT_EQ(load(u"1102", 21), RSCPEINTERN);
  EXPECT_LE(row(u"1102").blank_length, 4u);

  write_file("S1102.CPA", "TCP07\n00065 999 41\n");
  EXPECT_EQ(load(u"1102", 21), RSCPEINTERN);
  EXPECT_EQ(load(u"1102", 5), 0u);
  EXPECT_EQ(row(u"1102").slot(5).characters, 0u);
}

}  // namespace code_page_loader_test
