#include "codepages/code_page_catalogue.h"

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>
#include <vector>

namespace code_page_catalogue_test {

template <typename Char, std::size_t n>
std::basic_string<Char> text(const Char (&field)[n]) {
  return {field, n};
}

std::vector<const Segment*> all_segments() {
  std::vector<const Segment*> segments;
  rscpf5sf__segment_first();
  while (const VEM_UC* name = rscpf5sn__segment_next()) {
    segments.push_back(rscpf5gs__get_segment(std::string(name, name + kSegmentNameLength)));
  }
  return segments;
}

std::map<u32, std::string> codes_of(const Segment& segment) {
  std::map<u32, std::string> codes;
  MappingCursor cursor(segment.mapping);
  for (MappingPoint p; cursor.next(&p);)
    codes.emplace(p.character, std::string(p.code, p.code + p.length));
  return codes;
}

TEST(CodePageCatalogue, HasEveryPageOnceAndInOrder) {
  std::map<std::string, int> counts;
  std::string previous;
  for (const CatalogueRecord& record : catalogue_records()) {
    const std::string page = text(record.codepage);
    EXPECT_LT(previous, page);
    previous = page;
    const std::string_view whole(reinterpret_cast<const char*>(&record), sizeof record);
    EXPECT_EQ(whole.find('\0'), whole.npos) << page;
    EXPECT_EQ(text(record.segid), record.source_of_code_page == '1' ? "     " : page + "T");
    counts["kind " + text(record.major)]++;
    counts["family " + text(record.family)]++;
    counts["named only"] += record.source_of_code_page == '1';
    counts["with content"] += rscpf5gs__get_segment(text(record.segid)) != nullptr;
  }
  EXPECT_EQ(catalogue_records().size(), 377u);
  const std::pair<const char*, int> expected[] = {
      {"kind 00", 252},  {"kind 03", 16},    {"kind 12", 27},      {"kind 30", 30},
      {"family 01", 37}, {"named only", 50}, {"with content", 135}};
  for (const auto& [what, count] : expected) EXPECT_EQ(counts[what], count) << what;
}

TEST(CodePageCatalogue, FindsOnlyPagesWithContent) {
  const WideCatalogueRecord* row = rscpf5cw__codepage_row(u"4103");
  ASSERT_NE(row, nullptr);
  EXPECT_EQ(text(row->major) + text(row->unitkind) + text(row->segid), u"16064103T");
  for (const VEM_UC* page : {u"9999", u"1111", u"1102", u"\u0131100"}) {
    EXPECT_EQ(rscpf5cw__codepage_row(page), nullptr);
  }
}

TEST(CodePageCatalogue, TheWalkGivesTheFirstPageTwice) {
  std::vector<std::u16string> pages = {{rscpf5cf__codepage_first(), 4}};
  while (const VEM_UC* page = rscpf5cn__codepage_next()) pages.emplace_back(page, 4);
  ASSERT_EQ(pages.size(), 378u);
  EXPECT_EQ(pages[0] + pages[1] + pages[2] + pages.back(), u"0100010001018734");
  EXPECT_EQ(rscpf5cn__codepage_next(), nullptr);
}

TEST(CodePageCatalogue, SegmentsAreWellFormed) {
  const std::vector<const Segment*> segments = all_segments();
  EXPECT_EQ(std::set(segments.begin(), segments.end()).size(), segments.size());
  for (const Segment* segment : segments) {
    ASSERT_NE(segment, nullptr);
    SCOPED_TRACE(segment->name);
    EXPECT_LE(std::max(segment->rule.attr1.size(), segment->rule.attr2.size()), 20u);
    for (const BuildEntry& entry : segment->build_list) {
      EXPECT_NE(rscpf5gs__get_segment(entry.name), nullptr) << entry.name;
    }
    for (const MappingRun& run : segment->mapping) {
      ASSERT_LE(static_cast<u8>(run.first_code.back()) + run.characters.size(), 256u);
    }
  }
  EXPECT_EQ(std::u16string(rscpf5sr__segment_row(u"1100T"), kSegmentRowLength),
            u"1100TS" + std::u16string(66, u' '));
  EXPECT_EQ(std::u16string(rscpf5sr__segment_row(u"SJ1  "), 7), u"SJ1  M ");
  EXPECT_EQ(rscpf5sr__segment_row(u"1102T"), nullptr);
}

TEST(CodePageCatalogue, CharacterNumbersStayAsTheyAre) {
  std::vector<std::u16string> rows = {u""};
  const NumberedCharacter* cursor = numbered_characters();
  for (VEM_UC row[kCharacterRowLength]; rscpf5tn__tcp01_next(row, &cursor);)
    rows.push_back(text(row));
  const std::u16string gap(30, u' ');
  EXPECT_EQ(rows.at(35), u"00035" + gap + u"000023");
  EXPECT_EQ(rows.at(2404), u"02404" + gap + u"000000");
  EXPECT_EQ(rows.at(4220), u"04220" + gap + u"0020AC");
  EXPECT_EQ(rows.at(4886), u"04886" + gap + u"000964");
}

// Else no page file could hold it.
TEST(CodePageCatalogue, EveryCharacterOfOneByteHasOneNumber) {
  std::set<u32> numbered;
  for (const NumberedCharacter* c = numbered_characters(); c->number != 0; c++) {
    EXPECT_TRUE(numbered.insert(c->value).second) << c->number;
  }
  for (const Segment* segment : all_segments()) {
    for (const MappingRun& run : segment->mapping) {
      if (run.first_code.size() != 1) continue;
      for (const u32 character : run.characters)
        EXPECT_TRUE(numbered.contains(character)) << character;
    }
  }
}

TEST(CodePageCatalogue, DevicesSpellNumbers) {
  auto codes = codes_of(*rscpf5gs__get_segment("ESCA"));
  EXPECT_FALSE(codes.contains('A'));
  EXPECT_EQ(codes['#'] + codes[0xE4] + codes[999] + codes[1000] + codes[0x20AC],
            "#035#228#999@1000@4220");
}

}  // namespace code_page_catalogue_test
