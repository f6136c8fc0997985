// test_connects.h
// The gateway's side of a connect, by script, for the tests of connects and of server programs.
#pragma once

#include <future>
#include <string>

#include "gateway/conversation_table.h"
#include "gateway/counted_network_calls.h"
#include "gateway/cpic_setup.h"
#include "gateway/register_program.h"
#include "gateway/test_messages.h"
#include "network/network_handles.h"
#include "text/utf8.h"

namespace connect_test {

using namespace gateway_test;
using namespace std::string_literals;
using network_test::message;
using network_test::TestPeer;

constexpr VEM_UC kHost[] = u"127.0.0.1";

inline std::string acceptance() { return with(std::string(64, 0), 54, "\6"); }
inline std::string refusal(u32 code) { return with(acceptance(), 58, four_bytes(code)); }

inline std::string header(u8 request, const std::string& conversation_id) {
  return with(with(std::string(80, 0), 0, std::string{6, static_cast<char>(request)}), 40,
              conversation_id);
}

class ConnectTest : public testing::Test {
 protected:
  // Takes the next connection, keeps its request and sends these bytes; without any it hangs up.
  // The result waits for all that at its end.
  [[nodiscard]] std::future<void> answering(std::string bytes = message(acceptance())) {
    return std::async(std::launch::async, [this, bytes] {
      peer = listener.accept();
      request = next_message();
      bytes.empty() ? peer.close() : peer.send(bytes);
    });
  }

  // The gateway breaks the next connection off between the connect, which stores the handle, and
  // the first write: that reads the clock when it is counted.
  void break_off_before_the_request(const i32* hdl) {
    static const platform::Services real = platform::services;
    static GwStatistics record = {.active = 1};
    static const TestPeer* gateway;
    static const i32* connection;
    gateway = &listener;
    connection = hdl;
    gw_statistics = &record;
    platform::services.monotonic_ns = [] {
      if (*connection == -1) return real.monotonic_ns();
      platform::services.monotonic_ns = real.monotonic_ns;
      gateway->accept().reset();
      platform::SocketWait own = {-1, platform::SOCKET_READABLE, 0};
      i32 ready = 0;
      EXPECT_EQ(NiHdlToSock(*connection, &own.socket), 0);
      EXPECT_EQ(platform::socket_wait({&own, 1}, network_test::kPatience, &ready), 0);
      return real.monotonic_ns();
    };
  }

  std::string next_message() const { return next_message_of(peer); }
  // The code of the next request; -1 when the connection has ended.
  int next_request() const {
    const std::string bytes = next_message();
    return bytes.size() >= 80 ? static_cast<u8>(bytes[1]) : -1;
  }

  u32 register_orders(const CpicQapData* protection = nullptr) {
    u32 handle = 0;
    {
      const auto gateway = answering();
      EXPECT_EQ(VEM_CMREGTP2(u"ORDERS", kHost, service.c_str(), &handle, protection, nullptr), 0u);
    }
    EXPECT_EQ(next_message().size(), 512u);
    return handle;
  }

  // The conversation of an entry that has no connection.
  static CpicConv* new_conversation(const char* id) {
    i32 index = -1;
    EXPECT_EQ(cpic::ensure_set_up(false), 0u);
    EXPECT_EQ(STINewConv(u"test", &index), 0u);
    EXPECT_TRUE(cpic::claim_conversation_id(cpic::conversation_at(index), bytes_of(id)));
    return cpic::conversation_at(index);
  }

  TestPeer listener = TestPeer::listening();
  const std::u16string service = service_of(listener);
  TestPeer peer;
  std::string request;
};

}  // namespace connect_test
