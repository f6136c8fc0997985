#include "gateway/gateway_value_names.h"

#include <gtest/gtest.h>

#include <string>

namespace gateway_value_names_test {

using namespace std::string_literals;

TEST(GatewayValueNames, AValueShowsAsItsNameOrItsNumber) {
  VEM_UC buffer[kGwNameRoom];
  EXPECT_EQ(GwFunctionText(203, buffer), u"VEM_SEND"s);
  EXPECT_EQ(buffer, u"VEM_SEND"s);
  EXPECT_EQ(GwRcText(737, buffer), u"GW_CONNECT_TIMEOUT"s);
  EXPECT_EQ(GwRcText(497, buffer), u"497"s);
  EXPECT_EQ(GwY5StateText(-257, buffer), u"-257"s);
  EXPECT_EQ(GwReqTypeText(17, buffer), u"REMOTE_GATEWAY"s);
  EXPECT_EQ(GwClientTypeText('R', buffer), u"REG"s);
  EXPECT_EQ(GwClientTypeText(5, buffer), u"?"s);
  EXPECT_EQ(GwConnStateText(6, buffer), u"DISCONNECTED"s);
  EXPECT_EQ(GwWpStateText(4, buffer), u"DEAD"s);
  EXPECT_EQ(GwAsGwStateText(3, buffer), u"CONN_PENDING"s);
  EXPECT_EQ(GwSysStateText(1, buffer), u"CONN_PENDING"s);
  EXPECT_EQ(GwMonCmdText(21, buffer), u"21"s);
  EXPECT_EQ(GwMonCmdText(50, buffer), u"SO_KEEPALIVE"s);
  EXPECT_EQ(GwAppcReqText(2, buffer), u"APPC_RESPONSE"s);
  EXPECT_EQ(GwConnTypeText(9, buffer), u"CONTAINER"s);
  EXPECT_EQ(GwRcText(0, nullptr), u""s);
}

TEST(GatewayValueNames, EveryNameFitsTheBuffer) {
  VEM_UC buffer[200];
  for (i32 value = 0; value <= 10002; ++value) {
    for (const auto name : {GwY5StateText, GwCmRcText, GwRcText, GwNetStateText, GwSwpStateText}) {
      ASSERT_LT(std::u16string_view(name(value, buffer)).size(), kGwNameRoom) << value;
    }
  }
}

TEST(GatewayValueNames, FlagsShowFromTheLowestBit) {
  VEM_UC buffer[kGwFlagsRoom];
  EXPECT_EQ(GwAppcInfoText(0x81, buffer), u"SYNC_CPIC_FUNCTION Y5_CPIC_LOGIN_WITH_TERM"s);
  EXPECT_EQ(GwAcceptInfoText(0xC0, buffer), u""s);
  for (const auto& [names, length] : {std::pair{&GwAcceptInfoText, 43u},
                                      {GwAppcInfoText, 150u},
                                      {GwAppcInfo2Text, 126u},
                                      {GwAppcInfo3Text, 97u},
                                      {GwVectorText, 92u}}) {
    EXPECT_EQ(std::u16string_view(names(0xFF, buffer)).size(), length);
  }
}

}  // namespace gateway_value_names_test
