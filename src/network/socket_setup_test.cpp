#include "network/socket_setup.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <string>

#include "network/close_and_shutdown.h"
#include "network/datagrams.h"
#include "network/handle_masks.h"
#include "network/network_handles.h"
#include "network/network_settings.h"
#include "network/socket_primitives.h"
#include "network/test_peer.h"
#include "network/wait_for_sockets.h"
#include "trace/error_record.h"

namespace socket_setup_test {

using network_test::TestPeer;

class SocketSetup : public testing::Test {
 protected:
  SocketSetup() {
    EXPECT_EQ(NiInit(), 0);
    EXPECT_EQ(NiCreateHandle(-1, &rec), 0);
  }
  ~SocketSetup() override { NiExit(); }

  u32 option(i32 level, i32 number) const {
    u32 value = 99;
    u32 unused = 0;
    EXPECT_EQ(platform::socket_option(rec->sock.socket, level, number, &value, &unused), 0);
    return value;
  }

  NiHdlRec* rec = nullptr;
};

// A port in host byte order that another socket holds.
struct TakenPort {
  TestPeer holder = TestPeer::listening();
  u16 number = NiNtohs(holder.port());
};

TEST_F(SocketSetup, GivesStreamsTheirOptions) {
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  EXPECT_EQ(option(SI_IPPROTO_TCP, SI_TCP_NODELAY), 1u);
  EXPECT_EQ(option(SI_SOL_SOCKET, SI_SO_REUSEADDR), 1u);
  EXPECT_EQ(option(SI_SOL_SOCKET, SI_SO_KEEPALIVE), 0u);
  EXPECT_EQ(rec->sock.family, SI_AF_INET);
}

TEST_F(SocketSetup, RaisesTheBuffersOfDatagramsOnlyWhereTheyAreSmaller) {
  SI_SOCK sock;
  ASSERT_EQ(SiSocketIPv4(SI_SOCK_DGRAM, &sock), SI_OK);
  const u32 small = 5000;
  const u32 large = 50000;
  SiSetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_SNDBUF, &small, nullptr);
  SiSetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_RCVBUF, &large, nullptr);
  ASSERT_EQ(NiIInitSocket(kNoHandle, &sock), 0);
  network::install_socket(rec, sock);
  EXPECT_EQ(option(SI_SOL_SOCKET, SI_SO_SNDBUF), 32768u);
  EXPECT_EQ(option(SI_SOL_SOCKET, SI_SO_RCVBUF), large);
}

TEST_F(SocketSetup, ReplacesAnOldSocketAndKeepsTheBlockingMode) {
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  const u32 changes = ni_socket_changes;
  EXPECT_EQ(NiIBlockMode(rec, 0), 0);
  ASSERT_EQ(NiISocket(rec, 0, 0), 0);
  EXPECT_GT(ni_socket_changes, changes);
  EXPECT_EQ(rec->sock.type, SI_SOCK_DGRAM);
  char byte;
  i32 received = 0;
  EXPECT_EQ(platform::socket_receive(rec->sock.socket, &byte, 1, 0, &received), WSAEWOULDBLOCK);
}

TEST_F(SocketSetup, RefusesUnusableSockets) {
  EXPECT_EQ(NiISocket(rec, NI_SOCKET_STREAM | NI_SOCKET_LOCAL, 0), NIEINTERN);
  EXPECT_EQ(rec->sock.socket, -1);
  SI_SOCK sock = {TestPeer::listening().release(), SI_AF_INET, SI_SOCK_RAW, 0};
  EXPECT_EQ(NiIInitSocket(kNoHandle, &sock), NIEINVAL);
  EXPECT_EQ(sock.socket, -1);
}

// As in a program that has many files open.
TEST_F(SocketSetup, TakesSocketsOfAnyNumber) {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  if (limit.rlim_max <= NI_FD_SETSIZE + 1) GTEST_SKIP() << "this process cannot have so many";
  setrlimit(RLIMIT_NOFILE, &limit);
  const auto [own, peer] = network_test::TestConnection();
  SI_SOCK sock = {dup2(own.socket(), NI_FD_SETSIZE + 1), SI_AF_INET, SI_SOCK_STREAM, 0};
  ASSERT_EQ(NiIInitSocket(kNoHandle, &sock), 0);
  network::install_socket(rec, sock);
  const NiHandle hdl = NiRecToHdl(rec);
  NI_MASK_T mask = {};
  network::add_handle(&mask, hdl);
  EXPECT_EQ(NiISelectImpl(&mask, nullptr, 0), NIETIMEOUT);
  peer.send("x");
  network::add_handle(&mask, hdl);
  EXPECT_EQ(NiISelectImpl(&mask, nullptr, 5000), 0);
  EXPECT_EQ(mask.hdl_count, 1u);
}

TEST_F(SocketSetup, LeavesNoSocketBehind) {
  const auto lowest_free = [] {
    const TestPeer next = TestPeer::listening();
    return next.socket();
  };
  const i32 before = lowest_free();
  for (int i = 0; i < 3; i++) {
    NiHdlRec* other = nullptr;
    ASSERT_EQ(NiCreateHandle(-1, &other), 0);
    EXPECT_EQ(NiISocket(other, NI_SOCKET_STREAM, 0), 0);
    EXPECT_EQ(NiISocket(other, 0, 0), 0);
    EXPECT_EQ(NiISocket(other, NI_SOCKET_LOCAL, 0), NIEINTERN);
    NiCloseHandle(NiRecToHdl(other));
  }
  EXPECT_EQ(lowest_free(), before);
}

// ---- Binding ---------------------------------------------------------------------------------

TEST_F(SocketSetup, BindsToThePortAskedForOrAnyOther) {
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  u16 port = 0;
  ASSERT_EQ(NiBind(rec, &port, &kLoopbackAddress, 1), 0);
  platform::SocketAddress local;
  ASSERT_EQ(NiPGetPort(rec->sock.socket, &local), 0);
  EXPECT_EQ(local, network_test::loopback(port));
}

TEST_F(SocketSetup, NamesTheServiceThatIsInUse) {
  const TakenPort taken;
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  u16 port = NiHtons(taken.number);
  EXPECT_EQ(NiBind(rec, &port, nullptr, 1), NIESERV_USED);
  EXPECT_EQ(ErrGetFld(ERR_FLD_RC), std::u16string(u"-4"));
  const std::u16string text = ErrGetFld(ERR_FLD_ERROR);
  EXPECT_TRUE(text.starts_with(u"service '") && text.ends_with(u"' in use"));
  EXPECT_EQ(text.find(u'?'), std::u16string::npos);

  ErrClear();
  const u32 foreign = NiHtonl(0xC0000201);  // 192.0.2.1
  port = 0;
  EXPECT_EQ(NiBind(rec, &port, &foreign, 1), NIEMYHOST_VERIFY);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), std::u16string(u"verify own hostname (192.0.2.1) failed"));
}

TEST_F(SocketSetup, SearchesTheRangeFromItsTopDownwards) {
  const TakenPort taken;
  ni_settings.port_range = true;
  ni_settings.max_port = taken.number;
  ni_settings.min_port = static_cast<u16>(taken.number - 40);
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  u16 port = NI_PORT_SEARCH;
  ASSERT_EQ(NiBind(rec, &port, &kLoopbackAddress, 0), 0);
  EXPECT_LT(NiNtohs(port), taken.number);
  EXPECT_GE(NiNtohs(port), taken.number - 40);
  EXPECT_FALSE(ErrHasInfo());  // ports in use are no failure

  NiHdlRec* next = nullptr;
  ASSERT_EQ(NiCreateHandle(-1, &next), 0);
  ASSERT_EQ(NiISocket(next, NI_SOCKET_STREAM, 0), 0);
  u16 next_port = NI_PORT_SEARCH;
  ASSERT_EQ(NiBind(next, &next_port, &kLoopbackAddress, 0), 0);
  EXPECT_LT(NiNtohs(next_port), NiNtohs(port));
}

TEST_F(SocketSetup, GivesUpWhenTheRangeHasNoFreePort) {
  const TakenPort taken;
  ni_settings.port_range = true;
  ASSERT_EQ(NiISocket(rec, NI_SOCKET_STREAM, 0), 0);
  struct Range {
    u16 min, max;
  };
  for (const Range& range : {Range{taken.number, taken.number}, Range{2000, 1000}}) {
    ni_settings.min_port = range.min;
    ni_settings.max_port = range.max;
    u16 port = NI_PORT_SEARCH;
    EXPECT_EQ(NiBind(rec, &port, &kLoopbackAddress, 0), NIENOFREEPORT);
  }
}

// ---- Datagram handles ------------------------------------------------------------------------

TEST_F(SocketSetup, FixesPartnerAndAddressOfDatagramHandles) {
  ASSERT_EQ(NiISocket(rec, 0, 0), 0);
  const NiHandle hdl = NiRecToHdl(rec);
  EXPECT_EQ(NiDgHdlBind(hdl, kLoopbackAddress, 0), NIEINVAL);  // not a datagram handle yet
  rec->conn_kind = NI_KIND_DATAGRAM;
  EXPECT_EQ(NiDgHdlBind(hdl, kLoopbackAddress, 0), 0);
  EXPECT_EQ(NiDgHdlConnectName(hdl, u"127.0.0.1", u"3299"), 0);
  EXPECT_EQ(rec->state, NI_CONNECTED);
  EXPECT_EQ(rec->peer_addr, kLoopbackAddress);
  EXPECT_EQ(rec->peer_port, NiHtons(3299));
  EXPECT_EQ(NiDgHdlConnectName(hdl, nullptr, u"a service name of 32 characters."), NIEINVAL);
  EXPECT_EQ(NiDgHdlBindName(hdl, nullptr, nullptr), NIEINVAL);
}

}  // namespace socket_setup_test
