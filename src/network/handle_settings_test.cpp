#include "network/handle_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "network/connect_and_accept.h"
#include "network/network_handles.h"
#include "network/test_handle.h"
#include "trace/error_record.h"

namespace handle_settings_test {

class HandleSettings : public testing::Test, protected network_test::TestHandle {
 protected:
  ~HandleSettings() override { NiICloseAll(); }
};

TEST_F(HandleSettings, SetAndGet) {
  u32 value = 1;
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_SINGLE_READ, &value), 0);
  value = 9;
  EXPECT_EQ(NiGetHdlParam(hdl, NIHP_SINGLE_READ, &value), 0);
  EXPECT_EQ(value, 1U);
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_PING_STATE, nullptr), 0);
  EXPECT_EQ(rec->ping_state, 1U);

  value = 0;
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_BUFFERED, &value), NIEINVAL);
  value = 2;
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_BUFFERED, &value), NIEINVAL);
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_BUFFERED, nullptr), NIEINVAL);
  EXPECT_EQ(NiSetHdlParam(hdl, 200, &value), NIEINVAL);
  EXPECT_EQ(NiGetHdlParam(hdl, NIHP_PING_STATE, &value), NIEINVAL);

  NiBufExt* extension;
  EXPECT_EQ(NiIGetXhdl(hdl, &extension), NIEINVAL);
  value = 1;
  EXPECT_EQ(NiSetHdlParam(hdl, NIHP_BUFFERED, &value), 0);
  EXPECT_EQ(NiIGetXhdl(hdl, &extension), 0);
  EXPECT_EQ(NiGetHdlParam(hdl, NIHP_SINGLE_READ, &value), 0);
}

TEST_F(HandleSettings, NameBothEnds) {
  u32 address = 0;
  u16 port = 0;
  EXPECT_EQ(NiHdlGetPeer(hdl, &address, &port, nullptr), 0);
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_EQ(port, NiNtohs(peer.port()));
  EXPECT_EQ(NiHdlGetName(hdl, &address, &port, nullptr), 0);
  EXPECT_NE(port, 0);
  EXPECT_EQ(NiHdlGetName(hdl, &address, nullptr, nullptr), NIEINVAL);
  EXPECT_EQ(address, 0U);
  EXPECT_FALSE(NiHdlIsUDSock(hdl));
}

// Asking for the status must not make a handle wait in its next read.
TEST_F(HandleSettings, StatusLeavesTheBlockingModeAlone) {
  for (const u8 blocking : {1, 0}) {
    EXPECT_EQ(NiHdlSetBlockmode(hdl, blocking), 0);
    EXPECT_EQ(NiHdlGetStatus(hdl, 1), NIETIMEOUT);
    EXPECT_EQ(NiHdlGetBlockmode(hdl), blocking);
  }
  char byte;
  i32 received;
  EXPECT_EQ(platform::socket_receive(rec->sock.socket, &byte, 1, 0, &received), WSAEWOULDBLOCK);

  peer.send("x");
  while (NiHdlGetStatus(hdl, 0) == NIETIMEOUT) platform::sleep_ms(1);
  EXPECT_EQ(NiHdlGetStatus(hdl, 0), 0);
  EXPECT_EQ(platform::socket_receive(rec->sock.socket, &byte, 1, 0, &received), 0);
  peer.close();
  while (NiHdlGetStatus(hdl, 0) == NIETIMEOUT) platform::sleep_ms(1);
  EXPECT_EQ(NiHdlGetStatus(hdl, 0), NIECONN_BROKEN);
}

TEST_F(HandleSettings, AreRefusedForOtherHandles) {
  u32 value = 0;
  u16 port;
  NiHdlStatistics statistics;
  for (const NiHandle other : {kNoHandle, hdl + 1, 1 << 20}) {
    EXPECT_EQ(NiSetHdlParam(other, NIHP_SINGLE_READ, &value), NIEINVAL);
    EXPECT_EQ(NiGetHdlParam(other, NIHP_SINGLE_READ, &value), NIEINVAL);
    EXPECT_EQ(NiHdlGetName(other, &value, &port, nullptr), NIEINVAL);
    ErrClear();
    EXPECT_EQ(NiHdlGetPeer(other, &value, &port, nullptr), NIEINVAL);
    EXPECT_TRUE(std::u16string(ErrGetFld(ERR_FLD_DETAIL)).starts_with(u"NiIHdlGetPeer: hdl"));
    EXPECT_EQ(NiHdlGetInMsgs(other), NIEINVAL);
    EXPECT_EQ(NiHdlGetStatRec(other, &statistics), NIEINVAL);
    EXPECT_EQ(NiHdlGetStatus(other, 1), NIEINVAL);
    EXPECT_FALSE(NiHdlIsUDSock(other));
  }
}

TEST_F(HandleSettings, DescribeTheHandle) {
  rec->out_msgs = 2;
  rec->out_octets = 300;
  rec->in_octets = 40;
  EXPECT_EQ(NiHdlGetOutOctets(hdl), 300);
  EXPECT_EQ(NiHdlGetInOctets(hdl), 40);
  EXPECT_NEAR(NiHdlGetStartTime(hdl), static_cast<i32>(platform::wall_clock_seconds()), 60);
  NiHdlSetTrace(hdl, 1);
  VEM_UC text[1024];
  ASSERT_EQ(NiIHdlDump(hdl, text, std::size(text)), 0);
  const std::u16string_view wide = text;
  const std::string narrow(wide.begin(), wide.end());
  EXPECT_THAT(narrow, testing::HasSubstr("\nSTAT     = NI_CONNECTED\nTYPE     = STREAM IPv4\n"
                                         "OUT      = 2 messages 300 bytes\n"));
  EXPECT_THAT(narrow,
              testing::HasSubstr("\nREMOTE   = 127.0.0.1:" + std::to_string(NiNtohs(peer.port())) +
                                 "\nOPTIONS  = TRACE\n"));
  EXPECT_EQ(NiIHdlDump(hdl, text, 100), NIETOO_SMALL);
}

}  // namespace handle_settings_test
