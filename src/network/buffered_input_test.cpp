#include "network/buffered_input.h"

#include <csignal>
#include <thread>

#include "network/buffered_test_fixture.h"
#include "network/output_queue.h"
#include "trace/error_record.h"

namespace buffered_input_test {

using network_test::BufferedTest;
using network_test::control_message;
using network_test::kPing;
using network_test::kPong;
using network_test::message;

using BufferedInput = BufferedTest;

TEST_F(BufferedInput, DeliversWholeMessages) {
  std::thread sender([this] { peer.send(message("hello") + message("") + message("world"), 3); });
  EXPECT_EQ(read(), (Input{0, "hello"}));
  EXPECT_EQ(read(), (Input{0, ""}));
  EXPECT_EQ(read(), (Input{0, "world"}));
  EXPECT_EQ(read(0).rc, NIETIMEOUT);
  sender.join();
}

TEST_F(BufferedInput, FillsSmallBuffersOneByOne) {
  peer.send(message(std::string(250, 'x')));
  EXPECT_EQ(read(5000, 100), (Input{NIETOO_SMALL, std::string(100, 'x')}));
  EXPECT_EQ(read(5000, 100), (Input{NIETOO_SMALL, std::string(100, 'x')}));
  EXPECT_EQ(read(5000, 100), (Input{0, std::string(50, 'x')}));
}

TEST_F(BufferedInput, KeepsHalfAMessageForTheNextRead) {
  const std::string bytes = message("first half, second half");
  peer.send(bytes.substr(0, 14));
  EXPECT_EQ(read(20), (Input{NIETIMEOUT, ""}));
  peer.send(bytes.substr(14));
  EXPECT_EQ(read(), (Input{0, "first half, second half"}));
}

TEST_F(BufferedInput, HandsPacketsOver) {
  peer.send(message("hello"));
  network::HeldPacket packet;
  ASSERT_EQ(NiBufReceive(hdl, packet.variable(), 5000), 0);
  EXPECT_EQ(std::string(packet->data, packet->data + packet->len), "hello");
  EXPECT_EQ(packet->size, 5);
  network::HeldPacket none;
  EXPECT_EQ(NiBufReceive(hdl, none.variable(), 0), NIETIMEOUT);
}

TEST_F(BufferedInput, RefusesLongMessages) {
  ext->max_msg_len = 5;
  peer.send(message("12345") + message("123456"));
  EXPECT_EQ(read(), (Input{0, "12345"}));
  EXPECT_EQ(read().rc, NIETOO_BIG);
  EXPECT_EQ(ext->bufstat, NIBUF_ERR);
}

TEST_F(BufferedInput, RefusesNegativeLengths) {
  peer.send("\xFF\xFF\xFF\xFF");
  EXPECT_EQ(read().rc, NIEINTERN);
}

TEST_F(BufferedInput, PingsDoNotEndAReadOrProlongIt) {
  std::thread sender([this] {
    for (int i = 0; i < 5; ++i) {
      peer.send(kPing);
      platform::sleep_ms(10);
    }
    peer.send(message("late"));
  });
  EXPECT_EQ(read(-1), (Input{0, "late"}));
  sender.join();

  std::atomic<bool> stop = false;
  sender = std::thread([&] {
    while (!stop) {
      peer.send(kPing);
      platform::sleep_ms(5);
    }
  });
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(read(50).rc, NIETIMEOUT);
  EXPECT_LT(platform::monotonic_ns() - start, 1'000'000'000);
  stop = true;
  sender.join();
}

TEST_F(BufferedInput, TellsOfTheAnswerToAPing) {
  EXPECT_EQ(NiCheck(hdl, 0), 0);
  peer.send(kPong + message("hello"));
  EXPECT_EQ(read().rc, NIEPING);
  EXPECT_EQ(read(), (Input{0, "hello"}));
}

TEST_F(BufferedInput, LeavesRawBytesAlone) {
  ext->talkmode = RAW_IO;
  peer.send(kPing.substr(4));
  EXPECT_EQ(read(), (Input{0, kPing.substr(4)}));
  EXPECT_FALSE(ext->has_output());
}

TEST_F(BufferedInput, TurnsAnErrorReportIntoTheConnectionsError) {
  peer.send(control_message(0, {}, NIEROUT_HOST_UNKNOWN));
  EXPECT_EQ(read().rc, NIEROUT_HOST_UNKNOWN);
  EXPECT_EQ(read().rc, NIEINTERN);
}

// The secure layer usually records its failures itself. This one comes without any record.
TEST_F(BufferedInput, AFailureOfTheSecureLayerEndsTheConnection) {
  ErrClear();
  peer.send(control_message(0, {}, NIEROUT_QAP_FAILURE) + message("must not be read"));
  EXPECT_EQ(read().rc, NIEROUT_QAP_FAILURE);
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_RC)), u"-104");
  EXPECT_EQ(read().rc, NIEINTERN);
}

TEST_F(BufferedInput, AnErrorReportWithoutErrorIsNoMessage) {
  peer.send(control_message(0, {}, 0) + message("hello"));
  EXPECT_EQ(read(), (Input{0, "hello"}));
}

TEST_F(BufferedInput, KeepsAWaitingMessage) {
  peer.send(message("first") + message("second"));
  EXPECT_EQ(NiPeek(hdl, 5000), 0);
  EXPECT_EQ(NiBufIn(ext, 0), 0);
  NiBufHandshake(ext, true);
  EXPECT_EQ(write("x", 5000), NIETIMEOUT);  // the handshake cannot end before the reader has read
  EXPECT_EQ(NiBufWait(ext, 0, 1), 0);
  EXPECT_EQ(read(), (Input{0, "first"}));
  EXPECT_EQ(read(), (Input{0, "second"}));
}

TEST_F(BufferedInput, ReadsNothingAfterAnError) {
  NiBufErr(ext, NIEPASSED);
  peer.send(message("for the new owner"));
  EXPECT_EQ(read().rc, NIEPASSED);
  EXPECT_EQ(read().rc, NIEINTERN);
  EXPECT_EQ(NiPeek(hdl, 0), 0);
  EXPECT_EQ(NiBufIn(ext, 0), 0);
  char bytes[4];
  i32 length = 0;
  EXPECT_EQ(NiRawRead(hdl, bytes, 4, 5000, &length), 0);
  EXPECT_EQ(bytes[3], 17);
}

TEST_F(BufferedInput, MovesOutputWhileItWaits) {
  block_output();
  std::thread partner([this] {
    EXPECT_TRUE(peer.receive(big.size() + 4) == message(big));
    peer.send(message("answer"));
  });
  EXPECT_EQ(read(), (Input{0, "answer"}));
  partner.join();
}

TEST_F(BufferedInput, MovesOutputAfterASignal) {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  block_output();
  std::thread partner([this, reader = pthread_self()] {
    platform::sleep_ms(50);
    pthread_kill(reader, SIGUSR1);
    platform::sleep_ms(50);
    EXPECT_TRUE(peer.receive(big.size() + 4) == message(big));
    peer.send(message("answer"));
  });
  EXPECT_EQ(read(), (Input{0, "answer"}));
  partner.join();
}

TEST_F(BufferedInput, ReadsMessagesAfterRawBytes) {
  ext->talkmode = RAW_IO;
  EXPECT_EQ(read(0).rc, NIETIMEOUT);
  ext->talkmode = MESG_IO;
  peer.send(message(std::string(5000, 'x')));
  EXPECT_EQ(read(5000, 5000), (Input{0, std::string(5000, 'x')}));
}

TEST_F(BufferedInput, GoesThroughTheFilter) {
  // Takes the first message and answers it; replaces all others.
  static constexpr NiBufFilterOps kOps = {
      .input = [](void* context, const void*, i32 length, void** out, i32* out_length) -> i32 {
        *out = context;
        *out_length = 3;
        return length == 1 ? NIEOPCODE : 0;
      }};
  char text[] = "new";
  ext->filter = {text, &kOps};
  peer.send(message("1") + message("old"));
  EXPECT_EQ(read(), (Input{0, "new"}));
  EXPECT_EQ(peer.receive(7), message("new"));
}

}  // namespace buffered_input_test
