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
#include <new>
#include <utility>

#include "platform/platform.h"
#include "platform/posix_descriptors.h"
#include "platform/posix_socket_errors.h"
#include "platform/sockets.h"

namespace platform {
namespace {

using Token = std::array<u8, 32>;

struct Arrival {
  Token token;
  Descriptor socket;
};

// The door lives as long as the process: others may know of it.
struct Door {
  Descriptor socket;
  pid_t process = 0;               // a child process needs a door of its own
  std::deque<Descriptor> callers;  // have not sent anything yet
  std::deque<Arrival> arrivals;    // not asked for yet
};

Lock door_lock = {};
Door& door() {
  static auto* const instance = new Door;
  return *instance;
}

// What nobody comes back for must not pile up.
template <typename Item>
void keep(std::deque<Item>& list, Item item) {
  constexpr std::size_t kMostKept = 64;
  list.push_back(std::move(item));
  if (list.size() > kMostKept) list.pop_front();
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
  Parcel(const Parcel&) = delete;  // points into itself
};

// false: the caller has not sent it yet.
bool receive_parcel(const Descriptor& caller) {
  Parcel parcel;
  const ssize_t size = recvmsg(caller.get(), &parcel.message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
  if (size == -1 && errno == EAGAIN) return false;
  const cmsghdr* const header = CMSG_FIRSTHDR(&parcel.message);
  if (size == -1 || header == nullptr || header->cmsg_type != SCM_RIGHTS) return true;
  int number;
  std::memcpy(&number, CMSG_DATA(header), sizeof number);
  Descriptor socket(above_standard_streams(number));
  const bool is_whole = size == static_cast<ssize_t>(parcel.token.size());
  if (is_whole) keep(door().arrivals, Arrival{parcel.token, std::move(socket)});
  return true;
}

void receive_parcels() {
  for (;;) {
    Descriptor caller(
        above_standard_streams(accept4(door().socket.get(), nullptr, nullptr, SOCK_CLOEXEC)));
    if (caller.get() == -1) break;
    if (is_trusted(caller.get(), 0)) keep(door().callers, std::move(caller));
  }
  std::erase_if(door().callers, receive_parcel);
}

}  // namespace

i32 socket_open_door() try {
  const LockGuard guard(door_lock);
  if (door().process == getpid()) return 0;
  door() = Door();  // closes what is left of the parent process's
  Descriptor opened(
      above_standard_streams(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)));
  const DoorName name(process_number());
  if (::bind(opened.get(), name.get(), name.length) == -1 ||
      ::listen(opened.get(), SOMAXCONN) == -1) {
    return socket_error(errno);
  }
  door().socket = std::move(opened);
  door().process = getpid();
  return 0;
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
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

i32 socket_take(const SocketTicket& ticket, i32* socket, u32* family, u32* type) try {
  const LockGuard guard(door_lock);
  if (door().process != getpid()) return WSAEINVAL;
  receive_parcels();
  std::deque<Arrival>& arrivals = door().arrivals;
  const auto arrival = std::ranges::find_if(arrivals, [&](const Arrival& candidate) {
    return std::ranges::equal(candidate.token, std::span(ticket.bytes).first<sizeof(Token)>());
  });
  if (arrival == arrivals.end()) return WSAEINVAL;
  *socket = arrival->socket.release();
  arrivals.erase(arrival);

  int domain = 0;
  int kind = 0;
  socklen_t length = sizeof domain;
  getsockopt(*socket, SOL_SOCKET, SO_DOMAIN, &domain, &length);
  getsockopt(*socket, SOL_SOCKET, SO_TYPE, &kind, &length);
  *family = domain == AF_INET6 ? SI_AF_INET6 : domain == AF_INET ? SI_AF_INET : SI_AF_UNIX;
  *type = static_cast<u32>(kind);
  return 0;
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

}  // namespace platform
