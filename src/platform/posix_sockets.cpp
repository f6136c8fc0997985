#include <fcntl.h>
#include <ifaddrs.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>

#include "platform/errors.h"
#include "platform/posix_descriptors.h"
#include "platform/posix_socket_errors.h"
#include "platform/sockets.h"

namespace platform {
namespace {

struct ErrorPair {
  i32 system;
  i32 number;
};

constexpr ErrorPair kErrors[] = {
    {EINTR, WSAEINTR},
    {EBADF, WSAENOTSOCK},
    {EACCES, WSAEACCES},
    {EPERM, WSAEACCES},
    {EFAULT, WSAEFAULT},
    {EINVAL, WSAEINVAL},
    {EMFILE, WSAEMFILE},
    {ENFILE, WSAEMFILE},
    {EAGAIN, WSAEWOULDBLOCK},
    {EINPROGRESS, WSAEWOULDBLOCK},
    {EALREADY, WSAEALREADY},
    {ENOTSOCK, WSAENOTSOCK},
    {EDESTADDRREQ, WSAEDESTADDRREQ},
    {EMSGSIZE, WSAEMSGSIZE},
    {EPROTOTYPE, WSAEPROTOTYPE},
    {ENOPROTOOPT, WSAENOPROTOOPT},
    {EPROTONOSUPPORT, WSAEPROTONOSUPPORT},
    {ESOCKTNOSUPPORT, WSAESOCKTNOSUPPORT},
    {EOPNOTSUPP, WSAEOPNOTSUPP},
    {EPFNOSUPPORT, WSAEPFNOSUPPORT},
    {EAFNOSUPPORT, WSAEAFNOSUPPORT},
    {EADDRINUSE, WSAEADDRINUSE},
    {EADDRNOTAVAIL, WSAEADDRNOTAVAIL},
    {ENETDOWN, WSAENETDOWN},
    {ENETUNREACH, WSAENETUNREACH},
    {ENETRESET, WSAENETRESET},
    {ECONNABORTED, WSAECONNABORTED},
    {ECONNRESET, WSAECONNRESET},
    {EPIPE, WSAECONNRESET},
    {ENOBUFS, WSAENOBUFS},
    {ENOMEM, WSAENOBUFS},
    {EISCONN, WSAEISCONN},
    {ENOTCONN, WSAENOTCONN},
    {ESHUTDOWN, WSAESHUTDOWN},
    {ETOOMANYREFS, WSAETOOMANYREFS},
    {ETIMEDOUT, WSAETIMEDOUT},
    {ECONNREFUSED, WSAECONNREFUSED},
    {ELOOP, WSAELOOP},
    {ENAMETOOLONG, WSAENAMETOOLONG},
    {EHOSTDOWN, WSAEHOSTDOWN},
    {EHOSTUNREACH, WSAEHOSTUNREACH},
};

i32 result_of(int answer) { return answer == -1 ? socket_error(errno) : 0; }

// The bytes that a data call has moved, or -1.
i32 data_result(ssize_t answer, i32* moved) {
  *moved = static_cast<i32>(answer);
  return answer == -1 ? socket_error(errno) : 0;
}

int system_flags(u32 flags) {
  return MSG_NOSIGNAL | ((flags & SOCKET_NO_WAIT) != 0 ? MSG_DONTWAIT : 0) |
         ((flags & SOCKET_PEEK) != 0 ? MSG_PEEK : 0);
}

// ---- Addresses -------------------------------------------------------------------------------
// An address in the system's own form.
struct SystemAddress {
  union {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
  };
  socklen_t length = sizeof v6;

  SystemAddress() { std::memset(&v6, 0, sizeof v6); }
  explicit SystemAddress(const SocketAddress& address) : SystemAddress() {
    if (address.family == SI_AF_INET6) {
      v6.sin6_family = AF_INET6;
      v6.sin6_port = address.port;
      std::memcpy(&v6.sin6_addr, address.ipv6, sizeof address.ipv6);
    } else {
      length = sizeof v4;
      v4.sin_family = AF_INET;
      v4.sin_port = address.port;
      v4.sin_addr.s_addr = address.ipv4;
    }
  }

  SocketAddress get() const {
    SocketAddress address;
    if (any.sa_family == AF_INET6) {
      address.family = SI_AF_INET6;
      address.port = v6.sin6_port;
      std::memcpy(address.ipv6, &v6.sin6_addr, sizeof address.ipv6);
    } else if (any.sa_family == AF_INET) {
      address.port = v4.sin_port;
      address.ipv4 = v4.sin_addr.s_addr;
    } else {
      address.family = SI_AF_UNIX;
    }
    return address;
  }
};

i32 read_name(int (*call)(int, sockaddr*, socklen_t*), i32 socket, SocketAddress* address) {
  SystemAddress name;
  const i32 error = result_of(call(socket, &name.any, &name.length));
  if (error == 0) *address = name.get();
  return error;
}

// ---- Options ---------------------------------------------------------------------------------
struct OptionRow : SocketOption {
  int system_level;
  int system_option;
};

#define OPTION(level, option, ...) \
  { {SI_##level, SI_##option, u"" #option, __VA_ARGS__}, level, option }
constexpr bool kSwitch = true;
constexpr bool kNumber = false;
constexpr bool kAndSecond = true;
constexpr OptionRow kOptions[] = {
    OPTION(SOL_SOCKET, SO_REUSEADDR, kSwitch),
    OPTION(SOL_SOCKET, SO_KEEPALIVE, kSwitch),
    OPTION(SOL_SOCKET, SO_LINGER, kSwitch, kAndSecond),
    OPTION(SOL_SOCKET, SO_SNDBUF, kNumber),
    OPTION(SOL_SOCKET, SO_RCVBUF, kNumber),
    OPTION(SOL_SOCKET, SO_ERROR, kNumber),
    OPTION(IPPROTO_TCP, TCP_NODELAY, kSwitch),
    OPTION(IPPROTO_TCP, TCP_KEEPIDLE, kNumber),
    OPTION(IPPROTO_TCP, TCP_KEEPCNT, kNumber),
    OPTION(IPPROTO_TCP, TCP_KEEPINTVL, kNumber),
    OPTION(IPPROTO_IP, IP_MULTICAST_IF, kNumber),
    OPTION(IPPROTO_IP, IP_MULTICAST_TTL, kNumber),
    OPTION(IPPROTO_IP, IP_MULTICAST_LOOP, kSwitch),
    OPTION(IPPROTO_IP, IP_ADD_MEMBERSHIP, kNumber, kAndSecond),
    OPTION(IPPROTO_IP, IP_DROP_MEMBERSHIP, kNumber, kAndSecond),
};
#undef OPTION

const OptionRow* find_option(i32 option) {
  const auto* const row = std::ranges::find(kOptions, option, &OptionRow::option);
  return row != std::end(kOptions) ? row : nullptr;
}

socklen_t value_length(const OptionRow& row) { return (row.has_second ? 2 : 1) * sizeof(u32); }
static_assert(sizeof(linger) == 2 * sizeof(u32) && sizeof(ip_mreq) == 2 * sizeof(u32));

}  // namespace

i32 socket_error(int system_error) {
  for (const ErrorPair& pair : kErrors) {
    if (pair.system == system_error) return pair.number;
  }
  return runtime_error(system_error);
}

i32 interface_addresses(std::vector<u32>* addresses) try {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) == -1) return socket_error(errno);
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> list(first, freeifaddrs);
  for (const ifaddrs* entry = first; entry != nullptr; entry = entry->ifa_next) {
    if (entry->ifa_addr == nullptr || entry->ifa_addr->sa_family != AF_INET) continue;
    const u32 address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr;
    if (ntohl(address) >> IN_CLASSA_NSHIFT != IN_LOOPBACKNET) addresses->push_back(address);
  }
  return 0;
} catch (const std::bad_alloc&) {
  return WSAENOBUFS;
}

// ---- Sockets ---------------------------------------------------------------------------------

i32 socket_open(u32 family, u32 type, i32 protocol, i32* socket) {
  if (family != SI_AF_INET && family != SI_AF_INET6) return WSAEAFNOSUPPORT;
  // Types and directions have the same numbers here.
  const int opened = above_standard_streams(::socket(
      family == SI_AF_INET ? AF_INET : AF_INET6, static_cast<int>(type) | SOCK_CLOEXEC, protocol));
  if (opened != -1) *socket = opened;
  return result_of(opened);
}

i32 socket_close(i32 socket) {
  // An interrupted call has closed the socket as well; its number may be another's already.
  return close_descriptor(socket) == 0 || errno == EINTR ? 0 : socket_error(errno);
}

i32 socket_set_blocking(i32 socket, bool blocking) {
  int non_blocking = blocking ? 0 : 1;
  return result_of(ioctl(socket, FIONBIO, &non_blocking));
}

i32 socket_unsent(i32 socket, i32* bytes) { return result_of(ioctl(socket, SIOCOUTQ, bytes)); }

i32 socket_inherited(i32 socket, bool* inherited) {
  const int flags = fcntl(socket, F_GETFD);
  if (flags != -1) *inherited = (flags & FD_CLOEXEC) == 0;
  return result_of(flags);
}

i32 socket_set_inherited(i32 socket, bool inherited) {
  return result_of(fcntl(socket, F_SETFD, inherited ? 0 : FD_CLOEXEC));
}

i32 socket_bind(i32 socket, const SocketAddress& address) {
  const SystemAddress local(address);
  return result_of(::bind(socket, &local.any, local.length));
}

i32 socket_listen(i32 socket, i32 backlog) { return result_of(::listen(socket, backlog)); }

i32 socket_accept(i32 socket, SocketAddress* peer, i32* accepted) {
  SystemAddress from;
  const int opened = above_standard_streams(accept4(socket, &from.any, &from.length, SOCK_CLOEXEC));
  if (opened != -1) {
    *peer = from.get();
    *accepted = opened;
    return 0;
  }
  // The system reports here what happened to a connection before it was accepted.
  constexpr int kEarlyTrouble[] = {ENETDOWN,     EPROTO,      ENOPROTOOPT, EHOSTDOWN, ENONET,
                                   EHOSTUNREACH, ENETUNREACH, ETIMEDOUT,   ECONNRESET};
  const bool early = std::ranges::find(kEarlyTrouble, errno) != std::end(kEarlyTrouble);
  return early ? WSAECONNABORTED : socket_error(errno);
}

i32 socket_connect(i32 socket, const SocketAddress& address) {
  const SystemAddress target(address);
  const int answer = ::connect(socket, &target.any, target.length);
  // An interrupted connect goes on as well.
  return answer == -1 && errno == EINTR ? WSAEWOULDBLOCK : result_of(answer);
}

i32 socket_disconnect(i32 socket) {
  SocketAddress before;
  if (const i32 error = socket_name(socket, &before); error != 0 || before.port == 0) return error;
  const sockaddr nobody = {.sa_family = AF_UNSPEC, .sa_data = {}};
  if (::connect(socket, &nobody, sizeof nobody) == -1) return socket_error(errno);
  // A port of the system's choice is given up as well.
  SocketAddress after;
  if (const i32 error = socket_name(socket, &after); error != 0 || after.port != 0) return error;
  after.port = before.port;
  return socket_bind(socket, after);
}

i32 socket_shutdown(i32 socket, i32 direction) { return result_of(::shutdown(socket, direction)); }

i32 socket_name(i32 socket, SocketAddress* address) {
  return read_name(::getsockname, socket, address);
}

i32 socket_peer_name(i32 socket, SocketAddress* address) {
  return read_name(::getpeername, socket, address);
}

// ---- Data ------------------------------------------------------------------------------------

i32 socket_send(i32 socket, const void* first, u32 first_length, const void* second,
                u32 second_length, u32 flags, i32* sent) {
  iovec areas[] = {{const_cast<void*>(first), first_length},
                   {const_cast<void*>(second), second_length}};
  msghdr message = {};
  message.msg_iov = areas;
  message.msg_iovlen = second != nullptr ? 2 : 1;
  return data_result(sendmsg(socket, &message, system_flags(flags)), sent);
}

i32 socket_receive(i32 socket, void* buffer, u32 length, u32 flags, i32* received) {
  return data_result(::recv(socket, buffer, length, system_flags(flags)), received);
}

i32 socket_send_to(i32 socket, const void* buffer, u32 length, const SocketAddress* target,
                   i32* sent) {
  const SystemAddress to = target != nullptr ? SystemAddress(*target) : SystemAddress();
  const auto send = [&] {
    return ::sendto(socket, buffer, length, MSG_NOSIGNAL, target != nullptr ? &to.any : nullptr,
                    target != nullptr ? to.length : 0);
  };
  ssize_t answer = send();
  // The refusal is that of an earlier datagram; this one has not been sent yet.
  if (answer == -1 && errno == ECONNREFUSED) answer = send();
  return data_result(answer, sent);
}

i32 socket_receive_from(i32 socket, void* buffer, u32 length, SocketAddress* sender,
                        i32* received) {
  SystemAddress from;
  const ssize_t size = ::recvfrom(socket, buffer, length, MSG_TRUNC, &from.any, &from.length);
  if (size != -1) *sender = from.get();
  if (size <= i64{length}) return data_result(size, received);
  *received = static_cast<i32>(length);
  return WSAEMSGSIZE;
}

// ---- Options ---------------------------------------------------------------------------------

const SocketOption* find_socket_option(i32 option) { return find_option(option); }

i32 socket_option(i32 socket, i32 level, i32 option, u32* first, u32* second) {
  const OptionRow* const row = find_option(option);
  if (row == nullptr || row->level != level) return WSAENOPROTOOPT;
  u32 values[2] = {};
  socklen_t length = value_length(*row);
  if (getsockopt(socket, row->system_level, row->system_option, values, &length) == -1) {
    return socket_error(errno);
  }
  // The system adds as much to a buffer for itself.
  if (option == SI_SO_SNDBUF || option == SI_SO_RCVBUF) values[0] /= 2;
  if (option == SI_SO_ERROR && values[0] != 0) {
    values[0] = static_cast<u32>(socket_error(static_cast<int>(values[0])));
  }
  *first = values[0];
  if (row->has_second) *second = values[1];
  return 0;
}

i32 socket_set_option(i32 socket, i32 level, i32 option, u32 first, u32 second) {
  const OptionRow* const row = find_option(option);
  if (row == nullptr || row->level != level || option == SI_SO_ERROR) return WSAENOPROTOOPT;
  const u32 values[2] = {first, second};
  return result_of(
      setsockopt(socket, row->system_level, row->system_option, values, value_length(*row)));
}

// ---- Waiting ---------------------------------------------------------------------------------

i32 socket_wait(std::span<SocketWait> sockets, i32 timeout, i32* ready_count) {
  static_assert(sizeof(SocketWait) == sizeof(pollfd) &&
                offsetof(SocketWait, wanted) == offsetof(pollfd, events) &&
                offsetof(SocketWait, ready) == offsetof(pollfd, revents) &&
                SOCKET_READABLE == POLLIN && SOCKET_WRITABLE == POLLOUT &&
                SOCKET_FAILED == POLLERR);
  *ready_count = 0;
  // The system would skip these and wait on.
  const auto is_none = [](const SocketWait& entry) { return entry.socket < 0; };
  if (std::ranges::any_of(sockets, is_none)) return WSAENOTSOCK;
  const int signalled =
      poll(reinterpret_cast<pollfd*>(sockets.data()), sockets.size(), std::max(timeout, -1));
  if (signalled == -1) return socket_error(errno);
  if (signalled == 0) return 0;
  for (SocketWait& entry : sockets) {
    if ((entry.ready & POLLNVAL) != 0) return WSAENOTSOCK;
    // A broken socket is ready for everything, since the call that follows meets its error at once;
    // but a failed connect must not be taken for an established one.
    if ((entry.ready & (POLLERR | POLLHUP)) != 0) {
      const bool connecting = (entry.wanted & SOCKET_FAILED) != 0;
      entry.ready = SOCKET_READABLE | (connecting ? SOCKET_FAILED : SOCKET_WRITABLE);
    }
    entry.ready &= entry.wanted;
    if (entry.ready != 0) ++*ready_count;
  }
  return 0;
}

}  // namespace platform
