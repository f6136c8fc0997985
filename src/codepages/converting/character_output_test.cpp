#include "codepages/converting/character_output.h"

#include <bit>

#include "codepages/converting/output_codes.h"
#include "codepages/icon_characters.h"
#include "codepages/test_converter.h"
#include "codepages/test_host.h"

namespace character_output_test {

TEST(CharacterOutput, EncodesOneCharacterEvenForEqualPages) {
  rscpCObj_t obj = active_converter(u"8000", u"8000");
  const auto encoded = [&](u32 character, std::size_t room) {
    u8 buffer[8];
    u8* out = buffer;
    const u32 result = rscpCEncodeU4(&obj, &out, buffer + room, character);
    return std::to_string(result) + ":" + hex_of_bytes(buffer, out);
  };
  EXPECT_EQ(encoded(0x4E9C, 2), "0:88 9F");
  EXPECT_EQ(encoded(0x4E9C, 1), "32:");
  EXPECT_EQ(encoded(0x0E01, 2), "2048:");
  TestHost::reorganise();
  EXPECT_EQ(encoded(0x4E9C, 2), "0:88 9F");
  EXPECT_EQ(obj.method, VEMCCM_direct);

  rscpCSetSubst(&obj, 0x0E02);  // missing itself
  EXPECT_EQ(encoded(0x0E01, 2), "2048:");
  EXPECT_EQ(encoded(0xFFFFFFFF, 2), "2048:");
  EXPECT_EQ(obj.noof_subst, 1u);

  u8 code[2];
  u32 length = 2;
  EXPECT_EQ(rscpCEncodeVEMcharL(code, &length, 35, &obj), 0u);
  EXPECT_EQ(hex_of_bytes(code, code + length), "23");
  EXPECT_EQ(rscpCEncodeVEMcharL(code, &length, 2404, &obj), RSCPENOCONV);
}

TEST(CharacterOutput, FollowsTheRulesOfThePage) {
  const struct {
    const VEM_UC* page;
    u32 character;
    const char* code;
  } cases[] = {
      {u"4102", 0x10000, "D8 00 DC 00"}, {u"4103", 0x10FFFF, "FF DB FF DF"},
      {u"4105", 0x1F600, "00 F6 01 00"}, {u"4110", 0xE4, "C3 A4"},
      {u"4110", 0x20AC, "E2 82 AC"},     {u"4110", 0x1F600, "F0 9F 98 80"},
      {u"8401", 0x10000, "90 30 81 30"}, {u"4110", kFirstIcon, "EF A3 BD 30 30"},
  };
  for (const auto& [page, character, code] : cases) {
    rscpCObj_t obj = new_converter(u"1100", page, {.own = OWN_CHARACTERS_TRY});
    u8 buffer[8];
    u8* out = buffer;
    const std::size_t length = bytes_of_hex(code).size();
    EXPECT_EQ(rscpeu4__encode_u4(&obj, &out, buffer + length - 1, character), RSCPETOOLONG);
    EXPECT_EQ(rscpeu4__encode_u4(&obj, &out, buffer + length, character), 0u);
    EXPECT_EQ(hex_of_bytes(buffer, out), code);
  }
}

TEST(CharacterOutput, SaysWhatItLacks) {
  const TestHost host;
  rscpCObj_t obj = {};
  u8 buffer[4];
  u8* out = buffer;
  EXPECT_EQ(rscpCEncodeVEMchar(nullptr, &out, buffer + 4, 35), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "missing char code param");
  EXPECT_EQ(rscpCEncodeVEMchar(&obj, &out, buffer + 4, 35), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "CCC not proper initialized");
  obj = new_converter(u"1100", u"9999");
  EXPECT_EQ(rscppos__prepare_out_side(&obj), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "out character code \"9999\" unknown");
  EXPECT_EQ(rscpCDecodeU4(), RSCPEINTERN);
  EXPECT_EQ(host.last_error(), "Not implemented: \"rscpCDecodeU4\"");
}

TEST(CharacterOutput, DropsByPolicy) {
  const struct {
    u32 drop, miss, room, result;
    DropVerdict verdict;
    const char* written;
  } cases[] = {
      {DROP_STOP, MISS_SUBSTITUTE, 1, 0, kDropNotConvertible, ""},
      {DROP_LIKE_MISS, MISS_STOP, 1, 0, kDropNotConvertible, ""},
      {DROP_LIKE_MISS, MISS_SUBSTITUTE, 1, 0, kDropDone, "7B"},
      {DROP_LIKE_MISS, MISS_SUBSTITUTE, 0, 32, kDropFull, ""},
      {DROP_REMOVE, MISS_STOP, 0, 0, kDropDone, ""},
      {DROP_BLANK, MISS_STOP, 1, 0, kDropDone, "40"},
      {9, MISS_STOP, 1, 0, kDropFull, ""},
  };
  for (const auto& [drop, miss, room, result, expected, written] : cases) {
    rscpCObj_t obj = active_converter(u"1100", u"0100", {miss});
    rscpCSetDrop(&obj, drop);
    u8 buffer[1];
    u8* out = buffer;
    DropVerdict verdict;
    EXPECT_EQ(rscpodp__out_drop(&obj, &out, buffer + room, &verdict), result);
    EXPECT_EQ(verdict, expected);
    EXPECT_EQ(hex_of_bytes(buffer, out), written);
    EXPECT_EQ(obj.noof_subst, out - buffer);
  }
}

TEST(CharacterOutput, ARunOfOneSetHasOnePairOfShifts) {
  const TestHost host;
  const auto pair_of = [](const rscpCObj_t& obj) -> u32 {
    return std::countr_zero(u32{obj.iso2022.out_all_2022_used});
  };
  rscpCObj_t obj = active_converter(u"4103", u"8200");
  const u32 escapes = kRuleShiftedDouble + pair_of(obj);
  const u32 separators = kRuleShiftedSingle + pair_of(active_converter(u"4103", u"8210"));
  u8 text[32];
  u8* out = text;
  EXPECT_EQ(rscpo2d__out_2022_double(&obj, 0, text, &out, text + 8, escapes, 0x3021), 0u);
  EXPECT_EQ(rscpo2d__out_2022_double(&obj, 0, text, &out, text + 9, escapes, 0x3022), 32u);
  EXPECT_EQ(hex_of_bytes(text, out), "1B 24 42 30 21 1B 28 4A");
  EXPECT_EQ(rscpo2d__out_2022_double(&obj, 0, text, &out, text + 10, escapes, 0x3022), 0u);
  EXPECT_EQ(rscpo2s__out_2022_single(&obj, 0, text, &out, text + 32, separators, 0x31), 0u);
  EXPECT_EQ(hex_of_bytes(text, out), "1B 24 42 30 21 30 22 1C 26 31 1C 2E");

  u8* const next_text = out;
  EXPECT_EQ(rscpo2s__out_2022_single(&obj, 0, next_text, &out, text + 32, separators, 0x32), 0u);
  EXPECT_EQ(hex_of_bytes(next_text, out), "1C 26 32 1C 2E");
}

TEST(CharacterOutput, IconsInEveryFormOrNotAtAll) {
  const char* const codes[] = {"F8 FD 00 41 00 62", "FD F8 41 00 62 00", "EF A3 BD 41 62",
                               "00 00 F8 FD 00 00 00 41 00 00 00 62",
                               "FD F8 00 00 41 00 00 00 62 00 00 00"};
  const u32 icon = rscpicon_id_to_char('A', 'b');
  for (u32 rule = kRuleUIconh; const char* code : codes) {
    u8 buffer[12];
    u8* out = buffer;
    u8* const end = buffer + bytes_of_hex(code).size();
    bool full = false;
    rscpoic__out_icon_seq(icon, rule, 0, &out, end - 1, &full);
    EXPECT_TRUE(full);
    rscpoic__out_icon_seq(icon, rule++, 0, &out, end, &full);
    EXPECT_FALSE(full);
    EXPECT_EQ(hex_of_bytes(buffer, out), code);
  }
}

}  // namespace character_output_test
