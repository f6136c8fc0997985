#include "network/output_queue.h"

#include <thread>

#include "network/buffered_test_fixture.h"

namespace output_queue_test {

using network_test::BufferedTest;
using network_test::kPatience;
using network_test::kPing;
using network_test::message;

class OutputQueue : public BufferedTest {
 protected:
  // Expects all that waits to arrive while the peer reads.
  void expect_output(const std::string& expected) {
    std::thread writer([this] { EXPECT_EQ(NiBufOut(ext, kPatience), 0); });
    EXPECT_TRUE(peer.receive(expected.size()) == expected);
    writer.join();
    EXPECT_FALSE(ext->has_output());
  }

  network::HeldPacket packet(std::string_view text) {
    network::HeldPacket made;
    EXPECT_EQ(NiBufSaveData(ext, made.variable(), text.data(), static_cast<i32>(text.size())), 0);
    return made;
  }
};

TEST_F(OutputQueue, PassesMessagesOnAtOnce) {
  i32 written = 0;
  EXPECT_EQ(NiWrite(hdl, "abc", 3, 0, &written), 0);
  EXPECT_EQ(written, 3);
  network::HeldPacket second = packet("def");
  EXPECT_EQ(NiBufSend(hdl, second.variable(), 0), 0);
  EXPECT_FALSE(second);
  EXPECT_EQ(peer.receive(14), message("abc") + message("def"));
  EXPECT_EQ(NiWrite(hdl, nullptr, 100, 0, nullptr), NIEINVAL);
}

TEST_F(OutputQueue, KeepsWhatTheSocketDoesNotTake) {
  block_output();
  i32 written = 1;
  EXPECT_EQ(NiWrite(hdl, "next", 4, 0, &written), NIETIMEOUT);  // there are no places to wait
  EXPECT_EQ(written, 0);
  expect_output(message(big));
  EXPECT_EQ(write("next"), 0);
  EXPECT_EQ(peer.receive(8), message("next"));
}

TEST_F(OutputQueue, HoldsTheTimeout) {
  block_output();
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(write("next", 60), NIETIMEOUT);
  const i64 elapsed = network_test::elapsed_ms(start);
  EXPECT_GE(elapsed, 59);
  EXPECT_LT(elapsed, 1000);
}

TEST_F(OutputQueue, WarnsBeforeItIsFull) {
  block_output();
  ext->queue_max = 3;
  ext->queue_warn = 1;
  EXPECT_EQ(write("1"), 0);
  EXPECT_EQ(write("2"), NIEQUE_FULL);
  network::HeldPacket third = packet("3");
  EXPECT_EQ(NiBufSend(hdl, third.variable(), 0), NIEQUE_FULL);
  EXPECT_FALSE(third);
  network::HeldPacket fourth = packet("4");
  EXPECT_EQ(NiBufSend(hdl, fourth.variable(), 0), NIETIMEOUT);
  EXPECT_TRUE(fourth);
  EXPECT_EQ(write("4"), NIETIMEOUT);
  expect_output(message(big) + message("1") + message("2") + message("3"));
}

TEST_F(OutputQueue, SendsOneMessageTwiceWithoutACopy) {
  ext->queue_max = 1;
  network::HeldPacket first = packet(big);
  network::HeldPacket second;
  ASSERT_EQ(NiBufDup(second.variable(), first.get()), 0);
  const u32 heap = network::packet_heap().used;
  EXPECT_EQ(NiBufSend(hdl, first.variable(), 0), 0);
  EXPECT_EQ(NiBufSend(hdl, second.variable(), 0), NIEQUE_FULL);
  EXPECT_EQ(network::packet_heap().used, heap);
  expect_output(message(big) + message(big));
  EXPECT_EQ(network::packet_heap().used, 0u);
}

TEST_F(OutputQueue, WarnsWhenTheHeapIsExhausted) {
  block_output();
  ext->queue_max = 10;
  network::set_packet_heap_limit(1000);
  EXPECT_EQ(write("1"), NIEQUE_FULL);
  EXPECT_EQ(NiBufQueueLen(ext), 1u);
  network::set_packet_heap_limit(0);
  EXPECT_EQ(write("2"), 0);
}

TEST_F(OutputQueue, SendsPingsAheadOfTheUsersMessages) {
  ext->queue_max = 2;
  block_output();
  EXPECT_EQ(write("user"), 0);
  EXPECT_EQ(NiCheck(hdl, 0), 0);
  expect_output(message(big) + kPing + message("user"));
}

TEST_F(OutputQueue, WaitsForTheEndOfAHandshake) {
  ext->queue_max = 2;
  NiBufHandshake(ext, true);
  NiBufHandshake(ext, true);
  EXPECT_EQ(write("user"), 0);
  EXPECT_EQ(NiBufOut(ext, 0), NIETIMEOUT);
  EXPECT_EQ(NiCheck(hdl, 0), 0);
  EXPECT_EQ(peer.receive(12), kPing);
  NiBufHandshake(ext, false);
  EXPECT_EQ(NiBufQueueLen(ext), 1u);
  NiBufHandshake(ext, false);
  EXPECT_EQ(peer.receive(8), message("user"));
}

// Each byte goes out in the talk mode that held when it was written.
TEST_F(OutputQueue, RemembersTheTalkMode) {
  ext->queue_max = 2;
  ext->talkmode = RAW_IO;
  EXPECT_EQ(write(big), 0);
  ASSERT_TRUE(ext->has_output());
  NiBufHandshake(ext, true);
  NiBufHandshake(ext, true);
  EXPECT_EQ(ext->talkmode, MESG_IO);
  EXPECT_EQ(NiCheck(hdl, 0), 0);
  NiBufHandshake(ext, false);
  NiBufHandshake(ext, false);
  EXPECT_EQ(write("raw"), 0);
  expect_output(big + kPing + "raw");
}

TEST_F(OutputQueue, MarkTellsWhetherOutputMoved) {
  const auto mark = [this] {
    NI_PARAM_T param = {.param = NIBUF_QUEUE_MARK};
    EXPECT_EQ(NiBufGetParam(ext, &param), 0);
    return static_cast<int>(param.as_byte);
  };
  block_output();
  EXPECT_EQ(mark(), 1);
  NI_PARAM_T param = {.param = NIBUF_QUEUE_MARK, .type = NI_TYPE_BYTE, .as_byte = 1};
  EXPECT_EQ(NiBufSetParam(ext, &param), 0);
  EXPECT_EQ(mark(), 2);
  while (mark() == 2) {
    peer.receive(1000);
    NiBufOut(ext, 0);
  }
  EXPECT_EQ(mark(), 1);
}

TEST_F(OutputQueue, EndsWithTheConnection) {
  block_output();
  peer.reset();
  EXPECT_EQ(write("x", 1000), NIECONN_BROKEN);
  EXPECT_EQ(write("x"), NIEINTERN);
  EXPECT_EQ(read().rc, NIEINTERN);
}

TEST_F(OutputQueue, GoesThroughTheFilter) {
  static constexpr NiBufFilterOps kDoubling = {.output = [](void* context, const void* data,
                                                            i32 length, void** out, i32* out_length,
                                                            u8* consumed) -> i32 {
    std::string& text = *static_cast<std::string*>(context);
    text.assign(static_cast<const char*>(data), static_cast<std::size_t>(length));
    text += text;
    *out = text.data();
    *out_length = static_cast<i32>(text.size());
    *consumed = 1;
    return 0;
  }};
  std::string text;
  *NiBufFilterSlot(hdl) = {&text, &kDoubling};
  ext->queue_max = 2;
  NiBufHandshake(ext, true);
  EXPECT_EQ(write("ab"), 0);
  NiBufHandshake(ext, false);
  EXPECT_EQ(write("cd"), 0);
  EXPECT_EQ(peer.receive(16), message("abab") + message("cdcd"));

  // What waits for the filter keeps the form in which it was written.
  NiBufHandshake(ext, true);
  EXPECT_EQ(write("ef"), 0);
  NI_PARAM_T raw = {.param = NIBUF_TALKMODE, .type = NI_TYPE_BYTE, .as_byte = RAW_IO};
  EXPECT_EQ(NiBufSetParam(ext, &raw), 0);
  NiBufHandshake(ext, false);
  EXPECT_EQ(write("gh"), 0);
  EXPECT_EQ(peer.receive(12), message("efef") + "ghgh");
}

TEST_F(OutputQueue, AReadSendsTheRequestThatAPingHasPassed) {
  ext->queue_max = 2;
  block_output();
  EXPECT_EQ(write("request"), 0);
  std::thread partner([this] {
    EXPECT_TRUE(peer.receive(big.size() + 16) == message(big) + kPing);
    EXPECT_EQ(peer.receive(11), message("request"));
    peer.send(message("answer"));
  });
  EXPECT_EQ(NiCheck(hdl, kPatience), 0);
  EXPECT_EQ(read(), (Input{0, "answer"}));
  partner.join();
}

TEST_F(OutputQueue, KeepsFormAndOrderWhenTheTalkModeChanges) {
  const auto set_mode = [this](u8 mode) {
    NI_PARAM_T param = {.param = NIBUF_TALKMODE, .type = NI_TYPE_BYTE, .as_byte = mode};
    EXPECT_EQ(NiBufSetParam(ext, &param), 0);
  };
  const std::string like_a_ping = kPing.substr(4);
  ext->queue_max = 10;
  for (const bool in_handshake : {false, true}) {
    in_handshake ? NiBufHandshake(ext, true) : block_output();
    EXPECT_EQ(write("framed"), 0);
    set_mode(RAW_IO);
    EXPECT_EQ(write("raw"), 0);
    EXPECT_EQ(write(like_a_ping), 0);
    EXPECT_EQ(NiBufSend(hdl, packet(like_a_ping).variable(), 0), 0);
    set_mode(MESG_IO);
    if (in_handshake) NiBufHandshake(ext, false);
    expect_output((in_handshake ? "" : message(big)) + message("framed") + "raw" + like_a_ping +
                  like_a_ping);
  }
}

}  // namespace output_queue_test
