// code_page_filter_data.h
// What the code-page filter knows. Only code_page_filter.cpp reads this.
#pragma once

#include <array>
#include <string_view>

#include "platform/types.h"

namespace filter_data {

enum CharacterSet : i32 {
  kWestern,
  kEastern,
  kTurkish,
  kHebrew,
  kGreek,
  kCyrillic,
  kJapanese,
  kMainlandChinese,
  kTaiwanese,
  kKorean,
  kThai,
  kUnicode,
  kEuropeUnified,
  kEuroJapan,
  kAsianUnifiedC,
  kAsianUnifiedT,
  kAsianUnifiedK,
  kAsianUnified,
  kWesternGreek,
  kThaiJapanese,
  kGreekJapanese,
  kCyrillicJapanese,
  kNorthern,
  kArabic,
  kPlain,
  kEasternInLatin1,
  kWesternAndEastern,
  kCharacterSetCount
};

enum Manufacturer : i32 {
  kAscii7,
  kEnglishEbcdic,
  kIso,
  kHostEbcdic,
  kAs400,
  kMicrosoft,
  kApple,
  kIbmPc,
  kUcs2,
  kUtf8,
  kUcs4,
  kUtf16,
  kUtf7,
  kModifiedIso,
  kModifiedMicrosoft,
  kManufacturerCount
};

struct Page {
  std::u16string_view key;
  CharacterSet set;
  Manufacturer manufacturer;
};

constexpr Page kPages[] = {
    {u"0100", kWestern, kHostEbcdic},
    {u"0120", kWestern, kAs400},
    {u"0160", kPlain, kEnglishEbcdic},
    {u"0410", kEastern, kAs400},
    {u"0500", kCyrillic, kAs400},
    {u"0610", kTurkish, kAs400},
    {u"0700", kGreek, kAs400},
    {u"0800", kHebrew, kAs400},
    {u"0860", kThai, kAs400},
    {u"1100", kWestern, kIso},
    {u"1103", kWestern, kIbmPc},
    {u"1101", kPlain, kAscii7},
    {u"1127", kWestern, kApple},
    {u"1150", kWestern, kIso},
    {u"1151", kWestern, kIbmPc},
    {u"1160", kWestern, kMicrosoft},
    {u"1180", kWesternAndEastern, kIso},
    {u"1401", kEastern, kIso},
    {u"1404", kEastern, kMicrosoft},
    {u"1500", kCyrillic, kIso},
    {u"1504", kCyrillic, kMicrosoft},
    {u"1610", kTurkish, kIso},
    {u"1614", kTurkish, kMicrosoft},
    {u"1700", kGreek, kIso},
    {u"1704", kGreek, kMicrosoft},
    {u"1800", kHebrew, kIso},
    {u"1804", kHebrew, kMicrosoft},
    {u"1810", kHebrew, kModifiedIso},
    {u"1824", kHebrew, kModifiedMicrosoft},
    {u"1900", kNorthern, kIso},
    {u"1904", kNorthern, kMicrosoft},
    {u"4110", kPlain, kAscii7},
    {u"8000", kJapanese, kIso},
    {u"8004", kJapanese, kMicrosoft},
    {u"8300", kMainlandChinese, kIso},
    {u"8304", kMainlandChinese, kMicrosoft},
    {u"8340", kMainlandChinese, kIso},
    {u"8344", kMainlandChinese, kMicrosoft},
    {u"8400", kTaiwanese, kIso},
    {u"8404", kTaiwanese, kMicrosoft},
    {u"8500", kKorean, kIso},
    {u"8504", kKorean, kMicrosoft},
    {u"8600", kThai, kIso},
    {u"8604", kThai, kMicrosoft},
    {u"8700", kArabic, kIso},
    {u"8704", kArabic, kMicrosoft},
    {u"6100", kEuropeUnified, kIso},
    {u"6110", kWestern, kIso},
    {u"6112", kWestern, kIso},
    {u"6113", kWestern, kIbmPc},
    {u"6114", kWestern, kMicrosoft},
    {u"6115", kWestern, kApple},
    {u"6120", kEastern, kIso},
    {u"6122", kEastern, kIso},
    {u"6123", kEastern, kIbmPc},
    {u"6124", kEastern, kMicrosoft},
    {u"6125", kEastern, kApple},
    {u"6170", kGreek, kIso},
    {u"6172", kGreek, kIso},
    {u"6173", kGreek, kIbmPc},
    {u"6174", kGreek, kMicrosoft},
    {u"6175", kGreek, kApple},
    {u"6180", kJapanese, kIso},
    {u"6200", kAsianUnified, kIso},
    {u"6230", kAsianUnifiedT, kIso},
    {u"6240", kAsianUnifiedC, kIso},
    {u"6250", kAsianUnifiedK, kIso},
    {u"6280", kJapanese, kIso},
    {u"6300", kEuroJapan, kIso},
    {u"6400", kGreekJapanese, kIso},
    {u"6500", kWesternGreek, kIso},
    {u"6510", kWestern, kIso},
    {u"6512", kWestern, kIso},
    {u"6513", kWestern, kIbmPc},
    {u"6514", kWestern, kMicrosoft},
    {u"6570", kGreek, kIso},
    {u"6572", kGreek, kIso},
    {u"6573", kGreek, kIbmPc},
    {u"6574", kGreek, kMicrosoft},
    {u"6600", kThaiJapanese, kIso},
    {u"6700", kCyrillicJapanese, kIso},
};

// Pairs with a table of their own, whatever their character sets say.
constexpr std::u16string_view kPairsWithTable[][2] = {
    {u"0410", u"1180"}, {u"1401", u"1180"}, {u"1404", u"1180"}};

// A text for each manufacturer of the source, in it a cell for each of the destination.
using Verdicts = std::array<std::string_view, kManufacturerCount>;
enum Cell : char {
  kNothingToDo = '.',
  kNothingEvenWhenUnified = '=',
  kUnsure = '?',
  kMultibyte = 'M',
  kByTable = 'T',
};

// clang-format off
constexpr Verdicts kWesternVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.TT.TTMMMMM..", "??T.TT?TMMMMMTT", "??TT.TTTMMMMMTT",
    "??.TT.TTMMMMM..", "??T?TT.?MMMMMTT", "??TTTT?.MMMMMTT", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.TT.TTMMMMM..", "??.TT.TTMMMMM..",
};
constexpr Verdicts kEasternVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.?TT??MMMMM.T", "???.????MMMMM??", "??T?.T??MMMMMTT",
    "??T?T.??MMMMMT.", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.?TT??MMMMM.T", "??T?T.??MMMMMT.",
};
constexpr Verdicts kTurkishVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.?TT??MMMMM.T", "???.????MMMMM??", "??T?.T??MMMMMTT",
    "T?T?T.??MMMMMT.", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.?TT??MMMMM.T", "T?T?T.??MMMMMT.",
};
constexpr Verdicts kHebrewVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.?TT??MMMMM.T", "???.????MMMMM??", "??T?.T??MMMMMTT",
    "??T?T.??MMMMMTT", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??T?TT??MMMMM.T", "??T?T.??MMMMMT.",
};
constexpr Verdicts kGreekVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.?TT?TMMMMM.T", "???.????MMMMM??", "??T?.T?TMMMMMTT",
    "??T?T.??MMMMMT.", "??????.?MMMMM??", "??T?T??.MMMMMT?", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.?TT?TMMMMM.T", "??T?T.??MMMMMT.",
};
constexpr Verdicts kAsianVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.??.??MMMMM..", "???.????MMMMM??", "????.???MMMMM??",
    "??.??.??MMMMM..", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.??.??MMMMM..", "??.??.??MMMMM..",
};
constexpr Verdicts kThaiVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.?T.??MMMMM..", "???.????MMMMM??", "??T?.T??MMMMMTT",
    "??.?T.??MMMMM..", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.?T.??MMMMM..", "??.?T.??MMMMM..",
};
constexpr Verdicts kUnicodeVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.MMMMMMMMMM.M", "??M.MMMMMMMMMMM", "??MM.MMMMMMMMMM",
    "??MMM.MMMMMMMM.", "??MMMM.MMMMMMMM", "??MMMMM.MMMMMMM", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.MMMMMMMMMM.M", "??MMM.MMMMMMMM.",
};
constexpr Verdicts kNorthernVerdicts = {
    ".T=TT===M=MM===", "T.T==TTTMTMMMTT", "??.??T??MMMMM.T", "???.????MMMMM??", "????.???MMMMM??",
    "??T??.??MMMMMT.", "??????.?MMMMM??", "???????.MMMMM??", "MMMMMMMM.MMMMMM", "MMMMMMMMM.MMMMM",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", "??.??T??MMMMM.T", "??T??.??MMMMMT.",
};
constexpr Verdicts kPlainVerdicts = {
    ".T.TT...M.MM=..", "T.T..TTTMTMMMTT", ".T.TT...M.MMM..", "T.T..TTTMTMMMTT", "T.T..TTTMTMMMTT",
    ".T.TT...M.MMM..", ".T.TT...M.MMM..", ".T.TT...M.MMM..", "MMMMMMMM.MMMMMM", ".T.TT...M.MMM..",
    "MMMMMMMMMM.MMMM", "MMMMMMMMMMM.MMM", "MMMMMMMMMMMM.MM", ".T.TT...M.MMM..", ".T.TT...M.MMM..",
};
// clang-format on

// The pages between which the tables of a character set are made.
struct TablePages {
  const VEM_UC* iso;  // also for a manufacturer without a page here
  const VEM_UC* as400;
  const VEM_UC* microsoft;
  const VEM_UC* ibm_pc;
  const VEM_UC* apple;
  const VEM_UC* host_ebcdic;
  const VEM_UC* modified_iso;
  const VEM_UC* modified_microsoft;
};

struct Set {
  const VEM_UC* text;
  const Verdicts* verdicts;  // null: none
  TablePages pages;
  int member_count;  // of the sets that this one unifies
  CharacterSet members[4];
};

// In the order of CharacterSet. Callers rely on: the spelling of the texts.
// clang-format off
constexpr Set kSets[kCharacterSetCount] = {
    {u"Western Europe & America", &kWesternVerdicts,
     {u"1100", u"0120", nullptr, u"1103", u"1127", u"0100"}},
    {u"Eastern Europe", &kEasternVerdicts, {u"1401", u"0410", u"1404"}},
    {u"Turkish", &kTurkishVerdicts, {u"1610", u"0610", u"1614"}},
    {u"Hebrew", &kHebrewVerdicts,
     {u"1800", u"0800", u"1804", nullptr, nullptr, nullptr, u"1810", u"1824"}},
    {u"Greece", &kGreekVerdicts, {u"1700", u"0700", u"1704", u"1703"}},
    {u"Cyrillic", &kGreekVerdicts, {u"1500", u"0500", u"1504", u"1503"}},
    {u"Japnese", &kAsianVerdicts},
    {u"(mainland) Chinese", &kAsianVerdicts},
    {u"Taiwanese", &kAsianVerdicts},
    {u"Korean", &kAsianVerdicts},
    {u"Thailand", &kThaiVerdicts, {u"8600", u"0860"}},
    {u"Unicode", &kUnicodeVerdicts},
    {u"vemunif", nullptr, {}, 4, {kWestern, kEastern, kTurkish, kGreek}},
    {u"eurojapan", nullptr, {}, 2, {kJapanese, kWestern}},
    {u"asianunif_c", nullptr, {}, 2, {kJapanese, kMainlandChinese}},
    {u"asianunif_t", nullptr, {}, 2, {kJapanese, kTaiwanese}},
    {u"asianunif_k", nullptr, {}, 2, {kJapanese, kKorean}},
    {u"asianunif", nullptr, {}, 4, {kJapanese, kMainlandChinese, kTaiwanese, kKorean}},
    {u"porvenor", nullptr, {}, 2, {kWestern, kGreek}},
    {u"kalimbo", nullptr, {}, 2, {kJapanese, kThai}},
    {u"silkroad", nullptr, {}, 2, {kJapanese, kGreek}},
    {u"transsibir", nullptr, {}, 2, {kJapanese, kCyrillic}},
    {u"Northern Europe", &kNorthernVerdicts, {u"1900", nullptr, u"1904"}},
    {u"Arabic", &kNorthernVerdicts, {u"8700", nullptr, u"8704"}},
    {nullptr, &kPlainVerdicts, {u"1100", u"0120", nullptr, nullptr, nullptr, u"0100"}},
    {u"Eastern Europe in L1", &kEasternVerdicts, {u"1180", u"0410", u"1404"}},
    {u"Western Europe& East", nullptr, {}, 2, {kWestern, kEasternInLatin1}},
};
// clang-format on

constexpr const VEM_UC* kManufacturerTexts[kManufacturerCount] = {u"7 Bit ASCII",
                                                                  u"english EBCDIC",
                                                                  u"ISO 8859-x",
                                                                  u"EBCDIC like Y/4 on IBM",
                                                                  u"AS/400",
                                                                  u"Microsoft",
                                                                  u"Apple",
                                                                  u"IBM (PC)",
                                                                  u"UCS-2",
                                                                  u"UTF-8",
                                                                  u"UCS-4",
                                                                  u"UTF-16",
                                                                  u"UTF-7",
                                                                  u"slightly modified ISO 8859-x",
                                                                  u"slightly modified Microsoft"};

struct VerdictText {
  i32 verdict;
  const VEM_UC* text;
};
constexpr VerdictText kVerdictTexts[] = {
    {0, u"no codepage translation needed"},
    {1, u"source codepage unknown"},
    {2, u"source codepage disallowed"},
    {4, u"destination codepage unknown"},
    {5, u"both codepages unknown"},
    {6, u"source codepage disallowed and destination unknown"},
    {8, u"destination codepage disallowed"},
    {9, u"source codepage unknown and destination disallowed"},
    {10, u"both codepages disallowed"},
    {11, u"rscpf1 is not sure"},
    {16, u"codepages are not compatible"},
    {17, u"codepages need table translation"},
    {19, u"codepages need multibyte translation"},
    {32, u"somewhat simmilar; do nothing"},
    {49, u"table translation will be half-hearted"},
    {64, u"simmilar by unification; do nothing"},
    {81, u"table translation and than simmilar by unification"},
};

}  // namespace filter_data
