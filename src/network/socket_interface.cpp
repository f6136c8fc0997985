#include "network/socket_interface.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>

using platform::SocketAddress;
using platform::SocketOption;

namespace {

// ---- Codes -----------------------------------------------------------------------------------
constexpr u64 in(SiFunction function) { return u64{1} << function; }
constexpr u64 kAnyCall = ~u64{0};
constexpr u64 kStreamSend = in(SI_FN_SEND) | in(SI_FN_SEND_V);
constexpr u64 kStreamReceive = in(SI_FN_RECV) | in(SI_FN_RECV_V);
constexpr u64 kSend = kStreamSend | in(SI_FN_SEND_TO);
constexpr u64 kReceive = kStreamReceive | in(SI_FN_RECV_FROM);
constexpr u64 kWait = in(SI_FN_SELECT) | in(SI_FN_PEEK) | in(SI_FN_PEEK_PEND_CONN);

struct ErrorRow {
  i32 error;
  SiCode code;
  u64 calls;  // those for which the row holds
};

constexpr ErrorRow kErrors[] = {
    {WSAEINTR, SI_EINTR, kAnyCall},
    {WSAENOTSOCK, SI_EINVAL_SOCK, kAnyCall},
    {WSAEINVAL, SI_EINVAL,
     in(SI_FN_BIND) | in(SI_FN_ACCEPT) | in(SI_FN_CONNECT) | in(SI_FN_SEND_SOCKET) | kWait},
    {WSAEPROTOTYPE, SI_EINVAL, in(SI_FN_SOCKET)},
    {WSAEPROTONOSUPPORT, SI_EINVAL, in(SI_FN_SOCKET)},
    {WSAESOCKTNOSUPPORT, SI_EINVAL, in(SI_FN_SOCKET)},
    {WSAEAFNOSUPPORT, SI_EINVAL, in(SI_FN_SOCKET)},
    {WSAEISCONN, SI_EINVAL, in(SI_FN_CONNECT)},
    {WSAENOTCONN, SI_EINVAL, kSend | kReceive | in(SI_FN_SHUTDOWN) | in(SI_FN_GET_PEER_NAME)},
    {WSAENOPROTOOPT, SI_EINVAL, in(SI_FN_GET_SOCK_OPT) | in(SI_FN_SET_SOCK_OPT)},
    {WSAEADDRINUSE, SI_EPORT_INUSE, in(SI_FN_BIND) | in(SI_FN_CONNECT)},
    {WSAEADDRNOTAVAIL, SI_EADDR_NAVAIL,
     in(SI_FN_BIND) | in(SI_FN_CONNECT) | in(SI_FN_SET_SOCK_OPT)},
    {WSAENETUNREACH, SI_ENET_UNREACH, in(SI_FN_CONNECT)},
    {WSAECONNREFUSED, SI_ECONN_REFUSE, in(SI_FN_CONNECT)},
    {WSAETIMEDOUT, SI_ETIMEOUT, in(SI_FN_CONNECT)},
    {WSAEWOULDBLOCK, SI_ECONN_INPROG, in(SI_FN_CONNECT)},
    {WSAEWOULDBLOCK, SI_ETIMEOUT, in(SI_FN_ACCEPT) | kSend | kReceive},
    {WSAEMSGSIZE, SI_EMEMORY, kSend},
    {WSAENOBUFS, SI_EMEMORY, kSend},
    {WSAECONNABORTED, SI_ECONN_BROKEN, kStreamSend | kStreamReceive},
    {WSAECONNRESET, SI_ECONN_BROKEN, kStreamSend | kStreamReceive},
    {WSAESHUTDOWN, SI_ECONN_BROKEN, kStreamReceive},
};

i32 internal_error(SI_SOCK* rec, i32 last_error, SiCode code) {
  rec->last_error = last_error;
  return code;
}

// ---- Addresses -------------------------------------------------------------------------------
bool is_internet(const SI_SOCK* rec) {
  return rec->family == SI_AF_INET || rec->family == SI_AF_INET6;
}

SocketAddress make_address(const SI_SOCK* rec, const void* address, u16 port) {
  SocketAddress made = {.family = rec->family, .port = port};
  if (address == nullptr) return made;
  if (rec->family == SI_AF_INET6) {
    std::memcpy(made.ipv6, address, sizeof made.ipv6);
  } else {
    std::memcpy(&made.ipv4, address, sizeof made.ipv4);
  }
  return made;
}

// Hands an address of the system out; one of another family than the socket's cannot be right.
i32 store_address(SI_SOCK* rec, const SocketAddress& from, void* address, u16* port) {
  if (from.family != rec->family) return internal_error(rec, SI_LAST_LENGTH, SI_EINTERN);
  if (port != nullptr) *port = from.port;
  if (address == nullptr) return SI_OK;
  if (rec->family == SI_AF_INET6) {
    std::memcpy(address, from.ipv6, sizeof from.ipv6);
  } else {
    std::memcpy(address, &from.ipv4, sizeof from.ipv4);
  }
  return SI_OK;
}

i32 read_name(SI_SOCK* rec, SiFunction function, i32 (*call)(i32, SocketAddress*), void* address,
              u16* port) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  SocketAddress name;
  const i32 rc = network::si_result(rec, function, call(rec->socket, &name));
  return rc != SI_OK ? rc : store_address(rec, name, address, port);
}

// ---- Options ---------------------------------------------------------------------------------
const SocketOption* find_option(i32 level, i32 option) {
  const SocketOption* const found = platform::find_socket_option(option);
  return found != nullptr && found->level == level ? found : nullptr;
}

// ---- Vectors ---------------------------------------------------------------------------------
// Room for all elements at once, or null.
std::unique_ptr<u8[]> make_staging(const SiVector* vector, u32 count, u32* total) {
  u64 sum = 0;
  for (u32 i = 0; i < count; i++) sum += vector[i].length;
  *total = static_cast<u32>(sum);
  return std::unique_ptr<u8[]>(sum == *total ? new (std::nothrow) u8[sum] : nullptr);
}

}  // namespace

i32 network::si_result(SI_SOCK* rec, SiFunction function, i32 error) {
  if (error == 0) return SI_OK;
  rec->last_error = error;
  for (const ErrorRow& row : kErrors) {
    if (row.error == error && (row.calls & in(function)) != 0) return row.code;
  }
  return SI_ESYSCALL;
}

// ---- One socket ------------------------------------------------------------------------------

i32 SiSocket(u32 family, u32 type, i32 protocol, SI_SOCK* rec) {
  i32 socket = -1;
  const i32 error = platform::socket_open(family, type, protocol, &socket);
  if (error == 0) *rec = {socket, family, type, 0};
  return network::si_result(rec, SI_FN_SOCKET, error);
}

i32 SiSocketIPv4(u32 type, SI_SOCK* rec) { return SiSocket(SI_AF_INET, type, 0, rec); }
i32 SiSocketIPv6(u32 type, SI_SOCK* rec) { return SiSocket(SI_AF_INET6, type, 0, rec); }
i32 SiSocketUDS(u32 type, SI_SOCK* rec) { return SiSocket(SI_AF_UNIX, type, 0, rec); }

i32 SiClose(SI_SOCK* rec) {
  network::forget_connect(rec);
  return network::si_result(rec, SI_FN_CLOSE, platform::socket_close(rec->socket));
}

i32 SiBind(SI_SOCK* rec, const void* address, const u16* port) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  const SocketAddress local = make_address(rec, address, port != nullptr ? *port : 0);
  return network::si_result(rec, SI_FN_BIND, platform::socket_bind(rec->socket, local));
}

i32 SiListen(SI_SOCK* rec, i32 backlog) {
  return network::si_result(rec, SI_FN_LISTEN, platform::socket_listen(rec->socket, backlog));
}

i32 SiAccept(SI_SOCK* rec, void* address, u16* port, SI_SOCK* accepted) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  SocketAddress peer;
  i32 socket = -1;
  const i32 error = platform::socket_accept(rec->socket, &peer, &socket);
  if (error != 0) return network::si_result(rec, SI_FN_ACCEPT, error);
  *accepted = {socket, rec->family, rec->type, 0};
  return store_address(rec, peer, address, port);
}

i32 SiConnect(SI_SOCK* rec, const void* address, u16 port) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  SocketAddress old;
  const bool changes_partner =
      rec->type == SI_SOCK_DGRAM && platform::socket_peer_name(rec->socket, &old) == 0;
  i32 error = changes_partner ? platform::socket_disconnect(rec->socket) : 0;
  if (error == 0) error = platform::socket_connect(rec->socket, make_address(rec, address, port));
  const i32 rc = network::si_result(rec, SI_FN_CONNECT, error);
  if (rc == SI_ECONN_INPROG) {
    rec->last_error = 0;  // no failure yet
    network::connect_started(rec);
  }
  return rc;
}

i32 SiShutdown(SI_SOCK* rec, i32 direction) {
  return network::si_result(rec, SI_FN_SHUTDOWN, platform::socket_shutdown(rec->socket, direction));
}

i32 SiGetSockName(SI_SOCK* rec, void* address, u16* port) {
  return read_name(rec, SI_FN_GET_SOCK_NAME, platform::socket_name, address, port);
}

i32 SiGetPeerName(SI_SOCK* rec, void* address, u16* port) {
  return read_name(rec, SI_FN_GET_PEER_NAME, platform::socket_peer_name, address, port);
}

// ---- Data ------------------------------------------------------------------------------------

i32 SiSend(SI_SOCK* rec, const void* buffer, u32 length, i32* sent) {
  i32 count = 0;
  const i32 error = platform::socket_send(rec->socket, buffer, length, nullptr, 0, 0, &count);
  if (sent != nullptr) *sent = count;
  return network::si_result(rec, SI_FN_SEND, error);
}

i32 SiSendV(SI_SOCK* rec, const SiVector* vector, u32 count, i32* sent) {
  u32 total = 0;
  const std::unique_ptr<u8[]> staging = make_staging(vector, count, &total);
  if (staging == nullptr) return SI_EMEMORY;
  u8* next = staging.get();
  for (u32 i = 0; i < count; i++) {
    next = std::copy_n(static_cast<const u8*>(vector[i].data), vector[i].length, next);
  }
  return SiSend(rec, staging.get(), total, sent);
}

i32 SiSendTo(SI_SOCK* rec, const void* buffer, u32 length, const void* address, u16 port,
             i32* sent) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  const SocketAddress target = make_address(rec, address, port);
  i32 count = 0;
  const i32 error = platform::socket_send_to(rec->socket, buffer, length, &target, &count);
  if (sent != nullptr) *sent = count;
  return network::si_result(rec, SI_FN_SEND_TO, error);
}

i32 SiRecv(SI_SOCK* rec, void* buffer, u32 length, i32* received) {
  return network::si_result(rec, SI_FN_RECV,
                            platform::socket_receive(rec->socket, buffer, length, 0, received));
}

i32 SiRecvV(SI_SOCK* rec, const SiVector* vector, u32 count, i32* received) {
  u32 total = 0;
  const std::unique_ptr<u8[]> staging = make_staging(vector, count, &total);
  if (staging == nullptr) return SI_EMEMORY;
  const i32 rc = SiRecv(rec, staging.get(), total, received);
  if (rc != SI_OK) return rc;
  const u8* next = staging.get();
  u32 left = static_cast<u32>(*received);
  for (u32 i = 0; i < count && left > 0; i++) {
    const u32 part = std::min(left, vector[i].length);
    std::memcpy(vector[i].data, next, part);
    next += part;
    left -= part;
  }
  return SI_OK;
}

i32 SiRecvFrom(SI_SOCK* rec, void* buffer, u32 length, void* address, u16* port, i32* received) {
  if (!is_internet(rec)) return internal_error(rec, SI_LAST_FAMILY, SI_EINVAL_FAMI);
  SocketAddress sender;
  const i32 error = platform::socket_receive_from(rec->socket, buffer, length, &sender, received);
  if (error != 0) return network::si_result(rec, SI_FN_RECV_FROM, error);
  return store_address(rec, sender, address, port);
}

// ---- Options ---------------------------------------------------------------------------------

i32 SiGetSockOpt(SI_SOCK* rec, i32 level, i32 option, void* first, void* second) {
  const SocketOption* const row = find_option(level, option);
  if (row == nullptr) return internal_error(rec, SI_LAST_OPTION, SI_EINVAL_OPT);
  u32 values[2] = {};
  const i32 error = platform::socket_option(rec->socket, level, option, &values[0], &values[1]);
  if (error != 0) return network::si_result(rec, SI_FN_GET_SOCK_OPT, error);
  if (row->is_switch) {
    *static_cast<u8*>(first) = values[0] != 0 ? 1 : 0;
  } else {
    *static_cast<u32*>(first) = values[0];
  }
  if (row->has_second) *static_cast<u32*>(second) = values[1];
  return SI_OK;
}

i32 SiSetSockOpt(SI_SOCK* rec, i32 level, i32 option, const void* first, const void* second) {
  const SocketOption* const row = find_option(level, option);
  if (row == nullptr) return internal_error(rec, SI_LAST_OPTION, SI_EINVAL_OPT);
  const u32 value = !row->is_switch                       ? *static_cast<const u32*>(first)
                    : *static_cast<const u8*>(first) != 0 ? 1
                                                          : 0;
  const u32 second_value = row->has_second ? *static_cast<const u32*>(second) : 0;
  return network::si_result(
      rec, SI_FN_SET_SOCK_OPT,
      platform::socket_set_option(rec->socket, level, option, value, second_value));
}

i32 SiGetBlockMode(SI_SOCK* rec, i32*) {
  return internal_error(rec, SI_LAST_NOT_IMPLEMENTED, SI_ENOTIMPL);
}

i32 SiSetBlockMode(SI_SOCK* rec, i32 mode) {
  return network::si_result(rec, SI_FN_SET_BLOCK_MODE,
                            platform::socket_set_blocking(rec->socket, mode == 1));
}

i32 SiGetCloseExec(SI_SOCK* rec, bool* flag) {
  bool inherited = false;
  const i32 error = platform::socket_inherited(rec->socket, &inherited);
  if (error == 0) *flag = !inherited;
  return network::si_result(rec, SI_FN_GET_CLOSE_EXEC, error);
}

i32 SiSetCloseExec(SI_SOCK* rec, bool flag) {
  return network::si_result(rec, SI_FN_SET_CLOSE_EXEC,
                            platform::socket_set_inherited(rec->socket, !flag));
}

// ---- Handing a socket to another process -----------------------------------------------------

i32 SiSendSocket(SI_SOCK* carrier, i32 socket, u32 process) {
  platform::SocketTicket ticket;
  const i32 error = platform::socket_give(socket, process, &ticket);
  if (error != 0) return network::si_result(carrier, SI_FN_SEND_SOCKET, error);
  i32 sent = 0;
  const i32 rc = SiSend(carrier, ticket.bytes, sizeof ticket.bytes, &sent);
  if (rc != SI_OK || sent == sizeof ticket.bytes) return rc;
  TRACE(1, u"%s: invalid sent data length (%u<>%u)\n", u"SiSendSocket", sent,
        static_cast<u32>(sizeof ticket.bytes));
  return internal_error(carrier, SI_LAST_LENGTH, SI_EINTERN);
}

i32 SiRecvSocket(SI_SOCK* carrier, SI_SOCK* rec) {
  platform::SocketTicket ticket;
  i32 received = 0;
  const i32 rc = SiRecv(carrier, ticket.bytes, sizeof ticket.bytes, &received);
  if (rc != SI_OK) return rc;
  if (received != sizeof ticket.bytes) {
    TRACE(1, u"%s: invalid received data length (%u<>%u)\n", u"SiRecvSocket", received,
          static_cast<u32>(sizeof ticket.bytes));
    return internal_error(carrier, SI_LAST_LENGTH, SI_EINTERN);
  }
  SI_SOCK taken;
  const i32 error = platform::socket_take(ticket, &taken.socket, &taken.family, &taken.type);
  if (error != 0) {
    TRACE(1, u"%s: no valid descriptor received; WSASocket failed (%d)\n", u"SiRecvSocket", error);
    return internal_error(carrier, SI_LAST_LENGTH, SI_EINTERN);
  }
  *rec = taken;
  const VEM_UC* const family = SiFamilyName(rec);
  const VEM_UC* const type = SiTypeName(rec);
  TRACE(2, u"%s: received socket %d (%s, %s)\n", u"SiRecvSocket", rec->socket,
        family != nullptr ? family : u"-", type != nullptr ? type : u"-");
  return SI_OK;
}
