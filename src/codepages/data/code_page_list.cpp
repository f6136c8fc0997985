// code_page_list.cpp
// All code pages: what each is, and of which segments it is built. The catalogue's records and the
// pages' top segments are made from this one table while it is compiled.
#include <algorithm>
#include <array>

#include "codepages/converter_kinds.h"
#include "codepages/data/own_segments.h"
#include "codepages/table_entries.h"

using namespace std::string_view_literals;

namespace {

// ---- Rules -------------------------------------------------------------------------------------

constexpr Segment rule(std::string_view name, u8 kind, std::string_view attr1 = {},
                       std::string_view attr2 = {}) {
  return {name, SegmentKind::kRule, {}, {kind, attr1, attr2}};
}

constexpr MappingRun kWideBlank[] = {{"\x81\x40", U"\u3000"}};

constexpr Segment kRuleSegments[] = {
    rule("U2H", kRuleU2h),
    rule("U2L", kRuleU2l),
    rule("U16H", kRuleU22h),
    rule("U16L", kRuleU22l),
    rule("U4H", kRuleU4h),
    rule("U4L", kRuleU4l),
    rule("U8", kRuleU8_1),
    rule("I2H", kRuleUIconh),
    rule("I2L", kRuleUIconl),
    rule("I4H", kRuleUIconH),
    rule("I4L", kRuleUIconL),
    rule("I8", kRuleUIcon8),
    // The pairs of Shift-JIS as those of JIS, between a shift to them and a shift back.
    rule("JESC1", kRuleShiftedDouble, "SJ1,unsj,", "1B2442,1B284A"),
    rule("JESC2", kRuleShiftedDouble, "SJ2,unsj,", "1B2442,1B284A"),
    rule("JFS1", kRuleShiftedDouble, "SJ1,unsj,", "1C26,1C2E"),
    rule("JFS2", kRuleShiftedDouble, "SJ2,unsj,", "1C26,1C2E"),
    rule("JGS1", kRuleShiftedDouble, "SJ1,unsj,1D313B3173", "6D4D,1D303B31736D4D"),
    rule("JGS2", kRuleShiftedDouble, "SJ2,unsj,1D313B3173", "6D4D,1D303B31736D4D"),
    // ESC ( B is read as a shift back too. A rule needs a segment; this one's point is taken.
    rule("JESCB", kRuleShiftedDouble, "SJSP,unsj,", "1B2442,1B2842"),
    {"SJSP", SegmentKind::kMapping, kWideBlank},
};

// ---- How a page is described -------------------------------------------------------------------

struct Step : BuildEntry {
  constexpr Step(const char* segment) : BuildEntry{segment} {}
  constexpr Step(BuildEntry entry) : BuildEntry{entry} {}
};

// For a rule whose codes begin like those of an earlier one.
constexpr Step on_top(std::string_view segment) {
  return {{.name = segment, .replaces_input = true}};
}
constexpr Step controls(std::string_view segment) {
  return {{.name = segment, .control_codes = true}};
}
constexpr Step kC0 = controls("C0");
constexpr Step kC1 = controls("C1");
constexpr Step kCE = controls("CE");

// Where segments overlap, the earlier one holds.
struct BuildList {
  constexpr BuildList(std::initializer_list<Step> steps) {
    for (const Step& step : steps) {
      entries[count] = step;
      entries[count].order = count + 1;
      count++;
    }
  }
  BuildEntry entries[8] = {};
  u8 count = 0;
};

// The fields `family` and `unitkind`.
constexpr auto kOther = "0000"sv;
constexpr auto kEbcdic = "0101"sv;
constexpr auto kAscii = "0401"sv;
constexpr auto kAscii7 = "0501"sv;
constexpr auto kOwn16 = "0302"sv;
constexpr auto kUcs2 = "0602"sv;
constexpr auto kUtf8 = "0604"sv;
constexpr auto kUtf32 = "0605"sv;
constexpr auto kUtf16 = "0606"sv;

// A wrong mapping would spoil data silently, so the content of a page is never guessed.
constexpr auto kUnknown = "Content not known: needs a page file"sv;
constexpr auto kNamed = "Only named"sv;

struct Pages {
  std::string_view numbers;  // separated by blanks
  NlsKind kind;
  std::string_view form;
  std::string_view vendor;
  std::string_view description;
  BuildList segments = {};
};

// clang-format off
constexpr Pages kPages[] = {
  {"0100", NLS_not, kEbcdic, "IBM", "EBCDIC, Western (273)", {"E273", kCE}},
  {"0120", NLS_not, kEbcdic, "IBM", "EBCDIC, Western (500)", {"E500", kCE}},
  {"0160", NLS_not, kEbcdic, "IBM", "EBCDIC, ASCII characters only", {"E500A", kCE}},
  {"0410", NLS_not, kEbcdic, "IBM", "EBCDIC, Eastern Europe (870)", {"E870", kCE}},
  {"0500", NLS_not, kEbcdic, "IBM", "EBCDIC, Cyrillic (1025)", {"E1025", kCE}},
  {"0610", NLS_not, kEbcdic, "IBM", "EBCDIC, Turkish (1026)", {"E1026", kCE}},
  {"0700", NLS_not, kEbcdic, "IBM", "EBCDIC, Greek (875)", {"E875", kCE}},
  {"0800", NLS_not, kEbcdic, "IBM", "EBCDIC, Hebrew (424)", {"E424", kCE}},
  {"0860", NLS_not, kEbcdic, "IBM", "EBCDIC, Thai (838)", {"E838", kCE}},

  {"1101", NLS_not, kAscii7, "ISO", "ASCII", {"ASCII", kC0}},
  {"1100 1150 6112 6510 6512", NLS_not, kAscii, "ISO", "Western (8859-1)", {"ASCII", "ISO1", kC0, kC1}},
  {"1401 6122", NLS_not, kAscii, "ISO", "Eastern Europe (8859-2)", {"ASCII", "ISO2", kC0, kC1}},
  {"1900", NLS_not, kAscii, "ISO", "Northern Europe (8859-4)", {"ASCII", "ISO4", kC0, kC1}},
  {"1500", NLS_not, kAscii, "ISO", "Cyrillic (8859-5)", {"ASCII", "ISO5", kC0, kC1}},
  {"8700", NLS_not, kAscii, "ISO", "Arabic (8859-6)", {"ASCII", "ISO6", kC0, kC1}},
  {"1700 6172 6570 6572", NLS_not, kAscii, "ISO", "Greek (8859-7)", {"ASCII", "ISO7", kC0, kC1}},
  {"1800", NLS_not, kAscii, "ISO", "Hebrew (8859-8)", {"ASCII", "ISO8", kC0, kC1}},
  {"1610", NLS_not, kAscii, "ISO", "Turkish (8859-9)", {"ASCII", "ISO9", kC0, kC1}},
  {"8600", NLS_not, kAscii, "ISO", "Thai (TIS-620)", {"ASCII", "THAI", kC0}},

  {"1404 6124", NLS_not, kAscii, "MS", "Eastern Europe (1250)", {"ASCII", "W1250", kC0}},
  {"1504", NLS_not, kAscii, "MS", "Cyrillic (1251)", {"ASCII", "W1251", kC0}},
  {"1160 6114 6514", NLS_not, kAscii, "MS", "Western (1252)", {"ASCII", "W1252", kC0}},
  {"1704 6174 6574", NLS_not, kAscii, "MS", "Greek (1253)", {"ASCII", "W1253", kC0}},
  {"1614", NLS_not, kAscii, "MS", "Turkish (1254)", {"ASCII", "W1254", kC0}},
  {"1804", NLS_not, kAscii, "MS", "Hebrew (1255)", {"ASCII", "W1255", kC0}},
  {"8704", NLS_not, kAscii, "MS", "Arabic (1256)", {"ASCII", "W1256", kC0}},
  {"1904", NLS_not, kAscii, "MS", "Northern Europe (1257)", {"ASCII", "W1257", kC0}},
  {"8604", NLS_not, kAscii, "MS", "Thai (874)", {"ASCII", "W874", kC0}},

  {"1103 6113 6513", NLS_not, kAscii, "IBM", "PC, Western (850)", {"ASCII", "PC850", kC0}},
  {"6123", NLS_not, kAscii, "IBM", "PC, Eastern Europe (852)", {"ASCII", "PC852", kC0}},
  {"1503", NLS_not, kAscii, "IBM", "PC, Cyrillic (855)", {"ASCII", "PC855", kC0}},
  {"1703 6173 6573", NLS_not, kAscii, "IBM", "PC, Greek (869)", {"ASCII", "PC869", kC0}},
  {"1127 6115", NLS_not, kAscii, "APL", "Macintosh, Western", {"ASCII", "MAC", kC0}},
  {"6125", NLS_not, kAscii, "APL", "Macintosh, Eastern Europe", {"ASCII", "MACCE", kC0}},
  {"6175", NLS_not, kAscii, "APL", "Macintosh, Greek", {"ASCII", "MACGR", kC0}},

  {"4100", NLS_UCS_2h, kUcs2, "ISO", "UCS-2, high byte first", {"U2H", controls("CU2H"), on_top("I2H")}},
  {"4101", NLS_UCS_2l, kUcs2, "ISO", "UCS-2, low byte first", {"U2L", controls("CU2L"), on_top("I2L")}},
  {"4102", NLS_UTF_16h, kUtf16, "ISO", "UTF-16, high byte first", {"U16H", controls("CU2H"), on_top("I2H")}},
  {"4103 4220", NLS_UTF_16l, kUtf16, "ISO", "UTF-16, low byte first", {on_top("U16L"), controls("CU2L"), on_top("I2L")}},
  {"4104", NLS_UCS_4h, kUtf32, "ISO", "UTF-32, high byte first", {"U4H", controls("CU4H"), on_top("I4H")}},
  {"4105", NLS_UCS_4l, kUtf32, "ISO", "UTF-32, low byte first", {"U4L", controls("CU4L"), on_top("I4L")}},
  {"4110 4120 4210 4310", NLS_UTF_8, kUtf8, "ISO", "UTF-8", {"U8", kC0, controls("C1U8"), on_top("I8")}},

  {"2010 4000", NLS_VEM16, kOwn16, "VEM", "Own character numbers", {"NUM", controls("CNUM")}},
  {"4010", NLS_KWE_A, kAscii, "VEM", "Output devices, ASCII", {"DEVA", "ESCA", kC0}},
  {"4011", NLS_KWE_E, kEbcdic, "VEM", "Output devices, EBCDIC", {"DEVE", "ESCE", kCE}},

  // What the makers of the further pages of each kind have added to it is not known.
  {"8000 8004 8008 8010 8011 8012 8013 8014 8015 8016 8017 8034 6202 6280",
   NLS_shiftJIS, kAscii, "", "Japanese, Shift-JIS", {"ASCII", "KANA", "SJ1", "SJ2", kC0}},
  {"8100", NLS_EUC, kAscii, "", "Japanese, EUC", {"ASCII", "EUCJP", kC0}},
  {"8200", NLS_JIS, kAscii, "", "Japanese, JIS with escapes", {"ASCII", "KANA", kC0, "JESC1", "JESC2", "JESCB"}},
  {"8210", NLS_JIS, kAscii, "", "Japanese, JIS with FS shifts", {"ASCII", "KANA", kC0, "JFS1", "JFS2"}},
  {"8211", NLS_JIS, kAscii, "", "Japanese, JIS with GS shifts", {"ASCII", "KANA", kC0, "JGS1", "JGS2"}},
  {"8300 8304 8308 8311 8316 8317 8334", NLS_tradiCh, kAscii, "", "Traditional Chinese, Big5", {"ASCII", "BIG5", kC0}},
  {"8340 8344 8346 8348 8349", NLS_HK_PUA_Ch, kAscii, "", "Hong Kong, private-use characters", {"ASCII", "HKP", "BIG5", kC0}},
  {"8341 8345", NLS_HK_U31_Ch, kAscii, "", "Hong Kong, Unicode characters", {"ASCII", "HKU", "BIG5", kC0}},
  {"8400 8408 8411 8416 8417 8434", NLS_simplCh, kAscii, "", "Simplified Chinese, GB 2312", {"ASCII", "GB", kC0}},
  {"8404", NLS_simplCh, kAscii, "MS", "Simplified Chinese (936)", {"ASCII", "GBK1", "GB", "GBK", kC0}},
  {"8401", NLS_18030_Ch, kAscii, "", "Chinese, GB 18030", {"ASCII", "GBX2", "GB", "GBK", "GBX4", kC0, controls("C1GB"), "GBR"}},
  {"8500 8508 8516 8517 8520 8521 8534", NLS_corea, kAscii, "", "Korean, EUC", {"ASCII", "KSC", kC0}},
  {"8504", NLS_corea, kAscii, "MS", "Korean (949)", {"ASCII", "KSC", "UHC", kC0}},

  // Blends. Most have the pairs of Shift-JIS with the leads 81 to 9F in the place of controls.
  {"6101", NLS_shiftJIS_L1, kAscii, "VEM", "ASCII and Japanese", {"ASCII", "SJ1", kC0}},
  {"6110 6300", NLS_shiftJIS_L1, kAscii, "VEM", "Western and Japanese", {"ASCII", "ISO1", "SJ1", kC0}},
  {"6120", NLS_shiftJIS_L1, kAscii, "VEM", "Eastern Europe and Japanese", {"ASCII", "ISO2", "SJ1", kC0}},
  {"6170 6400", NLS_shiftJIS_L1, kAscii, "VEM", "Greek and Japanese", {"ASCII", "ISO7", "SJ1", kC0}},
  {"6180", NLS_shiftJIS_L1, kAscii, "VEM", "Katakana and Japanese", {"ASCII", "KANA", "SJ1", kC0}},
  {"6190 6103", NLS_shiftJIS_L1, kAscii, "VEM", "Turkish and Japanese", {"ASCII", "ISO9", "SJ1", kC0}},
  {"6600", NLS_shiftJIS_L1, kAscii, "VEM", "Thai and Japanese", {"ASCII", "THAI", "SJ1", kC0}},
  {"6700", NLS_shiftJIS_L1, kAscii, "VEM", "Cyrillic and Japanese", {"ASCII", "ISO5", "SJ1", kC0}},
  {"6230", NLS_tradiCh_sJIS_L1, kAscii, "VEM", "Traditional Chinese and Japanese", {"ASCII", "BIG5", "SJ1", kC0}},
  {"6240", NLS_simplCh_sJIS_L1, kAscii, "VEM", "Simplified Chinese and Japanese", {"ASCII", "GB", "SJ1", kC0}},
  {"6250", NLS_corea_sJIS_L1, kAscii, "VEM", "Korean and Japanese", {"ASCII", "KSC", "SJ1", kC0}},
  // In these a byte stands for several characters. The language chooses one of the blends above;
  // the pages' own segments serve the languages that choose none, and for writing.
  {"6100", NLS_shiftJIS_L1, kAscii, "VEM", "Europe and Japanese, by language", {"ASCII", "ISO1", "ISO2", "ISO7", "ISO9", "SJ1", kC0}},
  {"6102", NLS_shiftJIS_L1, kAscii, "VEM", "Europe and Japanese, for writing", {"ASCII", "ISO1", "ISO2", "ISO7", "SJ1", kC0}},
  {"6200", NLS_AsianUni, kAscii, "VEM", "Asia, by language", {"ASCII", "SJ1", kC0}},
  {"6500 6502", NLS_not, kAscii, "VEM", "Western and Greek", {"ASCII", "ISO1", "ISO7", kC0, kC1}},

  {"0101 0102 0112 0121 0122 0123 0124 0125 0126 0148 0161 0199 0411 0415 0501 0505 0611 0615 "
   "0701 0705 0801 0805 0861 0865", NLS_not, kEbcdic, "", kUnknown},
  {"1102 1104 1105 1106 1110 1114 1115 1116 1117 1118 1119 1120 1121 1122 1123 1124 1125 1126 "
   "1128 1129 1130 1131 1132 1133 1134 1135 1136 1137 1138 1139 1140 1141 1142 1143 1144 1145 "
   "1146 1147 1148 1152 1154 1155 1156 1157 1161 1162 1163 1180 1181 1249 1349 1400 1402 1403 "
   "1405 1406 1407 1408 1409 1410 1416 1417 1501 1502 1505 1507 1508 1513 1516 1517 1600 1601 "
   "1602 1603 1607 1611 1612 1613 1616 1617 1634 1701 1702 1705 1707 1717 1801 1802 1803 1807 "
   "1810 1816 1823 1824 1834 1844 1901 1902 1916 1917 6116 6117 6126 6127 6132 6136 6137 6142 "
   "6144 6146 6147 6176 6177 6192 6193 6194 6195 6196 6197 6312 6313 6472 6473 6474 6476 6477 "
   "6516 6517 6576 6577 6754 8607 8611 8616 8617 8634 8652 8653 8701 8716 8717 8734",
   NLS_not, kAscii, "", kUnknown},
  {"2101 2102 2103 2104 2105 2108 4001 4004", NLS_not, kOther, "", kUnknown},
  {"6111 6130 6134 6140 6150 6151 6152 6154 6156 6157 6310 6311 6314 6316 6317 6322 6334",
   NLS_shiftJIS_L1, kAscii, "", kUnknown},
  {"8220", NLS_JIS, kAscii, "", kUnknown},

  {"0400 0401 4021", NLS_not, kEbcdic, "", kNamed},
  {"1111 1113 1151 1153", NLS_not, kAscii, "", kNamed},
  {"0110 4002 4003 4005 4020 4022 4023 4030 4031 4032 4033 4034 4035 4036 4037 4038",
   NLS_not, kOther, "", kNamed},
  {"4111 4112 4113 4114 4115 4116 4117 4118 4121 4122 4123 4124 4125 4126 4127 4128 4211 4213 "
   "4214 4215 4216 4217 4218", NLS_UTF_8, kUtf8, "", kNamed},
  {"8001 8510", NLS_shiftJIS, kAscii, "", kNamed},
  {"8101", NLS_EUC, kAscii, "", kNamed},
  {"8201", NLS_JIS, kAscii, "", kNamed},
};
// clang-format on

// ---- Records and top segments ------------------------------------------------------------------

struct Page {
  std::string_view number;
  const Pages* group;
};

constexpr std::size_t kPageCount = 377;

constexpr auto kSortedPages = [] {
  std::array<Page, kPageCount> pages{};
  std::size_t count = 0;
  for (const Pages& group : kPages) {
    for (std::size_t i = 0; i < group.numbers.size(); i += 5) {
      pages[count++] = {group.numbers.substr(i, 4), &group};
    }
  }
  std::ranges::sort(pages, {}, &Page::number);
  return pages;
}();
static_assert(!kSortedPages[0].number.empty(), "kPageCount is too high");

template <std::size_t n>
constexpr void put(char (&field)[n], std::string_view text, char padding = ' ') {
  std::ranges::fill(field, padding);
  std::ranges::copy(text, field);
}

constexpr CatalogueRecord record_of(const Page& page) {
  const Pages& group = *page.group;
  CatalogueRecord record{};
  put(record.codepage, page.number);
  put(record.vendor, group.vendor);
  put(record.family, group.form.substr(0, 2));
  put(record.unitkind, group.form.substr(2));
  put(record.descr, group.description);
  record.major[0] = static_cast<char>('0' + group.kind / 10);
  record.major[1] = static_cast<char>('0' + group.kind % 10);
  put(record.minor, "00");

  const bool named_only = group.description == kNamed;
  record.source_of_code_page = named_only ? '1' : '4';
  put(record.segid, named_only ? "" : page.number);
  record.segid[4] = named_only ? ' ' : 'T';

  // A page of pairs would copy some 100 KB for the direct tables of each partner page.
  const bool direct = group.kind == NLS_not || (page.number >= "4100" && page.number <= "4103");
  record.xflag = direct ? 'X' : '-';
  const bool by_language = page.number == "6100" || page.number == "6200" || page.number == "6500";
  record.ambiguous = by_language ? '1' : '0';

  put(record.field4, "", '0');
  put(record.vendorcp, "", '0');
  put(record.field7, "", '0');
  put(record.relcp1, "", '0');
  put(record.relcp2, "", '0');
  for (auto& reference : record.cpref) put(reference, "", '0');
  put(record.flags, "", '-');
  return record;
}

constexpr auto kRecords = [] {
  std::array<CatalogueRecord, kPageCount> records{};
  std::ranges::transform(kSortedPages, records.begin(), record_of);
  return records;
}();

constexpr bool has_content(const Page& page) { return page.group->segments.count != 0; }

constexpr auto kTopSegments = [] {
  std::array<Segment, std::ranges::count_if(kSortedPages, has_content)> segments{};
  std::size_t count = 0;
  for (std::size_t i = 0; i < kPageCount; i++) {
    if (!has_content(kSortedPages[i])) continue;
    const BuildList& list = kSortedPages[i].group->segments;
    segments[count++] = {.name = {kRecords[i].segid, kSegmentNameLength},
                         .kind = SegmentKind::kBuildList,
                         .build_list = {list.entries, list.count}};
  }
  return segments;
}();

}  // namespace

std::span<const CatalogueRecord> catalogue_records() { return kRecords; }
std::span<const Segment> top_segments() { return kTopSegments; }
std::span<const Segment> rule_segments() { return kRuleSegments; }
