// link.h
// One TCP connection that never blocks, as messages: a big-endian length of 4 bytes, then the body.
#pragma once

#include <optional>

#include "stand_in/wire.h"

namespace stand_in {

// Listens on the loopback address; port 0 takes a free one and stores it. Throws std::system_error.
int listen_on_loopback(std::uint16_t* port);

class Link {
 public:
  explicit Link(int socket);  // which it takes over
  ~Link() { close(); }
  Link(const Link&) = delete;
  Link& operator=(const Link&) = delete;

  int socket() const { return socket_; }
  bool closed() const { return socket_ < 0; }
  bool has_output() const { return sent_ < output_.size(); }
  void close();

  // Takes what has arrived. false: the other side has gone.
  bool receive();
  // The next whole message, good until the next receive.
  std::optional<ByteView> next_message();

  // Queues a message of two parts. Nothing leaves before a flush.
  void queue(ByteView head, ByteView rest = {});
  // Sends as much as the socket takes, and at most that.
  void flush(std::size_t most = SIZE_MAX);

 private:
  int socket_;
  Bytes input_;
  std::size_t filled_ = 0;
  std::size_t taken_ = 0;
  Bytes output_;
  std::size_t sent_ = 0;
};

}  // namespace stand_in
