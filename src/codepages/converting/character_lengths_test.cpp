#include "codepages/converting/character_lengths.h"

#include "codepages/test_converter.h"

namespace character_lengths_test {

TEST(CharacterLengths, ByKind) {
  const struct {
    u32 kind;
    const char* bytes;
    i32 length;
  } cases[] = {
      {NLS_not, "41", 0},
      {NLS_shiftJIS, "81", 2},
      {NLS_shiftJIS, "81 7F", 1},
      {NLS_shiftJIS, "E0 FF", 2},
      {NLS_shiftJIS_L1, "E0 40", 1},
      {NLS_corea, "90", 1},
      {NLS_corea, "90 41", 2},
      {NLS_tradiCh_sJIS_L1, "81 7F", 1},
      {NLS_tradiCh_sJIS_L1, "A0 7F", 2},
      {NLS_UTF_8, "80", 0},
      {NLS_UTF_8, "FC", 6},
      {NLS_UTF_8, "FE", 0},
      {NLS_UTF_16h, "D8", 4},
      {NLS_UTF_16l, "00 DC", 0},
      {NLS_UTF_16l, "D8", 2},
      {NLS_UTF_16h, "F8 FD 00 41 00 42", 6},
      {NLS_UTF_16h, "F8 FD 00 41", 2},
      {NLS_UTF_16l, "FC F8 00 25", 4},
      {NLS_18030_Ch, "81 30", 4},
      {NLS_18030_Ch, "81 30 41 30", 1},
      {NLS_KWE_E, "B5", 5},
  };
  for (const auto& [kind, hex, length] : cases) {
    const std::vector<u8> bytes = bytes_of_hex(hex);
    EXPECT_EQ(rscpcln__char_len_by_kind(bytes.data(), bytes.size(), kind), length) << hex;
  }
}

TEST(CharacterLengths, ByTheObjectsTables) {
  const struct {
    const VEM_UC* page;
    const char* bytes;
    u32 result;
    i32 length;
  } cases[] = {
      {u"1100", "E4 41", 0, 1},  // through a shortcut
      {u"8000", "88 9F 41", 0, 2}, {u"8000", "88", 512, 0},    {u"8401", "95 32 82 36", 0, 4},
      {u"4110", "80", 2048, 0},    {u"4110", "E2 82", 512, 0}, {u"4103", "3D D8 00 DE", 0, 4},
  };
  for (const auto& [page, hex, result, length] : cases) {
    rscpCObj_t obj = active_converter(page, u"4103");
    const u32 method = obj.method;
    const std::vector<u8> bytes = bytes_of_hex(hex);
    i32 found = -1;
    EXPECT_EQ(rscpCLengthOfChar(bytes.data(), static_cast<i32>(bytes.size()), &obj, &found, ~0u),
              result);
    EXPECT_EQ(found, length) << hex;
    EXPECT_EQ(obj.method, method);
  }
}

}  // namespace character_lengths_test
