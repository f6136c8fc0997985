#include "network/wait_for_sockets.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <memory>
#include <string>
#include <thread>

#include "network/close_and_shutdown.h"
#include "network/handle_masks.h"
#include "network/network_handles.h"
#include "network/test_handle.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace wait_for_sockets_test {

using network_test::elapsed_ms;
using network_test::loopback;
using network_test::TestHandle;
using network_test::TestPeer;

NI_MASK_T mask_of(std::initializer_list<NiHandle> handles) {
  NI_MASK_T mask = {};
  for (const NiHandle hdl : handles) network::add_handle(&mask, hdl);
  return mask;
}

bool equal(const NI_MASK_T& a, const NI_MASK_T& b) { return std::memcmp(&a, &b, sizeof a) == 0; }

// ---- One handle ------------------------------------------------------------------------------

TEST(WaitForSockets, PeeksAtOneSocket) {
  TestHandle side;
  EXPECT_EQ(NiIPeek(side.hdl, &side.rec->sock, SI_PEEK_WRITE, 0), 0);
  EXPECT_EQ(NiIPeek(side.hdl, &side.rec->sock, SI_PEEK_READ, 5), NIETIMEOUT);
  EXPECT_FALSE(ErrHasInfo());
  side.peer.send("x");
  EXPECT_EQ(NiIPeek(side.hdl, &side.rec->sock, SI_PEEK_READ, -1), 0);

  SI_SOCK closed = {TestPeer::listening().socket()};
  EXPECT_EQ(NiIPeek(kNoHandle, &closed, SI_PEEK_READ, 0), 0);  // the read meets the error
  SI_SOCK none;
  EXPECT_EQ(NiIPeek(kNoHandle, &none, SI_PEEK_READ, 0), NIEINVAL);
}

TEST(WaitForSockets, WaitsForConnectionsOnBothSocketsOfAListener) {
  TestPeer first = TestPeer::listening();
  TestPeer second = TestPeer::listening();
  const u16 ports[] = {first.port(), second.port()};
  NiHdlRec* rec = nullptr;
  ASSERT_EQ(NiCreateHandle(first.release(), &rec), 0);
  EXPECT_EQ(NiIPeekListen(rec, 5), NIETIMEOUT);
  rec->local_sock.socket = second.release();
  const TestPeer client = TestPeer::connected_to(ports[1]);
  EXPECT_EQ(NiIPeekListen(rec, 1000), 0);
  NI_MASK_T read = mask_of({NiRecToHdl(rec)});
  EXPECT_EQ(NiISelectImpl(&read, nullptr, 1000), 0);
  EXPECT_EQ(read.hdl_count, 1u);
}

TEST(WaitForSockets, LogsAFailedPeerOnceInARow) {
  const platform::SocketAddress first = loopback(TestPeer::listening().port());
  const platform::SocketAddress second = loopback(NiHtons(1));
  EXPECT_TRUE(note_failed_peer(first));
  EXPECT_FALSE(note_failed_peer(first));
  EXPECT_TRUE(note_failed_peer(second));
  EXPECT_TRUE(note_failed_peer(first));
  forget_failed_peer();
  EXPECT_TRUE(note_failed_peer(first));

  SI_SOCK sock;
  ASSERT_EQ(SiSocketIPv4(SI_SOCK_STREAM, &sock), SI_OK);
  SiSetBlockMode(&sock, 0);
  ASSERT_EQ(SiConnect(&sock, &first.ipv4, first.port), SI_ECONN_INPROG);
  EXPECT_EQ(NiPConnect2(&sock, first, 1000), NIECONN_REFUSED);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERRNO), std::u16string(u"10061"));
  SiClose(&sock);
}

// ---- Many handles ----------------------------------------------------------------------------

TEST(WaitForSockets, SleepsWithoutSockets) {
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(NiISelect(nullptr, nullptr, nullptr, 20), NIETIMEOUT);
  EXPECT_GE(elapsed_ms(start), 20);
}

TEST(WaitForSockets, LeavesInTheMasksWhatIsReady) {
  TestHandle quiet;
  TestHandle busy;
  busy.peer.send("x");
  ASSERT_EQ(NiIPeek(busy.hdl, &busy.rec->sock, SI_PEEK_READ, 1000), 0);
  NI_MASK_T read = mask_of({quiet.hdl, busy.hdl});
  NI_MASK_T write = mask_of({quiet.hdl});
  EXPECT_EQ(NiISelectImpl(&read, &write, 1000), 0);
  EXPECT_TRUE(equal(read, mask_of({busy.hdl})));
  EXPECT_TRUE(equal(write, mask_of({quiet.hdl})));

  read = mask_of({quiet.hdl});
  EXPECT_EQ(NiISelectImpl(&read, nullptr, 5), NIETIMEOUT);
  EXPECT_TRUE(equal(read, mask_of({})));
  EXPECT_EQ(NiISelectImpl(nullptr, nullptr, 0), NIEINVAL);
}

TEST(WaitForSockets, FindsTheHandlesOfASet) {
  TestHandle first;
  TestHandle second;
  const auto set = std::make_unique<SI_FD_SET>();
  SiFdSet(&second.rec->sock, set.get());
  NI_MASK_T mask = {};
  EXPECT_EQ(NiTransMask(&mask, set.get(), 9, NI_TO_HANDLES), 0);
  EXPECT_TRUE(equal(mask, mask_of({second.hdl})));
}

// The translation that a thread keeps must not outlive a close by another thread.
TEST(WaitForSockets, WaitsOnTheNewSocketOfAReusedNumber) {
  TestHandle old;
  const NiHandle hdl = old.hdl;
  const NI_MASK_T mask = mask_of({hdl});
  NI_MASK_T read = mask;
  EXPECT_EQ(NiISelectImpl(&read, nullptr, 0), NIETIMEOUT);

  TestPeer new_peer;
  std::thread([&] {
    NiCloseHandle(hdl);
    const TestPeer holder = TestPeer::listening();  // takes the old socket's number
    TestHandle fresh;
    EXPECT_EQ(fresh.hdl, hdl);
    new_peer = std::move(fresh.peer);
  }).join();
  new_peer.send("x");
  read = mask;
  EXPECT_EQ(NiISelectImpl(&read, nullptr, 1000), 0);
  EXPECT_TRUE(equal(read, mask));
}

TEST(WaitForSockets, KeepsItsTimeLimitThroughSignals) {
  TestHandle side;
  std::atomic<bool> done = false;
  const pthread_t waiting = pthread_self();
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  std::thread disturber([&] {
    while (!done) {
      pthread_kill(waiting, SIGUSR1);
      platform::sleep_ms(5);
    }
  });
  NI_MASK_T read = mask_of({side.hdl});
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(NiISelectImpl(&read, nullptr, 40), NIETIMEOUT);
  EXPECT_EQ(NiIPeek(side.hdl, &side.rec->sock, SI_PEEK_READ, 40), NIETIMEOUT);
  done = true;
  disturber.join();
  EXPECT_GE(elapsed_ms(start), 80);
  EXPECT_LT(elapsed_ms(start), 2000);
}

TEST(WaitForSockets, CountsTheSocketsThatCanBeOpened) {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = 100;
  setrlimit(RLIMIT_NOFILE, &limit);
  const i32 count = NiGetMaxSockets();
  EXPECT_GT(count, 50);
  EXPECT_LT(count, 100);
  EXPECT_EQ(NiGetMaxSockets(), count);  // all are closed again
}

}  // namespace wait_for_sockets_test
