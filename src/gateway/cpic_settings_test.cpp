#include "gateway/cpic_settings.h"

#include "gateway/program_arguments.h"
#include "gateway/start_conversation.h"
#include "gateway/test_connects.h"
#include "network/network_settings.h"

namespace connect_test {
namespace cpic_settings_test {

using CpicSettings = ConnectTest;

TEST_F(CpicSettings, ARouteNamesServerAndGateway) {
  const std::u16string cases[][3] = {
      {u"/H/r1/S/3299/H/gw1/S/vemgw07", u"", u"gw1 vemgw07 /H/r1/S/3299/H/gw1 vemgw07"},
      {u"/H/gw1/S/vemdp07 more", u"", u"gw1 vemdp07 /H/gw1 vemgw07"},
      {u"/H/gw1/S/3300", u"x", u"gw1 3300 /H/gw1 3300"},
      {u"/H/r1/H/gw1", u"vemdp07", u"gw1 vemdp07 /H/r1/H/gw1 vemgw07"},
      {u"/H/r1/H/gw1", u"vemdp0", u""},
      {u"/H/r1/P/secret/S/3300", u"vemdp07", u""},
      {u"/H/r1/P/secret", u"vemdp07", u""},
      {u"/H/gw1/S/" + std::u16string(20, u's'), u"", u""},
      {u"/H/gw1", std::u16string(20, u't'), u""},
      {u"/H/" + std::u16string(126, u'h'), u"vemdp07", u""},
  };
  for (const auto& [route, given_tp, parts] : cases) {
    VEM_UC lu[200] = {}, tp[65] = {}, host[129], gwserv[20];
    route.copy(lu, route.size());
    given_tp.copy(tp, given_tp.size());
    const bool split = STIAnalyzeRoute(lu, tp, lu, tp, host, gwserv);
    EXPECT_EQ(split ? lu + u" "s + tp + u" " + host + u" " + gwserv : u"", parts);
  }
}

TEST_F(CpicSettings, ProtocolsHaveLettersAndCodes) {
  u32 rc = 1;
  EXPECT_EQ(STIConvProtocol(u'R', &rc, 1), 7);
  EXPECT_EQ(STIConvProtocol(2, &rc, 0), 'I');
  EXPECT_EQ(rc, 0u);
  EXPECT_EQ(STIConvProtocol(u'J', &rc, 1), 0);
  EXPECT_EQ(rc, 19u);
  EXPECT_TRUE(STICheckProtocol(u'F'));
  EXPECT_FALSE(STICheckProtocol(u'J'));
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "wrong protocol value J");
}

TEST_F(CpicSettings, TheOwnNameKeepsWithinItsLimits) {
  const std::u16string name(65, u'n');
  for (const i32 length : {64, 65, -1}) {
    EXPECT_EQ(STSLTP(name.c_str(), &length, nullptr), length == 64 ? 0u : 19u);
  }
  VEM_UC buffer[4];
  i32 length = 4;
  EXPECT_EQ(VEM_CMGETOWNNAME(buffer, &length, nullptr), 0u);
  EXPECT_EQ(buffer, u"nnn"s);
  EXPECT_EQ(length, 3);
  length = 0;
  EXPECT_EQ(VEM_CMGETOWNNAME(buffer, &length, nullptr), 19u);
}

TEST_F(CpicSettings, AStartedProgramFindsItsGatewayInItsArguments) {
  const VEM_UC* text = nullptr;
  EXPECT_EQ(VEM_CMGWHOST(&text, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "486");
  const VEM_UC* const arguments[] = {u"program", u"host", nullptr};
  VEM_CMACCP(arguments);
  ASSERT_EQ(VEM_CMGWHOST(&text, nullptr), 0u);
  EXPECT_EQ(text, u"host"s);
  EXPECT_EQ(VEM_CMGWSERV(&text, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "489");
  EXPECT_EQ(STIGetArgIdx(), 65535);
}

TEST_F(CpicSettings, ARefusedTimeOutChangesNothing) {
  EXPECT_EQ(VEM_CMCONNECTTIMEOUT(0xFFFFFFFF, nullptr), 0u);
  EXPECT_EQ(VEM_CMCONNECTTIMEOUT(0x80000000, nullptr), 20u);
  EXPECT_EQ(VEM_CMTIMEOUT(7, nullptr), 0u);
  EXPECT_EQ(STIGetGlob()->connect_timeout, -1);
  EXPECT_EQ(STIGetGlob()->timeout, 7);

  const CpicConv* const conv = new_conversation("12345678");
  EXPECT_EQ(VEM_CMTIMEOUT2(conv->convid, -2, nullptr), 20u);
  EXPECT_EQ(conv->own_timeout, 0);
  EXPECT_EQ(VEM_CMTIMEOUT2(conv->convid, 9, nullptr), 0u);
  EXPECT_EQ(conv->own_timeout, 1);
  EXPECT_EQ(conv->timeout, 9);
  EXPECT_EQ(VEM_CMTIMEOUT2(bytes_of("12345679"), 9, nullptr), 19u);
}

TEST_F(CpicSettings, OnlyAConnectedConversationHasASocket) {
  i32 socket = -1;
  EXPECT_EQ(VEM_CMHANDLE(new_conversation("12345678")->convid, &socket, nullptr), 20u);
  const u32 handle = register_orders();
  EXPECT_EQ(VEM_CMHANDLE(cpic::conversation_at(1)->convid, &socket, nullptr), 0u);
  EXPECT_EQ(static_cast<u32>(socket), handle);

  i32 hdl = -1;
  EXPECT_EQ(VEM_CMNIHANDLE(bytes_of("12345678"), &hdl, nullptr), 20u);
  EXPECT_EQ(VEM_CMNIHANDLE(cpic::conversation_at(1)->convid, &hdl, nullptr), 0u);
  EXPECT_EQ(hdl, cpic::conversation_at(1)->ni_hdl2);
}

TEST_F(CpicSettings, TheReceiveTypeHasItsRangeInEveryState) {
  CpicConv* const conv = new_conversation("12345678");
  conv->state = kStateAccepted;
  for (const u32 type : {0, 1, 2})
    EXPECT_EQ(STSRT(conv->convid, &type, nullptr), type < 2 ? 0u : 19u);
  EXPECT_TRUE(error_field(ERR_FLD_ERROR).ends_with("parameter=receive_type / value=2 )"));
}

TEST_F(CpicSettings, TheProgramsChoiceOfSocketsWinsOverTheEnvironment) {
  platform::set_environment("CPIC_USE_UDS", "1");
  EXPECT_EQ(VEM_CMUSEUDS(0), 0u);
  EXPECT_EQ(VEM_CMUSEUDS(-1), 19u);
  NiSetParam(NIP_CONNLOCAL, 1);
  ASSERT_EQ(cpic::ensure_set_up(false), 0u);
  EXPECT_EQ(NiGetParam(NIP_CONNLOCAL), 0);
}

TEST_F(CpicSettings, TheSideInfoFileCanBeSwitchedOffAndOn) {
  u8 id[8];
  for (const i32 on : {0, 1}) {
    EXPECT_EQ(VEM_CMUSESIDEINFO(on, nullptr), 0u);
    EXPECT_EQ(CMINIT(id, u"", nullptr), on ? 775u : 778u);
  }
}

TEST_F(CpicSettings, AGatewayTellsTwoNumbers) {
  u32 numbers[2] = {};
  {
    const auto gateway = answering(message(with(acceptance(), 2, "\0\2\1\5"s)));
    EXPECT_EQ(VEM_STINFO(kHost, service.c_str(), numbers, nullptr), 0u);
  }
  EXPECT_EQ(numbers[0], 2u);
  EXPECT_EQ(numbers[1], 261u);
  const auto gateway = answering(message("abc"));
  EXPECT_EQ(VEM_STINFO(kHost, service.c_str(), numbers, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "236");
}

}  // namespace cpic_settings_test
}  // namespace connect_test
