#include "gateway/connect_to_gateway.h"

#include "gateway/test_connects.h"
#include "network/network_calls.h"

namespace connect_test {
namespace connect_to_gateway_test {

constexpr u32 kOwnAddress = 0x04030201;

class ConnectToGateway : public ConnectTest {
 protected:
  ~ConnectToGateway() override {
    if (hdl != -1) NiCloseHandle(hdl);
  }

  i32 connect(u8 type = GW_NORMAL_CLIENT, const VEM_UC* program = u"a_long_program") {
    return GwIConnect(type, host.c_str(), nullptr, service.c_str(), u"own-host-name", &kOwnAddress,
                      program, nullptr, &hdl, &hdl2, &version, nullptr, &flags, timeout, 0,
                      &is_protected, 5, nullptr, code_page.data());
  }
  i32 connect_and_get(const std::string& bytes) {
    const auto gateway = answering(bytes);
    return connect();
  }

  std::u16string host = kHost;
  i32 timeout = 5000;
  i32 hdl = -1, hdl2 = -1;
  u8 version = 0, flags = 0, is_protected = 9;
  std::u16string code_page = u"....";
};

TEST_F(ConnectToGateway, SendsItsRequestAndReportsTheAnswer) {
  const std::string answer = with(with(acceptance(), 54, "\4\x14"), 20, "4103");
  ASSERT_EQ(connect_and_get(message("NI_PING\0"s) + message(answer)), 0);
  EXPECT_EQ(request,
            "\2\3\1\2\3\4\0\0\0\0a_long_pr\0"
            "1100\0\0\0\0\0\0own-hosta_long_p        \6\x0B\0\5\0\0\0\0\0\0"s);
  EXPECT_EQ(hdl2, hdl);
  EXPECT_EQ(version, 4);
  EXPECT_EQ(flags, 0x14);
  EXPECT_EQ(is_protected, 1);
  EXPECT_EQ(code_page, u"4103");
}

TEST_F(ConnectToGateway, EchoesAndThenNamesTheProgram) {
  const std::string answer = with(acceptance(), 62, "\1");
  auto gateway = answering(message(answer));
  ASSERT_EQ(connect(GW_REGISTER_TP), 0);
  gateway.wait();
  EXPECT_EQ(next_message(), answer);
  EXPECT_EQ(next_message(),
            with(with(std::string(512, ' '), 0, "own-host-name\0"s), 128, "a_long_program\0"s));
  EXPECT_EQ(code_page, std::u16string(4, 0));
}

TEST_F(ConnectToGateway, NeverRegistersUnderACutName) {
  auto gateway = answering();
  EXPECT_EQ(connect(GW_REGISTER_TP, std::u16string(64, u'P').c_str()), C_NET_CONVERSION);
  gateway.wait();
  EXPECT_EQ(hdl, -1);
  EXPECT_EQ(error_field(ERR_FLD_DETAIL), "field = my_service, rc=32");
  EXPECT_TRUE(peer.at_end());
}

TEST_F(ConnectToGateway, AHandleIsOpenOrMinusOneAfterAFailure) {
  const struct {
    std::string bytes;
    i32 code;
    bool open;
  } cases[] = {
      {"", NI_READ_FAILED, false},
      {message(std::string(63, 0)), INVALID_LEN, true},
      {message(refusal(471)), 471, true},
      {message(refusal(679) + std::string(2000, 'x')), 679, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(connect_and_get(c.bytes), c.code);
    EXPECT_EQ(hdl != -1, c.open) << c.code;
    EXPECT_EQ(hdl2, -1);
    if (c.open) {
      EXPECT_EQ(NiCloseHandle(std::exchange(hdl, -1)), 0);
    }
  }
}

TEST_F(ConnectToGateway, ARequestThatCannotBeWrittenClosesTheConnection) {
  break_off_before_the_request(&hdl);
  EXPECT_EQ(connect(), NI_WRITE_FAILED);
  EXPECT_EQ(error_field(ERR_FLD_RC), std::to_string(NIECONN_BROKEN));
  EXPECT_EQ(hdl, -1);
}

TEST_F(ConnectToGateway, ARefusalBringsItsErrorRecord) {
  const std::string record =
      "*ERR*\0"
      "1\0go away\0"
      "679"s +
      std::string(17, 0) + "*ERR*\0"s;
  EXPECT_EQ(connect_and_get(message(refusal(679) + record)), 679);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "go away");
}

TEST_F(ConnectToGateway, StaysInStepAfterAnOverlongAcceptance) {
  ASSERT_EQ(connect_and_get(message(acceptance() + std::string(9000, 'x')) + message("next")), 0);
  char next[64];
  i32 length = 0;
  ASSERT_EQ(NiRead(hdl, next, sizeof next, 5000, &length), 0);
  EXPECT_EQ(std::string(next, length), "next");
}

TEST_F(ConnectToGateway, GivesUpOnASilentOrAbsentGateway) {
  timeout = 30;
  EXPECT_EQ(connect(), NI_READ_FAILED);
  timeout = 5000;
  listener.close();
  EXPECT_EQ(connect(), GW_CONNECT_FAILED);
  host.clear();
  EXPECT_EQ(connect(), GW_HOST_UNKNOWN);
  EXPECT_EQ(hdl, -1);
}

TEST_F(ConnectToGateway, CompatibilityTriesTheOldConnect) {
  host = u"/H/127.0.0.1";
  const auto gateway = answering("");
  EXPECT_EQ(GwIConnect(GW_NORMAL_CLIENT, host.c_str(), nullptr, service.c_str(), kHost, nullptr,
                       u"p", nullptr, &hdl, &hdl2, &version, nullptr, nullptr, 300, 1, nullptr, 0,
                       nullptr, nullptr),
            GW_NI_ERROR);
  EXPECT_EQ(version, 6);
  EXPECT_EQ(hdl, -1);
  EXPECT_EQ(GwRouteHostCount(u"/H/a/S/1/H/b"), 2);
  EXPECT_EQ(GwRouteHost(u"/H/a/S/1/H/b"), u"b"s);
}

TEST_F(ConnectToGateway, EachThreadHasItsOwnPreparedRequest) {
  const auto start = [&](const VEM_UC* program, i32 connect_timeout, i32 expected) {
    const u8* prepared = nullptr;
    i32 first = -1, second = -1, length = 0, written = -1;
    EXPECT_EQ(GwIAsyncConnSend(GW_REMOTE_GATEWAY, kHost, nullptr, service.c_str(), u"h",
                               &kOwnAddress, program, &first, &second, &prepared, &length, &written,
                               connect_timeout, 5000, nullptr),
              expected);
    EXPECT_EQ(written, expected == 0 ? 64 : 0);
    EXPECT_EQ(NiCloseHandle(first), 0);
    return prepared;
  };
  const u8* const mine = start(u"mine", 0, GW_CONNECT_TIMEOUT);
  std::async(std::launch::async, start, u"other", 5000, 0).wait();
  EXPECT_STREQ(reinterpret_cast<const char*>(mine + 10), "mine");
}

}  // namespace connect_to_gateway_test
}  // namespace connect_test
