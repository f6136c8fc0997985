// test_conversation.h
// For tests: a conversation whose gateway is the test itself. Answers are sent before the call that
// reads them, requests are read after the call that sent them, so no thread is needed.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/gateway_messages.h"
#include "gateway/receive_data.h"
#include "gateway/send_and_end.h"
#include "gateway/test_messages.h"
#include "network/network_calls.h"

namespace conversation_test {

using namespace gateway_test;

inline u8 request_of(const std::string& message) { return static_cast<u8>(message.at(1)); }

// An answer of version 6 to the conversation C0000001, with its data as the partner's last piece.
inline std::string answer_with(u32 rc, const std::string& data = "") {
  std::string header(80, '\0');
  header[0] = 6;
  header[1] = 9;
  header.replace(32, 4, four_bytes(rc));
  header.replace(40, 8, "C0000001");
  if (!data.empty())
    header.replace(52, 12, four_bytes(2) + four_bytes(data.size()) + four_bytes(1));
  header.replace(76, 4, four_bytes(0xFFFF0005));
  return header + data;
}

// All that the trace has written since the start, at the given level.
class CapturedTrace {
 public:
  explicit CapturedTrace(i32 level) { VEM_CMSETTRACEPTR(file_, nullptr, level); }
  std::string text() const {
    std::string all;
    std::rewind(file_);
    for (int byte; (byte = std::fgetc(file_)) != EOF;) all += static_cast<char>(byte);
    return all;
  }
  bool holds(const std::string& part) const { return text().find(part) != std::string::npos; }

 private:
  std::FILE* const file_ = std::tmpfile();
};

struct Received {
  u32 rc;
  std::string data;
  u32 data_received = 0;
  u32 status = 0;
  bool operator==(const Received&) const = default;
  friend void PrintTo(const Received& r, std::ostream* out) {
    *out << r.rc << " '" << r.data << "' " << r.data_received << ' ' << r.status;
  }
};

class ConversationTest : public testing::Test {
 protected:
  void SetUp() override { connect(); }

  void connect(u8 version = 6) {
    if (STISearchConv(id, 0) != nullptr) STDEAL(id, nullptr);
    ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
    i32 index = -1;
    ASSERT_EQ(STINewConv(u"test", &index), CM_OK);
    conv = cpic::conversation_at(index);
    const auto listener = network_test::TestPeer::listening();
    ASSERT_EQ(NiConnect(u"127.0.0.1", service_of(listener).c_str(), 5000, &conv->ni_hdl), 0);
    conv->ni_hdl2 = conv->ni_hdl;
    conv->protocol = appc::REG;
    gateway = listener.accept();
    ASSERT_EQ(cpic::remember_gateway(conv, u"gate", u"3300"), CM_OK);
    ASSERT_EQ(cpic::adopt_header_version(conv, version), CM_OK);
    ASSERT_TRUE(cpic::claim_conversation_id(conv, id));
    STIGetGlob()->timeout = network_test::kPatience;
  }

  void answer(const std::string& message) { gateway.send(network_test::message(message)); }
  std::string request() { return next_message_of(gateway); }
  // Proves it by a marker, which must be the next thing that the gateway reads.
  bool nothing_was_sent() {
    return NiWrite(conv->ni_hdl, "marker", 6, -1, nullptr) == 0 && request() == "marker";
  }
  bool is_gone() { return STISearchConv(id, 0) == nullptr && cpic::conversations_in_use() == 0; }
  void set_timeout(i32 milliseconds) { STIGetGlob()->timeout = milliseconds; }

  u32 send(const std::string& data) {
    const auto length = static_cast<u32>(data.size());
    u32 request_to_send;
    return STSEND(id, data.data(), &length, &request_to_send, nullptr);
  }
  Received receive(u32 room = 100, u32 pending_only = 0) {
    std::vector<char> buffer(room + (room == 0));  // exact, for the sanitizer
    Received got = {};
    u32 length, request_to_send;
    STIRCV(id, buffer.data(), &room, &got.data_received, &length, &got.status, &request_to_send,
           pending_only, &got.rc);
    got.data.assign(buffer.data(), length);
    return got;
  }

  const u8* const id = bytes_of("C0000001");
  CpicConv* conv = nullptr;
  network_test::TestPeer gateway;
};

}  // namespace conversation_test
