#include "network/datagrams.h"

#include <gtest/gtest.h>

#include <csignal>
#include <set>
#include <string>
#include <string_view>
#include <thread>

#include "network/handle_options.h"
#include "network/network_calls.h"
#include "network/socket_setup.h"
#include "network/test_peer.h"
#include "trace/error_record.h"

namespace datagrams_test {

u16 port_of(NiHandle hdl) {
  platform::SocketAddress address;
  EXPECT_EQ(platform::socket_name(nitab[hdl].sock.socket, &address), 0);
  return address.port;
}

NiHandle bound_handle() {
  NiHandle hdl;
  EXPECT_EQ(NiDgHdlCreate(&hdl), 0);
  EXPECT_EQ(NiDgHdlBind(hdl, kLoopbackAddress, 0), 0);
  return hdl;
}

std::string received_by(NiHandle hdl, u32* address = nullptr, u16* port = nullptr) {
  char buffer[100];
  i32 received = 0;
  EXPECT_EQ(NiDgHdlRecvFrom(hdl, address, port, buffer, sizeof buffer, &received), 0);
  return std::string(buffer, static_cast<std::size_t>(received));
}

TEST(Datagrams, ReachTheirAddress) {
  const NiHandle receiver = bound_handle();
  const NiHandle sender = bound_handle();
  i32 sent = 0;
  EXPECT_EQ(NiDgHdlSendTo(sender, kLoopbackAddress, port_of(receiver), "hello", 5, &sent), 0);
  EXPECT_EQ(sent, 5);
  u32 address = 0;
  u16 port = 0;
  EXPECT_EQ(received_by(receiver, &address, &port), "hello");
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_EQ(port, port_of(sender));

  const std::string number = std::to_string(NiNtohs(port_of(receiver)));
  const std::u16string service(number.begin(), number.end());
  EXPECT_EQ(NiDgHdlSendToName(sender, u"127.0.0.1", service.c_str(), "named", 5, nullptr), 0);
  EXPECT_EQ(received_by(receiver), "named");
  EXPECT_EQ(NiDgHdlSendToName(sender, nullptr, service.c_str(), "here", 4, nullptr), 0);
  EXPECT_EQ(received_by(receiver), "here");

  EXPECT_EQ(NiDgHdlSend(sender, "x", 1, nullptr), NIEINVAL);
  EXPECT_EQ(NiDgHdlConnect(sender, kLoopbackAddress, port_of(receiver)), 0);
  EXPECT_EQ(NiDgHdlSend(sender, "fixed", 5, nullptr), 0);
  EXPECT_EQ(received_by(receiver), "fixed");
  NiICloseAll();
}

TEST(Datagrams, AreNotCutSilently) {
  const NiHandle hdl = bound_handle();
  EXPECT_EQ(NiDgHdlSendTo(hdl, kLoopbackAddress, port_of(hdl), "hello", 5, nullptr), 0);
  char buffer[4];
  i32 received;
  EXPECT_EQ(NiDgHdlRecvFrom(hdl, nullptr, nullptr, buffer, 4, &received), NIEINTERN);
  NiICloseAll();
}

TEST(Datagrams, AreAwaitedThroughSignalsUntilTheHandleIsClosed) {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  const NiHandle sender = bound_handle();
  const NiHandle receiver = bound_handle();
  std::thread waiting([&] {
    EXPECT_EQ(received_by(receiver), "hello");
    char byte;
    i32 received = 0;
    EXPECT_EQ(NiDgHdlRecvFrom(receiver, nullptr, nullptr, &byte, 1, &received), NIEINVAL);
  });
  platform::sleep_ms(20);
  pthread_kill(waiting.native_handle(), SIGUSR1);
  platform::sleep_ms(20);
  EXPECT_EQ(NiDgHdlSendTo(sender, kLoopbackAddress, port_of(receiver), "hello", 5, nullptr), 0);
  platform::sleep_ms(20);
  EXPECT_EQ(NiCloseHandle(receiver), 0);
  waiting.join();
}

TEST(Datagrams, RefuseBadArguments) {
  NiHdlRec* stream;
  ASSERT_EQ(NiCreateHandle(network_test::TestPeer::listening().release(), &stream), 0);
  stream->conn_kind = NI_KIND_STREAM;
  EXPECT_EQ(NiDgHdlSendTo(NiRecToHdl(stream), kLoopbackAddress, 1, "x", 1, nullptr), NIEINVAL);
  const NiHandle hdl = bound_handle();
  EXPECT_EQ(NiDgHdlSendTo(hdl, kLoopbackAddress, 1, "x", -1, nullptr), NIEINVAL);
  EXPECT_EQ(NiDgHdlSendTo(hdl, kLoopbackAddress, 1, nullptr, 1, nullptr), NIEINVAL);
  const std::u16string long_service(32, u'1');
  EXPECT_EQ(NiDgHdlSendToName(hdl, nullptr, long_service.c_str(), "x", 1, nullptr), NIEINVAL);
  EXPECT_EQ(NiDgHdlCreate(nullptr), NIEINVAL);
  NiICloseAll();
}

TEST(Datagrams, KnowMulticastAddresses) {
  const u8 firsts[] = {223, 224, 239, 240};
  const bool expected[] = {false, true, true, false};
  for (int i = 0; i < 4; ++i) EXPECT_EQ(NiIsMulticastAddr(firsts[i]), expected[i]);
}

TEST(Datagrams, ReachTheMembersOfAGroup) {
  const u32 group = NiHtonl(0xEFFF4D01);  // 239.255.77.1
  NiHandle member;
  ASSERT_EQ(NiDgHdlCreate(&member), 0);
  ASSERT_EQ(NiDgHdlBind(member, 0, 0), 0);
  ASSERT_EQ(NiDgHdlGroupAdmV4(member, &group, &kLoopbackAddress, SI_IP_ADD_MEMBERSHIP), 0);
  const NiHandle sender = bound_handle();
  u32 value = 0;
  EXPECT_EQ(NiSetIP_MulticastIF(sender, kLoopbackAddress), 0);
  EXPECT_EQ(NiGetIP_MulticastIF(sender, &value), 0);
  EXPECT_EQ(value, kLoopbackAddress);
  EXPECT_EQ(NiSetIP_MulticastTTL(sender, 3), 0);
  EXPECT_EQ(NiGetIP_MulticastTTL(sender, &value), 0);
  EXPECT_EQ(value, 3u);
  EXPECT_EQ(NiDgHdlSendTo(sender, group, port_of(member), "all", 3, nullptr), 0);
  ASSERT_EQ(NiPeek(member, network_test::kPatience), 0);
  EXPECT_EQ(received_by(member), "all");

  const u32 all_hosts = NiHtonl(0xE0000001);  // joining this group sends nothing to the network
  EXPECT_EQ(NiDgHdlLeaveGroup(member, all_hosts), NIEINTERN);
  if (NiDgHdlJoinGroup(member, all_hosts) != 0) GTEST_SKIP() << "this host has no default route";
  EXPECT_EQ(NiDgHdlLeaveGroup(member, all_hosts), 0);
}

class ThreadDatagrams : public testing::Test {
 protected:
  ThreadDatagrams() { EXPECT_EQ(NiIDgBind(&port), 0); }
  ~ThreadDatagrams() override { NiICloseAll(); }

  i32 send(std::string_view data) {
    return NiIDgSend(data.data(), static_cast<i32>(data.size()), &kLoopbackAddress, port);
  }
  std::string receive(i32 expected = 0) {
    u8* data = nullptr;
    u32 length = 0;
    EXPECT_EQ(NiIDgReceive(&data, &length, expected == NIETIMEOUT ? 0 : 1000), expected);
    return std::string(reinterpret_cast<char*>(data), length);
  }

  u16 port = 0;
};

TEST_F(ThreadDatagrams, PassOverWakeups) {
  EXPECT_EQ(receive(NIETIMEOUT), "");
  EXPECT_EQ(send("v"), 0);
  EXPECT_EQ(receive(NIEWAKEUP), "");
  EXPECT_EQ(send("v"), 0);
  EXPECT_EQ(send(std::string(100, 'd')), 0);
  EXPECT_EQ(receive(), std::string(100, 'd'));
}

TEST_F(ThreadDatagrams, FollowTheirDestination) {
  EXPECT_EQ(send("one"), 0);
  EXPECT_EQ(receive(), "one");
  const NiHdlRec* const sender = NiIGetThrGlob()->dgsend_hdl.resolve();
  ASSERT_NE(sender, nullptr);
  const u16 source = port_of(NiRecToHdl(sender));

  const NiHandle other = bound_handle();
  EXPECT_EQ(NiIDgSend("two", 3, &kLoopbackAddress, port_of(other)), 0);
  EXPECT_EQ(received_by(other), "two");
  EXPECT_EQ(send("three"), 0);
  EXPECT_EQ(receive(), "three");
  EXPECT_EQ(NiIGetThrGlob()->dgsend_hdl.resolve(), sender);
  EXPECT_EQ(port_of(NiRecToHdl(sender)), source);

  EXPECT_EQ(NiIDgSend(nullptr, 3, &kLoopbackAddress, port), NIEINVAL);
  EXPECT_EQ(NiIDgSend("x", 1, nullptr, port), NIEINVAL);
}

// A handle closed behind the thread's back, its number in use by someone else.
TEST_F(ThreadDatagrams, NeverUseAStrangersHandle) {
  EXPECT_EQ(send("one"), 0);
  EXPECT_EQ(receive(), "one");
  NiICloseAll();
  const NiHandle stranger = bound_handle();
  const NiHandle second_stranger = bound_handle();
  u8* data;
  u32 length;
  EXPECT_EQ(NiIDgReceive(&data, &length, 0), NIEINVAL);
  EXPECT_EQ(NiIDgBind(&(port = 0)), 0);
  EXPECT_EQ(send("two"), 0);
  EXPECT_EQ(receive(), "two");
  EXPECT_TRUE(nitab[stranger].in_use());
  EXPECT_TRUE(nitab[second_stranger].in_use());
}

// What is sent to one of them must not reach another.
TEST(Datagrams, HaveAFreePortOfTheirOwn) {
  constexpr u32 kHandles = 800;
  std::set<u16> ports;
  for (u32 i = 0; i < kHandles; ++i) {
    NiHandle hdl;
    ASSERT_EQ(NiDgHdlCreate(&hdl), 0);
    EXPECT_EQ(i % 2 == 0 ? NiDgHdlBind(hdl, 0, 0) : NiDgHdlConnect(hdl, kLoopbackAddress, 9), 0);
    ports.insert(port_of(hdl));
  }
  EXPECT_EQ(ports.size(), kHandles);
  NiICloseAll();
}

TEST(Datagrams, LeaveWithTheAddressThatFitsTheNewPartnerAndTheOldPort) {
  const std::vector<u32> interfaces = network_test::outer_addresses();
  if (interfaces.empty()) GTEST_SKIP() << "this host has the loopback address only";
  NiHandle receiver;
  NiHandle sender;
  ASSERT_EQ(NiDgHdlCreate(&receiver), 0);
  ASSERT_EQ(NiDgHdlCreate(&sender), 0);
  ASSERT_EQ(NiDgHdlBind(receiver, 0, 0), 0);
  ASSERT_EQ(NiDgHdlBind(sender, 0, 0), 0);
  const u16 own_port = port_of(sender);
  for (const u32 partner : {kLoopbackAddress, interfaces[0], kLoopbackAddress}) {
    ASSERT_EQ(NiDgHdlConnect(sender, partner, port_of(receiver)), 0);
    ASSERT_EQ(NiDgHdlSend(sender, "hello", 5, nullptr), 0);
    u32 address = 0;
    u16 port = 0;
    EXPECT_EQ(received_by(receiver, &address, &port), "hello");
    EXPECT_EQ(address, partner);
    EXPECT_EQ(port, own_port);
  }
}

}  // namespace datagrams_test
