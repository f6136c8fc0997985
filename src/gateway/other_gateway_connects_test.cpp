#include "gateway/other_gateway_connects.h"

#include "gateway/test_connects.h"
#include "network/network_calls.h"

namespace connect_test {
namespace other_gateway_connects_test {

class OtherGatewayConnects : public ConnectTest {
 protected:
  // The old connect to a gateway that calls back on so many ports.
  i32 old_connect(std::size_t ports, i32 timeout) {
    u16 port = 0;
    EXPECT_EQ(NiDgBind(nullptr, &port), 0);
    auto client = std::async(std::launch::async, [&] {
      return GwIOldConnect(kHost, nullptr, text_from_utf8(std::to_string(port)).c_str(), kHost,
                           nullptr, u"prog", bytes_of("12345678"), &hdl, &hdl2, timeout);
    });
    u8* data = nullptr;
    i32 length = 0;
    if (NiDgReceive(&data, &length, 5000) != 0) return NI_DG_SEND_FAILED;
    request.assign(data, data + length);
    for (const std::size_t at : {6, 31}) {
      const u16 wanted = NiHtons(get16(data + at));
      if (called.size() < ports) called.push_back(TestPeer::connected_to(wanted));
    }
    return client.get();
  }

  std::vector<TestPeer> called;
  i32 hdl = -1, hdl2 = -1;
};

TEST_F(OtherGatewayConnects, AnOldGatewayCallsBackOnTwoPorts) {
  ASSERT_EQ(old_connect(2, 5000), 0);
  EXPECT_EQ(request.size(), 100u);
  EXPECT_EQ(request.substr(0, 6), "\4\1\x7F\0\0\1"s);
  EXPECT_EQ(request.substr(52, 31),
            "127.0.0.\0prog    \0\6"
            "12345678\x7F\0\0\1"s);
  EXPECT_EQ(NiWrite(hdl, "a", 1, -1, nullptr), 0);
  EXPECT_EQ(NiWrite(hdl2, "b", 1, -1, nullptr), 0);
  EXPECT_EQ(called[0].receive(5), message("a"));
  EXPECT_EQ(called[1].receive(5), message("b"));
}

TEST_F(OtherGatewayConnects, HalfAnOldConnectIsClosedAgain) {
  ASSERT_EQ(old_connect(1, 500), GW_NI_ERROR);
  EXPECT_EQ(hdl, -1);
  EXPECT_TRUE(called[0].at_end());
}

TEST_F(OtherGatewayConnects, AWorkProcessLearnsTheGatewaysProcess) {
  u32 process = 0;
  const std::u16string field = service + u"   ";
  for (const auto& [answer, code] : {std::pair{with(acceptance(), 4, four_bytes(4711)), 0},
                                     {refusal(748), 748},
                                     {"short", INVALID_LEN}}) {
    auto gateway = answering(message(answer));
    EXPECT_EQ(GwConnectVemWp(0x0102, kHost, field.c_str(), &hdl, 0x03040506, &process), code);
    gateway.wait();
    EXPECT_EQ(request, with(std::string(64, 0), 0, "\2\x0F\1\2\3\4\5\6"));
    EXPECT_EQ(NiCloseHandle(hdl), 0);
    EXPECT_EQ(process, 4711u);
  }
}

TEST_F(OtherGatewayConnects, AProbeLeavesAtOnce) {
  EXPECT_EQ(GwCheck(kHost, service.c_str()), 0);
  peer = listener.accept();
  EXPECT_EQ(next_message(), with(std::string(64, 0), 0, "\2\1"));
  EXPECT_TRUE(peer.at_end());
  listener.close();
  EXPECT_EQ(GwCheck(kHost, service.c_str()), GW_NI_ERROR);
  EXPECT_EQ(GwCheck(kHost, u"no-such-service"), GW_SERVICE_UNKNOWN);
}

TEST_F(OtherGatewayConnects, TheLocalGatewayIsThatOfTheSystemNumber) {
  platform::set_environment("VEMSYSTEM", "x9");
  EXPECT_EQ(GwDpNiConnect(&hdl), NIESERV_UNKNOWN);
  EXPECT_NE(error_field(ERR_FLD_ERROR).find("vemgwx9"), std::string::npos);
  EXPECT_EQ(hdl, -1);
}

TEST_F(OtherGatewayConnects, ADispatcherIsConnectedOnlyWhenItsRequestHasLeft) {
  static const TestPeer& gateway = listener;
  platform::services.service_by_name = [](const char* name, const char*,
                                          platform::ServiceEntry* entry) {
    *entry = {name, {}, gateway.port(), "tcp"};
    return 0;
  };
  ASSERT_EQ(GwDpNiConnect(&hdl), 0);
  peer = listener.accept();
  EXPECT_EQ(next_message(), with(std::string(64, 0), 0, "\2\x0D"));
  EXPECT_EQ(NiCloseHandle(std::exchange(hdl, -1)), 0);

  break_off_before_the_request(&hdl);
  EXPECT_EQ(GwDpNiConnect(&hdl), NIECONN_BROKEN);
  EXPECT_EQ(hdl, -1);
}

}  // namespace other_gateway_connects_test
}  // namespace connect_test
