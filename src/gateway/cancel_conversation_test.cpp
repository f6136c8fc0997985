#include "gateway/cancel_conversation.h"

#include "gateway/cpic_failures.h"
#include "gateway/test_conversation.h"

namespace cancel_conversation_test {

using namespace conversation_test;

class CancelConversation : public ConversationTest {
 protected:
  u32 cancel(u32 type) { return VEM_CMCANCEL(id, &type, nullptr); }
  void interrupt_receive() {
    set_timeout(0);
    ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
    request();
  }
};

TEST_F(CancelConversation, NeedsAnInterruptedCallAndAKnownType) {
  EXPECT_EQ(cancel(VEM_CM_CANCEL_HARD), CM_PROGRAM_STATE_CHECK);
  EXPECT_EQ(error_field(ERR_FLD_DETAIL),
            "called function VEM_CMCANCEL in state without timeouts=0");
  set_timeout(0);
  ASSERT_EQ(STALLC(id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(cancel(VEM_CM_CANCEL_HARD), CM_PROGRAM_STATE_CHECK);
  EXPECT_EQ(error_field(ERR_FLD_DETAIL),
            "called function VEM_CMCANCEL in state interrupted=CMALLC");
  EXPECT_EQ(cancel(2), CM_PARAMETER_ERROR);
}

TEST_F(CancelConversation, DropsTheLateAnswerAndTheConversationGoesOn) {
  interrupt_receive();
  answer(answer_with(0, "late"));
  answer(answer_with(CM_CANCEL_REQUEST));
  ASSERT_EQ(cancel(VEM_CM_CANCEL_SOFT), CM_OK);
  const std::string sent = request();
  EXPECT_EQ(request_of(sent), appc::VEM_CANCEL);
  EXPECT_EQ(sent[16], 8);

  set_timeout(5000);
  answer(answer_with(0, "next"));
  EXPECT_EQ(send("call"), CM_OK);
  EXPECT_EQ(receive().data, "next");
}

TEST_F(CancelConversation, AnotherAnswerEndsTheConversation) {
  interrupt_receive();
  answer(answer_with(CM_PROGRAM_ERROR_PURGING));
  EXPECT_EQ(cancel(VEM_CM_CANCEL_HARD), CM_PROGRAM_ERROR_PURGING);
  EXPECT_EQ(request()[16], 4);
  EXPECT_TRUE(is_gone());
}

TEST_F(CancelConversation, ThePartnerSendsAgainOnlyAfterItHasConfirmed) {
  EXPECT_EQ(VEM_CMCANCELED(id, nullptr), CM_PROGRAM_STATE_CHECK);
  answer(answer_with(CM_CANCEL_REQUEST));
  ASSERT_EQ(receive().rc, CM_CANCEL_REQUEST);
  request();
  EXPECT_EQ(send("reply"), CM_PROGRAM_STATE_CHECK);
  EXPECT_EQ(VEM_CMCANCELED(id, nullptr), CM_OK);
  EXPECT_EQ(request_of(request()), appc::VEM_CANCELED);
  EXPECT_EQ(send("reply"), CM_OK);
}

TEST_F(CancelConversation, TheErrorRecordGoesToThePartnerAndStays) {
  cpic::fail<GW_SHUTDOWN>(0);
  EXPECT_EQ(VEM_CMSENDERRINFO(id, 766, 6, nullptr), CM_OK);
  const std::string sent = request();
  EXPECT_EQ(request_of(sent), appc::DEALLOCATE);
  EXPECT_EQ(sent[30], 0x11);
  EXPECT_EQ(sent.substr(32, 8), four_bytes(6) + four_bytes(766));
  EXPECT_EQ(number_at(sent, 6), sent.size() - 80);
  EXPECT_NE(sent.find("gateway shutdown"), sent.npos);
  EXPECT_NE(sent.find("CPIC (TCP/IP) on host "), sent.npos);
  EXPECT_EQ(error_field(ERR_FLD_RC), "731");
  EXPECT_EQ(error_field(ERR_FLD_LOCATION), "CPIC (TCP/IP) with Unicode");
  EXPECT_TRUE(is_gone());
}

}  // namespace cancel_conversation_test
