#include "network/socket_primitives.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "network/wait_for_sockets.h"
#include "platform/platform.h"
#include "text/error_number_texts.h"

using platform::SocketAddress;

constinit std::atomic<i32> ni_fragment_limit = 0;

namespace {

constexpr VEM_UC kTraceModule[] = u"ninti";
constexpr i32 kHandOverTimeout = 5000;  // ms until a carrier must have room for a ticket

i32 call_failure(i32 code, const VEM_UC* primitive, const VEM_UC* call, i32 error, u8 log = 1) {
  return network::record_failure(kTraceModule, __LINE__, code, {call, error, log}, u"%s",
                                 primitive);
}

// 0, or NIEINTERN recorded.
i32 call_result(const VEM_UC* primitive, const VEM_UC* call, i32 error) {
  return error == 0 ? 0 : call_failure(NIEINTERN, primitive, call, error);
}

// ---- Reading and writing ---------------------------------------------------------------------

// Whether the system has given the connection up. It may name the last trouble on the way in place
// of a plain time-out.
bool is_connection_lost(i32 error) {
  constexpr i32 kLost[] = {WSAECONNRESET, WSAECONNABORTED, WSAENETRESET,   WSAESHUTDOWN,
                           WSAETIMEDOUT,  WSAEHOSTUNREACH, WSAENETUNREACH, WSAENETDOWN};
  return std::ranges::find(kLost, error) != std::end(kLost);
}

i32 transfer_failure(const VEM_UC* primitive, const VEM_UC* call, i32 error) {
  const i32 code = is_connection_lost(error) ? NIECONN_BROKEN : NIEINTERN;
  return call_failure(code, primitive, call, error);
}

// How many bytes the fragmentation test lets a transfer move.
u32 fragment_size(i32 timeout) {
  const i64 limit = ni_fragment_limit.load(std::memory_order_relaxed);
  if (limit == 0 || timeout == NI_BLOCK) return ~u32{0};
  return static_cast<u32>((std::rand() & 0x7FFF) * (limit + 1) / 0x8000);
}

// Without a time limit the system itself may wait, which saves a call.
u32 transfer_flags(i32 timeout) { return timeout == NI_BLOCK ? 0u : platform::SOCKET_NO_WAIT; }

// Calls attempt until it answers something else than NIETIMEOUT, which means that the socket is not
// ready, or until the time is over.
template <typename Attempt>
i32 repeat_until_ready(const VEM_UC* primitive, NiHandle hdl, i32 socket, u32 what, i32 timeout,
                       Attempt attempt) {
  i32 rc = attempt();
  if (rc != NIETIMEOUT || timeout == 0) return rc;
  const platform::Deadline deadline(timeout);
  SI_SOCK sock = {socket};
  do {
    rc = NiIPeek(hdl, &sock, what, deadline.remaining_ms());
    if (rc == NIETIMEOUT) return rc;
    if (rc != 0) {
      TRACE_ERROR(u"%s: NiIPeek", primitive);
      return rc;
    }
    rc = attempt();
  } while (rc == NIETIMEOUT && deadline.remaining_ms() != 0);
  return rc;
}

// Calls again what a signal has interrupted.
template <typename Call>
i32 despite_signals(Call call) {
  i32 error = 0;
  do {
    error = call();
  } while (error == WSAEINTR);
  return error;
}

}  // namespace

i32 NiPRead(NiHandle hdl, i32 socket, void* buffer, u32 length, i32 timeout, i32* received) {
  *received = 0;
  const u32 allowed = fragment_size(timeout);
  if (allowed == 0) return NIETIMEOUT;
  length = std::min(length, allowed);
  const u32 flags = transfer_flags(timeout);
  int attempts = 0;
  return repeat_until_ready(u"NiPRead", hdl, socket, SI_PEEK_READ, timeout, [&]() -> i32 {
    const i32 error = platform::socket_receive(socket, buffer, length, flags, received);
    if (error == 0 && *received > 0) return 0;
    if (error == 0) return call_failure(NIECONN_BROKEN, u"NiPRead", u"recv", 0, 0);
    if (error != WSAEWOULDBLOCK && error != WSAEINTR) {
      return transfer_failure(u"NiPRead", u"recv", error);
    }
    *received = 0;
    TRACE(3, u"NiPRead: WSAEWOULDBLOCK %d.time %d\n", ++attempts, length);
    return NIETIMEOUT;
  });
}

i32 NiPWrite(NiHandle hdl, i32 socket, const void* first, u32 first_length, const void* second,
             u32 second_length, i32 timeout, i32* written) {
  *written = 0;
  if (first == nullptr) {
    TRACE_ERROR(u"NiPWrite: buf1 == 0");
    return NIEINTERN;
  }
  const u32 allowed = fragment_size(timeout);
  if (allowed == 0) return NIETIMEOUT;
  first_length = std::min(first_length, allowed);
  second_length = std::min(second_length, allowed - first_length);
  const u32 flags = transfer_flags(timeout);
  int attempts = 0;
  return repeat_until_ready(u"NiPWrite", hdl, socket, SI_PEEK_WRITE, timeout, [&]() -> i32 {
    const i32 error =
        platform::socket_send(socket, first, first_length, second, second_length, flags, written);
    if (error == 0) return 0;
    *written = 0;
    if (error == WSAENOBUFS || error == WSAEMSGSIZE) {
      constexpr u32 kMost = 4096;
      second_length = first_length > kMost ? 0 : std::min(second_length, kMost);
      first_length = std::min(first_length, kMost);
      TRACE(0, u"NiPWrite: ENOBUFS: buffers reduced to %d/%d\n", first_length, second_length);
      platform::sleep_ms(1);  // the socket may well count as writable
      return NIETIMEOUT;
    }
    if (error != WSAEWOULDBLOCK && error != WSAEINTR) {
      return transfer_failure(u"NiPWrite", u"WSASend", error);
    }
    TRACE(3, u"NiPWrite: WSAEWOULDBLOCK %d.time %d\n", ++attempts, first_length + second_length);
    return NIETIMEOUT;
  });
}

i32 NiPRecvFrom(i32 socket, void* buffer, u32 length, SocketAddress* sender, i32* received) {
  const i32 error = despite_signals(
      [&] { return platform::socket_receive_from(socket, buffer, length, sender, received); });
  if (error != 0) *received = -1;
  return call_result(u"NiPRecvFrom", u"recvfrom", error);
}

i32 NiPSendTo(i32 socket, const void* buffer, u32 length, const SocketAddress* target, i32* sent) {
  const i32 error = despite_signals(
      [&] { return platform::socket_send_to(socket, buffer, length, target, sent); });
  return call_result(u"NiPSendTo", target != nullptr ? u"sendto" : u"send", error);
}

// ---- Connections and addresses ---------------------------------------------------------------

i32 NiPAccept(i32 socket, SocketAddress* peer, i32* accepted) {
  const i32 error = platform::socket_accept(socket, peer, accepted);
  if (error == WSAECONNABORTED || error == WSAEINTR || error == WSAEWOULDBLOCK) return NIETIMEOUT;
  if (error != 0) return call_result(u"NiPAccept", u"accept", error);
  SetQoS(*accepted, *peer);
  return 0;
}

i32 NiPBind(i32 socket, const SocketAddress& address, u8 reuse) {
  if (reuse == 1) {
    SI_SOCK sock = {socket};
    const u8 on = 1;
    const i32 rc = SiSetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_REUSEADDR, &on, nullptr);
    if (rc == SI_OK) {
      TRACE(2, u"%s: set option SOL_SOCKET-SO_REUSEADDR of socket %d TRUE\n", u"NiPBind", socket);
    } else {
      NI_SOCKET_FAILURE(u"NiPBind", SI_FN_SET_SOCK_OPT, kNoHandle, sock, rc, u"SO_REUSEADDR TRUE");
    }
  }
  const i32 error = platform::socket_bind(socket, address);
  if (error == 0) return 0;
  const i32 code = error == WSAEADDRNOTAVAIL ? NIEMYHOST_VERIFY : NIESERV_USED;
  return reuse == 0 ? code : call_failure(code, u"NiPBind", u"bind", error);
}

i32 NiPGetPort(i32 socket, SocketAddress* local) {
  return call_result(u"NiPGetPort", u"getsockname", platform::socket_name(socket, local));
}

i32 NiPGetPeer(i32 socket, SocketAddress* peer) {
  return call_result(u"NiPGetPeer", u"getpeername", platform::socket_peer_name(socket, peer));
}

i32 NiPBlockMode(i32 socket, bool blocking) {
  const i32 error = platform::socket_set_blocking(socket, blocking);
  if (error != 0) {
    TRACE_ERROR(u"NiPBlockMode: ioctlsocket FIONBIO: (%d) %s", error,
                NTErrorText(static_cast<u32>(error)));
    return NIEINTERN;
  }
  TRACE(3, u"NiPBlockMode: set socket %d to %s mode\n", socket, blocking ? u"BLOCK" : u"NONBLOCK");
  return 0;
}

i32 NiPSockGetStatus(i32 socket) {
  const VEM_UC* const name = u"NiPSockGetStatus";
  u8 byte;
  i32 received = 0;
  const i32 error = platform::socket_receive(
      socket, &byte, 1, platform::SOCKET_PEEK | platform::SOCKET_NO_WAIT, &received);
  if (error == 0 && received > 0) {
    TRACE(3, u"%s: socket %d ok, data pending\n", name, socket);
    return 0;
  }
  if (error == 0) {
    TRACE(3, u"%s: socket %d connection has been closed by remote peer\n", name, socket);
    return NIECONN_BROKEN;
  }
  if (error == WSAEWOULDBLOCK) {
    TRACE(3, u"%s: socket %d ok, no data pending\n", name, socket);
    return NIETIMEOUT;
  }
  if (is_connection_lost(error)) {
    TRACE(3, u"%s: socket %d connection has been closed (err %d)\n", name, socket, error);
    return NIECONN_BROKEN;
  }
  TRACE(3, u"%s: socket %d has pending errno %d\n", name, socket, error);
  return NIEINVAL;
}

i32 SetQoS(i32, const SocketAddress&) {
  TRACE(2, u"SetQoS not possible, no QoS Provider available\n");
  return 0;
}

// ---- Handing a socket to another process -----------------------------------------------------

u32 prepare_to_take_sockets() {
  const i32 error = platform::socket_open_door();
  if (error != 0) {
    TRACE_ERROR(u"prepare_to_take_sockets: cannot receive sockets: (%d) %s", error,
                NTErrorText(static_cast<u32>(error)));
  }
  return platform::process_number();
}

i32 NiPSendSock(i32 carrier, i32 socket, u32 process) {
  platform::SocketTicket ticket;
  const i32 error = platform::socket_give(socket, process, &ticket);
  if (error != 0) return call_result(u"NiPSendSock", u"WSADuplicateSocket", error);
  SI_SOCK sock = {carrier};
  const i32 rc = NiIPeek(kNoHandle, &sock, SI_PEEK_WRITE, kHandOverTimeout);
  if (rc != 0) return rc;
  i32 sent = 0;
  const i32 send_error = platform::socket_send(carrier, ticket.bytes, sizeof ticket.bytes, nullptr,
                                               0, platform::SOCKET_NO_WAIT, &sent);
  if (send_error == 0 && sent == sizeof ticket.bytes) return 0;
  return call_failure(NIEINTERN, u"NiPSendSock", u"send", send_error);
}

i32 NiPRecvSock(i32 carrier, SocketAddress* local, i32* socket) {
  platform::SocketTicket ticket;
  i32 received = 0;
  const i32 rc =
      NiPRead(kNoHandle, carrier, ticket.bytes, sizeof ticket.bytes, NI_BLOCK, &received);
  if (rc != 0) return rc;
  if (received != sizeof ticket.bytes) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiPRecvSock: incomplete packet");
  }
  u32 family = 0;
  u32 type = 0;
  const i32 error = platform::socket_take(ticket, socket, &family, &type);
  if (error != 0) return call_result(u"NiPRecvSock", u"socket", error);
  return NiPGetPort(*socket, local);
}

i32 network::record_socket_failure(const VEM_UC* module, int line, const VEM_UC* caller,
                                   SiFunction function, NiHandle hdl, const SI_SOCK& sock, i32 rc,
                                   const VEM_UC* what) {
  return record_failure(module, line, rc == SI_EINVAL_SOCK ? NIEINVAL : NIEINTERN,
                        {SiOsCallName(function), sock.last_error, 1},
                        u"%s: %s failed for hdl %d / socket %d (rc=%d%s%s)", caller,
                        SiFuncName(function), hdl, sock.socket, rc, what != nullptr ? u"; " : u"",
                        what != nullptr ? what : u"");
}
