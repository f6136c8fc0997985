#include "gateway/receive_data.h"

#include "gateway/test_conversation.h"
#include "platform/failing_allocations.h"

namespace receive_data_test {

using namespace conversation_test;
using ReceiveData = ConversationTest;

TEST_F(ReceiveData, AsksForWhatTheCallerHasRoomFor) {
  EXPECT_EQ(receive(32001).rc, CM_PARAMETER_ERROR);
  answer(answer_with(0, "data"));
  EXPECT_EQ(receive(32000), (Received{CM_OK, "data", 2, 1}));
  const std::string sent = request();
  EXPECT_EQ(sent.size(), 80u);
  EXPECT_EQ(request_of(sent), appc::RECEIVE);
  EXPECT_EQ(number_at(sent, 48), 32000u);
}

TEST_F(ReceiveData, AnOrdinaryCallIsOneRequestAndNeedsNoMemory) {
  for (const bool is_first : {true, false}) {
    answer(answer_with(0, "reply"));
    char buffer[16];
    u32 length = 4, room = sizeof buffer, ignored, code;
    {
      const FailingAllocation none(is_first ? 1000 : 1);
      code = STSEND(id, "call", &length, &ignored, nullptr) |
             CMRCV(id, buffer, &room, &ignored, &length, &ignored, &ignored, nullptr);
      EXPECT_FALSE(none.happened());
    }
    EXPECT_EQ(code, CM_OK);
    const std::string sent = request();
    EXPECT_EQ(request_of(sent), appc::VEM_SEND);
    EXPECT_EQ(sent.substr(30, 2), "\x05\x0C");
    EXPECT_EQ(sent.substr(80), "call" + four_bytes(4) + four_bytes(16));
  }
}

TEST_F(ReceiveData, WhatTheGatewaysCodeMeansForDataAndConversation) {
  const struct {
    u32 code;
    const char* delivered;
    bool ends;
  } cases[] = {{18, "data", true}, {17, "", true},  {26, "", true},
               {27, "", true},     {22, "", false}, {10002, "", false}};
  for (const auto& [code, delivered, ends] : cases) {
    connect();
    answer(answer_with(code, "data"));
    const Received got = receive();
    EXPECT_EQ(got.rc, code);
    EXPECT_EQ(got.data, delivered) << code;
    EXPECT_EQ(is_gone(), ends) << code;
  }
}

TEST_F(ReceiveData, DeliversNoMoreThanHasArrived) {
  answer(answer_with(0, "an earlier secret"));
  receive();
  answer(with(answer_with(0, "ab"), 56, four_bytes(0xFFFFFFFF)));
  EXPECT_EQ(receive().data, "ab");
}

TEST_F(ReceiveData, WithoutTimeTheFirstCallOnlyPostsTheRequest) {
  set_timeout(0);
  answer(answer_with(0, "waiting"));
  ASSERT_EQ(NiPeek(conv->ni_hdl, 5000), 0);
  EXPECT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(receive().data, "waiting");
  EXPECT_EQ(request_of(request()), appc::RECEIVE);
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(ReceiveData, WhatASmallerReceiveLeavesIsKeptWithTheConversationsEnd) {
  set_timeout(0);
  ASSERT_EQ(receive(16000).rc, CM_VEM_TIMEOUT_RETRY);
  request();
  answer(answer_with(CM_DEALLOCATED_NORMAL, "0123456789"));
  set_timeout(5000);
  EXPECT_EQ(receive(0), (Received{CM_OK, "", 3, 0}));
  EXPECT_EQ(send("over it"), CM_PROGRAM_STATE_CHECK);
  EXPECT_EQ(receive(4), (Received{CM_OK, "0123", 3, 0}));
  EXPECT_EQ(receive(4), (Received{CM_OK, "4567", 3, 0}));
  EXPECT_TRUE(nothing_was_sent());
  EXPECT_EQ(receive(4), (Received{CM_DEALLOCATED_NORMAL, "89", 2, 1}));
  EXPECT_TRUE(is_gone());
}

TEST_F(ReceiveData, AnyAnswerEndsTheWaitOfAnInterruptedReceive) {
  set_timeout(0);
  ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  request();
  set_timeout(5000);
  answer(answer_with(CM_PROGRAM_ERROR_PURGING));
  answer(answer_with(0, "next"));
  EXPECT_EQ(receive().rc, CM_PROGRAM_ERROR_PURGING);
  EXPECT_EQ(receive().data, "next");
  EXPECT_EQ(request_of(request()), appc::RECEIVE);
}

TEST_F(ReceiveData, PendingOnlyAsksForNothingAndRemembersNoTimeout) {
  set_timeout(1);
  EXPECT_EQ(receive(100, 1).rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_TRUE(nothing_was_sent());
  EXPECT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(request_of(request()), appc::RECEIVE);
}

}  // namespace receive_data_test
