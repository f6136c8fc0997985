#include "gateway/send_and_receive.h"

#include "gateway/test_conversation.h"

namespace send_and_receive_test {

using namespace conversation_test;

class SendAndReceive : public ConversationTest {
 protected:
  Received exchange(std::string buffer, u32 opcode, u32 room = 500) {
    const auto send_length = static_cast<u32>(buffer.size());
    buffer.resize(std::max(send_length, room));
    Received got = {};
    u32 length, request_to_send;
    VEM_CMSENDRCV(id, buffer.data(), &send_length, &room, &got.data_received, &length, &got.status,
                  &request_to_send, &got.rc, opcode);
    got.data = buffer.substr(0, length);
    return got;
  }
};

TEST_F(SendAndReceive, TheOpcodeShapesTheRequest) {
  const struct {
    u32 opcode;
    u8 request;
    const char* flags;
    u32 wanted;
  } cases[] = {{0, 204, "\4\x04", 0},
               {2, 204, "\4\x14", 0},
               {8, 203, "\5\x0C", 500},
               {14, 203, "\5\x0C", 500}};
  for (const auto& [opcode, code, flags, wanted] : cases) {
    if (wanted != 0) answer(answer_with(0, "reply"));
    EXPECT_EQ(exchange("data", opcode),
              (wanted != 0 ? Received{CM_OK, "reply", 2, 1} : Received{CM_OK}));
    const std::string sent = request();
    EXPECT_EQ(request_of(sent), code);
    EXPECT_EQ(sent.substr(30, 2), flags);
    EXPECT_EQ(sent.substr(80), "data" + four_bytes(4) + four_bytes(wanted));
  }
}

TEST_F(SendAndReceive, RefusesBeforeAnythingIsSent) {
  EXPECT_EQ(exchange("data", 1).rc, CM_PARAMETER_ERROR);
  EXPECT_EQ(exchange(std::string(32001, 'x'), 8).rc, CM_PARAMETER_ERROR);
  EXPECT_EQ(exchange("data", 8, 32001).rc, CM_PARAMETER_ERROR);
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(SendAndReceive, HeldDataLeavesFirst) {
  ASSERT_EQ(send("held"), CM_OK);
  ASSERT_EQ(exchange("more", 0).rc, CM_OK);
  EXPECT_EQ(request().substr(80), "held");
  EXPECT_EQ(request().substr(80, 4), "more");
}

TEST_F(SendAndReceive, KeptDataMustBeFetchedBeforeASend) {
  answer(answer_with(0, "012345"));
  ASSERT_EQ(exchange("", 8, 4).data, "0123");
  EXPECT_EQ(exchange("data", 8), (Received{CM_PROGRAM_STATE_CHECK, "", 3, 0}));
  EXPECT_EQ(exchange("", 8), (Received{CM_OK, "45", 2, 1}));
}

TEST_F(SendAndReceive, ARepeatedCallOnlyWaitsAndFollowsAWishToSynchronise) {
  set_timeout(0);
  ASSERT_EQ(exchange("data", 8).rc, CM_VEM_TIMEOUT_RETRY);
  set_timeout(5000);
  answer(with(answer_with(0, "reply"), 30, "\x08"));
  answer(answer_with(0));
  EXPECT_EQ(exchange("data", 8), (Received{CM_OK, "reply", 2, 1}));
  EXPECT_EQ(request_of(request()), appc::VEM_SEND);
  EXPECT_EQ(request_of(request()), appc::VEM_SYNC);
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(SendAndReceive, DataIsRefusedRatherThanDroppedWhileAReceiveWaits) {
  set_timeout(0);
  ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(exchange("lost", 8).rc, CM_PROGRAM_STATE_CHECK);
}

}  // namespace send_and_receive_test
