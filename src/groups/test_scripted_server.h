// test_scripted_server.h
// For tests of the message-server client: a server on a real socket that says what the test tells
// it, in literal bytes. An answer may be sent before its question.
#pragma once

#include <thread>

#include "groups/attachment.h"
#include "network/test_peer.h"

namespace scripted_server {

using network_test::message, network_test::TestPeer;
using std::string;

constexpr i32 kPatience = network_test::kPatience;
constexpr u32 kAddress = NiHtonl(0x0A010203);  // 10.1.2.3

inline string bytes(std::initializer_list<u8> values) { return {values.begin(), values.end()}; }
inline string zeros(std::size_t count) { return string(count, '\0'); }
inline string field(string text, std::size_t width, char fill = '\0') {
  text.resize(width, fill);
  return text;
}
inline string number(u32 value) {
  return bytes({u8(value >> 24), u8(value >> 16), u8(value >> 8), u8(value)});
}
inline string bytes_at(const void* data, i32 length) {
  return {static_cast<const char*>(data), static_cast<u32>(length)};
}
inline string narrow(std::u16string_view text) { return {text.begin(), text.end()}; }

// As it stands: from the server to an anonymous client.
struct Header {
  i32 error = 0;
  string receiver = "-";
  u8 types = 0;
  u8 domain = 0;
  string key = zeros(8);
  u8 flag = 3;
  u8 iflag = 1;
  string sender = "MSG_SERVER";
  string port = zeros(2);

  string version_4() const {
    return field("**MESSAGE**", 12) + bytes({4, u8(error)}) + field(receiver, 40) +
           bytes({types, 0, domain, 0}) + key + bytes({flag, iflag}) + field(sender, 40) + port;
  }
  string version_3() const {
    return field("**MESSAGE**", 12) + bytes({3, u8(error)}) + field(receiver, 20) +
           bytes({types, 0, 0, 0}) + key + bytes({flag, iflag}) + field(sender, 20) + port;
  }
};
inline const string kAnonymous = field("-", 40, ' ');

class ScriptedServer : public testing::Test {
 protected:
  ~ScriptedServer() override { MsFreeResource(); }

  string next_message() const {
    u32 length = 0;
    for (const u8 byte : peer.receive(4)) length = length << 8 | byte;
    return peer.receive(length);
  }
  string next_body() const { return next_message().substr(110); }
  void answer(const string& body, i32 error = 0) const {
    peer.send(message(Header{error}.version_4() + body));
  }

  // Takes one connection for each answer, and closes it for an empty one. The logins are kept.
  std::jthread answer_logins(std::vector<string> answers) {
    return std::jthread([this, answers] {
      for (const string& next : answers) {
        peer = listener.accept();
        logins.push_back(next_message());
        next.empty() ? peer.close() : peer.send(message(next));
      }
    });
  }
  i32 attach(const VEM_UC* name = u"-", u8 types = 0,
             std::vector<string> answers = {Header().version_4()}) {
    const std::jthread server = answer_logins(answers);
    return MsAttach(name, u"-", types, u"127.0.0.1", service.c_str());
  }

  const TestPeer listener = TestPeer::listening();
  const string port = std::to_string(NiNtohs(listener.port()));
  const std::u16string service = {port.begin(), port.end()};
  TestPeer peer;
  std::vector<string> logins;
};

}  // namespace scripted_server
