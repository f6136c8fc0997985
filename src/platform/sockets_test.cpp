#include "platform/sockets.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "network/test_peer.h"
#include "platform/names.h"

using network_test::loopback;
using network_test::open_descriptors;
using network_test::TestConnection;
using network_test::TestPeer;

namespace platform {
namespace sockets_test {

// A port where nobody listens.
u16 free_port() { return TestPeer::listening().port(); }

u16 ready_events(i32 socket, u16 wanted, i32 timeout = 1000) {
  SocketWait entry = {socket, wanted, 0};
  i32 ready = 0;
  EXPECT_EQ(socket_wait({&entry, 1}, timeout, &ready), 0);
  EXPECT_EQ(ready, entry.ready != 0 ? 1 : 0);
  return entry.ready;
}

TEST(Sockets, KeepTheirNumbersInOptions) {
  const TestPeer stream = TestPeer::listening();
  i32 datagram = -1;
  ASSERT_EQ(socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &datagram), 0);
  struct Case {
    i32 level, option;
    u32 first, second;
  };
  const Case cases[] = {
      {SI_SOL_SOCKET, SI_SO_REUSEADDR, 1, 0},     {SI_SOL_SOCKET, SI_SO_KEEPALIVE, 1, 0},
      {SI_SOL_SOCKET, SI_SO_LINGER, 1, 7},        {SI_SOL_SOCKET, SI_SO_SNDBUF, 32768, 0},
      {SI_SOL_SOCKET, SI_SO_RCVBUF, 32768, 0},    {SI_IPPROTO_TCP, SI_TCP_NODELAY, 1, 0},
      {SI_IPPROTO_IP, SI_IP_MULTICAST_TTL, 5, 0}, {SI_IPPROTO_IP, SI_IP_MULTICAST_LOOP, 0, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.option);
    const i32 socket = c.level == SI_IPPROTO_IP ? datagram : stream.socket();
    u32 first = 99;
    u32 second = 0;
    EXPECT_EQ(socket_set_option(socket, c.level, c.option, c.first, c.second), 0);
    EXPECT_EQ(socket_option(socket, c.level, c.option, &first, &second), 0);
    EXPECT_EQ(first, c.first);
    EXPECT_EQ(second, c.second);
  }
  u32 unused = 0;
  EXPECT_EQ(socket_option(datagram, SI_SOL_SOCKET, 4711, &unused, &unused), WSAENOPROTOOPT);
  EXPECT_EQ(socket_set_option(datagram, SI_SOL_SOCKET, SI_SO_ERROR, 1, 0), WSAENOPROTOOPT);
  socket_close(datagram);
}

TEST(Sockets, AreNotInheritedByChildProcesses) {
  const auto [client, server] = TestConnection();
  for (const i32 socket : {client.socket(), server.socket()}) {
    bool inherited = true;
    EXPECT_EQ(socket_inherited(socket, &inherited), 0);
    EXPECT_FALSE(inherited);
  }
}

TEST(Sockets, TellAFailedConnectFromAnEstablishedOne) {
  const TestPeer listener = TestPeer::listening();
  struct Case {
    u16 port;
    u16 events;
    u32 error;
  };
  for (const Case& c : {Case{listener.port(), SOCKET_WRITABLE, 0},
                        Case{free_port(), SOCKET_FAILED, WSAECONNREFUSED}}) {
    i32 socket = -1;
    ASSERT_EQ(socket_open(SI_AF_INET, SI_SOCK_STREAM, 0, &socket), 0);
    socket_set_blocking(socket, false);
    EXPECT_EQ(socket_connect(socket, loopback(c.port)), WSAEWOULDBLOCK);
    EXPECT_EQ(ready_events(socket, SOCKET_WRITABLE | SOCKET_FAILED), c.events);
    u32 error = 1;
    u32 unused = 0;
    EXPECT_EQ(socket_option(socket, SI_SOL_SOCKET, SI_SO_ERROR, &error, &unused), 0);
    EXPECT_EQ(error, c.error);
    EXPECT_EQ(socket_close(socket), 0);
  }
}

TEST(Sockets, AreReadyWhenTheNextCallWouldNotWait) {
  auto [client, server] = TestConnection();
  EXPECT_EQ(ready_events(client.socket(), SOCKET_READABLE, 0), 0);
  EXPECT_EQ(ready_events(client.socket(), SOCKET_READABLE | SOCKET_WRITABLE), SOCKET_WRITABLE);
  TestPeer::fill(client.socket());
  EXPECT_EQ(ready_events(client.socket(), SOCKET_WRITABLE, 0), 0);
  server.reset();
  EXPECT_EQ(ready_events(client.socket(), SOCKET_READABLE | SOCKET_WRITABLE),
            SOCKET_READABLE | SOCKET_WRITABLE);

  i32 ready = 0;
  const i32 closed = client.socket();
  client.close();
  for (const i32 socket : {closed, -1}) {
    SocketWait entry = {socket, SOCKET_READABLE, 0};
    EXPECT_EQ(socket_wait({&entry, 1}, -1, &ready), WSAENOTSOCK);
  }
}

TEST(Sockets, ReportABrokenConnectionWithoutASignal) {
  auto [client, server] = TestConnection();
  server.reset();
  i32 sent = 0;
  ready_events(client.socket(), SOCKET_READABLE);
  for (int attempt = 0; attempt < 2; attempt++) {
    EXPECT_EQ(socket_send(client.socket(), "x", 1, nullptr, 0, 0, &sent), WSAECONNRESET);
  }
}

TEST(Sockets, CutNoDatagramSilentlyAndSendInSpiteOfAnOldRefusal) {
  i32 receiver = -1;
  i32 sender = -1;
  ASSERT_EQ(socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &receiver), 0);
  ASSERT_EQ(socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &sender), 0);
  ASSERT_EQ(socket_bind(receiver, loopback(0)), 0);
  SocketAddress address;
  ASSERT_EQ(socket_name(receiver, &address), 0);
  ASSERT_EQ(socket_connect(sender, address), 0);

  i32 moved = 0;
  char buffer[4];
  SocketAddress from;
  EXPECT_EQ(socket_send_to(sender, "12345", 5, nullptr, &moved), 0);
  EXPECT_EQ(socket_receive_from(receiver, buffer, sizeof buffer, &from, &moved), WSAEMSGSIZE);
  EXPECT_EQ(moved, 4);

  // Nobody is there for the first datagram, but for the second.
  socket_close(receiver);
  EXPECT_EQ(socket_send_to(sender, "a", 1, nullptr, &moved), 0);
  ASSERT_EQ(socket_open(SI_AF_INET, SI_SOCK_DGRAM, 0, &receiver), 0);
  ASSERT_EQ(socket_bind(receiver, address), 0);
  EXPECT_EQ(socket_send_to(sender, "b", 1, nullptr, &moved), 0);
  EXPECT_EQ(socket_receive_from(receiver, buffer, sizeof buffer, &from, &moved), 0);
  EXPECT_EQ(buffer[0], 'b');
  EXPECT_EQ(from.ipv4, address.ipv4);
  socket_close(receiver);
  socket_close(sender);
}

// ---- Sockets for another process -------------------------------------------------------------

TEST(SocketPassing, GivesAConnectionToAnotherProcess) {
  auto [client, server] = TestConnection();
  auto [carrier, far_carrier] = TestConnection();
  const pid_t child = fork();
  if (child == 0) {
    // The taker: opens its door, tells its number, takes the socket and answers over it.
    const u32 self = static_cast<u32>(getpid());
    bool fine = socket_open_door() == 0;
    server.close();
    far_carrier.send({reinterpret_cast<const char*>(&self), sizeof self});
    SocketTicket ticket;
    const std::string bytes = far_carrier.receive(sizeof ticket);
    fine = fine && bytes.size() == sizeof ticket;
    std::copy(bytes.begin(), bytes.end(), ticket.bytes);
    i32 taken = -1;
    u32 family = 0;
    u32 type = 0;
    fine = fine && socket_take(ticket, &taken, &family, &type) == 0;
    fine = fine && family == SI_AF_INET && type == SI_SOCK_STREAM;
    fine = fine && socket_take(ticket, &taken, &family, &type) == WSAEINVAL;  // only once
    i32 sent = 0;
    fine = fine && socket_send(taken, "taken", 5, nullptr, 0, 0, &sent) == 0;
    _exit(fine ? 0 : 1);
  }
  u32 process = 0;
  carrier.receive(sizeof process).copy(reinterpret_cast<char*>(&process), sizeof process);
  SocketTicket ticket;
  EXPECT_EQ(socket_give(server.socket(), process, &ticket), 0);
  carrier.send({reinterpret_cast<const char*>(ticket.bytes), sizeof ticket});
  EXPECT_EQ(client.receive(5), "taken");
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(Sockets, AreInheritedOnlyWhenAskedFor) {
  const TestPeer peer = TestPeer::listening();
  for (const bool wanted : {true, false}) {
    bool inherited = !wanted;
    EXPECT_EQ(socket_set_inherited(peer.socket(), wanted), 0);
    EXPECT_EQ(socket_inherited(peer.socket(), &inherited), 0);
    EXPECT_EQ(inherited, wanted);
  }
  EXPECT_EQ(socket_set_inherited(-1, true), WSAENOTSOCK);
}

TEST(Names, OfTheLoopbackAddressLeadBackToIt) {
  const std::string address("\x7F\0\0\1", 4);
  HostEntry by_address, by_name;
  ASSERT_EQ(host_by_address(address.data(), 4, SI_AF_INET, &by_address), 0);
  ASSERT_EQ(host_by_name(by_address.name.c_str(), SI_AF_INET, &by_name), 0);
  EXPECT_EQ(by_name.family, SI_AF_INET);
  EXPECT_EQ(by_name.addresses.at(0), address);
}

TEST(Names, OfThisHostAlwaysHaveAnAddress) {
  services.own_host_name = [](std::string* name) {
    *name = "Unknown-To.invalid";
    return true;
  };
  HostEntry host;
  ASSERT_EQ(host_by_name("unknown-to.invalid", SI_AF_INET, &host), 0);
  std::vector<u32> interfaces;
  ASSERT_EQ(interface_addresses(&interfaces), 0);
  u32 address;
  std::memcpy(&address, host.addresses.at(0).data(), sizeof address);
  EXPECT_EQ(address, interfaces.empty() ? loopback(0).ipv4 : interfaces[0]);
  EXPECT_NE(host_by_name("other.invalid", SI_AF_INET, &host), 0);
}

TEST(Names, OfAServiceLeadBackToItsPort) {
  ServiceEntry by_name, by_port;
  EXPECT_EQ(service_by_port(0, "none", &by_port), WSANO_DATA);
  if (service_by_name("ssh", "tcp", &by_name) != 0) GTEST_SKIP() << "no list of services";
  EXPECT_EQ(by_name.port, 22 << 8);
  ASSERT_EQ(service_by_port(by_name.port, "tcp", &by_port), 0);
  EXPECT_EQ(by_port.name + '/' + by_port.protocol, "ssh/tcp");
}

TEST(SocketPassing, RefusesWhatWasNotGiven) {
  const auto [client, server] = TestConnection();
  SocketTicket ticket = {};
  i32 taken = -1;
  u32 family = 0;
  u32 type = 0;
  EXPECT_NE(socket_give(client.socket(), process_number(), &ticket), 0);  // no door yet
  ASSERT_EQ(socket_open_door(), 0);
  ASSERT_EQ(socket_open_door(), 0);
  EXPECT_EQ(socket_take(ticket, &taken, &family, &type), WSAEINVAL);

  // Sockets that nobody asks for do not pile up.
  const auto before = open_descriptors();
  for (int i = 0; i < 100; i++) {
    ASSERT_EQ(socket_give(client.socket(), process_number(), &ticket), 0);
    if (i % 10 == 0) socket_take({}, &taken, &family, &type);
  }
  socket_take({}, &taken, &family, &type);
  EXPECT_LE(open_descriptors(), before + 64);
  EXPECT_EQ(socket_take(ticket, &taken, &family, &type), 0);
  socket_close(taken);
}

}  // namespace sockets_test
}  // namespace platform
