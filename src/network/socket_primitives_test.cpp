#include "network/socket_primitives.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "network/test_peer.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace socket_primitives_test {

using network_test::elapsed_ms;
using network_test::loopback;
using network_test::TestPeer;
using platform::SocketAddress;

struct Connection : network_test::TestConnection {
  using TestConnection::TestConnection;
  i32 socket() const { return own.socket(); }
  i32 read(void* buffer, u32 length, i32 timeout, i32* received) const {
    return NiPRead(kNoHandle, socket(), buffer, length, timeout, received);
  }
};

std::u16string error_field(ErrField field) { return ErrGetFld(field); }

// ---- Reading and writing ---------------------------------------------------------------------

TEST(SocketPrimitives, ReadWhatIsThereOrWaitForIt) {
  const Connection connection;
  char buffer[8] = {};
  i32 received = 99;
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(connection.read(buffer, sizeof buffer, 20, &received), NIETIMEOUT);
  EXPECT_GE(elapsed_ms(start), 20);
  EXPECT_EQ(connection.read(buffer, sizeof buffer, 0, &received), NIETIMEOUT);
  EXPECT_EQ(received, 0);
  EXPECT_FALSE(ErrHasInfo());

  // Blocking or not, with a limit or without.
  for (const bool blocking : {true, false}) {
    ASSERT_EQ(NiPBlockMode(connection.socket(), blocking), 0);
    for (const i32 timeout : {NI_BLOCK, 5000}) {
      connection.peer.send("abc");
      EXPECT_EQ(connection.read(buffer, sizeof buffer, timeout, &received), 0);
      EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(received)), "abc");
    }
  }
}

TEST(SocketPrimitives, TellAnOrderlyEndFromAReset) {
  char byte;
  i32 received = 99;
  Connection closed;
  closed.peer.close();
  EXPECT_EQ(closed.read(&byte, 1, 5000, &received), NIECONN_BROKEN);
  EXPECT_EQ(received, 0);
  EXPECT_EQ(error_field(ERR_FLD_RC), u"-6");

  Connection reset;
  reset.peer.reset();
  EXPECT_EQ(reset.read(&byte, 1, 5000, &received), NIECONN_BROKEN);
  EXPECT_EQ(received, -1);
}

TEST(SocketPrimitives, WriteWithinTheTimeLimitInAnyMode) {
  const Connection connection(4096);
  const std::string large(10'000'000, 'x');
  for (const bool blocking : {true, false}) {
    ASSERT_EQ(NiPBlockMode(connection.socket(), blocking), 0);
    const i64 start = platform::monotonic_ns();
    i32 written = 0;
    i32 rc = 0;
    while (rc == 0) {
      rc = NiPWrite(kNoHandle, connection.socket(), large.data(), 100, large.data(),
                    static_cast<u32>(large.size()), 20, &written);
    }
    EXPECT_EQ(rc, NIETIMEOUT);
    EXPECT_EQ(written, 0);
    EXPECT_GE(elapsed_ms(start), 20);
    EXPECT_LT(elapsed_ms(start), 2000);
  }
}

TEST(SocketPrimitives, WriteTwoAreasAsOne) {
  Connection connection;
  i32 written = 0;
  EXPECT_EQ(NiPWrite(kNoHandle, connection.socket(), "ab", 2, "cde", 3, 0, &written), 0);
  EXPECT_EQ(written, 5);
  EXPECT_EQ(connection.peer.receive(5), "abcde");
  EXPECT_EQ(NiPWrite(kNoHandle, connection.socket(), nullptr, 0, "cde", 3, 0, &written), NIEINTERN);

  connection.peer.reset();
  char byte;
  connection.read(&byte, 1, 5000, &written);
  EXPECT_EQ(NiPWrite(kNoHandle, connection.socket(), "ab", 2, nullptr, 0, 0, &written),
            NIECONN_BROKEN);
}

TEST(SocketPrimitives, WriteLessWhereTheSystemRefusesSoMuch) {
  i32 socket = -1;
  ASSERT_EQ(platform::socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &socket), 0);
  ASSERT_EQ(platform::socket_connect(socket, loopback(NiHtons(9))), 0);
  const std::string large(100'000, 'x');  // more than a datagram takes
  i32 written = 0;
  EXPECT_EQ(NiPWrite(kNoHandle, socket, large.data(), 100'000, "end", 3, 5000, &written), 0);
  EXPECT_EQ(written, 4096) << "the end must not follow on a part of the first area";
  platform::socket_close(socket);
}

TEST(SocketPrimitives, MoveFewBytesInTheFragmentTest) {
  ni_fragment_limit = 1;
  const Connection connection;
  connection.peer.send(std::string(400, 'x'));
  char buffer[400];
  i32 counts[2] = {};
  for (int i = 0; i < 200; i++) {
    i32 received = 0;
    const i32 rc = connection.read(buffer, sizeof buffer, 5000, &received);
    ASSERT_EQ(rc, received == 0 ? NIETIMEOUT : 0);
    ASSERT_LE(received, 1);
    counts[received]++;
  }
  EXPECT_GT(counts[0], 50);
  EXPECT_GT(counts[1], 50);
  i32 received = 0;
  EXPECT_EQ(connection.read(buffer, sizeof buffer, NI_BLOCK, &received), 0);  // never cut
  EXPECT_EQ(received, 400 - counts[1]);
}

// ---- Connections and addresses ---------------------------------------------------------------

TEST(SocketPrimitives, AcceptEvenAConnectionThatWasResetMeanwhile) {
  const TestPeer listener = TestPeer::listening();
  ASSERT_EQ(NiPBlockMode(listener.socket(), false), 0);
  SocketAddress peer;
  i32 accepted = -1;
  EXPECT_EQ(NiPAccept(listener.socket(), &peer, &accepted), NIETIMEOUT);
  EXPECT_FALSE(ErrHasInfo());

  TestPeer client = TestPeer::connected_to(listener.port());
  const u16 port = client.port();
  client.reset();
  platform::SocketWait entry = {listener.socket(), platform::SOCKET_READABLE, 0};
  i32 ready = 0;
  platform::socket_wait({&entry, 1}, 1000, &ready);
  ASSERT_EQ(NiPAccept(listener.socket(), &peer, &accepted), 0);
  EXPECT_EQ(peer, loopback(port));
  platform::socket_close(accepted);

  EXPECT_EQ(NiPAccept(-1, &peer, &accepted), NIEINTERN);
  EXPECT_EQ(error_field(ERR_FLD_SYSTEM_CALL), u"accept");
}

TEST(SocketPrimitives, ProbePortsWithoutLeavingAnError) {
  const TestPeer taken = TestPeer::listening();
  i32 socket = -1;
  ASSERT_EQ(platform::socket_open(SI_AF_INET, SI_SOCK_STREAM, 0, &socket), 0);
  EXPECT_EQ(NiPBind(socket, loopback(taken.port()), 0), NIESERV_USED);
  EXPECT_EQ(NiPBind(socket, {.ipv4 = NiHtonl(0xC0000201)}, 0), NIEMYHOST_VERIFY);  // 192.0.2.1
  EXPECT_FALSE(ErrHasInfo());
  EXPECT_EQ(NiPBind(socket, loopback(taken.port()), 1), NIESERV_USED);
  EXPECT_EQ(error_field(ERR_FLD_SYSTEM_CALL), u"bind");
  EXPECT_EQ(error_field(ERR_FLD_ERRNO), u"10048");
  platform::socket_close(socket);
}

TEST(SocketPrimitives, TellTheStatusOfABlockingSocketWithoutWaiting) {
  Connection connection;
  EXPECT_EQ(NiPSockGetStatus(connection.socket()), NIETIMEOUT);
  connection.peer.send("x");
  char byte;
  i32 received = 0;
  ASSERT_EQ(
      platform::socket_receive(connection.socket(), &byte, 1, platform::SOCKET_PEEK, &received),
      0);  // waits for it
  EXPECT_EQ(NiPSockGetStatus(connection.socket()), 0);
  EXPECT_EQ(connection.read(&byte, 1, 0, &received), 0);  // still there
  connection.peer.reset();
  platform::SocketWait entry = {connection.socket(), platform::SOCKET_READABLE, 0};
  platform::socket_wait({&entry, 1}, 1000, &received);
  EXPECT_EQ(NiPSockGetStatus(connection.socket()), NIECONN_BROKEN);
  EXPECT_EQ(NiPSockGetStatus(-1), NIEINVAL);
  EXPECT_FALSE(ErrHasInfo());
}

TEST(SocketPrimitives, RefuseDatagramsThatDoNotFit) {
  i32 socket = -1;
  ASSERT_EQ(platform::socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &socket), 0);
  ASSERT_EQ(NiPBind(socket, loopback(0), 0), 0);
  SocketAddress self;
  ASSERT_EQ(NiPGetPort(socket, &self), 0);
  i32 moved = 0;
  EXPECT_EQ(NiPSendTo(socket, "12345", 5, &self, &moved), 0);
  EXPECT_EQ(moved, 5);
  char buffer[4];
  SocketAddress sender;
  EXPECT_EQ(NiPRecvFrom(socket, buffer, sizeof buffer, &sender, &moved), NIEINTERN);
  EXPECT_EQ(error_field(ERR_FLD_ERRNO), u"10040");
  platform::socket_close(socket);
}

// ---- Handing a socket over -------------------------------------------------------------------

TEST(SocketPrimitives, HandASocketOver) {
  const Connection carrier;
  const Connection passed;
  const u32 process = prepare_to_take_sockets();
  ASSERT_EQ(NiPSendSock(carrier.socket(), passed.socket(), process), 0);
  SocketAddress local;
  i32 taken = -1;
  ASSERT_EQ(NiPRecvSock(carrier.peer.socket(), &local, &taken), 0);
  EXPECT_EQ(local, loopback(passed.own.port()));
  i32 written = 0;
  EXPECT_EQ(NiPWrite(kNoHandle, taken, "hello", 5, nullptr, 0, 0, &written), 0);
  EXPECT_EQ(passed.peer.receive(5), "hello");
  platform::socket_close(taken);

  EXPECT_EQ(NiPSendSock(carrier.socket(), passed.socket(), 1), NIEINTERN);  // has no door
  ErrClear();
  carrier.own.send(std::string(300, '\0'));
  EXPECT_EQ(NiPRecvSock(carrier.peer.socket(), &local, &taken), NIEINTERN);
  EXPECT_EQ(error_field(ERR_FLD_DETAIL), u"NiPRecvSock: incomplete packet");
}

}  // namespace socket_primitives_test
