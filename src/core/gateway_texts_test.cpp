#include "core/gateway_texts.h"

#include <gtest/gtest.h>

#include "core/settings.h"
#include "core/test_containers.h"
#include "core/text_conversion.h"
#include "tables/raised_error.h"

namespace gateway_texts_test {

struct GatewayTexts : testing::Test {
  GatewayTexts() { ox_cnvrscp_init(); }
};

TEST_F(GatewayTexts, ToEbcdicAndBack) {
  Bytes buffer = bytes_of("AB 1....");
  EXPECT_EQ(ox_toebcdic_from_sys(buffer.data(), 0x10004), 4u);
  EXPECT_EQ(buffer, (Bytes{0xC1, 0xC2, 0x40, 0xF1} + bytes_of("....")));
  Bytes cut = buffer;
  EXPECT_EQ(ox_tosys_from_ebcdic(buffer.data(), 4, 8), 8u);
  EXPECT_EQ(buffer, bytes_of(u"AB 1"));
  EXPECT_EQ(ox_tosys_from_ebcdic(cut.data(), 4, 4), 4u);
  EXPECT_EQ(cut, bytes_of(u"AB") + bytes_of("...."));
}

TEST_F(GatewayTexts, AFailureLeavesAMessageWithinTheBuffer) {
  zop_settings.replacement_char = 0xFFFF;
  Bytes buffer(20, 0xC1);
  EXPECT_EQ(ox_tosys_from_ebcdic(buffer.data(), 20, 20), 18u);
  EXPECT_EQ(buffer, bytes_of(u"The given") + Bytes(2, 0));
  EXPECT_EQ(ox_tosys_from_ebcdic(buffer.data(), 1, 20), 0u);
}

TEST_F(GatewayTexts, BetweenAnyTwoPages) {
  u8 text[] = {'A'};
  const VEM_UC* key;
  EXPECT_EQ(ox_zopcnvc(text, 1, u"1100", nullptr, nullptr), 0u);
  EXPECT_EQ(ox_zopcnvc(text, 1, u"0100", nullptr, nullptr), 0u);
  EXPECT_EQ(text[0], 0xC1);
  EXPECT_EQ(ox_zopcnvc(text, 1, u"9999", u"0100", &key), CNVSTR_ABORT);
  EXPECT_EQ(error_of([&] { ox_zopcnvc(text, 1, u"9999", u"0100", nullptr); }).id,
            u"CONVERSION_NOT_ONE_TO_ONE");
}

}  // namespace gateway_texts_test
