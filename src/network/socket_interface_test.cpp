#include "network/socket_interface.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "network/test_peer.h"
#include "platform/platform.h"
#include "trace/trace_test_fixture.h"

namespace socket_interface_test {

using network_test::TestPeer;

// A handle's record around a socket, closed at the end of the test.
struct OwnedSock : SI_SOCK {
  OwnedSock() {
    SiInit(nullptr);
    EXPECT_EQ(SiSocketIPv4(SI_SOCK_STREAM, this), SI_OK);
  }
  ~OwnedSock() { SiClose(this); }
  OwnedSock(const OwnedSock&) = delete;
  OwnedSock& operator=(const OwnedSock&) = delete;
};

i32 connect_without_waiting(SI_SOCK* sock, u16 port) {
  SiSetBlockMode(sock, 0);
  return SiConnect(sock, &kLoopbackAddress, port);
}

using Set = std::unique_ptr<SI_FD_SET>;
Set set_of(std::initializer_list<const SI_SOCK*> socks) {
  Set set = std::make_unique<SI_FD_SET>();
  for (const SI_SOCK* sock : socks) SiFdSet(sock, set.get());
  return set;
}

// ---- Sets ------------------------------------------------------------------------------------

TEST(SocketSets, StaySortedWithoutDoubles) {
  SI_FD_SET set = {};
  for (const i32 socket : {7, 3, 9, 3, 1}) {
    const SI_SOCK sock = {socket};
    SiFdSet(&sock, &set);
  }
  EXPECT_EQ(std::vector<i64>(set.sockets, set.sockets + set.count), (std::vector<i64>{1, 3, 7, 9}));
  const SI_SOCK seven = {7};
  const SI_SOCK eight = {8};
  SiFdClr(&seven, &set);
  SiFdClr(&eight, &set);
  EXPECT_FALSE(SiFdIsSet(&seven, &set));
  EXPECT_EQ(std::vector<i64>(set.sockets, set.sockets + set.count), (std::vector<i64>{1, 3, 9}));
}

TEST(SocketSets, HoldNoMoreThanTheirSize) {
  const Set set = std::make_unique<SI_FD_SET>();
  for (i32 socket = 0; socket <= static_cast<i32>(NI_FD_SETSIZE); socket++) {
    const SI_SOCK sock = {socket};
    SiFdSet(&sock, set.get());
  }
  EXPECT_EQ(set->count, NI_FD_SETSIZE);
  const SI_SOCK last = {static_cast<i32>(NI_FD_SETSIZE)};
  EXPECT_FALSE(SiFdIsSet(&last, set.get()));
}

// ---- Waiting and connects --------------------------------------------------------------------

TEST(SocketInterface, SelectsWhatIsReady) {
  const TestPeer listener = TestPeer::listening();
  OwnedSock quiet;
  OwnedSock busy;
  ASSERT_EQ(SiConnect(&quiet, &kLoopbackAddress, listener.port()), SI_OK);
  const TestPeer quiet_peer = listener.accept();
  ASSERT_EQ(SiConnect(&busy, &kLoopbackAddress, listener.port()), SI_OK);
  const TestPeer busy_peer = listener.accept();
  busy_peer.send("x");

  const Set read = set_of({&quiet, &busy});
  const Set write = set_of({&quiet});
  u32 ready = 0;
  EXPECT_EQ(SiSelect(read.get(), write.get(), nullptr, 1000, &ready, nullptr), SI_OK);
  EXPECT_FALSE(SiFdIsSet(&quiet, read.get()));
  EXPECT_TRUE(SiFdIsSet(&quiet, write.get()));
  if (!SiFdIsSet(&busy, read.get())) {  // the byte may still have been under way
    EXPECT_EQ(SiPeek(&busy, SI_PEEK_READ, 1000), SI_OK);
  }
  EXPECT_EQ(ready, read->count + write->count);
  EXPECT_EQ(SiPeek(&quiet, SI_PEEK_READ, 0), SI_ETIMEOUT);

  const Set both = set_of({&quiet, &busy});
  EXPECT_EQ(SiSelectInt(both.get(), nullptr, nullptr, 1000, &ready, nullptr), SI_OK);
  EXPECT_EQ(ready, 1u);
  EXPECT_TRUE(SiFdIsSet(&busy, both.get()));
}

TEST(SocketInterface, SelectWithoutSocketsSleeps) {
  SI_FD_SET empty = {};
  u32 ready = 1;
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(SiSelect(&empty, nullptr, nullptr, 20, &ready, nullptr), SI_OK);
  EXPECT_GE(platform::monotonic_ns() - start, 20'000'000);
  EXPECT_EQ(ready, 0u);
}

TEST(SocketInterface, SelectRefusesAClosedSocket) {
  SI_SOCK gone;
  {
    const OwnedSock sock;
    gone = sock;
  }
  const Set read = set_of({&gone});
  u32 ready = 0;
  i32 error = 0;
  EXPECT_EQ(SiSelect(read.get(), nullptr, nullptr, -1, &ready, &error), SI_EINVAL_SOCK);
  EXPECT_EQ(error, WSAENOTSOCK);
}

TEST(SocketInterface, FollowsAConnectToItsSuccess) {
  const TestPeer listener = TestPeer::listening();
  OwnedSock sock;
  EXPECT_EQ(SiPeekPendConn(&sock, 0), SI_OK);  // none under way
  ASSERT_EQ(connect_without_waiting(&sock, listener.port()), SI_ECONN_INPROG);
  EXPECT_EQ(SiPeekPendConn(&sock, 1000), SI_OK);
  EXPECT_EQ(SiPeekPendConn(&sock, 0), SI_OK);
}

// With and without a select in between, the reason is told each time until the socket is closed.
TEST(SocketInterface, KeepsTheReasonOfAFailedConnect) {
  const u16 port = TestPeer::listening().port();
  for (const bool with_select : {false, true}) {
    OwnedSock sock;
    ASSERT_EQ(connect_without_waiting(&sock, port), SI_ECONN_INPROG);
    if (with_select) {
      const Set read = std::make_unique<SI_FD_SET>();
      const Set write = set_of({&sock});
      u32 ready = 0;
      EXPECT_EQ(SiSelect(read.get(), write.get(), nullptr, 1000, &ready, nullptr), SI_OK);
      EXPECT_TRUE(SiFdIsSet(&sock, read.get()));
      EXPECT_TRUE(SiFdIsSet(&sock, write.get()));
      EXPECT_EQ(ready, 2u);
    }
    for (int i = 0; i < 2; i++) {
      sock.last_error = i == 0 ? 0 : sock.last_error;
      EXPECT_EQ(SiPeekPendConn(&sock, 1000), SI_ECONN_REFUSE);
      EXPECT_EQ(sock.last_error, WSAECONNREFUSED);
    }
  }
  const OwnedSock next;  // has the same number and none of the past
  SI_SOCK same = next;
  EXPECT_EQ(SiPeekPendConn(&same, 0), SI_OK);
}

TEST(SocketInterface, TimesOutWhileAConnectHangs) {
  // A full queue of the listener leaves further connects unanswered.
  const TestPeer listener = TestPeer::listening(0);
  const TestPeer first = TestPeer::connected_to(listener.port());
  OwnedSock second;
  OwnedSock third;
  connect_without_waiting(&second, listener.port());
  ASSERT_EQ(connect_without_waiting(&third, listener.port()), SI_ECONN_INPROG);
  EXPECT_EQ(SiPeekPendConn(&third, 20), SI_ETIMEOUT);
}

// ---- Calls on one socket ---------------------------------------------------------------------

TEST(SocketInterface, AcceptsAndNamesBothEnds) {
  OwnedSock listener;
  u16 port = 0;
  ASSERT_EQ(SiBind(&listener, &kLoopbackAddress, nullptr), SI_OK);
  ASSERT_EQ(SiListen(&listener, 5), SI_OK);
  ASSERT_EQ(SiGetSockName(&listener, nullptr, &port), SI_OK);
  SiSetBlockMode(&listener, 0);
  SI_SOCK accepted;
  EXPECT_EQ(SiAccept(&listener, nullptr, nullptr, &accepted), SI_ETIMEOUT);

  const TestPeer peer = TestPeer::connected_to(port);
  ASSERT_EQ(SiPeek(&listener, SI_PEEK_READ, 1000), SI_OK);
  u32 address = 0;
  u16 peer_port = 0;
  ASSERT_EQ(SiAccept(&listener, &address, &peer_port, &accepted), SI_OK);
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_EQ(peer_port, peer.port());
  u16 same_port = 0;
  EXPECT_EQ(SiGetPeerName(&accepted, &address, &same_port), SI_OK);
  EXPECT_EQ(same_port, peer_port);
  SiClose(&accepted);

  OwnedSock other;
  EXPECT_EQ(SiBind(&other, &kLoopbackAddress, &port), SI_EPORT_INUSE);
  const u32 foreign = NiHtonl(0xC0000201);  // 192.0.2.1, which no host has
  EXPECT_EQ(SiBind(&other, &foreign, nullptr), SI_EADDR_NAVAIL);
  EXPECT_EQ(other.last_error, WSAEADDRNOTAVAIL);
}

TEST(SocketInterface, MovesDataInVectors) {
  const TestPeer listener = TestPeer::listening();
  OwnedSock sock;
  ASSERT_EQ(SiConnect(&sock, &kLoopbackAddress, listener.port()), SI_OK);
  TestPeer peer = listener.accept();

  char first[] = "abc";
  char second[] = "defgh";
  const SiVector vector[] = {{first, 3}, {second, 5}};
  i32 moved = 0;
  EXPECT_EQ(SiSendV(&sock, vector, 2, &moved), SI_OK);
  EXPECT_EQ(moved, 8);
  EXPECT_EQ(peer.receive(8), "abcdefgh");

  peer.send("1234");
  EXPECT_EQ(SiPeek(&sock, SI_PEEK_READ, 1000), SI_OK);
  EXPECT_EQ(SiRecvV(&sock, vector, 2, &moved), SI_OK);
  EXPECT_EQ(moved, 4);
  EXPECT_STREQ(first, "123");
  EXPECT_STREQ(second, "4efgh");

  peer.reset();
  EXPECT_EQ(SiRecv(&sock, first, 1, &moved), SI_ECONN_BROKEN);
}

TEST(SocketInterface, MovesDatagramsOfBothFamilies) {
  const u8 ipv6_loopback[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
  for (const bool is_ipv6 : {false, true}) {
    const void* const own = is_ipv6 ? static_cast<const void*>(ipv6_loopback) : &kLoopbackAddress;
    SI_SOCK sock;
    const bool is_bound = (is_ipv6 ? SiSocketIPv6 : SiSocketIPv4)(SI_SOCK_DGRAM, &sock) == SI_OK &&
                          SiBind(&sock, own, nullptr) == SI_OK;
    if (is_ipv6 && !is_bound) GTEST_SKIP() << "this host has no IPv6";
    EXPECT_EQ(std::u16string(SiFamilyName(&sock)), is_ipv6 ? u"AF_INET6" : u"AF_INET");
    EXPECT_EQ(std::u16string(SiTypeName(&sock)), u"SOCK_DGRAM");
    u16 port = 0;
    i32 moved = 0;
    ASSERT_EQ(SiGetSockName(&sock, nullptr, &port), SI_OK);
    ASSERT_EQ(SiSendTo(&sock, "abc", 3, own, port, &moved), SI_OK);
    char text[8];
    u8 sender[16] = {};
    u16 sender_port = 0;
    EXPECT_EQ(SiRecvFrom(&sock, text, sizeof text, sender, &sender_port, &moved), SI_OK);
    EXPECT_EQ(std::string(text, text + moved), "abc");
    EXPECT_EQ(std::memcmp(sender, own, is_ipv6 ? 16 : 4), 0);
    EXPECT_EQ(sender_port, port);
    SiClose(&sock);
  }
}

TEST(SocketInterface, HandsASocketOver) {
  const network_test::TestConnection carrier;
  const network_test::TestConnection passed;
  SI_SOCK giver = {carrier.own.socket()};
  SI_SOCK taker = {carrier.peer.socket()};
  ASSERT_EQ(platform::socket_open_door(), 0);
  ASSERT_EQ(SiSendSocket(&giver, passed.own.socket(), platform::process_number()), SI_OK);
  SI_SOCK taken;
  ASSERT_EQ(SiRecvSocket(&taker, &taken), SI_OK);
  EXPECT_EQ(taken.type, u32{SI_SOCK_STREAM});
  EXPECT_EQ(SiSend(&taken, "mine", 4, nullptr), SI_OK);
  EXPECT_EQ(passed.peer.receive(4), "mine");

  bool stays_here = false;
  EXPECT_EQ(SiGetCloseExec(&taken, &stays_here), SI_OK);
  EXPECT_TRUE(stays_here);
  EXPECT_EQ(SiSetCloseExec(&taken, false), SI_OK);
  EXPECT_EQ(SiGetCloseExec(&taken, &stays_here), SI_OK);
  EXPECT_FALSE(stays_here);
  SiClose(&taken);

  carrier.own.send("no ticket");
  EXPECT_EQ(SiRecvSocket(&taker, &taken), SI_EINTERN);
  EXPECT_EQ(taker.last_error, SI_LAST_LENGTH);
}

TEST(SocketInterface, TakesOptionsInTheWidthOfTheirValues) {
  OwnedSock sock;
  const u8 on = 1;
  const u32 seconds = 3;
  EXPECT_EQ(SiSetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_LINGER, &on, &seconds), SI_OK);
  u8 flags[] = {0, 0xEE};  // the byte behind the switch must stay
  u32 read_seconds = 0;
  EXPECT_EQ(SiGetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_LINGER, flags, &read_seconds), SI_OK);
  EXPECT_EQ(flags[0], 1);
  EXPECT_EQ(flags[1], 0xEE);
  EXPECT_EQ(read_seconds, 3u);
  EXPECT_EQ(SiSetSockOpt(&sock, SI_SOL_SOCKET, 4711, &on, nullptr), SI_EINVAL_OPT);
  EXPECT_EQ(sock.last_error, SI_LAST_OPTION);
  i32 mode = 0;
  EXPECT_EQ(SiGetBlockMode(&sock, &mode), SI_ENOTIMPL);
  SI_SOCK local;
  EXPECT_EQ(SiSocketUDS(SI_SOCK_STREAM, &local), SI_EINVAL);
  EXPECT_EQ(local.last_error, WSAEAFNOSUPPORT);
}

// ---- Texts -----------------------------------------------------------------------------------

TEST(SocketInterface, NamesCodesAndOperations) {
  EXPECT_EQ(std::u16string(SiErrName(SI_ECONN_REFUSE)), u"SI_ECONN_REFUSE");
  EXPECT_EQ(std::u16string(SiErrText(SI_EMEMORY)), u"unable to allocate sufficient memory");
  for (const i32 code : {-1, 12, 17}) {
    EXPECT_EQ(SiErrName(code), nullptr);
    EXPECT_EQ(SiErrText(code), nullptr);
  }
  EXPECT_EQ(std::u16string(SiFuncName(SI_FN_RECV_SOCKET)), u"SiRecvSocket");
  EXPECT_EQ(std::u16string(SiOsCallName(SI_FN_PEEK_PEND_CONN)), u"select, getsockopt");
  EXPECT_EQ(SiFuncName(36), nullptr);

  VEM_UC text[9] = {};
  SiLastErrorText(SI_LAST_FAMILY, text, 9);
  EXPECT_EQ(std::u16string(text), u"protocol");
  SiLastErrorText(WSAEINTR, text, 9);
  EXPECT_EQ(std::u16string(text), u"WSAEINTR");
}

using SocketTrace = TraceTest;

TEST_F(SocketTrace, ShowsTheLastErrorAndThePlatform) {
  DpTrcSetFile(file.stream);
  const SI_SOCK sock = {.socket = 7, .last_error = SI_LAST_FAMILY};
  SiTraceLastError(&sock);
  EXPECT_THAT(file.written(),
              testing::HasSubstr("Error: socket 7; error 2048 (protocol family not supported)"));
  SiPrintPlatformInfo(file.stream);
  EXPECT_THAT(file.written(),
              testing::EndsWith("FD_SETSIZE        : 16384\nsizeof(fd_set)    : 131080\n\n"));
}

}  // namespace socket_interface_test
