#include "network/buffered_connect.h"

#include <thread>

#include "network/buffered_input.h"
#include "network/buffered_test_fixture.h"
#include "network/handle_settings.h"
#include "network/output_queue.h"
#include "network/router_routes.h"
#include "trace/error_record.h"

namespace buffered_connect_test {

using network_test::control_message;
using network_test::kPatience;
using network_test::kPong;
using network_test::message;
using network_test::receive_message;
using network_test::TestPeer;

std::u16string number(u16 port) {
  const std::string text = std::to_string(NiNtohs(port));
  return {text.begin(), text.end()};
}

class BufferedConnect : public testing::Test {
 protected:
  ~BufferedConnect() override {
    if (hdl != kNoHandle) NiCloseHandle(hdl);
  }
  std::string read() {
    char buffer[100];
    i32 length = 0;
    const i32 rc = NiRead(hdl, buffer, sizeof buffer, kPatience, &length);
    return rc != 0 ? std::to_string(rc) : std::string(buffer, static_cast<std::size_t>(length));
  }

  const TestPeer listener = TestPeer::listening();
  const std::u16string service = number(listener.port());
  NiHandle hdl = 77;
};

TEST_F(BufferedConnect, ByNameAndByAddress) {
  EXPECT_EQ(NiBufConnect(u"127.0.0.1", service.c_str(), kPatience, &hdl), 0);
  const TestPeer first = listener.accept();
  EXPECT_EQ(NiWrite(hdl, "abc", 3, 0, nullptr), 0);
  EXPECT_EQ(first.receive(7), message("abc"));
  NiCloseHandle(hdl);

  const u32 address = kLoopbackAddress;
  EXPECT_EQ(NiBuf2RawConnect(&address, NiNtohs(listener.port()), kPatience, &hdl), 0);
  const TestPeer second = listener.accept();
  EXPECT_EQ(NiWrite(hdl, "abc", 3, 0, nullptr), 0);
  EXPECT_EQ(second.receive(3), "abc");
  NiCloseHandle(hdl);

  EXPECT_EQ(NiConnect(u"127.0.0.1", service.c_str(), 0, &hdl), 0);
  EXPECT_EQ(NiHdlToRec(hdl)->buf_ext, nullptr);
}

// Only a router learns that an unbuffered connection is going to be raw.
TEST_F(BufferedConnect, CanBeRaw) {
  ASSERT_EQ(NiBufRawConnect(u"127.0.0.1", service.c_str(), kPatience, &hdl), 0);
  EXPECT_EQ(NiWrite(hdl, "abc", 3, 0, nullptr), 0);
  EXPECT_EQ(listener.accept().receive(3), "abc");
  NiCloseHandle(hdl);

  ASSERT_EQ(Ni2RawConnect(&kLoopbackAddress, NiNtohs(listener.port()), kPatience, &hdl), 0);
  EXPECT_EQ(NiHdlToRec(hdl)->buf_ext, nullptr);
  const TestPeer peer = listener.accept();
  EXPECT_EQ(NiCloseHandleKP(hdl), 0);
  EXPECT_TRUE(peer.at_end());

  const std::u16string route = u"/H/127.0.0.1/S/" + service + u"/H/app";
  std::thread partner([this] {
    const TestPeer router = listener.accept();
    EXPECT_EQ(receive_message(router)[offsetof(NI_ROUTE, talkmode)], RAW_IO);
    router.send(kPong);
  });
  EXPECT_EQ(NiRawConnect(route.c_str(), u"gw", kPatience, &hdl), 0);
  partner.join();
}

TEST_F(BufferedConnect, NeedsItsArguments) {
  EXPECT_EQ(NiBufConnect(nullptr, u"1", 0, &hdl), NIEINVAL);
  EXPECT_EQ(NiBufConnect(u"localhost", nullptr, 0, &hdl), NIEINVAL);
  EXPECT_EQ(NiBuf2Connect(nullptr, 1, 0, &hdl), NIEINVAL);
  EXPECT_EQ(NiBufConnect(u"localhost", u"1", 0, nullptr), NIEINVAL);
  EXPECT_EQ(hdl, 77);
  hdl = kNoHandle;
}

TEST_F(BufferedConnect, LeavesNoHandleWhenRefused) {
  u16 port;
  {
    const TestPeer closed = TestPeer::listening();
    port = closed.port();
  }
  EXPECT_EQ(NiBufConnect(u"127.0.0.1", number(port).c_str(), kPatience, &hdl), NIECONN_REFUSED);
  EXPECT_EQ(hdl, kNoHandle);
}

// A listener that takes no more connections makes connects hang; they go on by themselves later.
TEST(PendingConnect, CompletesWithItsFirstMessage) {
  const TestPeer listener = TestPeer::listening(0);
  const TestPeer first = TestPeer::connected_to(listener.port());
  const u16 port = NiNtohs(listener.port());
  NiHandle hdl = kNoHandle;
  EXPECT_EQ(Ni2Connect(&kLoopbackAddress, port, 30, &hdl), NIECONN_PENDING);
  EXPECT_EQ(hdl, kNoHandle);
  ASSERT_EQ(NiBuf2Connect(&kLoopbackAddress, port, 0, &hdl), NIECONN_PENDING);
  ASSERT_NE(hdl, kNoHandle);
  EXPECT_EQ(NiPeek(hdl, 0), NIETIMEOUT);
  EXPECT_EQ(NiWrite(hdl, "early", 5, 0, nullptr), 0);
  EXPECT_TRUE(NiHdlToRec(hdl)->buf_ext->has_output());

  listener.accept();
  char buffer[10];
  i32 length = 0;
  std::thread partner([&] {
    const TestPeer peer = listener.accept();
    EXPECT_EQ(receive_message(peer), "early");
    peer.send(message("answer"));
  });
  EXPECT_EQ(NiRead(hdl, buffer, sizeof buffer, kPatience, &length), 0);
  EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(length)), "answer");
  partner.join();
}

// A partner behind a router on this host must not count as local, whenever the connect completes.
TEST(PendingConnect, ToARouterOfThisHostLeadsElsewhere) {
  const TestPeer listener = TestPeer::listening(0);
  const TestPeer first = TestPeer::connected_to(listener.port());
  const std::u16string route = u"/H/127.0.0.1/S/" + number(listener.port()) + u"/H/app";
  NiHandle hdl = kNoHandle;
  ASSERT_EQ(NiBufConnect(route.c_str(), u"gw", 0, &hdl), NIECONN_PENDING);

  listener.accept();
  std::thread partner([&] {
    const TestPeer router = listener.accept();
    receive_message(router);
    router.send(kPong + message("hello"));
  });
  char buffer[10];
  i32 length = 0;
  EXPECT_EQ(NiRead(hdl, buffer, sizeof buffer, kPatience, &length), 0);
  EXPECT_EQ(NiHdlToRec(hdl)->flags & NI_PARTNER_LOCAL, 0u);
  partner.join();
}

class RouterConnect : public BufferedConnect {
 protected:
  // The router: takes the route and answers.
  std::thread router(const std::string& answer) {
    return std::thread([this, answer] {
      peer = listener.accept();
      header = receive_message(peer);
      peer.send(answer);
    });
  }

  const std::u16string route = u"/H/127.0.0.1/S/" + service + u"/W/secret/H/app";
  TestPeer peer;
  std::string header;
};

TEST_F(RouterConnect, SendsTheRestOfTheRouteAndWaitsForTheAnswer) {
  std::thread partner = router(kPong + message("hello"));
  EXPECT_EQ(NiBufConnect(route.c_str(), u"gw", kPatience, &hdl), 0);
  partner.join();
  EXPECT_TRUE(header.starts_with(std::string("NI_ROUTE\0", 9)));
  EXPECT_TRUE(header.ends_with(std::string("\0app\0gw\0secret\0", 15)));
  EXPECT_EQ(header[11], 2);  // hops, and those that are left
  EXPECT_EQ(header[15], 1);
  EXPECT_EQ(read(), "hello");
}

// That the router runs on this host says nothing about the partner behind it.
TEST_F(RouterConnect, GivesAPlainHandleWhenNotBuffered) {
  std::thread partner = router(kPong + message("hello"));
  ASSERT_EQ(NiConnect(route.c_str(), u"gw", kPatience, &hdl), 0);
  partner.join();
  EXPECT_EQ(NiHdlToRec(hdl)->buf_ext, nullptr);
  EXPECT_EQ(NiHdlToRec(hdl)->flags & NI_PARTNER_LOCAL, 0u);
  EXPECT_EQ(read(), "hello");
}

TEST_F(RouterConnect, FailsWithTheRoutersReason) {
  for (const auto connect : {NiBufConnect, NiConnect}) {
    std::thread partner = router(control_message(0, {}, NIEROUT_PERM_DENIED));
    EXPECT_EQ(connect(route.c_str(), u"gw", kPatience, &hdl), NIEROUT_PERM_DENIED);
    EXPECT_EQ(hdl, kNoHandle);
    partner.join();
  }
}

TEST_F(RouterConnect, CompletesInTheBackgroundWhenBuffered) {
  EXPECT_EQ(NiConnect(route.c_str(), u"gw", 20, &hdl), NIETIMEOUT);
  EXPECT_EQ(hdl, kNoHandle);
  receive_message(listener.accept());

  EXPECT_EQ(NiBufConnect(route.c_str(), u"gw", 20, &hdl), 0);
  NiHdlToRec(hdl)->buf_ext->queue_max = 2;
  EXPECT_EQ(NiWrite(hdl, "early", 5, 0, nullptr), 0);
  std::thread partner = router(kPong + message("hello"));
  EXPECT_EQ(read(), "hello");
  partner.join();
  EXPECT_EQ(receive_message(peer), "early");
}

TEST(BufferedAccept, GivesBufferedHandles) {
  u16 port = 0;
  NiHandle listening = kNoHandle;
  NiHandle accepted = kNoHandle;
  ASSERT_EQ(NiBuf2Listen(&port, &listening), 0);
  EXPECT_EQ(NiBufAccept(listening, 0, &accepted, nullptr), NIETIMEOUT);

  const TestPeer peer = TestPeer::connected_to(NiHtons(port));
  u32 address = 0;
  EXPECT_EQ(NiBufAccept(listening, kPatience, &accepted, &address), 0);
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_NE(NiHdlToRec(accepted)->buf_ext, nullptr);
  EXPECT_EQ(NiBufAccept(listening, 0, &accepted, nullptr), NIETIMEOUT);

  peer.send(message("hello"));
  const TestPeer second = TestPeer::connected_to(NiHtons(port));
  EXPECT_EQ(NiBufAccept(listening, kPatience, &accepted, nullptr), 0);
  second.send(message("hello"));
  NiHandle none = 1;
  EXPECT_EQ(NiBufAccept(accepted, kPatience, &none, nullptr), NIEINVAL);
  EXPECT_EQ(none, kNoHandle);
}

TEST(BufferedAccept, AtAnAddressOrAService) {
  const auto accepts_buffered = [](NiHandle listening, u16 port) {
    const TestPeer peer = TestPeer::connected_to(NiHtons(port));
    NiHandle accepted = kNoHandle;
    const bool is_buffered = NiAccept(listening, kPatience, &accepted, nullptr) == 0 &&
                             NiHdlToRec(accepted)->buf_ext != nullptr;
    EXPECT_NE(accepted, kNoHandle);
    NiICloseAll();
    return is_buffered;
  };
  u16 port = 0;
  NiHandle listening = kNoHandle;
  ASSERT_EQ(NiBuf3Listen(&port, &kLoopbackAddress, &listening), 0);
  u32 address = 0;
  EXPECT_EQ(NiHdlGetName(listening, &address, &port, nullptr), 0);
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_TRUE(accepts_buffered(listening, port));
  for (const auto listen : {NiBufListen, NiListen}) {
    ASSERT_EQ(listen(u"0", &listening), 0);
    EXPECT_EQ(NiHdlGetName(listening, &address, &port, nullptr), 0);
    NiHandle second = 1;
    EXPECT_EQ(listen(number(NiHtons(port)).c_str(), &second), NIESERV_USED);
    EXPECT_EQ(second, kNoHandle);
    EXPECT_EQ(accepts_buffered(listening, port), listen == NiBufListen);
  }
}

// One client's failure, or a full table of handles, ends no listening.
TEST(BufferedAccept, OutlivesFailures) {
  ASSERT_EQ(NiInit3(3), 0);
  u16 port = 0;
  NiHandle listening = kNoHandle;
  NiHandle accepted = kNoHandle;
  ASSERT_EQ(NiBuf2Listen(&port, &listening), 0);
  TestPeer::connected_to(NiHtons(port)).reset();
  const TestPeer first = TestPeer::connected_to(NiHtons(port));
  i32 rc = NiBufAccept(listening, kPatience, &accepted, nullptr);
  EXPECT_EQ(rc, 0);

  const TestPeer second = TestPeer::connected_to(NiHtons(port));
  NiHandle none = kNoHandle;
  EXPECT_EQ(NiBufAccept(listening, kPatience, &none, nullptr), NIEINVAL);
  EXPECT_EQ(NiCloseHandle(accepted), 0);
  const TestPeer third = TestPeer::connected_to(NiHtons(port));
  EXPECT_EQ(NiBufAccept(listening, kPatience, &accepted, nullptr), 0);
}

TEST_F(BufferedConnect, AsksWhetherItCanWriteAndHearsOfTheRefusal) {
  const std::u16string route = u"/H/127.0.0.1/S/" + service + u"/H/app";
  NiBufConnect(route.c_str(), u"3300", 0, &hdl);
  ASSERT_NE(hdl, kNoHandle);
  const TestPeer router = listener.accept();
  router.send(control_message(0, {}, NIEROUT_PERM_DENIED));
  ASSERT_EQ(NiPeek(hdl, kPatience), 0);
  for (int i = 0; i < 2; ++i) {
    ErrClear();
    EXPECT_EQ(NiWriteOK(hdl, kPatience), NIEROUT_PERM_DENIED);
    EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_RC)), u"-94");
  }
  EXPECT_EQ(NiWrite(hdl, "x", 1, 0, nullptr), NIEROUT_PERM_DENIED);
}

}  // namespace buffered_connect_test
