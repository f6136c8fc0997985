#include "network/buffered_select.h"

#include <memory>
#include <thread>

#include "network/buffered_connect.h"
#include "network/buffered_input.h"
#include "network/buffered_test_fixture.h"
#include "network/handle_masks.h"
#include "network/network_handles.h"
#include "network/output_queue.h"
#include "network/wait_for_sockets.h"

namespace buffered_select_test {

using network_test::BufferedTest;
using network_test::kPing;
using network_test::kPong;
using network_test::message;
using network_test::TestPeer;

class BufferedSelect : public BufferedTest {
 protected:
  // What a select answers that asks for these: 0 or a failure, else 'r' and 'w' for what is ready.
  std::string select(std::string_view asked, i32 timeout) {
    const auto mask = [this](bool set) {
      auto made = std::make_unique<NI_MASK_T>();
      if (set) network::add_handle(made.get(), hdl);
      return made;
    };
    const auto read_mask = mask(asked.find('r') != asked.npos);
    const auto write_mask = mask(asked.find('w') != asked.npos);
    const i32 rc = NiISelectImpl(read_mask.get(), write_mask.get(), timeout);
    if (rc != 0) return rc == NIETIMEOUT ? "timeout" : std::to_string(rc);
    return std::string(read_mask->hdl_count, 'r') + std::string(write_mask->hdl_count, 'w');
  }
};

TEST_F(BufferedSelect, KnowsOfAMessageThatWasReadAlready) {
  peer.send(message("hello"));
  EXPECT_EQ(NiPeek(hdl, 5000), 0);
  EXPECT_EQ(select("r", -1), "r");
  EXPECT_EQ(select("rw", -1), "rw");
  EXPECT_EQ(select("w", -1), "w");
}

TEST_F(BufferedSelect, WaitsForWholeMessages) {
  peer.send(message("hello").substr(0, 6));
  EXPECT_EQ(select("r", 20), "timeout");
  EXPECT_EQ(select("rw", 20), "w");
  peer.send("llo");
  EXPECT_EQ(select("r", 5000), "r");
}

TEST_F(BufferedSelect, AnswersPingsWithinItsTime) {
  std::atomic<bool> stop = false;
  std::thread sender([&] {
    while (!stop) {
      peer.send(kPing);
      platform::sleep_ms(5);
    }
  });
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(select("r", 50), "timeout");
  EXPECT_LT(platform::monotonic_ns() - start, 1'000'000'000);
  stop = true;
  sender.join();
  EXPECT_EQ(peer.receive(12), kPong);
}

TEST_F(BufferedSelect, MovesOutputUnseen) {
  block_output();
  EXPECT_EQ(select("w", 0), "timeout");
  std::thread partner([this] {
    EXPECT_TRUE(peer.receive(big.size() + 4) == message(big));
    peer.send(message("answer"));
  });
  EXPECT_EQ(select("r", 5000), "r");
  partner.join();
  EXPECT_FALSE(ext->has_output());
}

TEST_F(BufferedSelect, SleepsWhileAHandshakeHoldsOutputBack) {
  NiBufHandshake(ext, true);
  const auto time_used = [] {
    i64 system = 0;
    i64 user = 0;
    platform::thread_times(&system, &user);
    return system + user;
  };
  const i64 before = time_used();
  EXPECT_EQ(select("w", 200), "timeout");
  EXPECT_LT(time_used() - before, 20'000);
  NiBufHandshake(ext, false);
  EXPECT_EQ(select("w", 5000), "w");
}

TEST_F(BufferedSelect, ReportsAnErrorAsAsked) {
  peer.close();
  EXPECT_EQ(select("r", 5000), "r");
  EXPECT_EQ(ext->bufstat, NIBUF_ERR);
  EXPECT_EQ(select("w", -1), "w");
  EXPECT_EQ(select("rw", -1), "rw");
  EXPECT_EQ(read().rc, NIECONN_BROKEN);
}

TEST_F(BufferedSelect, CheckCountsWhatIsThere) {
  u32 count = 0;
  peer.send(message(std::string(300, 'x')).substr(0, 104));
  EXPECT_EQ(NiBufCheck(ext, 20, &count, 1), NIETIMEOUT);
  EXPECT_EQ(count, 100u);
  EXPECT_EQ(NiReadPending(hdl), 100);
  peer.send(std::string(200, 'x'));
  EXPECT_EQ(NiBufCheck(ext, 5000, &count, 1), 0);
  EXPECT_EQ(count, 300u);
  EXPECT_EQ(NiBufCheck(ext, 0, &count, 2), 0);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(NiBufCheck(ext, 0, &count, 3), NIEINVAL);
}

TEST_F(BufferedSelect, SaysWhatToWaitFor) {
  u32 kind, interest, wait, ready;
  u8 now = 0;
  EXPECT_EQ(NiBufWaitMask(ext, &kind, &interest, &now), NIBUF_OK);
  EXPECT_EQ(interest, 0u);
  NiBufPollMask(ext, 3, 3, &wait, &ready);
  EXPECT_EQ(wait, 3u);
  EXPECT_EQ(ready, 0u);

  peer.send(message("hello"));
  EXPECT_EQ(NiPeek(hdl, 5000), 0);
  EXPECT_EQ(NiBufWaitMask(ext, &kind, &interest, &now), 1u);
  EXPECT_EQ(now, 1);
  NiBufPollMask(ext, 3, 3, &wait, &ready);
  EXPECT_EQ(wait, 2u);
  EXPECT_EQ(ready, 1u);

  NiBufErr(ext, NIECONN_BROKEN);
  EXPECT_EQ(NiBufWaitMask(ext, &kind, &interest, &now), 3u);
  NiBufPollMask(ext, 1, 2, &wait, &ready);
  EXPECT_EQ(wait, 1u);
  EXPECT_EQ(ready, 2u);
}

// Without a free handle the client is turned away; a caller that then accepts would wait in vain.
TEST(ListeningWithoutFreeHandles, DoesNotAskToAccept) {
  ASSERT_EQ(NiInit2(2), 0);  // room for the listening handle alone
  u16 port = 0;
  NiHandle hdl = kNoHandle;
  ASSERT_EQ(NiBuf2Listen(&port, &hdl), 0);
  const TestPeer client = TestPeer::connected_to(NiHtons(port));
  NI_MASK_T mask = {};
  network::add_handle(&mask, hdl);
  EXPECT_EQ(NiISelectImpl(&mask, nullptr, 50), NIETIMEOUT);
  EXPECT_TRUE(client.at_end());
}

}  // namespace buffered_select_test
