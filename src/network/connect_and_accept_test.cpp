#include "network/connect_and_accept.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "network/network_settings.h"
#include "network/socket_setup.h"
#include "network/test_peer.h"
#include "trace/error_record.h"

namespace connect_and_accept_test {

using network_test::message;
using network_test::TestPeer;
using std::string;

// A listening handle, with its port in network order.
struct Listener {
  Listener() {
    u16 host_port = 0;
    EXPECT_EQ(Ni2Listen(&host_port, &hdl), 0);
    port = NiHtons(host_port);
    rec = NiHdlToRec(hdl);
  }
  NiHandle hdl = kNoHandle;
  u16 port = 0;
  NiHdlRec* rec = nullptr;
};

i32 connect(u16 port, i32 timeout, NiHdlRec** rec, u8 allow_pending = 0) {
  return NiIConnect(&kLoopbackAddress, port, timeout, allow_pending, rec);
}

// A listener whose queue is full: further connects get no answer.
struct FullListener {
  FullListener() {
    for (int i = 0; i < 2; ++i) waiting.push_back(TestPeer::connected_to(listener.port()));
  }
  TestPeer listener = TestPeer::listening(1);
  std::vector<TestPeer> waiting;
};

TEST(Connect, ReachesAListener) {
  const Listener listener;
  NiHdlRec* client = nullptr;
  ASSERT_EQ(connect(listener.port, 1000, &client), 0);
  EXPECT_EQ(client->state, u32{NI_CONNECTED});
  EXPECT_TRUE(client->flags & NI_PARTNER_LOCAL);
  EXPECT_EQ(connect(listener.port, 1000, &client), 0) << "is connected already";

  ASSERT_EQ(NiIAccept(listener.rec, 1000), 0);
  const NiHdlRec* const server = listener.rec->accepted.resolve();
  ASSERT_NE(server, nullptr);
  EXPECT_EQ(server->state, u32{NI_CONNECTED});
  EXPECT_EQ(server->peer_addr, kLoopbackAddress);
  EXPECT_EQ(NiIAccept(listener.rec, 1000), 0) << "the one that waits comes first";
  EXPECT_EQ(listener.rec->accepted.resolve(), server);
  EXPECT_EQ(connect(listener.port, 0, const_cast<NiHdlRec**>(&listener.rec)), NIEINTERN);
}

TEST(Connect, ToNobodyIsRefusedAndNamesThePartner) {
  TestPeer nobody = TestPeer::listening();
  const u16 port = nobody.port();
  nobody.close();
  NiHdlRec* client = nullptr;
  EXPECT_EQ(connect(port, 1000, &client), NIECONN_REFUSED);
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_ERROR)).substr(0, 26), u"partner not reached (host ");
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_ERROR)).find(u'?'), std::u16string::npos);
  EXPECT_EQ(NiICloseHandle(&client), 0);
  EXPECT_EQ(client, nullptr);
}

// Else a server would be missed for a day after its move.
TEST(Connect, AsksAnewForAHostThatItCouldNotReach) {
  static u32 address;
  platform::services.host_by_name = [](const char* name, i32, platform::HostEntry* entry) {
    *entry = {name, {}, SI_AF_INET, {{reinterpret_cast<const char*>(&address), sizeof address}}};
    return 0;
  };
  const FullListener silent;
  const u16 refusing = TestPeer::listening().port();
  for (const u16 port : {silent.listener.port(), refusing}) {
    address = kLoopbackAddress;
    NiHslFlush();
    NiHandle hdl = kNoHandle;
    EXPECT_NE(NiConnect(u"app", NiNoToServ(NiNtohs(port)), 30, &hdl), 0);
    address = NiHtonl(0x7F000002);
    u32 found = 0;
    EXPECT_EQ(NiHostToAddr(u"app", &found), 0);
    EXPECT_EQ(found, address);
  }
}

TEST(Connect, KeepsToItsTimeOnAHandleInBlockingMode) {
  const FullListener full;
  const i64 start = platform::monotonic_ns();
  NiHdlRec* client = nullptr;
  EXPECT_EQ(connect(full.listener.port(), 30, &client), NIETIMEOUT);
  EXPECT_LT(network_test::elapsed_ms(start), 1000);
  EXPECT_EQ(client->state, u32{NI_INITIAL});
  EXPECT_EQ(NiICloseHandle(&client), 0);
}

// The connect itself never blocks, but the socket must then be in the mode of its handle.
TEST(Connect, LeavesTheSocketInTheModeOfItsHandle) {
  const Listener listener;
  for (const u8 blocking : {1, 0}) {
    NiHdlRec* client = nullptr;
    ASSERT_EQ(NiCreateHandle(-1, &client), 0);
    NiIBlockMode(client, blocking);
    ASSERT_EQ(connect(listener.port, 1000, &client), 0);
    const bool is_blocking = (fcntl(client->sock.socket, F_GETFL) & O_NONBLOCK) == 0;
    EXPECT_EQ(is_blocking, blocking == 1);
  }
}

TEST(Connect, CanStayPendingAndBeFinishedByAWrite) {
  FullListener full;
  NiHdlRec* client = nullptr;
  ASSERT_EQ(connect(full.listener.port(), 10, &client, 1), NIECONN_PENDING);
  EXPECT_EQ(client->state, u32{NI_CONN_WAIT});
  i32 written = 0;
  EXPECT_EQ(NiWrite(NiRecToHdl(client), "hello", 5, 10, &written), NIETIMEOUT);

  const TestPeer first = full.listener.accept();
  const TestPeer second = full.listener.accept();
  EXPECT_EQ(NiWrite(NiRecToHdl(client), "hello", 5, 5000, &written), 0);
  EXPECT_EQ(client->state, u32{NI_CONNECTED});
  EXPECT_EQ(full.listener.accept().receive(9), message("hello"));
}

TEST(Connect, StartsFromTheAddressAndPortsItIsTold) {
  const Listener listener;
  const u32 second_loopback_address = NiHtonl(0x7F000002);
  ni_settings.local_address = second_loopback_address;
  ni_settings.port_range = true;
  ni_settings.min_port = 20000;  // the system itself takes higher ones
  ni_settings.max_port = 20200;
  NiHdlRec* client = nullptr;
  ASSERT_EQ(connect(listener.port, 1000, &client), 0);
  platform::SocketAddress local;
  ASSERT_EQ(platform::socket_name(client->sock.socket, &local), 0);
  EXPECT_EQ(local.ipv4, second_loopback_address);
  EXPECT_GE(NiNtohs(local.port), 20000);
  EXPECT_LE(NiNtohs(local.port), 20200);
}

TEST(Accept, IsNotHarmedByClientsThatGaveUp) {
  const Listener listener;
  for (int i = 0; i < 3; ++i) TestPeer::connected_to(listener.port).reset();
  const TestPeer good = TestPeer::connected_to(listener.port);
  good.send(message("hello"));

  NiHandle server = kNoHandle;
  string received;
  while (received.empty()) {
    u32 partner = 0;
    ASSERT_EQ(NiAccept(listener.hdl, 1000, &server, &partner), 0);
    EXPECT_EQ(partner, kLoopbackAddress);
    char buffer[100];
    i32 size = 0;
    const i32 rc = NiRead(server, buffer, sizeof buffer, 1000, &size);
    ASSERT_TRUE(rc == 0 || rc == NIECONN_BROKEN);
    if (rc == 0) received.assign(buffer, static_cast<std::size_t>(size));
    EXPECT_EQ(NiCloseHandle(server), 0);
  }
  EXPECT_EQ(received, "hello");
  EXPECT_EQ(NiAccept(listener.hdl, 10, &server, nullptr), NIETIMEOUT);
  EXPECT_EQ(server, kNoHandle);
  EXPECT_EQ(NiAccept(listener.hdl, 10, nullptr, nullptr), NIEINVAL);
}

TEST(Accept, EndsWhenItsHandleIsClosed) {
  for (int round = 0; round < 300; ++round) {
    const Listener listener;
    std::thread server([&] {
      NiHandle accepted = kNoHandle;
      if (NiAccept(listener.hdl, NI_BLOCK, &accepted, nullptr) == 0) NiCloseHandle(accepted);
    });
    platform::sleep_ms(1);
    // A client comes a little before the close, which meets the accept at one step or another.
    TestPeer client;
    if (round % 10 != 0) client = TestPeer::connected_to(listener.port);
    const i64 start = platform::monotonic_ns();
    while (platform::monotonic_ns() - start < round * 200) {
    }
    EXPECT_EQ(NiCloseHandle(listener.hdl), 0);
    server.join();
  }
}

// A socket of the local domain, which only a listening handle from another process has.
struct LocalListener {
  LocalListener() {
    EXPECT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name.sun_family), 0);
    EXPECT_EQ(getsockname(socket, reinterpret_cast<sockaddr*>(&name), &length), 0);
    EXPECT_EQ(listen(socket, 5), 0);
  }
  int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0);
  sockaddr_un name = {.sun_family = AF_UNIX, .sun_path = {}};
  socklen_t length = sizeof name;
};

TEST(Accept, TakesClientsOfBothSocketsOfAListener) {
  const Listener listener;
  const LocalListener second;
  listener.rec->local_sock = {second.socket, SI_AF_UNIX, SI_SOCK_STREAM};
  const TestPeer client = TestPeer::connected_to(listener.port);
  const int local_client = socket(AF_UNIX, SOCK_STREAM, 0);
  ASSERT_EQ(connect(local_client, reinterpret_cast<const sockaddr*>(&second.name), second.length),
            0);
  for (const u32 kind : {NI_KIND_LOCAL_STREAM, NI_KIND_STREAM}) {
    NiHandle server = kNoHandle;
    u32 partner = 0;
    ASSERT_EQ(NiAccept(listener.hdl, 1000, &server, &partner), 0);
    EXPECT_EQ(partner, kLoopbackAddress);
    EXPECT_EQ(NiHdlToRec(server)->conn_kind, kind);
    EXPECT_NE(NiHdlToRec(server)->flags & NI_PARTNER_LOCAL, 0u);
  }
  NiHandle none = kNoHandle;
  EXPECT_EQ(NiAccept(listener.hdl, 20, &none, nullptr), NIETIMEOUT);
  close(local_client);
}

TEST(Accept, WorksAgainOnceThereIsAFreeHandle) {
  ASSERT_EQ(NiInit3(3), 0);  // two handles: the listener and one connection
  const Listener listener;
  const TestPeer first = TestPeer::connected_to(listener.port);
  NiHandle server = kNoHandle;
  NiHandle none = kNoHandle;
  ASSERT_EQ(NiAccept(listener.hdl, 1000, &server, nullptr), 0);
  const TestPeer refused = TestPeer::connected_to(listener.port);
  EXPECT_EQ(NiAccept(listener.hdl, 1000, &none, nullptr), NIEINVAL);
  EXPECT_TRUE(refused.at_end());

  ASSERT_EQ(NiCloseHandle(server), 0);
  const TestPeer next = TestPeer::connected_to(listener.port);
  EXPECT_EQ(NiAccept(listener.hdl, 1000, &server, nullptr), 0);
}

TEST(Accept, WorksAgainOnceThereIsAFreeDescriptor) {
  const Listener listener;
  const TestPeer client = TestPeer::connected_to(listener.port);
  const i32 next = TestPeer::listening().socket();
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none_left = {static_cast<rlim_t>(next), limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none_left);
  EXPECT_EQ(NiIAccept(listener.rec, 1000), NIEINTERN);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERRNO), std::u16string(u"10024"));
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(NiIAccept(listener.rec, 1000), 0);
}

// Makes a port that is free now the whole range; answers it in network order.
u16 use_range_of_one_port() {
  const u16 port = TestPeer::listening().port();
  ni_settings.min_port = ni_settings.max_port = NiNtohs(port);
  ni_settings.port_range = true;
  return port;
}

TEST(Connect, TakesAPortOfTheRangeAgainOnceItIsClosed) {
  const TestPeer listener = TestPeer::listening();
  const TestPeer other_listener = TestPeer::listening();
  use_range_of_one_port();
  for (int i = 0; i < 4; ++i) {
    NiHdlRec* client = nullptr;
    ASSERT_EQ(connect(listener.port(), 5000, &client), 0) << i;
    TestPeer server = listener.accept();
    network::HeldHandle second;
    EXPECT_EQ(connect(listener.port(), 5000, &second.rec), NIENOFREEPORT);
    EXPECT_EQ(connect(listener.port(), 0, &second.rec, 1), NIENOFREEPORT);
    EXPECT_EQ(connect(other_listener.port(), 5000, &second.rec), NIENOFREEPORT);
    u16 searched = 65535;
    NiHandle none = kNoHandle;
    EXPECT_EQ(Ni2Listen(&searched, &none), NIENOFREEPORT);
    i % 2 == 0 ? NiICloseHandle(&client) : NiIShutdownHandle(client, SI_SHUT_SEND);
    EXPECT_TRUE(server.at_end());
    server.close();
    if (client != nullptr) NiICloseHandle(&client);
  }
}

TEST(Connect, ASearchedPortCanListenAgainRightAfterItsLastConnection) {
  const u16 port = use_range_of_one_port();
  for (int round = 0; round < 2; ++round) {
    u16 searched = 65535;
    NiHandle listener = kNoHandle, accepted = kNoHandle;
    u32 partner = 0;
    ASSERT_EQ(Ni2Listen(&searched, &listener), 0);
    const TestPeer client = TestPeer::connected_to(port);
    ASSERT_EQ(NiAccept(listener, 5000, &accepted, &partner), 0);
    NiCloseHandle(listener);
    NiCloseHandle(accepted);  // first, so that the system remembers this end
    EXPECT_TRUE(client.at_end());
  }
}

TEST(Connect, NeverReachesItself) {
  const u16 port = use_range_of_one_port();
  NiHandle hdl = kNoHandle;
  EXPECT_EQ(Ni2Connect(&kLoopbackAddress, NiNtohs(port), 5000, &hdl), NIECONN_REFUSED);
  u16 wanted = NiNtohs(port);
  EXPECT_EQ(Ni2Listen(&wanted, &hdl), 0) << "the port is free for the server that was missed";
}

}  // namespace connect_and_accept_test
