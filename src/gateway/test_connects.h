// test_connects.h
// The gateway's side of a connect, by script, for the tests of connects and of server programs.
#pragma once

#include <future>
#include <string>

#include "gateway/conversation_table.h"
#include "gateway/cpic_setup.h"
#include "gateway/register_program.h"
#include "network/test_peer.h"
#include "text/utf8.h"
#include "trace/error_record.h"

namespace connect_test {

using namespace std::string_literals;
using network_test::message;
using network_test::TestPeer;

constexpr VEM_UC kHost[] = u"127.0.0.1";

inline std::string error_field(ErrField field) { return *utf8_from_text(ErrGetFld(field)); }

inline const u8* bytes_of(const char* text) { return reinterpret_cast<const u8*>(text); }

// The bytes with some of them replaced.
inline std::string with(std::string bytes, std::size_t at, std::string_view others) {
  return bytes.replace(at, others.size(), others);
}

inline std::string big_endian(u32 number) {
  return {static_cast<char>(number >> 24), static_cast<char>(number >> 16),
          static_cast<char>(number >> 8), static_cast<char>(number)};
}

inline std::string acceptance() { return with(std::string(64, 0), 54, "\6"); }
inline std::string refusal(u32 code) { return with(acceptance(), 58, big_endian(code)); }

inline std::string header(u8 request, std::string_view conversation_id) {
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

  std::string next_message() const {
    const std::string length = peer.receive(4);
    return length.size() == 4 ? peer.receive(appc::get32(bytes_of(length.data()))) : "";
  }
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
  const std::u16string service =
      text_from_utf8(std::to_string(network_test::swap_bytes(listener.port())));
  TestPeer peer;
  std::string request;
};

}  // namespace connect_test
