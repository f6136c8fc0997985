#include "codepages/converting/character_input.h"

#include "codepages/converting/output_codes.h"
#include "codepages/test_converter.h"
#include "codepages/test_host.h"

namespace character_input_test {

TEST(CharacterInput, AStepTakesOneByteAndWritesOnlyAWholeCharacter) {
  const TestHost host;
  rscpCObj_t obj = active_converter(u"8000", u"4102");
  const u8 in[] = {0x88, 0x9F, 0x88};
  u8 out[4];
  Conversion c = {obj, out, std::end(out), in, std::end(in), &host.image()};
  TableWalk walk = {obj.in_no};
  EXPECT_EQ(rscpmcs__mb_char_step(c, walk, 1), Verdict::kDone);
  EXPECT_NE(walk.table, obj.in_no);
  EXPECT_EQ(c.out, out);
  EXPECT_EQ(rscpmcs__mb_char_step(c, walk, 1), Verdict::kDone);
  EXPECT_EQ(walk.table, obj.in_no);
  EXPECT_EQ(hex_of_bytes(out, c.out), "4E 9C");
  EXPECT_EQ(c.in, in + 2);
}

TEST(CharacterInput, TheLoopTakesOneCharacter) {
  const TestHost host;
  const struct {
    const char* input;
    u32 miss, broken_length, room;
    Verdict verdict;
    const char* output;
    long consumed;
  } cases[] = {
      {"", MISS_STOP, 1, 4, Verdict::kDone, "", 0},
      {"C3 A4 41", MISS_STOP, 1, 4, Verdict::kDone, "E4", 2},
      {"C3 A4", MISS_STOP, 1, 0, Verdict::kFull, "", 0},
      {"E2 82", MISS_STOP, 1, 4, Verdict::kPartial, "", 0},
      {"E2 82 AC", MISS_STOP, 1, 4, Verdict::kNotConvertible, "", 0},
      {"E2 82 AC", MISS_COPY, 1, 4, Verdict::kDone, "E2 82 AC", 3},
      {"E2 41 AC", MISS_SUBSTITUTE, 1, 4, Verdict::kDone, "23", 1},
      {"E2 41 AC", MISS_SUBSTITUTE, 3, 4, Verdict::kDone, "23 20 20", 3},
  };
  for (const auto& [input, miss, broken_length, room, verdict, output, consumed] : cases) {
    SCOPED_TRACE(input);
    rscpCObj_t obj = active_converter(u"4110", u"1100", {miss});
    const std::vector<u8> in = bytes_of_hex(input);
    u8 out[4];
    Conversion c = {obj, out, out + room, in.data(), in.data() + in.size(), &host.image()};
    EXPECT_EQ(rscpmcl__mb_char_loop(c, obj.in_no, broken_length), verdict);
    EXPECT_EQ(hex_of_bytes(out, c.out), output);
    EXPECT_EQ(c.in - in.data(), consumed);
  }
}

TEST(CharacterInput, RangesCountBothWaysWithinTheirLimits) {
  // U+0102 to U+010A are 81 32 to 82 30.
  RangeRule range = {.first = 0x102, .last = 0x10A, .seqLg = 2, .uidFirst = 0x100};
  range.positions[0] = {.minV = 0x81, .maxV = 0xFE, .weight = 10};
  range.positions[1] = {.minV = 0x30, .maxV = 0x39, .weight = 1};
  u32 character = 0;
  const auto read = [&](const char* hex) {
    const std::vector<u8> bytes = bytes_of_hex(hex);
    return rscpird__in_range(range, &character, bytes.data(), bytes.size());
  };
  EXPECT_EQ(read("82 30"), 0u);
  EXPECT_EQ(character, 0x10Au);
  EXPECT_EQ(read("82"), 1u);
  EXPECT_EQ(read("81 3A"), 1u);
  EXPECT_EQ(read("81 31"), 3u);
  EXPECT_EQ(read("82 31"), 4u);

  u8 code[2];
  u32 length = 0;
  EXPECT_EQ(rscpore__out_range(range, 0x10A, code, &length, 2), kInRange);
  EXPECT_EQ(hex_of_bytes(code, code + length), "82 30");
  EXPECT_EQ(rscpore__out_range(range, 0x10A, code, &length, 1), kRangeNoRoom);
  EXPECT_EQ(rscpore__out_range(range, 0xFF, code, &length, 2), kBelowRange);
  EXPECT_EQ(rscpore__out_range(range, 0x10B, code, &length, 2), kAboveRange);
  range.seqLg = 0;
  EXPECT_EQ(read("82 30"), 5u);
  EXPECT_EQ(rscpore__out_range(range, 0x10A, code, &length, 2), kBadRangeLength);
}

TEST(CharacterInput, ADumpShowsTenBytesAtMost) {
  const u8 bytes[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 0xAB, 10, 11};
  VEM_UC text[kHexDumpRoom];
  rscphdx__hex_dump(text, bytes, sizeof bytes);
  EXPECT_EQ(std::u16string(text), u"len=12,data=000102030405060708ab");
}

}  // namespace character_input_test
