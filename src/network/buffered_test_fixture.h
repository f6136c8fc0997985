// buffered_test_fixture.h
// Tests of buffered handles work on one whose partner is a plain peer.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "network/buffered_handles.h"
#include "network/network_calls.h"
#include "network/test_handle.h"

namespace network_test {

const std::string kPing = message(std::string_view("NI_PING\0", 8));
const std::string kPong = message(std::string_view("NI_PONG\0", 8));

// A control message with an opcode or, with opcode 0, a code and no error information.
inline std::string control_message(u8 opcode, std::string_view data = {}, i32 code = NIEVERSION) {
  std::string body("NI_RTERR\0", 9);
  body += static_cast<char>(kNiVersion);
  body += static_cast<char>(opcode);
  body += '\0';
  for (int shift = 24; shift >= 0; shift -= 8) body += static_cast<char>(code >> shift);
  return message(body.append(4, '\0').append(data).append(4, '\0'));
}

// The body of the next message that the peer gets.
inline std::string receive_message(const TestPeer& peer) {
  u32 length = 0;
  for (const char byte : peer.receive(4)) length = length << 8 | static_cast<u8>(byte);
  return peer.receive(length);
}

class BufferedTest : public testing::Test, protected TestHandle {
 protected:
  BufferedTest() : TestHandle(8192) {
    platform::socket_set_option(rec->sock.socket, SI_SOL_SOCKET, SI_SO_SNDBUF, 8192, 0);
    EXPECT_EQ(NiBufHdlInit(rec), 0);
    ext = rec->buf_ext;
  }

  i32 write(std::string_view text, i32 timeout = 0) {
    return NiWrite(hdl, text.data(), static_cast<i32>(text.size()), timeout, nullptr);
  }

  struct Input {
    i32 rc;
    std::string text;
    bool operator==(const Input&) const = default;
  };
  Input read(i32 timeout = kPatience, i32 size = 1000) {
    std::string buffer(static_cast<std::size_t>(size), '\0');
    i32 length = 0;
    const i32 rc = NiRead(hdl, buffer.data(), size, timeout, &length);
    buffer.resize(static_cast<std::size_t>(length));
    return {rc, buffer};
  }

  // Writes a message that is too big for the sockets as long as the peer does not read: its end
  // waits in the handle.
  const std::string big = std::string(300'000, 'b');
  void block_output() {
    EXPECT_EQ(write(big), 0);
    EXPECT_EQ(ext->ready_out.size(), 1u);
  }

  NiBufExt* ext = nullptr;
};

}  // namespace network_test
