// Every page whose content is known, through the engine: all its characters there and back, beside
// what ICU and iconv make of the same codes.
#include <gtest/gtest.h>
#include <iconv.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "codepages/code_page_catalogue.h"
#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"
#include "platform/error_numbers.h"

namespace whole_pages_test {

using namespace std::string_literals;

// ---- The pages and the known differences -------------------------------------------------------

struct Opinion {
  const char* converter;
  // The codes that it reads as another character, or that only one of us reads. Control characters
  // count too; private-use characters, which we leave out, do not.
  const char* differences = "";
  const char* newer_differences = "";  // or these, where it reads by a newer edition of the page
};

struct TablePage {
  const char* pages;
  Opinion icu;
  Opinion iconv;
  // Characters whose code is read as another: six signs in Shift-JIS, U+2593 in Hong Kong.
  std::size_t only_written = 0;
};

// clang-format off
const TablePage kTablePages[] = {
  {"0100", {"ibm-273"}, {"IBM273"}},
  {"0120", {"ibm-500"}, {"IBM500"}},
  {"0160",
   {"ibm-500", "41-49 51-59 62-6A 70-78 80 8A-90 9A-A0 AA-BA BC-BF CA-CF DA-DF E1 EA-EF FA-FE"},
   {"IBM500", "41-49 51-59 62-6A 70-78 80 8A-90 9A-A0 AA-BA BC-BF CA-CF DA-DF E1 EA-EF FA-FE"}},
  {"0410", {"ibm-870"}, {"IBM870", "B0"}},
  {"0500", {"ibm-1025"}, {"IBM1025"}},
  {"0610", {"ibm-1026"}, {"IBM1026", "9A 9D BC"}},
  {"0700", {"ibm-875"}, {"IBM875", "6A 74 DD"}},
  {"0800", {"ibm-424"}, {"IBM424", "78 8F B3 BC"}},
  {"0860", {"ibm-838"}, {"IBM-9030"}},
  {"1100 1150 6112 6510 6512", {"ISO-8859-1"}, {"ISO-8859-1"}},
  {"1101", {"US-ASCII"}, {"ASCII"}},
  {"1103 6113 6513", {"ibm-850", "1A 1C 7F"}, {"IBM850"}},
  {"1127 6115", {"macintosh"}, {"MACINTOSH", "C6"}},
  {"1160 6114 6514", {"windows-1252", "81 8D 8F-90 9D"}, {"CP1252"}},
  {"1401 6122", {"ISO-8859-2"}, {"ISO-8859-2"}},
  {"1404 6124", {"windows-1250", "81 83 88 90 98"}, {"CP1250"}},
  {"1500", {"ISO-8859-5"}, {"ISO-8859-5"}},
  {"1503", {"ibm-855", "1A 1C 7F"}, {"IBM855"}},
  {"1504", {"windows-1251", "98"}, {"CP1251"}},
  {"1610", {"ISO-8859-9"}, {"ISO-8859-9"}},
  {"1614", {"windows-1254", "81 8D-90 9D-9E"}, {"CP1254"}},
  {"1700 6172 6570 6572", {"ISO-8859-7"}, {"ISO-8859-7"}},
  {"1703 6173 6573", {"ibm-869", "1A 1C 7F"}, {"IBM869", "88 EF"}},
  {"1704 6174 6574", {"windows-1253", "81 88 8A 8C-90 98 9A 9C-9F"}, {"CP1253", "AA"}},
  {"1800", {"ISO-8859-8"}, {"ISO-8859-8"}},
  {"1804", {"windows-1255", "81 8A 8C-90 9A 9C-9F"}, {"CP1255"}},
  {"1900", {"ISO-8859-4"}, {"ISO-8859-4"}},
  {"1904", {"windows-1257", "81 83 88 8A 8C 90 98 9A 9C 9F"}, {"CP1257"}},
  {"6123", {"ibm-852", "1A 1C 7F"}, {"IBM852", "AA"}},
  {"6125", {"x-mac-ce"}, {"MAC-CENTRALEUROPE"}},
  {"6175", {"x-mac-greek"}, {nullptr}},
  {"8000 8008 8010 8011 8012 8013 8014 8015 8016 8017 8034 6202 6280",
   {"Shift_JIS", "1A 1C 7F"},
   {"SHIFT_JIS", "5C 7E 8160-8161 817C 8191-8192 81CA 8740-879C ED40-FC4B"}, 6},
  {"8004", {"windows-932", "1A 1C 7F"}, {"CP932"}, 6},
  {"8100",
   {"EUC-JP", "80-9F"},
   {"EUC-JP", "80-9F 8EE0-8EE2 A1C1-A1C2 A1DD A1F1-A1F2 A2CC ADA1-ADFC F9A1-FCFE 8FF3A1-8FF3B7"}},
  {"8300 8308 8311 8316 8317 8334", {"Big5", "80"}, {"BIG5", "80"}},
  {"8304", {"windows-950", "80"}, {"BIG5", "80"}},
  {"8340 8344 8346 8348 8349", {"ibm-5471"}, {nullptr}, 1},
  {"8341 8345",
   {"Big5-HKSCS"},
   {"BIG5-HKSCS", "80 87A4 87AC 8840-8844 8846 8849-884A 884D 884F-8852 8854-8855 8862 8864 88A3 "
                  "88A5 88A9-88AA 8C43 8C6D 8C74 8CB7 8CB9 8CBB 8CC0 8CD7-8CD8 8CDA 8CED 8D48 "
                  "A145 A14E A15A A1C2-A1C3 A1C5 A1E3 A1F2-A1F3 A1FE-A242 A244 A246-A247 A2CC "
                  "A2CE A3E1 C879 C8A1 C8A3"}, 1},
  {"8400 8408 8411 8416 8417 8434",
   {"GB2312", "80-9F A1A4 A1AA A2A1-A2AA A3A7 A6E0-A6F5 A8BB-A8C0 FEE0-FEFE"},
   {"EUC-CN", "A1A4 A1AA A2A1-A2AA A6E0-A6F5 A8BB-A8C0"}},
  {"8401",
   {"gb18030", "", "80 A3A0 A6D9-A6DF A6EC-A6ED A6F3 FE59 FE61 FE66-FE67 FE6D FE7E FE90 FEA0"},
   {"GB18030", "A6D9-A6DF A6EC-A6ED A6F3 FE51-FE53 FE59 FE61 FE66-FE67 FE6C-FE6D FE76 FE7E "
               "FE90-FE91 FEA0",
               "A6D9-A6DF A6EC-A6ED A6F3 FE59 FE61 FE66-FE67 FE6D FE7E FE90 FEA0"}},
  {"8404", {"windows-936"}, {"GBK"}},
  {"8500 8508 8516 8517 8520 8521 8534", {"EUC-KR", "80-9F A2E6-A2E7"}, {"EUC-KR", "80-9F A2E8"}},
  {"8504", {"windows-949", "80"}, {"UHC"}},
  {"8600", {"TIS-620", "80-A0"}, {"TIS-620"}},
  {"8604", {"windows-874", "81-84 86-90 98-9F"}, {"WINDOWS-874"}},
  {"8700", {"ISO-8859-6"}, {"ISO-8859-6"}},
  {"8704", {"windows-1256"}, {"CP1256"}},
};
// clang-format on

struct UnicodePage {
  const char* pages;
  const char* converter;  // for ICU and iconv
  bool basic_plane_only = false;
};

const UnicodePage kUnicodePages[] = {
    {"4100", "UTF-16BE", true},      {"4101", "UTF-16LE", true}, {"4102", "UTF-16BE"},
    {"4103 4220", "UTF-16LE"},       {"4104", "UTF-32BE"},       {"4105", "UTF-32LE"},
    {"4110 4120 4210 4310", "UTF-8"}};

// A blend has the pairs of Shift-JIS with the leads 81 to 9F, and from A0 on the codes of a page.
struct Blend {
  const char* pages;
  const char* upper_part;
  VEM_UC language = u'E';
};

const Blend kBlends[] = {{"6101 6200", "1101"},  {"6100 6102 6110 6300", "1100"},
                         {"6120", "1401"},       {"6170 6400", "1700"},
                         {"6190 6103", "1610"},  {"6600", "8600"},
                         {"6700", "1500"},       {"6230", "8300"},
                         {"6240", "8400"},       {"6250", "8500"},
                         {"6100", "1401", u'C'}, {"6100", "1700", u'G'},
                         {"6100", "1610", u'T'}, {"6200", "8300", u'M'},
                         {"6200", "8400", u'1'}, {"6200", "8500", u'3'},
                         {"6200", "8000", u'J'}};

// These have tests of their own below.
constexpr char kOtherPages[] = "2010 4000 4010 4011 6180 6500 6502 8200 8210 8211";

// ---- Three converters behind one face ----------------------------------------------------------

struct Outcome {
  i32 result;
  std::string text;  // empty unless all is converted
};

std::vector<std::string> words(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<std::string>(stream), {}};
}

std::string hex(const std::string& bytes) {
  std::string digits;
  for (const u8 byte : bytes)
    digits += {"0123456789ABCDEF"[byte / 16], "0123456789ABCDEF"[byte % 16]};
  return digits;
}

// The bytes of the library's own page, 4103.
std::string utf16(char32_t character) {
  UChar units[2];
  int count = 0;
  U16_APPEND_UNSAFE(units, count, character);
  return {reinterpret_cast<const char*>(units), 2u * count};
}

std::string utf16(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

std::string room_for(const std::string& text) { return std::string(8 * text.size() + 16, 0); }

class Ours {
 public:
  Ours(const std::string& from, const std::string& to, VEM_UC language = u'E',
       u32 own_characters = OWN_CHARACTERS_IGNORE) {
    rscpCInit(&object, std::u16string(from.begin(), from.end()).data(),
              std::u16string(to.begin(), to.end()).data(), MISS_STOP, BROKEN_STOP, FILL_NEVER);
    rscpCSetCtrlCode(&object, CONTROLS_TRY);
    rscpCSetVEMOwnChCv(&object, own_characters);
    rscpCSetLangu(&object, language);
    EXPECT_EQ(rscpCActivate(&object), 0u) << from << " to " << to;
  }

  Outcome operator()(const std::string& text) {
    std::string buffer = room_for(text);
    auto* const start = reinterpret_cast<u8*>(buffer.data());
    u8* out = start;
    auto* in = reinterpret_cast<const u8*>(text.data());
    const i32 result = rscpCConvert(&object, &out, start + buffer.size(), &in, in + text.size());
    buffer.resize(result == CONV_OK ? out - start : 0);
    return {result, buffer};
  }

  rscpCObj_t object;
};

class Icu {
 public:
  Icu(const char* from, const char* to) : from_(open(from)), to_(open(to)) {}

  Outcome operator()(const std::string& text) {
    std::string buffer = room_for(text);
    char* out = buffer.data();
    const char* in = text.data();
    UErrorCode status = U_ZERO_ERROR;
    ucnv_convertEx(to_.getAlias(), from_.getAlias(), &out, out + buffer.size(), &in,
                   in + text.size(), nullptr, nullptr, nullptr, nullptr, true, true, &status);
    if (status == U_TRUNCATED_CHAR_FOUND) return {CONV_SOURCE_INCOMPLETE};
    if (U_FAILURE(status)) return {CONV_NOT_CONVERTIBLE};
    return {CONV_OK, {buffer.data(), out}};
  }

 private:
  static UConverter* open(const char* name) {
    UErrorCode status = U_ZERO_ERROR;
    UConverter* converter = ucnv_open(name, &status);
    ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    ucnv_setFromUCallBack(converter, UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    EXPECT_TRUE(U_SUCCESS(status)) << name;
    return converter;
  }

  icu::LocalUConverterPointer from_;
  icu::LocalUConverterPointer to_;
};

class Iconv {
 public:
  Iconv(const char* from, const char* to) : handle_(iconv_open(to, from), iconv_close) {}

  Outcome operator()(std::string text) {
    std::string buffer = room_for(text);
    char* out = buffer.data();
    char* in = text.data();
    std::size_t room = buffer.size();
    std::size_t left = text.size();
    const bool failed = iconv(handle_.get(), &in, &left, &out, &room) == SIZE_MAX;
    const int reason = errno;
    iconv(handle_.get(), nullptr, nullptr, &out, &room);
    if (failed) return {reason == EINVAL ? CONV_SOURCE_INCOMPLETE : CONV_NOT_CONVERTIBLE};
    return {CONV_OK, {buffer.data(), out}};
  }

 private:
  std::unique_ptr<void, int (*)(iconv_t)> handle_;
};

// ---- All codes of a page -----------------------------------------------------------------------

using Readings = std::map<std::string, std::string>;  // of codes, in UTF-16

// Codes of four bytes are too many to try; only EUC has some of three.
template <typename Reader>
Readings readings(Reader&& read, const std::string& prefix = "") {
  Readings found;
  for (int byte = 0; byte < 256; byte++) {
    const std::string code = prefix + static_cast<char>(byte);
    const Outcome outcome = read(code);
    const bool goes_on = prefix.empty() || (prefix == "\x8F" && byte >= 0xA1);
    if (outcome.result == CONV_SOURCE_INCOMPLETE && goes_on) found.merge(readings(read, code));
    if (outcome.result == CONV_OK) found[code] = outcome.text;
  }
  return found;
}

bool is_private(const std::string& character) {
  const u8 high = character.at(1);
  return character.size() == 2 && high >= 0xE0 && high <= 0xF8;
}

// As "80 A1-A3": a range reaches over all codes that neither reads.
std::string differences(const Readings& ours, Readings theirs) {
  std::erase_if(theirs, [&](const auto& their) {
    return is_private(their.second) && !ours.contains(their.first);
  });
  std::set<std::pair<std::size_t, std::string>> codes;
  for (const Readings& side : {ours, theirs}) {
    for (const auto& [code, character] : side) codes.emplace(code.size(), code);
  }
  std::vector<std::pair<std::string, std::string>> ranges;
  bool in_range = false;
  for (const auto& [length, code] : codes) {
    const bool differs =
        !ours.contains(code) || !theirs.contains(code) || ours.at(code) != theirs.at(code);
    if (differs && !in_range) ranges.emplace_back(code, code);
    if (differs) ranges.back().second = code;
    in_range = differs;
  }
  std::string text;
  for (const auto& [first, last] : ranges) {
    text += (text.empty() ? "" : " ") + hex(first) + (first == last ? "" : "-" + hex(last));
  }
  return text;
}

// ICU and iconv may follow a newer edition of GB 18030, where these have other codes than here.
struct {
  std::u16string_view characters;
  std::string_view codes;
} const kMovedCharacters[] = {
    {u"\uE5E5\uE78D\uE78E\uE78F\uE790\uE791\uE792\uE793\uE794\uE795\uE796",
     "A3A0A6D9A6DAA6DBA6DCA6DDA6DEA6DFA6ECA6EDA6F3"},
    {u"\uE81E\uE826\uE82B\uE82C\uE832\uE843\uE854\uE864", "FE59FE61FE66FE67FE6DFE7EFE90FEA0"},
    {u"\uFE10\uFE11\uFE12\uFE13\uFE14\uFE15\uFE16\uFE17\uFE18\uFE19",
     "84318236843182378431823884318239843183308431833184318332843183338431833484318335"},
    {u"\u9FB4\u9FB5\u9FB6\u9FB7\u9FB8\u9FB9\u9FBA\u9FBB",
     "8235903782359038823590398235913082359131823591328235913382359134"}};

bool is_moved(char32_t c) {
  return std::ranges::any_of(kMovedCharacters, [c](const auto& moved) {
    return c <= 0xFFFF && moved.characters.find(static_cast<char16_t>(c)) != moved.characters.npos;
  });
}

// Without surrogates, and without the noncharacters that the Unicode pages lack.
std::string all_characters(char32_t last, int step_above_basic_plane = 1, bool moved_too = false) {
  std::string text;
  for (char32_t c = 0; c <= last; c += c > 0xFFFF ? step_above_basic_plane : 1) {
    if (U_IS_SURROGATE(c) || (c <= 0xFFFF && U_IS_UNICODE_NONCHAR(c))) continue;
    if (moved_too || !is_moved(c)) text += utf16(c);
  }
  return text;
}

// Says where long texts part, instead of printing them.
testing::AssertionResult same(const Outcome& outcome, const std::string& expected) {
  if (outcome.result == CONV_OK && outcome.text == expected) return testing::AssertionSuccess();
  const auto at = std::ranges::mismatch(outcome.text, expected).in2 - expected.begin();
  return testing::AssertionFailure()
         << "result " << outcome.result << "; at " << at << " " << hex(outcome.text.substr(at, 8))
         << " instead of " << hex(expected.substr(at, 8));
}

template <typename Row>
class EachPage : public testing::TestWithParam<const Row*> {
 protected:
  const Row& row = *this->GetParam();
  const std::vector<std::string> pages = words(row.pages);
};

template <typename Row, std::size_t n>
auto each(const Row (&rows)[n]) {
  std::vector<const Row*> pointers;
  for (const Row& row : rows) pointers.push_back(&row);
  return testing::ValuesIn(pointers);
}

// The names of the tests.
void PrintTo(const TablePage* row, std::ostream* out) { *out << words(row->pages)[0]; }
void PrintTo(const UnicodePage* row, std::ostream* out) { *out << words(row->pages)[0]; }
void PrintTo(const Blend* row, std::ostream* out) {
  *out << words(row->pages)[0] << "+" << row->upper_part;
}

using TablePages = EachPage<TablePage>;
using UnicodePages = EachPage<UnicodePage>;
using Blends = EachPage<Blend>;

TEST_P(TablePages, AgreeWithIcuAndIconv) {
  const Readings ours = readings(Ours(pages[0], "4103"));
  const auto expect_known = [&](const Opinion& opinion, const Readings& theirs) {
    const std::string found = differences(ours, theirs);
    const bool is_newer = !found.empty() && found == opinion.newer_differences;
    EXPECT_EQ(found, is_newer ? opinion.newer_differences : opinion.differences);
  };
  expect_known(row.icu, readings(Icu(row.icu.converter, "UTF-16LE")));
  if (row.iconv.converter != nullptr) {
    expect_known(row.iconv, readings(Iconv(row.iconv.converter, "UTF-16LE")));
  }

  std::string codes;
  std::string text;
  for (const auto& [code, character] : ours) {
    codes += code;
    text += character;
  }
  for (const std::string& page : pages) EXPECT_TRUE(same(Ours(page, "4103")(codes), text)) << page;
  if (pages[0] == "8100") return;  // Unicode is not written as EUC

  // Of several codes the one is written that ICU prefers.
  Ours write("4103", pages[0]);
  Icu icu_write("UTF-16LE", row.icu.converter);
  std::string written;
  std::set<std::string> basic_characters;
  for (const auto& [code, character] : ours) {
    const auto preferred = ours.find(icu_write(character).text);
    written += preferred != ours.end() && preferred->second == character ? preferred->first : code;
    if (character.size() == 2) basic_characters.insert(character);
  }
  for (const std::string& page : pages)
    EXPECT_TRUE(same(Ours("4103", page)(text), written)) << page;
  if (pages[0] == "8401") return;  // has all characters

  const std::string everything = all_characters(0xFFFF, 1, /*moved_too=*/true);
  rscpCSetMiss(&write.object, MISS_SUBSTITUTE);
  ASSERT_EQ(write(everything).result, CONV_OK);
  EXPECT_EQ(everything.size() / 2 - write.object.noof_subst,
            basic_characters.size() + row.only_written);
}
INSTANTIATE_TEST_SUITE_P(WholePages, TablePages, each(kTablePages));

TEST(WholePages, Gb18030HasEveryCharacter) {
  const std::string text = all_characters(0x10FFFF);
  const std::string codes = Icu("UTF-16LE", "gb18030")(text).text;
  EXPECT_TRUE(same(Ours("4103", "8401")(text), codes));
  EXPECT_TRUE(same(Ours("8401", "4103")(codes), text));
  for (const auto& moved : kMovedCharacters) {
    EXPECT_EQ(hex(Ours("4103", "8401")(utf16(moved.characters)).text), moved.codes);
    EXPECT_EQ(Ours("8401", "4103")(Ours("4103", "8401")(utf16(moved.characters)).text).text,
              utf16(moved.characters));
  }
  for (const char* unused : {"\x84\x31\xA5\x30", "\x8F\x39\xFE\x39", "\xE3\x32\x9A\x36"}) {
    EXPECT_EQ(Ours("8401", "4103")(unused).result, CONV_NOT_CONVERTIBLE) << hex(unused);
  }
}

// Among each other these pages convert by arithmetic; their tables serve with GB 18030.
TEST_P(UnicodePages, AgreeWithIcuAndIconv) {
  const std::string text = all_characters(row.basic_plane_only ? 0xFFFF : 0x10FFFF, 75);
  const std::string codes = Icu("UTF-16LE", row.converter)(text).text;
  ASSERT_TRUE(same(Iconv("UTF-16LE", row.converter)(text), codes));
  const std::string chinese = Icu("UTF-16LE", "gb18030")(text).text;
  for (const std::string& page : pages) {
    SCOPED_TRACE(page);
    EXPECT_TRUE(same(Ours("4103", page)(text), codes));
    EXPECT_TRUE(same(Ours(page, "4103")(codes), text));
  }
  for (const u32 own : {OWN_CHARACTERS_IGNORE, OWN_CHARACTERS_TRY}) {
    SCOPED_TRACE(own);
    EXPECT_TRUE(same(Ours("8401", pages[0], u'E', own)(chinese), codes));
    EXPECT_TRUE(same(Ours(pages[0], "8401", u'E', own)(codes), chinese));
  }

  // An icon is one character, and GB 18030 lacks it.
  const std::string icon = Icu("UTF-16LE", row.converter)(utf16(u"a\uF8FD5Bz")).text;
  Ours with_icons(pages[0], "8401", u'E', OWN_CHARACTERS_TRY);
  rscpCSetMiss(&with_icons.object, MISS_SUBSTITUTE);
  EXPECT_TRUE(same(with_icons(icon), "a#z"));
}
INSTANTIATE_TEST_SUITE_P(WholePages, UnicodePages, each(kUnicodePages));

TEST_P(Blends, AreMadeOfTheirParts) {
  const auto lead_of = [](const auto& reading) { return static_cast<u8>(reading.first[0]); };
  Readings expected = readings(Ours(row.upper_part, "4103"));
  std::erase_if(expected, [&](const auto& r) { return lead_of(r) < 0xA0; });
  Readings japanese = readings(Ours("8000", "4103"));
  std::erase_if(japanese, [&](const auto& r) { return lead_of(r) >= 0xA0; });
  expected.merge(japanese);

  std::string text;
  for (const auto& [code, character] : expected) text += character;
  for (const std::string& page : pages) {
    SCOPED_TRACE(page);
    Ours read(page, "4103", row.language);
    EXPECT_EQ(differences(readings(read), expected), "");
    if (page == "6100" || page == "6102") continue;  // written alike for many languages
    EXPECT_TRUE(same(read(Ours("4103", page, row.language)(text).text), text));
  }
}
INSTANTIATE_TEST_SUITE_P(WholePages, Blends, each(kBlends));

TEST(WholePages, TheEuropeanBlendIsWrittenInTheFirstPartThatHasTheCharacter) {
  const std::tuple<const char*, VEM_UC, const char*> cases[] = {
      {"6100", u'D', "1100 1401 1700 6101"},
      {"6102", u'D', "1100 1401 1700 6101"},
      {"6100", u'T', "1610 6101"}};
  for (const auto& [page, language, parts] : cases) {
    std::set<std::string> seen;
    std::string text;
    std::string codes;
    for (const std::string& part : words(parts)) {
      for (const auto& [code, character] : readings(Ours(part, "4103"))) {
        const bool is_lead = code.size() == 1 && code >= "\x80" && code < "\xA0";
        if (!is_lead && seen.insert(character).second) text += character, codes += code;
      }
    }
    EXPECT_TRUE(same(Ours("4103", page, language)(text), codes)) << page << " " << parts;
  }
}

TEST(WholePages, KatakanaBlendIsShiftJisWithoutHighLeads) {
  EXPECT_EQ(differences(readings(Ours("6180", "4103")), readings(Ours("8000", "4103"))),
            "E040-FC4B");
}

TEST(WholePages, WesternAndGreekByLanguage) {
  EXPECT_EQ(readings(Ours("6500", "4103", u'D')), readings(Ours("1100", "4103")));
  EXPECT_EQ(readings(Ours("6500", "4103", u'G')), readings(Ours("1700", "4103")));
  for (const char* page : {"6500", "6502"})
    EXPECT_TRUE(same(Ours("4103", page)(utf16(u"äδ")), "\xE4\xE4"));
}

TEST(WholePages, JisHasThePairsOfShiftJisBetweenShifts) {
  std::string codes;
  std::string text;
  Ours write("4103", "8000");
  for (const auto& [code, character] : readings(Ours("8000", "4103"))) {
    // What both ICU and iconv know as JIS lies in these rows.
    const bool standard = code.size() == 2 && code[0] != '\x87' && code < "\xEB";
    if (standard) codes += code, text += character;
  }
  const Outcome jis = Ours("4103", "8200")(text);
  EXPECT_TRUE(same(Ours("8000", "8200")(codes), jis.text));
  EXPECT_TRUE(same(Ours("8200", "8000")(jis.text), codes));
  EXPECT_TRUE(same(Icu("ISO-2022-JP", "UTF-16LE")(jis.text), text));
  EXPECT_TRUE(same(Iconv("ISO-2022-JP", "SHIFT_JIS")(jis.text), codes));
  EXPECT_TRUE(same(Ours("8200", "4103")(Icu("UTF-16LE", "ISO-2022-JP")(text + utf16(U'a')).text),
                   text + utf16(U'a')));

  const std::string pairs = jis.text.substr(3, codes.size());
  const std::tuple<const char*, const char*, const char*> forms[] = {
      {"8200", "\x1B$B", "\x1B(J"},
      {"8210", "\x1C&", "\x1C."},
      {"8211", "\0351;1smM", "\0350;1smM"}};
  for (const auto& [page, to_pairs, back] : forms) {
    const std::string mixed = utf16(u"a") + text + utf16(u"ｱ\n");
    const std::string expected = "a"s + to_pairs + pairs + back + "\xB1\n";
    EXPECT_TRUE(same(Ours("4103", page)(mixed), expected)) << page;
    EXPECT_TRUE(same(Ours(page, "4103")(expected), mixed)) << page;
  }
}

TEST(WholePages, PagesOfOwnNumbersHaveEveryNumberedCharacter) {
  std::string text;
  for (const NumberedCharacter* c = numbered_characters(); c->number != 0; c++) {
    if (c->value < 0x80 || c->value >= 0xA0) text += utf16(c->value);
  }
  const std::pair<const char*, std::string> samples[] = {
      {"2010", "\0A\0#\x10\x7C"s},
      {"4000", "\0A\0#\x10\x7C"s},
      {"4010", "A#035@4220"},
      {"4011", "\xC1\x7B\xF0\xF3\xF5\xB5\xF4\xF2\xF2\xF0"}};
  for (const auto& [page, sample] : samples) {
    Ours write("4103", page);
    EXPECT_TRUE(same(write(utf16(u"A#€")), sample)) << page;
    EXPECT_TRUE(same(Ours(page, "4103")(write(text).text), text)) << page;
  }
}

TEST(WholePages, NoPageIsLeftOut) {
  std::string tested = kOtherPages;
  for (const auto& row : kTablePages) tested += " "s + row.pages;
  for (const auto& row : kUnicodePages) tested += " "s + row.pages;
  for (const auto& row : kBlends) tested += " "s + row.pages;
  for (const CatalogueRecord& record : catalogue_records()) {
    const std::string page(record.codepage, 4);
    const bool has_content = rscpf5gs__get_segment({record.segid, kSegmentNameLength}) != nullptr;
    EXPECT_EQ(tested.find(page) != tested.npos, has_content) << page;
  }
}

}  // namespace whole_pages_test
