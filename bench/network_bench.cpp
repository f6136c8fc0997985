// Messages between a client and a server over the loopback address, beside a bare loop of sendmsg
// and recv with the same framing.

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <thread>

#include "compare.h"
#include "network/buffered_connect.h"
#include "network/handle_settings.h"
#include "network/network_calls.h"

namespace {

constexpr i32 kLargest = 1 << 20;

// Where the system lets two threads run decides more than all they do: each side stays on its own
// processor.
enum Side { CLIENT, SERVER };
void stay_on_processor(Side side) {
  cpu_set_t processor;
  CPU_ZERO(&processor);
  CPU_SET(side, &processor);
  sched_setaffinity(0, sizeof processor, &processor);
}

// ---- Both ways to send and receive a message -------------------------------------------------

class BareLink {
 public:
  explicit BareLink(int socket) : socket_(socket) {
    const int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  ~BareLink() { ::close(socket_); }

  void write(const char* data, i32 length) const {
    u32 header = htonl(static_cast<u32>(length));
    iovec parts[] = {{&header, sizeof header},
                     {const_cast<char*>(data), static_cast<std::size_t>(length)}};
    msghdr message = {};
    message.msg_iov = parts;
    message.msg_iovlen = 2;
    ssize_t sent = sendmsg(socket_, &message, MSG_NOSIGNAL) - ssize_t{sizeof header};
    while (sent < length) {
      sent += send(socket_, data + sent, static_cast<std::size_t>(length - sent), MSG_NOSIGNAL);
    }
  }
  i32 read(char* data) const {  // -1 at the end of the connection
    u32 header = 0;
    if (!receive(reinterpret_cast<char*>(&header), sizeof header)) return -1;
    const i32 length = static_cast<i32>(ntohl(header));
    return receive(data, static_cast<std::size_t>(length)) ? length : -1;
  }

 private:
  bool receive(char* data, std::size_t length) const {
    while (length > 0) {
      const ssize_t received = recv(socket_, data, length, 0);
      if (received <= 0) return false;
      data += received;
      length -= static_cast<std::size_t>(received);
    }
    return true;
  }
  int socket_;
};

class HandleLink {
 public:
  explicit HandleLink(NiHandle hdl) : hdl_(hdl) {}
  ~HandleLink() { NiCloseHandle(hdl_); }

  void write(const char* data, i32 length) const {
    i32 written = 0;
    NiWrite(hdl_, data, length, NI_BLOCK, &written);
  }
  i32 read(char* data) const {
    i32 received = 0;
    return NiRead(hdl_, data, kLargest, NI_BLOCK, &received) == 0 ? received : -1;
  }

 private:
  NiHandle hdl_;
};

struct BarePair {
  BarePair() {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* const where = reinterpret_cast<sockaddr*>(&address);
    bind(listener, where, length);
    listen(listener, 1);
    getsockname(listener, where, &length);
    client = socket(AF_INET, SOCK_STREAM, 0);
    connect(client, where, length);
    server = accept(listener, nullptr, nullptr);
    ::close(listener);
  }
  int client;
  int server;
};

template <auto Listen, auto Connect>
struct HandlePair {
  HandlePair() {
    u16 port = 0;
    NiHandle listener = kNoHandle;
    Listen(&port, &listener);
    Connect(&kLoopbackAddress, port, NI_BLOCK, &client);
    NiAccept(listener, NI_BLOCK, &server, nullptr);
    NiCloseHandle(listener);
    NiHdlSetBlockmode(server, 1);  // accepted handles are made for threads that select
  }
  NiHandle client = kNoHandle;
  NiHandle server = kNoHandle;
};

// ---- The work --------------------------------------------------------------------------------

// A client whose server sends back every message that begins with 'e' and swallows the others.
template <typename Link, typename Pair>
class Conversation {
 public:
  Conversation() : client_(pair_.client), server_([socket = pair_.server] { serve(socket); }) {}
  ~Conversation() {
    client_.write("q", 1);
    server_.join();
  }

  void round_trip(i32 length) {
    message_[0] = 'e';
    client_.write(message_.data(), length);
    client_.read(message_.data());
  }
  void one_way(i32 length, i32 messages) {
    message_[0] = 's';
    for (i32 i = 0; i < messages; ++i) client_.write(message_.data(), length);
    round_trip(1);
  }

 private:
  static void serve(int socket) {
    stay_on_processor(SERVER);
    const Link link(socket);
    std::string buffer(kLargest, ' ');
    for (i32 length; (length = link.read(buffer.data())) > 0 && buffer[0] != 'q';) {
      if (buffer[0] == 'e') link.write(buffer.data(), length);
    }
  }

  Pair pair_;
  Link client_;
  std::string message_ = std::string(kLargest, 'x');
  std::thread server_;
};

// The system fits each connection's buffers to what went through it, so each size gets new ones,
// and several take turns.
template <typename Link, typename Pair>
class Conversations {
 public:
  Conversation<Link, Pair>* operator->() { return &all_[++turn_ % std::size(all_)]; }

 private:
  Conversation<Link, Pair> all_[8];
  std::size_t turn_ = 0;
};

template <typename Pair>
void measure(const std::string& handles) {
  struct Size {
    const char* name;
    i32 bytes;
    i32 burst;
  };
  for (const auto& [name, bytes, burst] :
       {Size{"100 bytes", 100, 1000}, Size{"10 KB", 10'000, 100}, Size{"1 MB", 1'000'000, 4}}) {
    Conversations<HandleLink, Pair> ours;
    Conversations<BareLink, BarePair> bare;
    const std::string there_and_back = handles + "there and back, " + name;
    bench::compare(
        there_and_back.c_str(), [&] { ours->round_trip(bytes); }, "sendmsg and recv",
        [&] { bare->round_trip(bytes); });
    const std::string one_way = handles + std::to_string(burst) + " one way, " + name;
    bench::compare(
        one_way.c_str(), [&] { ours->one_way(bytes, burst); }, "sendmsg and recv",
        [&] { bare->one_way(bytes, burst); });
  }
}

}  // namespace

int main() {
  stay_on_processor(CLIENT);
  measure<HandlePair<Ni2Listen, Ni2Connect>>("messages ");
  measure<HandlePair<NiBuf2Listen, NiBuf2Connect>>("buffered messages ");
}
