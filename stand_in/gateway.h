// gateway.h
// A small gateway for tests, the demo and benchmarks. Clients open conversations through it with
// programs that have registered, with programs that it starts, and with the application server
// that it plays itself. It carries protected conversations between programs, but cannot take
// part in one. It checks no rights, and listens on the loopback address alone.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "stand_in/application_server.h"

namespace stand_in {

// The ways of a bad day.
struct Misbehaviour {
  std::uint8_t version = 6;  // of the headers that it announces and speaks
  bool single_bytes = false;
  std::chrono::milliseconds pause{0};  // in the middle of every message; all others wait too
  bool pings = false;                  // of both kinds, in front of every answer
  bool repeats_ids = false;
  bool joins_blocks = false;  // of protected conversations, as many as the receiver has room for
  std::uint32_t refusal = 0;  // not 0: the error code that every connect is answered with
  // Not 0: the connection that carries this message, counted from 1 in both directions over all
  // connections, is closed instead.
  int cut_at = 0;
  std::function<void(Bytes& message)> tamper;  // with each message before it leaves
  // With each block of a protected conversation: what its partner is to get in its place.
  std::function<std::vector<Bytes>(Bytes block, bool from_client)> intercept;
};

// Its functions are called on the gateway's thread.
struct GatewayOptions {
  std::uint16_t port = 0;  // 0: any free one
  Functions functions;     // of the application server
  // Starts a program with this argument vector; false when there is none of that name.
  std::function<bool(const std::vector<std::string>& arguments)> start_program;
  std::function<void(ByteView message)> observe;  // each message that arrives
  Misbehaviour misbehaviour;
};

// Serves on a thread of its own as long as it lives. Throws when it cannot listen.
class Gateway {
 public:
  explicit Gateway(GatewayOptions options = {});
  ~Gateway();

  std::uint16_t port() const;
  int messages() const;  // so far, as cut_at counts them
  void misbehave(Misbehaviour misbehaviour);

  // Both wait for it; false when it has not come about in 30 seconds.
  bool await_registration(const std::string& program);
  bool await_connections(std::size_t count);

 private:
  class Server;
  std::unique_ptr<Server> server_;
};

}  // namespace stand_in
