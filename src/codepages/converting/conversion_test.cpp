#include "codepages/converting/conversion.h"

#include "codepages/test_converter.h"
#include "codepages/test_host.h"

namespace conversion_test {

constexpr Policies kCopying = {MISS_COPY};
constexpr Policies kOwn = {.own = OWN_CHARACTERS_TRY};

TEST(Conversion, StopsAtTheCharacterThatItCannotTake) {
  expect_conversions({
      {u"1100", u"4103", "", ""},
      {u"1100", u"4103", "41 E4", "41 00 |32 at 1", {}, 0, 3},
      {u"1100", u"1500", "41 E4 42", "41 |2048 at 1"},
      {u"1100", u"1500", "41 E4 42", "41 23 42", kSubstituting, 1},
      {u"1100", u"1500", "41 E4 42", "41 E4 42", kCopying, 1},
      {u"1100", u"1500", "41 E4", "41 |32 at 1", kSubstituting, 0, 1},
      {u"8000", u"4103", "41 88", "41 00 |512 at 1"},
      {u"8000", u"4103", "41 88", "41 00 23 00", kSubstituting, 1},
      {u"8000", u"4103", "88 20 41", "|2048 at 0"},
      {u"8000", u"4103", "88 20 41", "23 00 20 00 41 00", kSubstituting, 1},
      {u"4110", u"1100", "E2 41 AC", "23 41 23", kSubstituting, 2},
      {u"4110", u"1100", "E2 82 41", "23 41", kSubstituting, 1},
      {u"1100", u"4103", "41 09", "41 00 |2048 at 1", {.controls = CONTROLS_ILLEGAL}},
      {u"8100", u"4110", "41", "|2048 at 0"},  // a pair without a method
  });
}

TEST(Conversion, FillsTheRestAndForgivesBlanks) {
  constexpr Policies kBlanks = {.fill = FILL_BLANKS};
  constexpr Policies kTruncating = {.fill = FILL_BLANKS_AND_TRUNCATE};
  expect_conversions({
      {u"1100", u"4103", "41", "41 00 00 00 00", {.fill = FILL_ZEROS}, 0, 5},
      {u"1100", u"4102", "41", "00 41 00 20 00 20", kBlanks, 0, 6},
      {u"4103", u"0100", "", "40 40", kBlanks, 0, 2},
      {u"1100", u"4103", "41", "41 00 |512 at 1", kBlanks, 0, 5},
      {u"4103", u"1100", "41 00 20 00 20 00", "41", kTruncating, 0, 1},
      {u"4103", u"1100", "41 00 20 00 42 00", "41 |32 at 2", kTruncating, 0, 1},
      {u"8000", u"4103", "88", "23 00", {MISS_SUBSTITUTE, BROKEN_LIKE_MISS, FILL_BLANKS}, 1, 6},
      // Equal pages never look up their blanks.
      {u"1100", u"1100", "41", "41", kBlanks, 0, 3},
      {u"1100", u"1100", "41 20", "41 |32 at 1", kTruncating, 0, 1},
  });
}

// Its remaining bytes would otherwise start the next piece, and shift all that follows.
TEST(Conversion, ACutCharacterWaitsForTheNextPieceEvenWhenItIsInvalid) {
  constexpr Policies kInPieces = {MISS_SUBSTITUTE, BROKEN_RESTARTABLE};
  expect_conversions({
      {u"4104", u"1100", "00 00 00 41 FF 00", "41 |512 at 4", kInPieces},
      {u"8100", u"1100", "41 FD", "41 |512 at 1", kInPieces},
  });
}

TEST(Conversion, HostileInputStaysInsideTablesAndBuffers) {
  expect_conversions({
      {u"4105", u"1100", "FF FF FF FF", "|2048 at 0"},
      {u"4105", u"1100", "FF FF FF FF 41 00 00 00", "23 41", kSubstituting, 1},
      {u"4104", u"1100", "FF", "23", kSubstituting, 1},
      {u"4104", u"1100", "FF", "FF", kCopying, 1},
      {u"8401", u"4103", "95 32 82 36", "40 D8 00 DC"},
      {u"8401", u"4103", "95 32 82 41", "|2048 at 0"},
      {u"8401", u"4103", "E3 32 9A 36", "|2048 at 0"},  // one behind U+10FFFF
      {u"8401", u"4103", "95 32 82", "|512 at 0"},
      {u"4103", u"8401", "3D D8 00 DE", "94 39 FC 36"},
      {u"4103", u"8401", "3D D8 41 00", "23 41", kSubstituting, 1},
  });
}

TEST(Conversion, FromUtf16) {
  constexpr Policies kNoControls = {.miss = MISS_SUBSTITUTE, .controls = CONTROLS_ILLEGAL};
  expect_conversions({
      {u"4102", u"4104", "D8 3D DE 00", "00 01 F6 00"},
      {u"4103", u"8000", "41 00 9C 4E", "41 88 9F"},
      {u"4103", u"8000", "41 00 9C 4E", "41 |32 at 2", {}, 0, 2},
      {u"4102", u"1100", "D8 3D 00 41", "23 41", kSubstituting, 1},
      {u"4102", u"1100", "00 41 D8 3D", "41 |512 at 2"},
      {u"4103", u"1100", "41 00 42", "41 |512 at 2"},
      {u"4103", u"1100", "AC 20", "|2048 at 0", kCopying},
      {u"4103", u"1100", "09 00 41 00", "23 41", kNoControls, 1},
      {u"4103", u"1100", "09 00", "09", kOwn},
      {u"4000", u"4110", "00 20 00 41", "20 41"},
  });
}

TEST(Conversion, IconsAreOneCharacter) {
  constexpr Policies kOwnSubstituting = {.miss = MISS_SUBSTITUTE, .own = OWN_CHARACTERS_TRY};
  expect_conversions({
      {u"4102", u"4105", "F8 FD 00 41 00 42", "FD F8 00 00 41 00 00 00 42 00 00 00", kOwn},
      {u"4102", u"1100", "F8 FD 00 41 00 42", "23", kOwnSubstituting, 1},
      {u"4110", u"1100", "EF A3 BD 41 42 43", "23 43", kOwnSubstituting, 1},
      // No identifier: the intro stands alone.
      {u"4102", u"1100", "F8 FD 00 2D 00 42", "23 2D 42", kOwnSubstituting, 1},
      {u"4110", u"1100", "EF A3 BD 2D 42", "23 2D 42", kOwnSubstituting, 1},
      {u"4102", u"1100", "F8 FD 4E 41 00 42", "23 23 42", kOwnSubstituting, 2},
      {u"4102", u"1100", "F8 FD 00 2D", "23 2D", kOwnSubstituting, 1},
      {u"4102", u"1100", "F8 FD 00 41", "|512 at 0", kOwn},
  });
}

TEST(Conversion, BetweenTheUnicodeForms) {
  expect_conversions({
      {u"4103", u"4110", "E4 00 3D D8 00 DE", "C3 A4 F0 9F 98 80"},
      {u"4102", u"4110", "00 E4 D8 3D DE 00", "C3 A4 F0 9F 98 80"},
      {u"4101", u"4110", "3D D8", "ED A0 BD"},
      {u"4100", u"4110", "00 E4 00", "C3 A4 |512 at 2"},
      {u"4104", u"4110", "00 01 F6 00", "F0 9F 98 80"},
      {u"4105", u"4110", "00 F6 01 00", "F0 9F 98 80"},
      {u"4110", u"4103", "F0 9F 98 80", "3D D8 00 DE"},
      {u"4110", u"4102", "F0 9F 98 80", "D8 3D DE 00"},
      {u"4110", u"4104", "C3 A4", "00 00 00 E4"},
      {u"4110", u"4105", "C3 A4 41", "E4 00 00 00 |32 at 2", {}, 0, 7},
      {u"4110", u"4100", "F0 9F 98 80", "|2048 at 0"},
      {u"4110", u"4101", "80 41", "23 00 41 00", kSubstituting, 1},
      {u"4103", u"4110", "00 DE 41 00", "23 41", kSubstituting, 1},
      {u"4103", u"4110", "07 00", "|2048 at 0", {.controls = CONTROLS_ILLEGAL}},
      {u"4103", u"4102", "01 02 03 04 05", "02 01 04 03 |512 at 4"},
      {u"4104", u"4105", "01 02 03 04 05 06 07 08", "04 03 02 01 |32 at 4", {}, 0, 7},
  });
  rscpCObj_t obj = active_converter(u"4110", u"4103");
  rscpCSetSubst(&obj, 0x1F600);
  EXPECT_EQ(converted(obj, "80 41"), "3D D8 00 DE 41 00");
}

TEST(Conversion, ShiftStates) {
  expect_conversions({
      {u"4103", u"8200", "41 00 9C 4E 9C 4E 42 00", "41 1B 24 42 30 21 30 21 1B 28 4A 42"},
      {u"4103", u"8200", "9C 4E 9C 4E", "1B 24 42 30 21 1B 28 4A |32 at 2", {}, 0, 9},
      {u"8200", u"4103", "1B 24 42 30 21 1B 28 4A 41", "9C 4E 41 00"},
      {u"8200", u"4103", "1B 24 42 77 28 30 21 1B 28 4A", "23 00 9C 4E", kSubstituting, 1},
  });
  rscpCObj_t forgetful = active_converter(u"8200", u"4103");
  EXPECT_EQ(converted(forgetful, "1B 24 42"), "");
  EXPECT_EQ(converted(forgetful, "30 21"), "30 00 21 00");

  rscpCObj_t restartable = active_converter(u"8200", u"4103", {.broken = BROKEN_RESTARTABLE});
  EXPECT_EQ(converted(restartable, "1B 24 42 30"), "|512 at 3");
  TestHost::reorganise();
  active_converter(u"8210", u"4103");  // takes the number that the pair had
  EXPECT_EQ(converted(restartable, "30 21"), "9C 4E");
}

TEST(Conversion, JapaneseByArithmetic) {
  expect_conversions({
      {u"8000", u"8100", "41 88 9F EA A4", "41 B0 A1 F4 A6"},
      {u"8000", u"8100", "88 9F 88 9F", "B0 A1 |32 at 2", {}, 0, 3},
      {u"8000", u"8100", "41 88", "41 |512 at 1"},
      {u"8000", u"8200", "88 9F 88 A0 41", "1B 24 42 30 21 30 22 1B 28 4A 41"},
      {u"8000", u"8200", "88 9F 88 A0", "1B 24 42 30 21 1B 28 4A |32 at 2", {}, 0, 9},
      {u"8000", u"8210", "41 88 9F", "41 1C 26 30 21 1C 2E"},
      {u"6300", u"8100", "88 9F 41", "B0 A1 41"},
      {u"8100", u"8200", "B0 A1 B0 A2", "1B 24 42 30 21 30 22 1B 28 4A"},
      {u"8100", u"8210", "B0 A1", "1C 26 30 21 1C 2E"},
      {u"8200", u"8000", "1B 24 42 30 21 1B 28 42 41", "88 9F 41"},
      {u"8200", u"8000", "1B 24 42 30 21 1B 28 4A", "88 9F", {}, 0, 2},
      {u"8200", u"8000", "1B 24 42 30 21 30 22 1B 28 4A", "88 9F |32 at 5", {}, 0, 3},
      {u"8200", u"8000", "1B 24 42 30 21 30", "88 9F |512 at 5"},
      {u"8210", u"8000", "1C 26 30 21 1C 2E 41", "88 9F 41"},
      {u"8200", u"6300", "1B 24 42 74 26 1B 28 4A", "23", kSubstituting, 1},  // beyond level 1
      {u"8400", u"8100", "D6 D0 41", "D6 D0 41", kCopying},                   // both bytes
  });
}

TEST(Conversion, DevicesAndBytesThatPassThrough) {
  constexpr Policies kArithmetic = {.method = VEMCCM_mbconv_tab};
  constexpr Policies kNumbers = {.miss = MISS_SUBSTITUTE, .method = VEMCCM_mbget_tab};
  expect_conversions({
      {u"8000", u"4010", "88 9F", "5E 4A 38 38 39 46", kArithmetic},
      {u"8000", u"4011", "88 9F", "5F D1 F8 F8 F9 C6", kArithmetic},
      {u"6200", u"4010", "A4 40", "5E 4D 41 34 34 30", {.language = u'M'}},
      {u"4010", u"8000", "40 30 30 33 32 23 30 36 35", "20 41", kNumbers},
      {u"4011", u"8000", "5F D1 F8 F2 C1 F0", "82 A0", kNumbers},
      {u"4010", u"8100", "5E 4A 38 32 41 30 41", "23 41", kNumbers, 1},
      {u"4010", u"8000", "23 30 78 35", "23 30 78 35", kNumbers, 1},
      {u"4010", u"8000", "40 30", "|512 at 0", kNumbers},
      {u"4102", u"4104", "D8 3D DE 00 DE 00", "00 01 F6 00 |512 at 4", kNumbers},
      {u"4103", u"1100", "41 00", "|1 at 0", kNumbers},  // a kind that it does not know
      {u"8000", u"4000", "41 88 9F", "00 41 88 9F"},
      {u"8100", u"1100", "FE FE 41", "FE FE 41", kSubstituting, 1},
      {u"8100", u"1100", "FE FE", "|32 at 0", kSubstituting, 0, 1},
  });
}

TEST(Conversion, LongTextsAgreeWithSingleCharacters) {
  for (const VEM_UC* page : {u"1100", u"1160", u"1500", u"0100"}) {
    for (const VEM_UC* form : {u"4103", u"4102"}) {
      rscpCObj_t widening = active_converter(page, form, kSubstituting);
      rscpCObj_t narrowing = active_converter(form, page, kSubstituting);
      for (const u32 length : {8, 20, 33, 300}) {
        for (u32 start = 0; start < 256; start += 23) {
          std::string text, wide, narrow;
          for (u32 i = 0; i < length; i++) {
            const auto byte = static_cast<u8>(start + i);
            const std::string one = hex_of_bytes(&byte, &byte + 1);
            const std::string unit = converted(widening, one, 2);
            const char* const gap = i == 0 ? "" : " ";
            text += gap + one;
            wide += gap + unit;
            narrow += gap + converted(narrowing, unit, 1);
          }
          ASSERT_EQ(converted(widening, text, 2 * length), wide);
          ASSERT_EQ(converted(narrowing, wide, length), narrow);
        }
      }
    }
  }
}

TEST(Conversion, InPlaceUpToItsLimit) {
  const TestHost host;
  alignas(4) u8 buffer[4000];
  const auto convert = [&](rscpCObj_t obj, int to, int room, int from, int length) {
    std::fill_n(buffer + from, length, 'A');
    u8* out = buffer + to;
    const u8* in = buffer + from;
    const u32 result = rscpCConvert(&obj, &out, out + room, &in, in + length);
    return std::vector<long>{result, in - buffer - from, out - buffer - to, buffer[to]};
  };
  const rscpCObj_t to_ebcdic = active_converter(u"1100", u"0100");
  EXPECT_EQ(convert(to_ebcdic, 0, 600, 0, 512), (std::vector<long>{0, 512, 512, 0xC1}));
  EXPECT_EQ(convert(to_ebcdic, 0, 600, 0, 513), (std::vector<long>{16, 0, 0, 'A'}));
}

TEST(Conversion, AtOddAddressesAsAtEvenOnes) {
  const TestHost host;
  // Of the result, the bytes consumed, and those produced, with the input and the output that far
  // behind an aligned address.
  const auto convert = [](rscpCObj_t obj, std::string_view text, std::size_t room,
                          std::size_t shift) {
    alignas(4) static u8 input[20'000], output[20'000];
    std::ranges::copy(text, input + shift);
    const u8* in = input + shift;
    u8* out = output + shift;
    const u32 result = rscpCConvert(&obj, &out, out + room, &in, in + text.size());
    return std::tuple(result, in - input - shift, std::string(output + shift, out));
  };
  std::string text;  // with characters of two units at every place where a piece may end
  for (int i = 0; i < 700; ++i) text += i % 7 == 0 ? "a" : i % 11 == 0 ? "\u00E4" : "\U0001F600";
  for (const VEM_UC* const page : {u"4102", u"4103", u"4104", u"4105"}) {
    const rscpCObj_t from_utf8 = active_converter(u"4110", page);
    const rscpCObj_t to_utf8 = active_converter(page, u"4110");
    const std::string wide = std::get<2>(convert(from_utf8, text, 20'000 - 4, 0));
    ASSERT_EQ(std::get<2>(convert(to_utf8, wide, 20'000 - 4, 0)), text);
    for (const std::size_t room : {7, 1023, 1024, 1025, 2049, 19'996}) {
      for (const std::size_t cut : {0, 1, 2, 3}) {
        const std::string_view bytes(text.data(), text.size() - cut);
        const std::string_view units(wide.data(), wide.size() - cut);
        EXPECT_EQ(convert(from_utf8, bytes, room, 1), convert(from_utf8, bytes, room, 0));
        EXPECT_EQ(convert(to_utf8, units, room, 1), convert(to_utf8, units, room, 0));
      }
    }
  }
}

// As when a conversion in place goes on after a stop.
TEST(Conversion, TheOutputMayFollowTheInputThroughOneBuffer) {
  rscpCObj_t obj = active_converter(u"4103", u"1100", kSubstituting);
  for (const auto& [text, expected] : {std::pair{u"-abcdefghi", "abcdefghi"},
                                       std::pair{u"-abcdefgh\u6771jklmnop", "abcdefgh#jklmnop"}}) {
    std::u16string buffer = text;
    u8* const start = reinterpret_cast<u8*>(buffer.data());
    u8* const end = start + 2 * buffer.size();
    u8* out = start;
    const u8* in = start + 2;
    EXPECT_EQ(rscpCConvert(&obj, &out, end, &in, end), 0u);
    EXPECT_EQ(std::string(start, out), expected);
  }
}

TEST(Conversion, ReportsShowTheCharacterUnlessItIsSecret) {
  const auto parameters = [] {
    const rscpErrEntry_t& entry = *newest_error(rscpges_get_error_stack());
    return std::string(entry.parameter1, entry.parameter1 + entry.parameter1_length) + "," +
           std::string(entry.parameter2, entry.parameter2 + entry.parameter2_length);
  };
  rscpCObj_t by_tables = active_converter(u"8000", u"1100");
  rscpCObj_t by_encoder = active_converter(u"4103", u"1100");
  converted(by_tables, "88 9F");
  EXPECT_EQ(parameters(), "len=2,data=889f,&8000&1100&");
  converted(by_encoder, "AC 20");
  EXPECT_EQ(parameters(), "1100,&000020ac&");

  const SecretConversion secret;
  converted(by_tables, "88 9F");
  EXPECT_EQ(parameters(), "len=2,&8000&1100&");
  converted(by_tables, "41 88");
  EXPECT_EQ(parameters(), "len=1,&1&8000&1100&");
  converted(by_encoder, "AC 20");
  EXPECT_EQ(parameters(), "1100,");
}

TEST(Conversion, ADroppedCharacterFollowsItsPolicyInBothKindsOfEntry) {
  const TestHost host;
  const struct {
    u32 drop, miss;
    const char* expected;
  } cases[] = {
      {DROP_STOP, MISS_SUBSTITUTE, "|2048 at 0"}, {DROP_LIKE_MISS, MISS_STOP, "|2048 at 0"},
      {DROP_LIKE_MISS, MISS_SUBSTITUTE, "23 41"}, {DROP_REMOVE, MISS_STOP, "41"},
      {DROP_BLANK, MISS_STOP, "20 41"},
  };
  for (const auto& [drop, miss, expected] : cases) {
    for (const VEM_UC* from : {u"4103", u"4101"}) {
      rscpCObj_t obj = active_converter(from, u"1100", {miss});
      rscpCSetDrop(&obj, drop);
      T2Entry* const root = host.image().t2(obj.out_no);
      root[0x2000 / 128] = T2Entry::by_rule(kRuleDrop, 0);
      host.image().t3(root[1].table())[0xAD % 128] = T3Entry::by_rule(kRuleDrop, 0);
      EXPECT_EQ(converted(obj, "0B 20 41 00"), expected);
      EXPECT_EQ(converted(obj, "AD 00 41 00"), expected);
    }
  }
}

TEST(Conversion, ObeysWhatTheEntriesOfATableSay) {
  const TestHost host;
  rscpCObj_t obj = active_converter(u"8000", u"1100");
  CacheImage& image = host.image();
  T1Entry* const first = image.t1(obj.in_no);
  first['A'] = T1Entry::code(u'Z', 3);
  EXPECT_EQ(converted(obj, "41 01 02 42"), "5A 42");
  EXPECT_EQ(converted(obj, "42 41 01"), "42 |512 at 1");
  first['C'] = T1Entry::link(obj.in_no);
  EXPECT_EQ(converted(obj, "43 42"), "42");
  first['D'] = T1Entry::by_rule(99, 0, 0);
  EXPECT_EQ(converted(obj, "42 44"), "42 |1 at 1");

  std::ranges::copy(std::string_view("hello"), image.at(image.first_t7 - 5));
  image.t3(image.t2(obj.out_no)[0].table())['E'] = T3Entry::code_at(5, image.first_t7 - 5);
  EXPECT_EQ(converted(obj, "45 45", 9), "68 65 6C 6C 6F |32 at 1");

  image.t1(first[0x88].table())[kT1EndOfInput] = T1Entry::code(u'Y');
  EXPECT_EQ(converted(obj, "88"), "|512 at 0");
  obj.broken = BROKEN_LIKE_MISS;
  EXPECT_EQ(converted(obj, "88"), "59");
  EXPECT_EQ(obj.noof_subst, 0u);
}

TEST(Conversion, ASubstitutedControlCodeKeepsItsWidthInInputBlanks) {
  rscpCObj_t obj =
      active_converter(u"4103", u"1100", {.miss = MISS_SUBSTITUTE, .controls = CONTROLS_ILLEGAL});
  obj.in_space.length = 1;
  EXPECT_EQ(converted(obj, "09 00"), "23 20");
  EXPECT_EQ(converted(obj, "09 00", 1), "|32 at 0");
  obj.in_space.length = 0;
  EXPECT_EQ(converted(obj, "09 00"), "23");
}

TEST(Conversion, PairsOfTheMixedKindsAndTheirRemarks) {
  constexpr Policies kArithmetic = {.method = VEMCCM_mbconv_tab};
  constexpr Policies kNumbers = {.method = VEMCCM_mbget_tab};
  expect_conversions({
      {u"6300", u"8200", "88 9F 88 A0", "1B 24 42 30 21 30 22 1B 28 4A"},
      {u"6230", u"8300", "A4 40", "A4 40", kArithmetic},
      {u"6230",
       u"8000",
       "88 9F A4 40",
       "88 9F 23 40",
       {.miss = MISS_SUBSTITUTE, .method = VEMCCM_mbconv_tab},
       1},
      {u"8100", u"6300", "B0 A1", "88 9F", kArithmetic},
      {u"8100", u"8000", "8E B1 B0 A1", "B1 88 9F", kArithmetic},
      {u"8500", u"4010", "B0 A1", "5E 4B 42 30 41 31", kArithmetic},
      {u"8500", u"4010", "B0 A1", "|32 at 0", kArithmetic, 0, 5},
      {u"4010", u"8000", "5E 4A 38", "|512 at 0", kArithmetic},
      {u"8000", u"1100", "82 20", "|2048 at 0", kNumbers},
  });
  rscpCObj_t jis = active_converter(u"8200", u"8500", {.method = VEMCCM_mbconv_2022tab});
  EXPECT_EQ(converted(jis, "41"), "41");
  EXPECT_EQ(TestHost::last_error(), "from JIS to non SJIS (not impl)");
}

TEST(Conversion, APairMayStandForTheInternalCharacterOfItsNumber) {
  const TestHost host;
  for (const VEM_UC* from : {u"8000", u"6300", u"6230", u"8400"}) {
    rscpCObj_t obj = active_converter(from, u"4102", {.method = VEMCCM_mbget_tab});
    // The catalogue's own map ends below the pairs: a longer one in the free space.
    CacheImage& image = host.image();
    image.tcp01_mappings = 0xFFFF;
    image.tcp01_offset = image.first_t2 - 3 * 0x10000;
    std::copy_n("\x00\x30\x42", 3, image.at(image.tcp01_offset + 3 * 0x82A0));
    EXPECT_EQ(converted(obj, "41 82 A0 82 A1"), "00 41 30 42 |2048 at 3");
    host.reset_cache();
  }

  rscpCObj_t chinese = active_converter(u"8400", u"4102", {.method = VEMCCM_mbget_tab});
  chinese.langu_dep_in_major = NLS_shiftJIS;  // where A4 leads no pair
  EXPECT_EQ(converted(chinese, "A4 40"), "|2048 at 0");
  EXPECT_EQ(host.last_error(), "character not convertable");
}

TEST(Conversion, CountsItsBytesButNotTheFill) {
  rscpCObj_t obj = active_converter(u"1100", u"4103", {.fill = FILL_ZEROS});
  const ConverterThreadRecord before = *rscptd_thread_data();
  converted(obj, "41 42");
  EXPECT_EQ(rscptd_thread_data()->input_bytes - before.input_bytes, 2u);
  EXPECT_EQ(rscptd_thread_data()->output_bytes - before.output_bytes, 4u);
}

}  // namespace conversion_test
