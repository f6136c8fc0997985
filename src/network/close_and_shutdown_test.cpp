#include "network/close_and_shutdown.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "network/network_calls.h"
#include "network/test_handle.h"

using network_test::TestHandle;
using network_test::TestPeer;

TEST(Close, OfAListenerTakesTheUncollectedConnectionAlong) {
  u16 port = 0;
  NiHandle listener = kNoHandle;
  ASSERT_EQ(Ni2Listen(&port, &listener), 0);
  const TestPeer peer = TestPeer::connected_to(NiHtons(port));
  ASSERT_EQ(NiIAccept(NiHdlToRec(listener), 1000), 0);
  const NiHdlRec* const accepted = NiHdlToRec(listener)->accepted.resolve();
  EXPECT_EQ(NiCloseHandle(listener), 0);
  EXPECT_TRUE(peer.at_end());
  EXPECT_FALSE(accepted->in_use());
}

TEST(Close, ByManyThreadsHappensOnce) {
  for (int round = 0; round < 20; ++round) {
    const TestHandle side;
    std::latch together(4);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        together.arrive_and_wait();
        NiHdlRec* rec = side.rec;
        EXPECT_EQ(NiICloseHandle(&rec), 0);
        EXPECT_EQ(rec, nullptr);
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(side.peer.at_end());
    NiHdlRec* next[2];
    for (NiHdlRec*& rec : next) ASSERT_EQ(NiCreateHandle(-1, &rec), 0);
    EXPECT_NE(next[0], next[1]) << "the number was given back twice";
    for (NiHdlRec*& rec : next) NiICloseHandle(&rec);
  }
}

TEST(Shutdown, EndsOneDirection) {
  const TestHandle side;
  EXPECT_EQ(NiShutdownHandle(side.hdl, 3), NIEINVAL);
  EXPECT_EQ(NiShutdownHandle(side.hdl, 1), 0);
  EXPECT_TRUE(side.peer.at_end());
  side.peer.send(network_test::message("still heard"));
  char buffer[100];
  i32 received = 0;
  EXPECT_EQ(NiRead(side.hdl, buffer, sizeof buffer, 1000, &received), 0);
  EXPECT_EQ(received, 11);
}

TEST(Shutdown, ForReadingKeepsOutWhatComesLater) {
  const TestHandle side;
  EXPECT_EQ(NiShutdownHandle(side.hdl, 0), 0);
  side.peer.send(network_test::message("late"));
  char buffer[100];
  i32 received = 0;
  EXPECT_EQ(NiRead(side.hdl, buffer, sizeof buffer, 1000, &received), NIECONN_BROKEN);
  EXPECT_EQ(NiRawRead(side.hdl, buffer, sizeof buffer, 1000, &received), NIECONN_BROKEN);
  EXPECT_EQ(NiWrite(side.hdl, "said", 4, 1000, &received), 0);
  EXPECT_EQ(side.peer.receive(8), network_test::message("said"));
}
