#include "gateway/send_and_end.h"

#include "gateway/conversation_settings.h"
#include "gateway/test_conversation.h"

namespace send_and_end_test {

using namespace conversation_test;

class SendAndEnd : public ConversationTest {
 protected:
  void expect_sent(u8 code, const std::string& data) {
    const std::string sent = request();
    EXPECT_EQ(request_of(sent), code);
    EXPECT_EQ(sent[30], code == appc::SEND_DATA);
    EXPECT_EQ(number_at(sent, 48), data.size());
    EXPECT_EQ(sent.substr(80), data);
  }
  // So that the next send is one that waits.
  void use_up_async_sends() {
    conv->buffer_state = CPIC_BUFFER_DISABLED;
    for (int i = 0; i < 5; ++i) {
      ASSERT_EQ(send("x"), CM_OK);
      expect_sent(appc::ASEND_DATA, "x");
    }
  }
};

TEST_F(SendAndEnd, AllocateAsksOnceHoweverOftenItWaits) {
  set_timeout(1);
  EXPECT_EQ(STALLC(id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(send("early"), CM_PRODUCT_SPECIFIC_ERROR);
  answer(with(with(answer_with(0), 16, "\1"), 69, "4103"));
  set_timeout(5000);
  EXPECT_EQ(STALLC(id, nullptr), CM_OK);
  EXPECT_EQ(std::u16string(conv->rem_code_page, 4), u"4103");

  std::string expected = with(std::string(80, '\0'), 0, std::string("\6\5\7\0\xFF\xFF", 6));
  expected = with(with(with(expected, 30, "\1"), 40, "C0000001"), 76, "\xFF\xFF\xFF\xFF");
  EXPECT_EQ(request(), expected);
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(SendAndEnd, ARefusedAllocateEndsTheConversation) {
  answer(answer_with(CM_ALLOCATE_FAILURE_RETRY));
  EXPECT_EQ(STALLC(id, nullptr), CM_ALLOCATE_FAILURE_RETRY);
  EXPECT_TRUE(is_gone());
}

TEST_F(SendAndEnd, TheFirstSendIsHeldAndTheSeventhWaits) {
  ASSERT_EQ(send("1"), CM_OK);
  EXPECT_TRUE(nothing_was_sent());
  answer(answer_with(0));
  for (int i = 2; i <= 8; ++i) ASSERT_EQ(send(std::string(i, 'x')), CM_OK);
  expect_sent(appc::ASEND_DATA, "1");
  for (int i = 2; i <= 8; ++i) {
    expect_sent(i == 7 ? appc::SEND_DATA : appc::ASEND_DATA, std::string(i, 'x'));
  }
  EXPECT_EQ(conv->conn_idx, 5);
}

TEST_F(SendAndEnd, HeldDataNeverAsksForAnAnswerThatNobodyReads) {
  for (int i = 0; i < 5; ++i) {
    ASSERT_EQ(send("piece"), CM_OK);
    ASSERT_EQ(STFLUS(id, nullptr), CM_OK);
    expect_sent(appc::ASEND_DATA, "piece");
    EXPECT_EQ(request_of(request()), appc::FLUSH);
  }
  answer(answer_with(0));
  ASSERT_EQ(send("held"), CM_OK);
  ASSERT_EQ(send("more"), CM_OK);
  expect_sent(appc::ASEND_DATA, "held");
  expect_sent(appc::SEND_DATA, "more");
}

TEST_F(SendAndEnd, TakesUpTo32000Bytes) {
  conv->buffer_state = CPIC_BUFFER_DISABLED;
  EXPECT_EQ(send(std::string(32001, 'x')), CM_PARAMETER_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_ERROR),
            "illegal parameter value ( function=STSEND / parameter=send_length / value=32001 )");
  for (const std::string& data : {std::string(32000, 'x'), std::string()}) {
    EXPECT_EQ(send(data), CM_OK);
    expect_sent(appc::ASEND_DATA, data);
  }
}

TEST_F(SendAndEnd, ARepeatedSendOnlyWaitsAlsoForTheSynchronisation) {
  use_up_async_sends();
  set_timeout(1);
  EXPECT_EQ(send("once"), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(receive().rc, CM_PRODUCT_SPECIFIC_ERROR);
  answer(with(answer_with(0), 30, "\x08"));
  while (conv->interrupted_fn != cpic_fn::CM_VEM_SYNC)
    ASSERT_EQ(send("once"), CM_VEM_TIMEOUT_RETRY);
  answer(answer_with(0));
  set_timeout(5000);
  EXPECT_EQ(send("once"), CM_OK);
  expect_sent(appc::SEND_DATA, "once");
  EXPECT_EQ(request_of(request()), appc::VEM_SYNC);
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(SendAndEnd, ASendIsRefusedRatherThanDroppedWhileAnotherCallWaits) {
  set_timeout(0);
  ASSERT_EQ(receive().rc, CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(send("lost"), CM_PROGRAM_STATE_CHECK);
  connect();
  set_timeout(0);
  ASSERT_EQ(STSYNC(id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(send("lost"), CM_PROGRAM_STATE_CHECK);
}

TEST_F(SendAndEnd, ASendLearnsThatThePartnerHasGone) {
  use_up_async_sends();
  answer(answer_with(CM_DEALLOCATED_ABEND));
  EXPECT_EQ(send("late"), CM_DEALLOCATED_ABEND);
  EXPECT_TRUE(is_gone());
}

TEST_F(SendAndEnd, DeallocateSendsWhatIsHeldAndCloses) {
  ASSERT_EQ(send("last words"), CM_OK);
  EXPECT_EQ(STDEAL(id, nullptr), CM_OK);
  expect_sent(appc::ASEND_DATA, "last words");
  EXPECT_EQ(request_of(request()), appc::DEALLOCATE);
  EXPECT_TRUE(gateway.at_end());
  EXPECT_TRUE(is_gone());
  EXPECT_EQ(STDEAL(id, nullptr), CM_OK);
  EXPECT_EQ(send("x"), CM_PARAMETER_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "no conversation found with id C0000001");
}

TEST_F(SendAndEnd, DeallocateEndsTheConversationWhenHeldDataCannotLeave) {
  ASSERT_EQ(send("held"), CM_OK);
  conv->canceled = 1;
  EXPECT_EQ(STDEAL(id, nullptr), CM_PROGRAM_STATE_CHECK);
  EXPECT_TRUE(is_gone());
  EXPECT_TRUE(gateway.at_end());

  connect();
  ASSERT_EQ(send("held"), CM_OK);
  ASSERT_EQ(NiShutdownHandle(conv->ni_hdl, 1), 0);
  EXPECT_EQ(STDEAL(id, nullptr), CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_TRUE(is_gone());
}

}  // namespace send_and_end_test
