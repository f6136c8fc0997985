// The whole road of a connection: connect, wait for many handles, read, write, close. The server is
// one thread that echoes what its clients send, as a program of a user would.

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "network/address_texts.h"
#include "network/buffered_connect.h"
#include "network/handle_masks.h"
#include "network/network_calls.h"
#include "network/pass_connection.h"
#include "network/router_routes.h"
#include "network/socket_primitives.h"
#include "network/test_peer.h"
#include "network/wait_for_sockets.h"
#include "network/wakeups.h"
#include "platform/failing_allocations.h"
#include "text/formatter_library.h"

namespace network_road_test {

using network_test::message;
using network_test::open_descriptors;
using network_test::TestPeer;
using std::string;

// Sends every message back. A client whose connection fails loses it, and nobody else does.
class EchoServer {
 public:
  EchoServer() {
    EXPECT_EQ(NiBuf2Listen(&port, &listener_), 0);
    network::add_handle(&handles_, listener_);
    thread_ = std::thread([this] {
      while (!stop_) serve();
    });
  }
  ~EchoServer() {
    stop_ = true;
    thread_.join();
    network::for_each_handle(handles_, [](NiHandle hdl) {
      NiCloseHandle(hdl);
      return true;
    });
  }

  u16 port = 0;  // in host order

 private:
  void serve() {
    NI_MASK_T ready = handles_;
    if (NiISelectImpl(&ready, nullptr, 20) != 0) return;
    network::for_each_handle(ready, [this](NiHandle hdl) {
      if (hdl == listener_) {
        accept();
      } else if (!echo(hdl)) {
        lose(hdl);
      }
      return true;
    });
  }
  void lose(NiHandle hdl) {
    handles_.words[hdl / 32] &= ~(1u << hdl % 32);
    --handles_.hdl_count;
    NiCloseHandle(hdl);
  }
  void accept() {
    NiHandle client = kNoHandle;
    if (NiAccept(listener_, 0, &client, nullptr) == 0) {
      network::add_handle(&handles_, client);
    }
  }
  bool echo(NiHandle hdl) {
    i32 length = 0;
    i32 written = 0;
    const i32 rc = NiRead(hdl, buffer_.data(), static_cast<i32>(buffer_.size()), 0, &length);
    if (rc == NIETIMEOUT || rc == NIEPING) return true;
    return rc == 0 && NiWrite(hdl, buffer_.data(), length, 0, &written) == 0;
  }

  NiHandle listener_ = kNoHandle;
  NI_MASK_T handles_ = {};
  string buffer_ = string(1 << 20, ' ');
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Whether a message comes back as it was sent.
bool is_echoed(NiHandle hdl, const string& body) {
  i32 length = 0;
  string answer(body.size() + 1, ' ');
  if (NiWrite(hdl, body.data(), static_cast<i32>(body.size()), 5000, &length) != 0) return false;
  if (NiRead(hdl, answer.data(), static_cast<i32>(answer.size()), 5000, &length) != 0) return false;
  return answer.substr(0, static_cast<std::size_t>(length)) == body;
}

// Also by names, as most programs connect.
i32 connect_by_name(const u32*, u16 port, i32 timeout, NiHandle* hdl) {
  const string digits = std::to_string(port);
  const std::u16string service(digits.begin(), digits.end());
  return NiConnect(u"localhost", service.c_str(), timeout, hdl);
}

using Connect = i32 (*)(const u32* address, u16 port, i32 timeout, NiHandle* hdl);

TEST(NetworkRoad, LeadsToTheServerAndBack) {
  const EchoServer server;
  for (const Connect connect : {connect_by_name, Ni2Connect, NiBuf2Connect}) {
    NiHandle hdl = kNoHandle;
    ASSERT_EQ(connect(&kLoopbackAddress, server.port, 5000, &hdl), 0);
    for (const std::size_t size : {1, 0, 8, 1000, 1'000'000, 3}) {
      EXPECT_TRUE(is_echoed(hdl, string(size, 'm'))) << size;
    }
    EXPECT_EQ(NiCheck(hdl, 5000), 0);
    char answer[8];
    i32 length = 0;
    EXPECT_EQ(NiRead(hdl, answer, sizeof answer, 5000, &length), NIEPING);
    EXPECT_TRUE(is_echoed(hdl, "still there"));
    EXPECT_EQ(NiCloseHandle(hdl), 0);
  }
}

// Every read and write moves a few bytes or none, which looks like the end of its time.
TEST(NetworkRoad, CarriesMessagesInPieces) {
  const EchoServer server;
  NiHandle hdl = kNoHandle;
  ASSERT_EQ(NiBuf2Connect(&kLoopbackAddress, server.port, 5000, &hdl), 0);
  ni_fragment_limit = 20;
  const auto patiently = [](const auto& attempt) {
    i32 rc = NIETIMEOUT;
    for (int i = 0; i < 10'000 && rc == NIETIMEOUT; ++i) rc = attempt();
    return rc;
  };
  for (i32 size = 0; size < 300; ++size) {
    const string body(static_cast<std::size_t>(size), static_cast<char>('a' + size % 26));
    string answer(300, ' ');
    i32 length = 0;
    const auto read = [&] { return NiRead(hdl, answer.data(), 300, 100, &length); };
    ASSERT_EQ(patiently([&] { return NiWrite(hdl, body.data(), size, 100, nullptr); }), 0);
    ASSERT_EQ(patiently(read), 0);
    ASSERT_EQ(answer.substr(0, static_cast<std::size_t>(length)), body);
    if (size % 10 != 0) continue;
    ASSERT_EQ(patiently([&] { return NiCheck(hdl, 100); }), 0);
    ASSERT_EQ(patiently(read), NIEPING);
  }
}

TEST(NetworkRoad, CarriesManyThreadsAtOnce) {
  const EchoServer server;
  std::vector<std::thread> clients;
  for (int client = 0; client < 6; ++client) {
    clients.emplace_back([&server, client] {
      const string body(static_cast<std::size_t>(client) * 700 + 1,
                        static_cast<char>('a' + client));
      for (int round = 0; round < 25; ++round) {
        const Connect connect = round % 2 == 0 ? Ni2Connect : NiBuf2Connect;
        NiHandle hdl = kNoHandle;
        ASSERT_EQ(connect(&kLoopbackAddress, server.port, 5000, &hdl), 0);
        EXPECT_TRUE(is_echoed(hdl, body));
        EXPECT_EQ(NiCloseHandle(hdl), 0);
      }
    });
  }
  for (std::thread& client : clients) client.join();
}

TEST(NetworkRoad, ABadPeerHarmsNobodyElse) {
  const EchoServer server;
  NiHandle good = kNoHandle;
  ASSERT_EQ(NiBuf2Connect(&kLoopbackAddress, server.port, 5000, &good), 0);
  ASSERT_TRUE(is_echoed(good, "first"));
  const std::ptrdiff_t descriptors = open_descriptors();

  const string lying_report = string("NI_RTERR\0\x25\x08\0", 12) + string(4, '\0') +
                              string("\xff\xff\xff\xff", 4) + string(4, '\0');
  const string pass_request =
      string("NI_RTERR\0\x25\x08\0", 12) + string(8, '\0') + "abc" + string(4, '\0');
  const string attacks[] = {
      "",
      string("\0\0", 2),                  // half a header
      string("\xff\xff\xff\xff", 4),      // a negative length
      string("\x7f\xff\xff\xff", 4),      // 2 GB
      string("\0\x7f\xff\xff", 4) + "x",  // 8 MB that never come
      message(lying_report),
      message(pass_request),
      message(string("NI_PONG\0", 8)),
      message("NI_ROUTE"),
  };
  for (const string& attack : attacks) {
    SCOPED_TRACE(testing::PrintToString(attack));
    for (const bool is_rude : {false, true}) {
      TestPeer bad = TestPeer::connected_to(NiHtons(server.port));
      bad.send(attack);
      EXPECT_TRUE(is_echoed(good, "while the bad one is there"));
      if (is_rude) bad.reset();
    }
    EXPECT_TRUE(is_echoed(good, "when it is gone"));
    NiHandle next = kNoHandle;
    ASSERT_EQ(Ni2Connect(&kLoopbackAddress, server.port, 5000, &next), 0);
    EXPECT_TRUE(is_echoed(next, "and for a new one"));
    EXPECT_EQ(NiCloseHandle(next), 0);
  }
  for (int i = 0; i < 500 && open_descriptors() > descriptors; ++i) platform::sleep_ms(10);
  EXPECT_EQ(open_descriptors(), descriptors);
  EXPECT_EQ(NiCloseHandle(good), 0);
}

TEST(NetworkRoad, EndsForAllWhenTheLayerStops) {
  ASSERT_EQ(NiInit(), 0);
  u16 port = 0;
  NiHandle listener = kNoHandle;
  ASSERT_EQ(NiBuf2Listen(&port, &listener), 0);
  std::vector<TestPeer> peers;
  for (int i = 0; i < 5; ++i) {
    peers.push_back(TestPeer::connected_to(NiHtons(port)));
    NiHandle server = kNoHandle;
    ASSERT_EQ(NiAccept(listener, 5000, &server, nullptr), 0);
    i32 written = 0;
    EXPECT_EQ(NiWrite(server, "hello", 5, 0, &written), 0);
  }
  peers.push_back(TestPeer::connected_to(NiHtons(port)));  // not accepted yet

  EXPECT_EQ(NiExit(), 0);
  EXPECT_EQ(NiExit(), NI_ALREADY);
  for (int i = 0; i < 5; ++i) {
    const TestPeer& peer = peers[static_cast<std::size_t>(i)];
    EXPECT_EQ(peer.receive(9), message("hello"));
    EXPECT_TRUE(peer.at_end());
  }
  const EchoServer server;  // starts the layer again
  NiHandle hdl = kNoHandle;
  ASSERT_EQ(Ni2Connect(&kLoopbackAddress, server.port, 5000, &hdl), 0);
  EXPECT_TRUE(is_echoed(hdl, "again"));
}

// ---- Memory that runs out --------------------------------------------------------------------
// Starts the layer, takes the steps until one fails, and stops it, which closes all handles.
template <class... Step>
i32 walk(Step... steps) {
  i32 rc = NiInit();
  if (rc != 0) return rc;
  static_cast<void>((((rc = steps()) == 0) && ...));
  NiThrExit(nullptr);
  NiExit();
  return rc;
}

testing::AssertionResult survives_short_memory(const std::function<i64()>& road) {
  nlsui_initUnicodeLayer();  // a library that cannot be loaded ends the process
  // The system's resolver keeps its own lock for good when memory runs out in its first call.
  platform::services.host_by_name = [](const char*, i32, platform::HostEntry* entry) -> i32 {
    try {
      *entry = {"a-router.of-some-length.example", {}, SI_AF_INET, {string("\x7F\0\0\1", 4)}};
      return 0;
    } catch (const std::bad_alloc&) {
      return WSAENOBUFS;
    }
  };
  return survives_failing_allocations(road, 0, {NIEINTERN});
}

// Both ends of a connection in this thread.
struct Ends {
  i32 connect(Connect how) {
    u16 port = 0;
    NiHandle listener = kNoHandle;
    i32 rc = NiBuf2Listen(&port, &listener);
    if (rc == 0) rc = how(&kLoopbackAddress, port, 5000, &client);
    return rc != 0 ? rc : NiAccept(listener, 5000, &server, nullptr);
  }
  NiHandle client = kNoHandle;
  NiHandle server = kNoHandle;
};

i32 read_expecting(NiHandle hdl, i32 expected) {
  char buffer[1000];
  i32 length = 0;
  const i32 rc = NiRead(hdl, buffer, sizeof buffer, 5000, &length);
  return rc == expected ? 0 : rc == 0 ? NIEINVAL : rc;
}

TEST(NetworkRoad, CarriesMessagesOrSaysThatMemoryIsShort) {
  const auto road = [] {
    Ends ends;
    NI_MASK_T ready = {};
    return walk([&] { return ends.connect(Ni2Connect); },
                [&] { return NiCheck(ends.client, 5000); },
                [&] { return NiWrite(ends.client, "hello", 5, 5000, nullptr); },
                [&] {
                  network::add_handle(&ready, ends.server);
                  return NiISelectImpl(&ready, nullptr, 5000);
                },
                [&] { return read_expecting(ends.server, 0); },
                [&] { return read_expecting(ends.client, NIEPING); },
                [&] { return NiSendErr(NiHdlToRec(ends.server), 5000, NIEROUT_SHUTDOWN); },
                [&] { return read_expecting(ends.client, NIEROUT_SHUTDOWN); });
  };
  EXPECT_TRUE(survives_short_memory(road));
}

TEST(NetworkRoad, FindsNamesOrSaysThatMemoryIsShort) {
  const auto road = [] {
    NI_ROUTE route;
    u32 address = 0;
    u16 port = 0;
    VEM_UC text[100];
    static constexpr VEM_UC kRoute[] = u"/H/a-router.of-some-length/S/3299/W/secret/H/application";
    return walk([&] { return NiSecStr2(kRoute, text, std::size(text)); },
                [&] { return NiIHostToRoute(kRoute, u"3300", MESG_IO, &route); },
                [&] {
                  return NiIRouteGetNxt(&route, &route.next, nullptr, nullptr, nullptr, &address,
                                        &port, nullptr);
                });
  };
  EXPECT_TRUE(survives_short_memory(road));
}

TEST(NetworkRoad, WakesUpAndHandsOverOrSaysThatMemoryIsShort) {
  const auto wake_up = [] {
    NiWakeupServerRec* server = nullptr;
    NiWakeupClientRec* client = nullptr;
    i32 rc = NiWakeupOpen(&server);
    if (rc == 0) rc = NiWakeupAttach(server, &client);
    if (rc == 0) rc = NiWakeupExec(client);
    if (client != nullptr) NiWakeupDetach(&client);
    if (server != nullptr) NiWakeupClose(&server);
    return rc;
  };
  const auto road = [&] {
    Ends owners;
    Ends passed;
    const auto take = [&] {
      NiHandle taken = kNoHandle;
      i32 rc = NIETIMEOUT;
      for (int i = 0; i < 100 && rc == NIETIMEOUT; ++i) {  // a lost step never comes
        rc = NiWriteOK(owners.client, 1);
        if (rc == 0 || rc == NIETIMEOUT) rc = NiAccept(owners.server, 1, &taken, nullptr);
      }
      return rc;
    };
    return walk(
        wake_up, [&] { return owners.connect(NiBuf2Connect); },
        [&] { return passed.connect(Ni2Connect); },
        [&] { return NiSendHandleEx(owners.client, passed.server, 5000, 0); }, take);
  };
  EXPECT_TRUE(survives_short_memory(road));
}

}  // namespace network_road_test
