// test_peer.h
// A plain partner on the loopback address for tests of the network room. It knows nothing of
// handles and messages: it sends and reads bytes as the test tells it, in pieces, late or never,
// and can break a connection off.
//
//   TestPeer listener = TestPeer::listening();
//   ... connect to 127.0.0.1, listener.port() ...
//   TestPeer peer = listener.accept();
//   peer.send(message("hello"), 3);
//   EXPECT_EQ(peer.receive(9), message("world"));
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/platform.h"
#include "platform/sockets.h"

namespace network_test {

constexpr i32 kPatience = 60'000;  // ms that a peer waits for what must come

inline u16 swap_bytes(u16 port) { return static_cast<u16>(port << 8 | port >> 8); }
inline platform::SocketAddress loopback(u16 port) {
  return {.port = port, .ipv4 = 0x0100007F};  // 127.0.0.1 in network byte order
}

// A body as it travels: its length in 4 bytes, most significant first, then itself.
inline std::string message(std::string_view body) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(body.size() >> shift);
  return bytes.append(body);
}

class TestPeer {
 public:
  TestPeer() = default;  // not connected
  TestPeer(TestPeer&& other) noexcept : socket_(std::exchange(other.socket_, -1)) {}
  TestPeer& operator=(TestPeer&& other) noexcept {
    std::swap(socket_, other.socket_);
    return *this;
  }
  ~TestPeer() { close(); }

  // Ports are in network byte order. A small receive buffer, set here so that it also holds for
  // accepted connections, makes a partner's writes block early.
  static TestPeer listening(i32 backlog = 16, u32 receive_buffer = 0) {
    TestPeer peer = with_new_socket(receive_buffer);
    EXPECT_EQ(platform::socket_bind(peer.socket_, loopback(0)), 0);
    EXPECT_EQ(platform::socket_listen(peer.socket_, backlog), 0);
    return peer;
  }
  static TestPeer connected_to(u16 port, u32 receive_buffer = 0) {
    TestPeer peer = with_new_socket(receive_buffer);
    EXPECT_EQ(platform::socket_connect(peer.socket_, loopback(port)), 0);
    return peer;
  }
  TestPeer accept() const {
    TestPeer peer;
    platform::SocketAddress address;
    if (wait(platform::SOCKET_READABLE)) {
      EXPECT_EQ(platform::socket_accept(socket_, &address, &peer.socket_), 0);
    }
    return peer;
  }

  i32 socket() const { return socket_; }
  u16 port() const {
    platform::SocketAddress address;
    EXPECT_EQ(platform::socket_name(socket_, &address), 0);
    return address.port;
  }

  // Sends all bytes, in pieces of that size with a pause after each when one is given.
  void send(std::string_view bytes, std::size_t piece = 0, i32 pause_ms = 1) const {
    if (piece == 0) piece = bytes.size();
    while (!bytes.empty()) {
      const std::string_view next = bytes.substr(0, piece);
      i32 sent = 0;
      const i32 error = platform::socket_send(socket_, next.data(), static_cast<u32>(next.size()),
                                              nullptr, 0, 0, &sent);
      ASSERT_EQ(error, 0);
      bytes.remove_prefix(static_cast<std::size_t>(sent));
      if (!bytes.empty()) platform::sleep_ms(pause_ms);
    }
  }

  // Reads that many bytes; fewer when the partner closes or nothing more comes.
  std::string receive(std::size_t size) const {
    std::string bytes;
    while (bytes.size() < size && wait(platform::SOCKET_READABLE)) {
      char buffer[65536];
      const std::size_t room = std::min(size - bytes.size(), sizeof buffer);
      i32 received = 0;
      const i32 error =
          platform::socket_receive(socket_, buffer, static_cast<u32>(room), 0, &received);
      if (error != 0 || received == 0) break;
      bytes.append(buffer, static_cast<std::size_t>(received));
    }
    return bytes;
  }
  // Whether the partner has closed the connection and nothing is left to read.
  bool at_end() const {
    char byte;
    i32 received = -1;
    return wait(platform::SOCKET_READABLE) &&
           platform::socket_receive(socket_, &byte, 1, platform::SOCKET_PEEK, &received) == 0 &&
           received == 0;
  }

  // Sends over any socket until there is no room for more; answers how many bytes that took.
  static std::size_t fill(i32 socket) {
    const std::string block(65536, 'x');
    std::size_t total = 0;
    for (i32 sent = 0;; total += static_cast<std::size_t>(sent)) {
      if (platform::socket_send(socket, block.data(), static_cast<u32>(block.size()), nullptr, 0,
                                platform::SOCKET_NO_WAIT, &sent) != 0) {
        return total;
      }
    }
  }

  void close() {
    if (socket_ != -1) platform::socket_close(std::exchange(socket_, -1));
  }
  // Breaks the connection off: the partner gets an error in place of an orderly end.
  void reset() {
    EXPECT_EQ(platform::socket_set_option(socket_, SI_SOL_SOCKET, SI_SO_LINGER, 1, 0), 0);
    close();
  }
  // Gives the socket away, for example to a handle.
  i32 release() { return std::exchange(socket_, -1); }

 private:
  static TestPeer with_new_socket(u32 receive_buffer) {
    TestPeer peer;
    EXPECT_EQ(platform::socket_open(SI_AF_INET, SI_SOCK_STREAM, 0, &peer.socket_), 0);
    if (receive_buffer != 0) {
      EXPECT_EQ(
          platform::socket_set_option(peer.socket_, SI_SOL_SOCKET, SI_SO_RCVBUF, receive_buffer, 0),
          0);
    }
    return peer;
  }
  bool wait(u16 event) const {
    platform::SocketWait entry = {socket_, event, 0};
    i32 ready = 0;
    return platform::socket_wait({&entry, 1}, kPatience, &ready) == 0 && ready == 1;
  }

  i32 socket_ = -1;
};

// Both ends of one connection. With a small receive buffer of the peer, writes at the own end have
// to wait early.
struct TestConnection {
  explicit TestConnection(u32 receive_buffer = 0) {
    const TestPeer listener = TestPeer::listening(16, receive_buffer);
    own = TestPeer::connected_to(listener.port());
    peer = listener.accept();
  }
  TestPeer own;
  TestPeer peer;
};

// Those of this host beside the loopback addresses.
inline std::vector<u32> outer_addresses() {
  std::vector<u32> addresses;
  EXPECT_EQ(platform::interface_addresses(&addresses), 0);
  return addresses;
}

// Of this process.
inline std::ptrdiff_t open_descriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

inline i64 elapsed_ms(i64 start_ns) { return (platform::monotonic_ns() - start_ns) / 1'000'000; }

}  // namespace network_test
