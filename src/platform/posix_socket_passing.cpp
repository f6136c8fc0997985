// An open socket cannot be rebuilt from bytes here, so the descriptor itself travels through the
// taker's door: a listening socket named after its user and process. The ticket only tells the
// taker which of the descriptors that came in is meant.
#include <sys/random.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>

#include "platform/platform.h"
#include "platform/posix_socket_errors.h"
#include "platform/sockets.h"

namespace platform {
namespace {

using Token = std::array<u8, 32>;

struct Arrival {
  Token token;
  int socket;
};

// The door lives as long as the process: others may know of it.
struct Door {
  int socket = -1;
  pid_t process = 0;             // a child process needs a door of its own
  std::deque<Arrival> arrivals;  // not asked for yet
};
constexpr std::size_t kMaxArrivals = 64;

Section door_section = {};
Door& door() {
  static auto* const instance = new Door;
  return *instance;
}

// The name stands behind a zero byte: it is known to the system alone and leaves no file.
struct DoorName {
  sockaddr_un address = {};
  socklen_t length;
  explicit DoorName(u32 process) {
    address.sun_family = AF_UNIX;
    const int size = std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1,
                                   "zop-sockets-%u-%u", geteuid(), process);
    length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + size);
  }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }
};

class Descriptor {
 public:
  explicit Descriptor(int number) : number_(number) {}
  ~Descriptor() {
    if (number_ != -1) ::close(number_);
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  int get() const { return number_; }

 private:
  const int number_;
};

// Whether the other end belongs to this user, and to that process when one is given.
bool is_trusted(int connection, u32 process) {
  ucred partner = {};
  socklen_t length = sizeof partner;
  return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &partner, &length) == 0 &&
         partner.uid == geteuid() && (process == 0 || static_cast<u32>(partner.pid) == process);
}

// One message with a token and room for one descriptor.
struct Parcel {
  Token token = {};
  iovec area = {token.data(), token.size()};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr message = {};
  Parcel() {
    message.msg_iov = &area;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
  }
};

void receive_parcel(int connection) {
  Parcel parcel;
  const ssize_t size = recvmsg(connection, &parcel.message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
  const cmsghdr* const header = CMSG_FIRSTHDR(&parcel.message);
  if (header == nullptr || header->cmsg_type != SCM_RIGHTS) return;
  int socket;
  std::memcpy(&socket, CMSG_DATA(header), sizeof socket);
  if (size != static_cast<ssize_t>(parcel.token.size())) {
    ::close(socket);
    return;
  }
  std::deque<Arrival>& arrivals = door().arrivals;
  arrivals.push_back({parcel.token, socket});
  if (arrivals.size() > kMaxArrivals) {
    ::close(arrivals.front().socket);
    arrivals.pop_front();
  }
}

void receive_parcels() {
  for (;;) {
    const Descriptor connection(accept4(door().socket, nullptr, nullptr, SOCK_CLOEXEC));
    if (connection.get() == -1) return;
    if (is_trusted(connection.get(), 0)) receive_parcel(connection.get());
  }
}

}  // namespace

i32 socket_open_door() {
  const SectionGuard guard(door_section);
  if (door().process == getpid()) return 0;
  const Descriptor old(door().socket);  // of the parent process
  for (const Arrival& arrival : door().arrivals) ::close(arrival.socket);
  door() = Door();
  const int opened = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (opened == -1) return socket_error(errno);
  const DoorName name(process_number());
  if (::bind(opened, name.get(), name.length) == -1 || ::listen(opened, SOMAXCONN) == -1) {
    const i32 error = socket_error(errno);
    ::close(opened);
    return error;
  }
  door() = {opened, getpid(), {}};
  return 0;
}

i32 socket_give(i32 socket, u32 process, SocketTicket* ticket) {
  const Descriptor connection(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const DoorName name(process);
  if (::connect(connection.get(), name.get(), name.length) == -1) return socket_error(errno);
  if (!is_trusted(connection.get(), process)) return WSAEACCES;

  Parcel parcel;
  if (getrandom(parcel.token.data(), parcel.token.size(), 0) == -1) return socket_error(errno);
  cmsghdr* const header = CMSG_FIRSTHDR(&parcel.message);
  header->cmsg_level = SOL_SOCKET;
  header->cmsg_type = SCM_RIGHTS;
  header->cmsg_len = CMSG_LEN(sizeof(int));
  std::memcpy(CMSG_DATA(header), &socket, sizeof socket);
  if (sendmsg(connection.get(), &parcel.message, MSG_NOSIGNAL) == -1) return socket_error(errno);

  *ticket = {};
  std::ranges::copy(parcel.token, ticket->bytes);
  return 0;
}

i32 socket_take(const SocketTicket& ticket, i32* socket, u32* family, u32* type) {
  const SectionGuard guard(door_section);
  if (door().process != getpid()) return WSAEINVAL;
  receive_parcels();
  std::deque<Arrival>& arrivals = door().arrivals;
  const auto arrival = std::ranges::find_if(arrivals, [&](const Arrival& candidate) {
    return std::ranges::equal(candidate.token, std::span(ticket.bytes).first<sizeof(Token)>());
  });
  if (arrival == arrivals.end()) return WSAEINVAL;
  *socket = arrival->socket;
  arrivals.erase(arrival);

  int domain = 0;
  int kind = 0;
  socklen_t length = sizeof domain;
  getsockopt(*socket, SOL_SOCKET, SO_DOMAIN, &domain, &length);
  getsockopt(*socket, SOL_SOCKET, SO_TYPE, &kind, &length);
  *family = domain == AF_INET6 ? SI_AF_INET6 : domain == AF_INET ? SI_AF_INET : SI_AF_UNIX;
  *type = static_cast<u32>(kind);
  return 0;
}

}  // namespace platform
