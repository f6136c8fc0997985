#include "gateway/gateway_messages.h"

#include <atomic>
#include <thread>

#include "gateway/conversation_settings.h"
#include "gateway/header_versions.h"
#include "gateway/test_conversation.h"

namespace gateway_messages_test {

using namespace conversation_test;
using namespace std::string_literals;
using GatewayMessages = ConversationTest;

const std::string kGatewayPing = with(answer_with(0), 1, "\xCE");

std::string error_record(const std::string& text) {
  return "*ERR*\0"s + "1\0"s + text + "\0"s + "679" + std::string(17, '\0') + "*ERR*\0"s;
}
std::string refusal(u32 rc, const std::string& record) {
  return with(answer_with(rc, record), 30, "\x10");
}

TEST_F(GatewayMessages, SpeaksEveryHeaderVersion) {
  for (u8 version = 1; version <= 6; ++version) {
    SCOPED_TRACE(int{version});
    connect(version);
    const auto length = static_cast<u32>(GwAppcHdrLen(version));
    std::string header = answer_with(0, "reply").substr(0, 80);
    header[0] = static_cast<char>(version);
    header.resize(length, '\x77');
    answer(header + "reply");
    ASSERT_EQ(send("call"), CM_OK);
    EXPECT_EQ(receive(), (Received{CM_OK, "reply", 2, 1}));
    EXPECT_EQ(conv->conn_idx, version == 1 ? 0xFFFF : 5);

    const std::string sent = request();
    EXPECT_EQ(sent[0], version);
    EXPECT_EQ(sent.substr(40, 8), "C0000001");
    EXPECT_EQ(sent.substr(length), "call" + four_bytes(4) + four_bytes(100));
    EXPECT_GE(sent.find_first_not_of('\0', 80), length);
  }
}

TEST_F(GatewayMessages, WhatIsNoAnswerEndsTheConversation) {
  const std::pair<std::string, const char*> cases[] = {
      {answer_with(0).substr(0, 79), "239"},
      {"", "239"},
      {with(answer_with(0), 0, "\5"), "246"},
      {answer_with(0, std::string(34049, 'x')), "240"},
      {answer_with(0, std::string(40000, 'x')), "240"},
  };
  for (const auto& [message, error] : cases) {
    connect();
    answer(message);
    EXPECT_EQ(receive(), (Received{CM_PRODUCT_SPECIFIC_ERROR}));
    EXPECT_EQ(error_field(ERR_FLD_RC), error);
    EXPECT_TRUE(is_gone());
  }
}

TEST_F(GatewayMessages, PassesOverPingsOfBothKinds) {
  answer(kGatewayPing);
  answer("NI_PING\0"s);
  answer(answer_with(0, "data"));
  EXPECT_EQ(receive().data, "data");
}

TEST_F(GatewayMessages, EndlessPingsDoNotOutlastTheTimeLimit) {
  std::atomic<bool> done = false;
  std::thread pinger([&] {
    while (!done) {
      answer(kGatewayPing);
      platform::sleep_ms(1);
    }
  });
  set_timeout(50);
  EXPECT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  done = true;
  pinger.join();
}

TEST_F(GatewayMessages, GoesOnInTheMiddleOfAnAnswerWhateverIsSentMeanwhile) {
  const std::string whole = network_test::message(answer_with(0, "in pieces"));
  for (const std::size_t cut : {2, 5, 34, 84, 88}) {
    set_timeout(5);
    gateway.send(whole.substr(0, cut));
    ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
    const u32 length = 4;
    ASSERT_EQ(STSPLN(id, u"host", &length, nullptr), CM_OK);
    gateway.send(whole.substr(cut));
    set_timeout(5000);
    EXPECT_EQ(receive(), (Received{CM_OK, "in pieces", 2, 1})) << cut;
  }
}

TEST_F(GatewayMessages, ThePartnersErrorRecordBecomesTheThreadsAndIsNoData) {
  answer(refusal(CM_DEALLOCATED_NORMAL, error_record("tp not registered")));
  EXPECT_EQ(receive().data, "");
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "tp not registered");
  EXPECT_EQ(error_field(ERR_FLD_RC), "679");
}

TEST_F(GatewayMessages, AnOversizedErrorRecordLeavesTheCodesAndTheNextAnswerInStep) {
  answer(refusal(CM_PRODUCT_SPECIFIC_ERROR, error_record(std::string(16000, 'x'))));
  answer(answer_with(0, "next"));
  EXPECT_EQ(receive().rc, CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_RC), "772");
  EXPECT_EQ(receive().data, "next");
}

TEST_F(GatewayMessages, ABareRefusalIsRecordedAsTheGatewaysOwn) {
  answer(with(answer_with(CM_TPN_NOT_RECOGNIZED), 36, four_bytes(679)));
  EXPECT_EQ(receive().rc, CM_TPN_NOT_RECOGNIZED);
  EXPECT_EQ(error_field(ERR_FLD_ERROR),
            "Return codes ( function=STIAsRcvFromGw / CPIC-RC=CM_TPN_NOT_RECOGNIZED / "
            "VEM-RC=TP_NOTREGISTERED )");
  EXPECT_EQ(error_field(ERR_FLD_LOCATION), "VEM-Gateway on host gate / 3300");
  EXPECT_EQ(system_name(ErrGetLocation()), "CPIC (TCP/IP) on local host with Unicode");
}

TEST_F(GatewayMessages, StoresNoMoreThanTheAreaHolds) {
  answer(answer_with(0, "0123456789"));
  u8 header[80];
  char area[] = "------";
  i32 received;
  u32 rc;
  ASSERT_EQ(STIAsRcvFromGw(conv, header, area, 4, &received, 5000, &rc), kAnswerRead);
  EXPECT_EQ(received, 90);
  EXPECT_STREQ(area, "0123--");
}

TEST_F(GatewayMessages, DroppingInputFinishesTheMessageThatHasBegun) {
  const std::string stale = network_test::message(answer_with(0, std::string(9000, 's')));
  gateway.send(stale.substr(0, 100));
  set_timeout(5);
  ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  std::thread late([&] {
    platform::sleep_ms(30);
    gateway.send(stale.substr(100));
  });
  cpic::drop_arrived_data(conv);
  late.join();
  answer(answer_with(0, "fresh"));
  set_timeout(5000);
  EXPECT_EQ(receive().data, "fresh");
}

TEST_F(GatewayMessages, TheTraceShowsMessagesButNoPassword) {
  const std::string container = "\x01\x17\x00\x06"s + "zzzzzz" + "\x01\x17";
  const std::string logon = "\xC3\xD6\xD5\xD5" + std::string(23, '\x40') + "zzzzzzzz";
  const CapturedTrace trace(3);
  for (const u8 version : {6, 4}) {
    for (const i32 whole_messages : {0, 1}) {
      connect(version);
      conv->trace_raw = conv->trace_appchdr = whole_messages;
      const u32 length = 8;
      ASSERT_EQ(STSCSP(id, u"zzzzzzzz", &length, nullptr), CM_OK);
      ASSERT_EQ(send(logon + container + "visible visible"), CM_OK);
      ASSERT_EQ(STFLUS(id, nullptr), CM_OK);
    }
  }
  EXPECT_TRUE(trace.holds("visible"));
  EXPECT_TRUE(trace.holds("send raw data to gateway (appc header)"));
  EXPECT_TRUE(trace.holds(">> function    : SET_SECURITY_PASSWORD"));
  EXPECT_FALSE(trace.holds("zz"));
  EXPECT_FALSE(trace.holds("7a7a7a"));
}

}  // namespace gateway_messages_test
