// A plain handle on which the layer's own messages and those of the application meet.

#include "network/control_output.h"

#include <atomic>
#include <thread>

#include "network/buffered_test_fixture.h"
#include "network/handle_settings.h"
#include "network/socket_primitives.h"

namespace control_output_test {

using network_test::control_message;
using network_test::kPatience;
using network_test::kPing;
using network_test::kPong;
using network_test::message;
using network_test::receive_message;
using std::string;

class ControlOutput : public testing::Test, protected network_test::TestHandle {
 protected:
  ControlOutput() {
    for (const i32 socket : {rec->sock.socket, peer.socket()}) {
      platform::socket_set_option(socket, SI_IPPROTO_TCP, SI_TCP_NODELAY, 1, 0);
    }
  }

  i32 read(i32 timeout) const {
    char buffer[1000];
    i32 length = 0;
    return NiRead(hdl, buffer, sizeof buffer, timeout, &length);
  }
  i32 write(const string& body) const {
    return NiWrite(hdl, body.data(), static_cast<i32>(body.size()), NI_BLOCK, nullptr);
  }

  // Repeats an attempt to send a ping or its answer until the socket has taken only a part of it,
  // at least the least. Answers that part.
  template <class Attempt>
  string cut(std::size_t least, Attempt attempt) {
    for (int i = 0; i < 1000; ++i) {
      const u32 messages = rec->out_msgs;
      ni_fragment_limit = 3;
      attempt();
      ni_fragment_limit = 0;
      const NiBufPacket* const rest = rec->control_rest;
      const auto taken = static_cast<std::size_t>(rest != nullptr ? rest->size - rest->len : 0);
      if (taken >= least) return peer.receive(taken);
      EXPECT_EQ(network::finish_control_message(rec, kPatience), 0);
      if (rec->out_msgs != messages) peer.receive(kPing.size());
    }
    ADD_FAILURE() << "nothing was cut";
    return "";
  }
  string half_an_answer(std::size_t least) {
    return cut(least, [this] {
      peer.send(kPing);
      EXPECT_EQ(read(NI_BLOCK), NIEPING);
    });
  }
};

TEST_F(ControlOutput, TheRestOfAnAnswerLeavesBeforeTheNextMessage) {
  for (const std::size_t least : {1, 5}) {
    const string part = half_an_answer(least);
    ASSERT_EQ(write("hello"), 0);
    EXPECT_EQ(part + peer.receive(21 - part.size()), kPong + message("hello"));
  }
}

TEST_F(ControlOutput, TheRestOfAnAnswerLeavesWithTheNextRead) {
  const string part = half_an_answer(1);
  peer.send(kPing);
  EXPECT_EQ(read(kPatience), NIEPING);
  EXPECT_EQ(part + peer.receive(24 - part.size()), kPong + kPong);
}

TEST_F(ControlOutput, ACutPingIsFinishedOnceWhoeverDoesIt) {
  for (const bool writes_between : {false, true}) {
    u32 sent = 0;
    const string part = cut(5, [&] { NiCheckEx(hdl, 0, 0, &(sent = 0)); });
    EXPECT_EQ(sent, part.size() - 4);
    EXPECT_EQ(NiWritePending(hdl), static_cast<i32>(8 - sent));
    ASSERT_EQ(writes_between ? write("hello") : 0, 0);
    ASSERT_EQ(NiCheckEx(hdl, kPatience, 0, &sent), 0);
    ASSERT_EQ(write("end"), 0);
    const string expected = kPing + (writes_between ? message("hello") : "") + message("end");
    EXPECT_EQ(part + peer.receive(expected.size() - part.size()), expected);
  }
}

TEST_F(ControlOutput, OnlyWholeMessagesLeaveWhileOneThreadReadsAndAnotherWrites) {
  constexpr int kMessages = 600;
  const auto body = [](int i) {
    return string(static_cast<std::size_t>(i % 50 == 0 ? 200'000 : i), 'm');
  };
  // Many gaps inside a message, into which an answer could fall. Some come as time-outs.
  ni_fragment_limit = 1000;
  const auto write_in_pieces = [this](std::string_view rest) {
    for (i32 written = 0;; rest.remove_prefix(static_cast<std::size_t>(written))) {
      const i32 rc = NiWrite(hdl, rest.data(), static_cast<i32>(rest.size()), kPatience, &written);
      if (rc != NIETIMEOUT) return rc;
    }
  };
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (read(NI_BLOCK) == NIEPING) continue;
  });
  std::thread asker([&] {
    while (!done) peer.send(kPing + kPong + control_message(1));
    peer.send(message("the end"));
  });
  std::thread writer([&] {
    for (int i = 0; i < kMessages && !done; ++i) {
      EXPECT_EQ(write_in_pieces(body(i)), 0);
      if (i % 10 == 0) NiCheck(hdl, kPatience);
      EXPECT_GT(NiHdlGetOutMsgs(hdl), i);
    }
  });

  int next = 0;
  while (next < kMessages) {
    const string got = receive_message(peer);
    const bool is_control = message(got) == kPing || message(got) == kPong ||
                            (got.starts_with("NI_RTERR") && got.ends_with(string(4, '\0')));
    if (!is_control && got != body(next)) break;
    if (!is_control) ++next;
  }
  done = true;
  EXPECT_EQ(next, kMessages);
  if (next != kMessages) NiShutdownHandle(hdl, SI_SHUT_BOTH);
  for (std::thread* thread : {&writer, &asker, &reader}) thread->join();
  ni_fragment_limit = 0;
}

}  // namespace control_output_test
