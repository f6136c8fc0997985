#include "text/utf8_strings_and_fields.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <string>
#include <thread>

#include "platform/failing_allocations.h"

namespace utf8_strings_and_fields_test {

TEST(Utf8Strings, ToUtf8) {
  const struct {
    std::u16string source;
    i32 size;
    i32 result;
    std::string text;
  } cases[] = {
      {u"\u00E4\u00E4", 5, 0, "\xC3\xA4\xC3\xA4"},
      {u"\u00E4\u00E4", 4, 32, "\xC3\xA4"},
      {u"ab\xDE00z", 9, 2048, "ab"},
      {u"ab\xD83D", 9, 512, "ab"},
      {u"a", 1, 32, ""},
  };
  for (const auto& c : cases) {
    for (const auto convert : {Utf8FromU16Str, Utf8FromU16StrTmp}) {
      std::string output(10, '-');
      u32 written = 99;
      EXPECT_EQ(convert(output.data(), c.size, &written, c.source.c_str()), c.result);
      EXPECT_EQ(output.c_str(), c.text);
      EXPECT_EQ(written, c.text.size());
      EXPECT_EQ(output.find_first_not_of('-', c.text.size() + 1), std::string::npos);
    }
  }
}

TEST(Utf8Strings, FromUtf8) {
  const struct {
    std::string source;
    i32 size;
    i32 result;
    std::u16string text;
  } cases[] = {
      {"A\x80"
       "B",
       9, 0,
       u"A\xFFFD"
       u"B"},
      {"A\xFF"
       "B",
       9, 512, u"A"},  // announces a form of six bytes
      {"A\xF0\x9F\x98\x80", 3, 32, u"A"},
  };
  for (const auto& c : cases) {
    for (const auto convert : {U16FromUtf8Str, U16FromUtf8StrTmp}) {
      std::u16string output(10, u'-');
      u32 written = 99;
      EXPECT_EQ(convert(output.data(), c.size, &written, c.source.c_str()), c.result);
      EXPECT_EQ(output.c_str(), c.text);
      EXPECT_EQ(written, c.text.size());
      EXPECT_EQ(output.find_first_not_of(u'-', c.text.size() + 1), std::u16string::npos);
    }
  }
}

TEST(Utf8Strings, MayBeConvertedOverTheirSource) {
  // Three bytes a unit: written at once, they would run into the units still to be read.
  VEM_UC units[16] = u"\u20AC\u20AD\u20AE\u20AF";
  char* const bytes = reinterpret_cast<char*>(units);
  EXPECT_EQ(Utf8FromU16StrTmp(bytes, sizeof units, nullptr, units), 0);
  EXPECT_STREQ(bytes, "\u20AC\u20AD\u20AE\u20AF");
  EXPECT_EQ(U16FromUtf8StrTmp(units, 16, nullptr, bytes), 0);
  EXPECT_EQ(std::u16string(units), u"\u20AC\u20AD\u20AE\u20AF");
}

TEST(Utf8Strings, WithoutRoomNothingIsWritten) {
  char output = '-';
  u32 written = 99;
  for (const i32 size : {0, -5}) {
    EXPECT_EQ(Utf8FromU16Str(&output, size, &written, u"a"), 32);
    EXPECT_EQ(Utf8FromU16StrTmp(&output, size, nullptr, u"a"), 32);
    EXPECT_EQ(Utf8FromU16N(&output, size, &written, u"a", 1), 32);
    EXPECT_EQ(written, 0u);
    EXPECT_EQ(output, '-');
  }
}

TEST(Utf8Strings, CountedTextHasNoTerminator) {
  char bytes[] = "------";
  VEM_UC units[] = u"------";
  u32 written = 0;
  EXPECT_EQ(rscpe8_u16_to_utf8(bytes, 3, &written, u"a\u00E4z", 2), 0);
  EXPECT_STREQ(bytes, "a\xC3\xA4---");
  EXPECT_EQ(written, 3u);
  EXPECT_EQ(rscpe8_utf8_to_u16(units, 2, &written, "a\xFFz", 2), 512);
  EXPECT_EQ(std::u16string(units), u"a-----");
  EXPECT_EQ(written, 1u);
}

TEST(Utf8Fields, AreFilledWithBlanks) {
  u8 bytes[6];
  u8* byte = bytes;
  const VEM_UC* in = u"AB\u00E4";
  EXPECT_EQ(rscpuc3_u2c_pad(&byte, bytes + 6, &in, in + 3), 0);
  EXPECT_EQ(std::string(bytes, bytes + 6), "AB\xC3\xA4  ");
  EXPECT_EQ(byte, bytes + 6);

  VEM_UC units[4];
  VEM_UC* unit = units;
  const u8* source = bytes + 2;
  EXPECT_EQ(rscpuc3_c2u_pad(&unit, units + 4, &source, bytes + 4), 0);
  EXPECT_EQ(std::u16string(units, 4), u"\u00E4   ");
  EXPECT_EQ(unit, units + 4);

  // A character that does not fit gives way to blanks.
  byte = bytes;
  in = u"A\u20AC";
  EXPECT_EQ(rscpuc3_u2c_pad(&byte, bytes + 3, &in, in + 2), 32);
  EXPECT_EQ(std::string(bytes, bytes + 3), "A  ");
}

TEST(Utf8Fields, PlainAndCheckedCopies) {
  const VEM_UC* const source = u"ab\xDE00yz";
  const VEM_UC* in = source;
  VEM_UC target[5];
  VEM_UC* out = target;
  EXPECT_EQ(rscpuc3_u2u(nullptr, &out, target + 3, &in, source + 5), 32);
  EXPECT_EQ(in, source + 3);
  EXPECT_EQ(rscpuc3_u2u(nullptr, &out, target + 5, &in, source + 5), 0);
  EXPECT_EQ(std::u16string(target, 5), source);

  in = source;
  out = target;
  rscpuc3_u2u_check(nullptr, &out, target + 5, &in, source + 5);
  EXPECT_EQ(std::u16string(target, 5), u"ab#yz");
}

TEST(Utf16CodePages, BringTextIntoNativeOrder) {
  const struct {
    std::u16string codepage;
    i32 result;
    std::u16string text;  // of u"\x4100\x0042"
  } cases[] = {
      {u"4103", 0, u"\x4100\x0042"},
      {u"4101", 0, u"\x4100\x0042"},
      {u"4102", 0, u"\x0041\x4200"},
      {u"4100", 0, u"\x0041\x4200"},
      {u"1100", 512, u"\x4100\x0042"},
      {u"\x3100\x3100\x3000\x3000", 512, u"\x0041\x4200"},  // "1100" in the other order
      {u"\x3400\x3100\x3000\x3200", 0, u"\x0041\x4200"},
      {u"ABCD", 128, u"\x4100\x0042"},
  };
  for (const auto& c : cases) {
    std::u16string text = u"\x4100\x0042";
    EXPECT_EQ(rscpCheckUtf16Cp(c.codepage.data(), text.data(), 2), c.result);
    EXPECT_EQ(text, c.text);
  }
}

TEST(Positions, TheStrictEntryStopsAtInvalidInput) {
  const u8 bytes[] = {0xC3, 0xA4, 0x80, 'B'};
  const u8* source = bytes;
  VEM_UC units[4];
  VEM_UC* target = units;
  rscpuc3_c2u_strict(nullptr, &target, std::end(units), &source, std::end(bytes));
  EXPECT_EQ(std::u16string(units, target), u"\u00E4");
  EXPECT_EQ(source, bytes + 2);
}

TEST(Positions, TheOtherEntriesReplaceInvalidBytesAndStopAtLoneSurrogates) {
  for (const auto widen : {rscpUtf8ToU16Pos, rscpuc3_c2u}) {
    const u8 bytes[] = {0xC3, 0xA4, 0x80};
    const u8* source = bytes;
    VEM_UC units[4];
    VEM_UC* target = units;
    EXPECT_EQ(widen(nullptr, &target, std::end(units), &source, std::end(bytes)), 0);
    EXPECT_EQ(std::u16string(units, target), u"\u00E4\uFFFD");
  }
  for (const auto narrow : {rscpU16ToUtf8Pos, rscpuc3_u2c}) {
    const VEM_UC* source = u"\u00E4\xDE00";
    u8 bytes[6];
    u8* target = bytes;
    EXPECT_EQ(narrow(nullptr, &target, std::end(bytes), &source, source + 2), 2048);
    EXPECT_EQ(std::string(bytes, target), "\xC3\xA4");
  }
}

TEST(Units, AreCopiedAndSwapped) {
  VEM_UC units[] = u"-----";
  rscpStrCpyU16(units, u"abc");
  rscpMemCpyU16(units, u"XY", 1);
  rscpMemCpyU16(units, u"Z", -1);
  rscpSwapCpyU16Safe(units + 1, units + 1, 1);
  EXPECT_EQ(std::u16string(units), u"X\u6200c");
}

TEST(ScratchBuffers, EndTheProcessWithoutMemory) {
  EXPECT_DEATH(
      {
        rscpTmpBuf(1);
        const FailingAllocation failing(1);
        rscpTmpBuf(100);
      },
      "a text conversion cannot go on");
}

TEST(ScratchBuffers, BelongToTheirThreadAndReturnAfter40Requests) {
  std::set<void*> buffers;
  const auto take_all = [&] {
    for (int i = 0; i < 40; i++) {
      void* const buffer = rscpTmpBuf(100);
      std::memset(buffer, i, 100);
      buffers.insert(buffer);
    }
  };
  void* const first = rscpTmpBuf(100);
  for (int i = 1; i < 40; i++) rscpTmpBuf(100);
  EXPECT_EQ(rscpTmpBuf(50), first);
  for (int i = 1; i < 40; i++) rscpTmpBuf(100);
  take_all();
  EXPECT_EQ(buffers.size(), 40u);
  std::thread(take_all).join();
  EXPECT_EQ(buffers.size(), 80u);
}

}  // namespace utf8_strings_and_fields_test
