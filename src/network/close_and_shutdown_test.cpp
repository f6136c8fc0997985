#include "network/close_and_shutdown.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "network/buffered_handles.h"
#include "network/network_calls.h"
#include "network/test_handle.h"

namespace close_and_shutdown_test {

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

TEST(Close, UnderAWriterLetsNothingReachTheNextPartner) {
  const std::string body(8'000'000, 'b');
  for (const i32 timeout : {NI_BLOCK, 60'000}) {
    const TestHandle side(8192);
    std::thread writer([&] {
      EXPECT_NE(NiWrite(side.hdl, body.data(), static_cast<i32>(body.size()), timeout, nullptr), 0);
    });
    side.peer.receive(1);  // the writer is inside
    EXPECT_EQ(NiCloseHandle(side.hdl), 0);
    const TestHandle next;
    side.peer.receive(body.size() + 3);
    EXPECT_EQ(NiShutdownHandle(next.hdl, SI_SHUT_SEND), 0);
    EXPECT_EQ(next.peer.receive(body.size()).size(), 0u);
    writer.join();
  }
}

TEST(Close, UnderAReaderEndsItsReadAndThenFreesTheNumber) {
  for (const bool buffered : {false, true}) {
    const TestHandle side;
    if (buffered) {
      ASSERT_EQ(NiBufHdlInit(side.rec), 0);
    }
    char buffer[100];
    i32 length = 0;
    // Either kind of handle keeps half a ping in a packet, into which the next read goes on.
    side.peer.send(std::string_view("\0\0\0\x08NI_P", 8));
    ASSERT_EQ(NiRead(side.hdl, buffer, sizeof buffer, 20, &length), NIETIMEOUT);
    std::thread reader([&] {
      const i32 rc = NiRead(side.hdl, buffer, sizeof buffer, NI_BLOCK, &length);
      EXPECT_TRUE(rc == NIECONN_BROKEN || rc == NIEINVAL) << rc;  // the second: it came too late
    });
    platform::sleep_ms(20);
    EXPECT_EQ(NiCloseHandle(side.hdl), 0);
    reader.join();
    EXPECT_TRUE(side.peer.at_end());
    EXPECT_EQ(TestHandle().hdl, side.hdl);
  }
}

TEST(Close, UnderAReaderLeavesASharedConnectionToTheOtherProcess) {
  const TestHandle side;
  const pid_t child = fork();
  if (child == 0) {
    char word[6];
    i32 length = 0;
    alarm(20);
    const i32 socket = side.rec->sock.socket;
    if (platform::socket_receive(socket, word, sizeof word, 0, &length) != 0 || length == 0) {
      _exit(1);
    }
    platform::socket_send(socket, word, static_cast<u32>(length), nullptr, 0, 0, &length);
    _exit(0);
  }
  std::thread reader([&] {
    char buffer[100];
    i32 length = 0;
    const i32 rc = NiRead(side.hdl, buffer, sizeof buffer, 200, &length);
    EXPECT_TRUE(rc == NIETIMEOUT || rc == NIEINVAL) << rc;  // the second: it came too late
    EXPECT_EQ(NiRead(side.hdl, buffer, sizeof buffer, 5000, &length), NIEINVAL);
  });
  platform::sleep_ms(20);
  EXPECT_EQ(NiCloseHandle(side.hdl), 0);
  reader.join();
  side.peer.send("hello");
  EXPECT_EQ(side.peer.receive(5), "hello");
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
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

}  // namespace close_and_shutdown_test
