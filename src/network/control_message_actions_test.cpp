#include "network/control_message_actions.h"

#include "network/buffered_test_fixture.h"
#include "trace/error_record.h"

namespace control_message_actions_test {

using network_test::BufferedTest;
using network_test::control_message;
using network_test::kPing;
using network_test::kPong;
using network_test::message;
using network_test::receive_message;

class ControlMessageActions : public BufferedTest {
 protected:
  // The opcode and code of the error report that the peer receives next.
  std::pair<int, int> report() {
    const std::string body = receive_message(peer);
    if (body.size() < 24 || body.compare(0, 8, "NI_RTERR") != 0) return {-1, 0};
    return {body[10], static_cast<signed char>(body[15])};
  }
};

TEST_F(ControlMessageActions, AnswerPingsUnseen) {
  peer.send(kPing + message("hello"));
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_EQ(peer.receive(12), kPong);
}

TEST_F(ControlMessageActions, AnswerNoPingInsideAMessage) {
  block_output();
  peer.send(kPing + message("hello"));
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_EQ(ext->ready_out.size(), 1u);
}

TEST_F(ControlMessageActions, AnswerOpcodes) {
  peer.send(control_message(1) + control_message(2) + control_message(99) + message("hello"));
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_EQ(report(), std::pair(2, -13));
  EXPECT_EQ(report(), std::pair(0, -13));
  EXPECT_EQ(report(), std::pair(0, -13));
}

TEST(AnswerToAnOpcode, TellsNothingOfAnOlderFailure) {
  const network_test::TestHandle side;
  ErrSet(kNiComponent, kNiVersion, nullptr, 0, u"a secret", NIEVERSION, u"of another connection");
  side.peer.send(control_message(1));
  char buffer[100];
  i32 length = 0;
  EXPECT_EQ(NiRead(side.hdl, buffer, sizeof buffer, network_test::kPatience, &length), NIEPING);
  const std::string answer = receive_message(side.peer);
  EXPECT_NE(answer.find("invalid client version"), std::string::npos);
  EXPECT_EQ(answer.find("secret"), std::string::npos);
}

TEST_F(ControlMessageActions, KeepFewAnswersForWhoDoesNotReadThem) {
  block_output();
  for (int i = 0; i < 300; ++i) peer.send(control_message(1));
  peer.send(message("hello"));
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_LE(ext->ready_out.size(), 100u);
}

TEST_F(ControlMessageActions, TakeConnectionsFromThisHostOnly) {
  const std::string request("\0\0\0\1\0\1", 6);
  const struct {
    u32 flags;
    std::string bytes;
  } refused[] = {
      {0, control_message(8, request)},
      {0, control_message(4)},
      {NI_PARTNER_LOCAL, control_message(8, request.substr(1))},
      {NI_PARTNER_LOCAL, control_message(8, request + "x")},
      {NI_PARTNER_LOCAL, control_message(8, std::string(6, '\x03'))},
  };
  for (const auto& attempt : refused) {
    rec->flags = attempt.flags;
    peer.send(attempt.bytes);
    EXPECT_EQ(read(20).rc, NIETIMEOUT);
    EXPECT_EQ(ext->bufstat, NIBUF_OK);
    EXPECT_EQ(report(), std::pair(0, -13));
  }
}

}  // namespace control_message_actions_test
