// message_server.h
// A small message server for tests and benchmarks. It knows logon groups and application servers,
// all of them on the loopback address, and answers what a client asks on its way to one of them.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <system_error>

#include "stand_in/wire.h"

namespace stand_in {

struct LogonGroup {
  std::string name;
  std::uint16_t favourite_port = 3211;
  std::uint8_t id = 1;
  std::uint8_t type = 250;  // above 200 round robin, else the best
  std::int16_t seconds = 300;
  std::int16_t logons = 100;
  std::uint8_t version = 2;  // 1: without the four numbers above
};

struct ListedServer {
  std::string name;
  std::uint16_t port = 3211;  // its gateway is 100 above
  std::int32_t quality = 100;
  std::int32_t delta = 0;
  std::optional<std::uint32_t> groups = 0x80000000;  // id 1 is the top bit; none: no load figures
  std::optional<std::string> text;                   // such as "IP=10.1.2.3"
  std::optional<std::string> secure_name;
  bool has_j2ee = false;
};

enum class Age {
  kCurrent,
  kOld,     // refuses the version of the first login, and speaks headers of 70 bytes
  kOldest,  // closes on it, answers no login, and lists its clients only as "clientinfo"
};

// What is about to happen after one message of a client.
struct Reaction {
  int step;  // the messages of all clients, counted from 1
  ByteView request;
  std::vector<Bytes> answers;
  Bytes unframed;  // leaves in front of them, as it is
  std::chrono::milliseconds delay{0};
  bool single_bytes = false;
  bool close = false;  // behind the answers
};
using Steering = std::function<void(Reaction&)>;  // called on the server's thread

struct MessageServerOptions {
  std::vector<LogonGroup> groups;
  std::vector<ListedServer> servers;  // the first is where the next logon of any group goes
  Age age = Age::kCurrent;
  std::uint16_t port = 0;  // 0: any free one
};

// Serves on a thread of its own as long as it lives. Throws when it cannot listen.
class MessageServer {
 public:
  explicit MessageServer(MessageServerOptions options);
  ~MessageServer();

  std::uint16_t port() const;
  int connections() const;     // so far
  void steer(Steering steer);  // and counts the steps anew
  bool await_no_clients();     // false when one is still there after 30 seconds

 private:
  class Server;
  std::unique_ptr<Server> server_;
};

// The gateway of a listed server needs a port of four digits. Calls listen with such ports until it
// does not throw, and answers the server's.
inline std::uint16_t place_gateway(const std::function<void(std::uint16_t port)>& listen) {
  std::random_device random;
  for (int tries = 1;; ++tries) {
    const auto port = static_cast<std::uint16_t>(5000 + random() % 5000);
    try {
      listen(port);
      return port - 100;
    } catch (const std::system_error&) {
      if (tries == 100) throw;
    }
  }
}

}  // namespace stand_in
