#include "text/ascii_and_ebcdic.h"

#include <gtest/gtest.h>

#include <string>

namespace ascii_and_ebcdic_test {

TEST(Ascii, WidensEveryByteAndNarrowsAscii) {
  VEM_UC units[8] = {};
  rscpb7_str_to_u16(units, "a\xE4");
  EXPECT_EQ(std::u16string(units), u"a\u00E4");
  char bytes[8];
  rscpb7_u16_str_to_bytes(bytes, u"a\u00E4\u0161z");  // U+0161 ends in 'a'
  EXPECT_STREQ(bytes, "a##z");

  EXPECT_EQ(rscpa7_strn_to_u16(units, "xy", 2), 2);
  EXPECT_EQ(std::u16string(units), u"xy");
  units[2] = u'-';
  EXPECT_EQ(rscpa7_strn_to_u16(units, "xy", 5), 2);
  EXPECT_EQ(std::u16string(units), u"xy");
  EXPECT_EQ(rscpa7_strn_to_u16(units, "xy", -1), 0);
  rscpa7_str_to_u16(units, "\xFFyz");
  rscpa7_bytes_to_u16(units + 1, "\x80-", 1);
  EXPECT_EQ(std::u16string(units), u"\u00FF\u0080z");
}

TEST(Ascii, ReplacementMustBeAsciiItself) {
  char bytes[8] = {};
  rscpa7_u16_str_to_bytes(bytes, u"a\u00E4", u'?');
  EXPECT_STREQ(bytes, "a?");
  rscpa7_u16_to_bytes_repl(bytes, u"\u00E4b", 2, 0xE4);
  EXPECT_STREQ(bytes, "#b");
}

TEST(Ascii, CheckedFormsStopAtTheFirstOtherUnit) {
  char bytes[] = "-----";
  EXPECT_EQ(rscpa7_u16_to_bytes_chk(bytes, u"a\u00E4b", 3), 1);
  EXPECT_STREQ(bytes, "a----");
  EXPECT_EQ(rscpa7_u16_str_to_bytes_chk(bytes, u"xy\u0080"), 1);
  EXPECT_STREQ(bytes, "xy");
  EXPECT_EQ(rscpa7_u16_str_to_bytes_chk(bytes, u"xyz"), 0);
  EXPECT_STREQ(bytes, "xyz");
}

TEST(Ascii, SingleCharactersAreCounted) {
  rscpa7_reset_count();
  EXPECT_EQ(rscpa7_u16_to_byte(0x100), '#');
  EXPECT_EQ(rscpa7_byte_to_byte(0x80), '#');
  EXPECT_EQ(rscpa7_byte_to_byte('a'), 'a');
  char byte;
  rscpa7_u16_to_bytes(&byte, u"\u0100", 1);
  EXPECT_EQ(rscpa7_get_count(), 2u);
}

TEST(Ebcdic, TablesAreInverseExceptForBlanks) {
  int blanks = 0;
  for (int byte = 0; byte < 256; byte++) {
    const VEM_UC unit = rscpc4_byte_to_u16(static_cast<u8>(byte));
    EXPECT_EQ(rscpc4_byte_defined(static_cast<u8>(byte)), byte != 0);
    if (unit == u' ') {
      blanks++;
    } else {
      EXPECT_EQ(rscpc4_u16_to_byte(unit), byte);
    }
  }
  EXPECT_EQ(blanks, 37);
  const struct {
    u8 ebcdic;
    VEM_UC unit;
  } cases[] = {{0x81, u'a'}, {0xC1, u'A'}, {0xF0, u'0'}, {0x4A, u'['}, {0x5A, u']'},
               {0x5B, u'$'}, {0x5F, u'^'}, {0x25, 0x0A}, {0x40, u' '}, {0x7B, u'#'}};
  for (const auto& c : cases) {
    EXPECT_EQ(rscpc4_byte_to_u16(c.ebcdic), c.unit);
    EXPECT_EQ(rscpc4_u16_to_byte(c.unit), c.ebcdic);
  }
  EXPECT_EQ(rscpc4_byte_to_u16(0x20), u' ');
  EXPECT_EQ(rscpc4_u16_to_byte(0x85), 0x40);
  EXPECT_EQ(rscpc4_u16_to_byte(0x100), 0x7B);
}

TEST(Ebcdic, ReplacementsAndChecks) {
  char bytes[] = "-----";
  rscpc4_u16_str_to_bytes(bytes, u"A\u20AC", 0x100);
  EXPECT_STREQ(bytes, "\xC1\x7B");
  rscpc4_u16_to_bytes_repl(bytes, u"A\u20AC", 2, u'?');
  EXPECT_STREQ(bytes, "\xC1\x6F");
  EXPECT_EQ(rscpc4_u16_str_to_bytes_chk(bytes, u"A\u00E4\u20ACz"), 1);
  EXPECT_STREQ(bytes, "\xC1\x43");
  VEM_UC units[3];
  rscpc4_str_to_u16(units, bytes);
  EXPECT_EQ(std::u16string(units), u"A\u00E4");
  EXPECT_EQ(rscpc4_u16_to_bytes_chk(bytes, u"0\u0100", 2), 1);
  EXPECT_STREQ(bytes, "\xF0\x43");
  EXPECT_EQ(rscpc4_u16_to_bytes_chk(bytes, u"0\u0100", 1), 0);
}

TEST(Ebcdic, SingleCharactersAreCounted) {
  rscpc4_u16_to_byte(0x100);
  rscpc4_reset_count();
  EXPECT_EQ(rscpc4_ascii_to_ebcdic_byte('['), 0x4A);
  EXPECT_EQ(rscpc4_ascii_to_ebcdic_byte(0xE2), 0x7B);
  EXPECT_EQ(rscpc4_ebcdic_to_ascii_byte(0x4A), '[');
  EXPECT_EQ(rscpc4_ebcdic_to_ascii_byte(0x42), '#');
  EXPECT_EQ(rscpc4_get_count(), 2u);
}

TEST(Ebcdic, AsciiInPlace) {
  char text[] = "[a]\xE2";
  rscpc4_ascii_to_ebcdic(text, 4);
  EXPECT_STREQ(text, "\x4A\x81\x5A\x7B");
  text[3] = 0x42;  // U+00E2
  rscpc4_ebcdic_to_ascii(text, 4);
  EXPECT_STREQ(text, "[a]#");
}

}  // namespace ascii_and_ebcdic_test
