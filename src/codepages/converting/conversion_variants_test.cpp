#include "codepages/converting/conversion_variants.h"

#include "codepages/test_converter.h"

namespace conversion_variants_test {

TEST(ConversionVariants, EachKeepsItsPromise) {
  constexpr Policies kFilling = {MISS_STOP, BROKEN_LIKE_MISS, FILL_BLANKS_AND_TRUNCATE};
  const struct {
    decltype(rscpCConvert)* convert;
    ConversionCase one;
  } cases[] = {
      {rscpCConvertNeutral, {u"4103", u"1500", "04 10", "B0"}},
      {rscpCConvertNeutral, {u"1500", u"4103", "B0", "04 10"}},
      {rscpCConvertNeutral, {u"4103", u"1500", "04 10 04", "|16 at 0"}},
      {rscpCConvertNeutral, {u"4105", u"1500", "41 00 00 00", "|2048 at 0"}},
      {rscpCConvertNeutralA, {u"8000", u"4103", "88 9F 41", "4E 9C 00 41 00 20"}},
      {rscpCConvertNeutralA, {u"1100", u"1100", "41", "41"}},
      {rscpCConvertByUnits, {u"4103", u"1100", "41 00 AC 20 42 00", "41 23 42"}},
      {rscpCConvertByUnits, {u"4103", u"1100", "41 00 42", "41 |512 at 2"}},
      {rscpCConvertByUnits, {u"4103", u"1100", "41", "|512 at 0"}},
      {rscpCConvertByUnits, {u"4103", u"1100", "41 00 42 00", "41 42 20", kFilling, 0, 3}},
      {rscpCConvertByUnits, {u"4103", u"1100", "41 00 20 00", "41", kFilling, 0, 1}},
      {rscpCConvertByUnits, {u"1100", u"1100", "41 42", "41 42"}},
      {rscpCConvertFirstChar, {u"4110", u"4103", "E2 82 AC 41", "AC 20 |0 at 3"}},
      {rscpCConvertFirstChar, {u"4110", u"4103", "E2 82 AC", "AC 20 20 00", kFilling, 0, 4}},
      {rscpCConvertFirstChar, {u"4110", u"4103", "E2 82", "|512 at 0", kFilling}},
  };
  for (const auto& [convert, one] : cases) {
    rscpCObj_t obj = active_converter(one.from, one.to, one.policies);
    EXPECT_EQ(converted(obj, one.input, one.room, convert), one.expected) << one.input;
    EXPECT_EQ(obj.fill_rest, one.policies.fill);
    EXPECT_EQ(obj.broken, one.policies.broken);
  }
}

TEST(ConversionVariants, OddOutputAddressesAndLengths) {
  rscpCObj_t obj = active_converter(u"1500", u"4103");
  const u8 text[] = {0xB0, 0x41};
  const auto at_odd_address = [&](decltype(rscpCConvert)* convert) {
    alignas(2) u8 buffer[6] = {};
    u8* out = buffer + 1;
    const u8* in = text;
    EXPECT_EQ(convert(&obj, &out, std::end(buffer), &in, text + 1), 0u);
    return hex_of_bytes(buffer + 1, out);
  };
  EXPECT_EQ(at_odd_address(rscpCConvertNeutral), "04 10");
  EXPECT_EQ(at_odd_address(rscpCConvertNeutralA), "00 04 10");

  u8 buffer[3];
  u32 produced = 3;
  u32 consumed = 2;
  EXPECT_EQ(rscpCConvertLen(buffer, &produced, text, &consumed, &obj), 32u);
  EXPECT_EQ(produced, 2u);
  EXPECT_EQ(consumed, 1u);
  EXPECT_EQ(rscpCDummy(), 0u);
}

}  // namespace conversion_variants_test
