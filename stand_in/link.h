// link.h
// One TCP connection that never blocks, as messages: a big-endian length of 4 bytes, then the body.
// And the listener from which a server gets such connections.
#pragma once

#include <poll.h>

#include <functional>
#include <optional>
#include <thread>
#include <vector>

#include "stand_in/wire.h"

namespace stand_in {

// Listens on the loopback address; port 0 takes a free one and stores it. Throws std::system_error.
int listen_on_loopback(std::uint16_t* port);

// A listening socket with the thread that serves it. Its owner destroys it first.
class Listener {
 public:
  explicit Listener(std::uint16_t* port);  // as listen_on_loopback
  ~Listener();

  // The loop must return as soon as await answers false.
  void start(std::function<void()> loop) { thread_ = std::thread(std::move(loop)); }
  // Waits for an event of these sockets, a caller, or the time. false: the listener ends.
  bool await(std::vector<pollfd>& sockets, int timeout_ms = -1);
  // A socket for each caller that await has noticed.
  std::vector<int> accept_callers() const;

 private:
  const int socket_;
  const int stop_;
  bool has_callers_ = false;
  std::thread thread_;
};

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
