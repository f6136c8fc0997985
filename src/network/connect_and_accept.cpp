#include "network/connect_and_accept.h"

#include <utility>

#include "network/address_texts.h"
#include "network/buffered_connect.h"
#include "network/handle_settings.h"
#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "network/network_settings.h"
#include "network/own_addresses.h"
#include "network/pass_connection.h"
#include "network/socket_primitives.h"
#include "network/socket_setup.h"
#include "network/wait_for_sockets.h"
#include "platform/platform.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr i32 kMostReconnects = 19;  // while the local address and port are in use

using network::HeldHandle;
using network::PortText;

void note_whether_partner_is_local(NiHdlRec* rec) {
  // A router on this host may lead anywhere.
  const bool has_router = rec->buf_ext != nullptr && rec->buf_ext->bufstat == NIBUF_CONN_WAIT;
  const bool is_local = !has_router && NILOCALHOST::localCheck(rec->peer_addr, true);
  rec->flags = is_local ? rec->flags | NI_PARTNER_LOCAL : rec->flags & ~NI_PARTNER_LOCAL;
}

void trace_local_port(const NiHdlRec* rec, const VEM_UC* caller) {
  if (!trace::is_on(rec->trace_all != 0 ? 1 : 2)) return;
  platform::SocketAddress local;
  const bool known = platform::socket_name(rec->sock.socket, &local) == 0;
  NI_TRACE(rec, u"%s: took local port %s\n", caller, known ? PortText(local.port).text : u"??.??");
}

// ---- Connecting ------------------------------------------------------------------------------

// A new socket for the record, bound as the settings say.
i32 prepare_socket(NiHdlRec* rec) {
  i32 rc = NiISocket(rec, NI_SOCKET_STREAM, 0);
  if (rc != 0) return rc;
  rec->conn_kind = NI_KIND_STREAM;

  const u32 local_address = ni_settings.local_address;
  if (!ni_settings.port_range && local_address == 0) return 0;
  u16 port = NI_PORT_SEARCH;
  rc = NiBind(rec, &port, local_address != 0 ? &local_address : nullptr, 0);
  if (rc != 0) TRACE_ERROR(u"NiLowLevCon: NiBind rc = %d", rc);
  return rc;
}

// A socket that connects to its own address and port, where nobody listens, answers itself.
i32 refuse_own_echo(SI_SOCK* sock) {
  platform::SocketAddress local;
  platform::SocketAddress peer;
  if (platform::socket_name(sock->socket, &local) != 0 ||
      platform::socket_peer_name(sock->socket, &peer) != 0 || local != peer) {
    return 0;
  }
  // Broken off, it leaves nothing behind on the port that the missing server needs.
  platform::socket_set_option(sock->socket, SI_SOL_SOCKET, SI_SO_LINGER, 1, 0);
  return NI_CALL_FAILURE(NIECONN_REFUSED, SiOsCallName(SI_FN_CONNECT), WSAECONNREFUSED,
                         u"NiPConnect");
}

i32 connect_failure(const NiHdlRec* rec, i32 rc, const VEM_UC* operation) {
  if (rc == NIETIMEOUT) {
    NI_FAILURE(NIECONN_PENDING, u"%s", operation);
    ErrReplace(ERR_FLD_ERROR, u"connection to host %s, service %s timed out",
               NiIAddrToHost(&rec->peer_addr, 0, 1), NiINoToServ(rec->peer_port, 1));
    return rc;
  }
  NI_FAILURE(rc, u"%s", operation);
  if (rc == NIECONN_REFUSED) network::name_partner_in_error(rec->peer_addr, rec->peer_port);
  return rc;
}

}  // namespace

i32 NiPConnect(SI_SOCK* sock, const platform::SocketAddress& peer, i32 timeout) {
  const i32 rc = SiConnect(sock, &peer.ipv4, peer.port);
  if (rc == SI_OK) {
    forget_failed_peer();
    return 0;
  }
  if (rc == SI_ECONN_INPROG) TRACE(2, u"NiPConnect: connect in progress\n");
  if (rc == SI_EINTR) {
    TRACE(2, u"NiPConnect: connect was interrupted. continue asynchronously\n");
  }
  if (rc == SI_ECONN_INPROG || rc == SI_EINTR) return NiPConnect2(sock, peer, timeout);

  const bool is_new = note_failed_peer(peer);
  if (!is_new) {
    TRACE(2, u"NiPConnect: connect to partner failed (errno %d)\n", sock->last_error);
  }
  return network::record_failure(kTraceModule, __LINE__, NIECONN_REFUSED,
                                 {SiOsCallName(SI_FN_CONNECT), sock->last_error, is_new},
                                 u"NiPConnect");
}

i32 NiLowLevCon(NiHdlRec* rec, const u32* address, u16 port, i32 timeout) {
  if (!network::is_in_table(rec)) {
    TRACE_ERROR(u"NiLowLevCon: hdl %d or socket %d invalid", NiRecToHdl(rec), -1);
    return NI_FAILURE(NIEINVAL, u"NiLowLevCon: handle or socket invalid");
  }
  const bool is_new = port != 0;
  if (is_new) {
    if (const i32 rc = prepare_socket(rec); rc != 0) return rc;
    rec->peer_addr = *address;
    rec->peer_port = port;
    // A socket in blocking mode would wait for the partner as long as the system likes.
    NiPBlockMode(rec->sock.socket, false);
  }

  const platform::SocketAddress peer = {.port = rec->peer_port, .ipv4 = rec->peer_addr};
  i32 rc = is_new ? NiPConnect(&rec->sock, peer, timeout) : NiPConnect2(&rec->sock, peer, timeout);
  if (rc == 0) rc = refuse_own_echo(&rec->sock);
  if (rc != 0) {
    connect_failure(rec, rc, is_new ? u"NiPConnect" : u"NiPConnect2");
    // The last connection from this port to this partner is not over yet: another port may do.
    const bool port_is_busy = rec->has_range_port && rec->sock.last_error == WSAEADDRNOTAVAIL;
    return port_is_busy ? NIESERV_USED : rc;
  }

  if ((rec->flags & NI_BLOCKING) != 0) NiPBlockMode(rec->sock.socket, true);
  trace_local_port(rec, u"NiLowLevCon");
  note_whether_partner_is_local(rec);
  return 0;
}

namespace {

// Tries again while the local port that the system chose is in use.
i32 connect_patiently(NiHdlRec* rec, const u32* address, u16 port, i32 timeout) {
  const platform::Deadline deadline(timeout);
  i32 rc = NiLowLevCon(rec, address, port, timeout);
  if (rc != NIESERV_USED) return rc;
  const bool is_new = port != 0;
  i32 reconnects = 0;
  for (; is_new && rc == NIESERV_USED && reconnects < kMostReconnects; ++reconnects) {
    rc = NiLowLevCon(rec, address, port, deadline.remaining_ms());
  }
  TRACE(1, u"NiIConnect: rc after %d reconnect is %d\n", reconnects, rc);
  return rc == NIESERV_USED ? i32{NIECONN_REFUSED} : rc;
}

}  // namespace

i32 NiIConnect(const u32* address, u16 port, i32 timeout, u8 allow_pending, NiHdlRec** rec) {
  if (*rec == nullptr) {
    if (address == nullptr) return NI_FAILURE(NIEINVAL, u"NiIConnect: hostadr == NULL");
    if (const i32 rc = NiCreateHandle(-1, rec); rc != 0) {
      TRACE_ERROR(u"NiIConnect: NiCreateHandle (rc=%d)", rc);
      return rc;
    }
  }
  if (!network::is_in_table(*rec)) {
    TRACE_ERROR(u"NiIConnect: invalid hdl %d", NiRecToHdl(*rec));
    return NIEINVAL;
  }
  switch ((*rec)->state) {
    case NI_INITIAL:
      if (port != 0 && address != nullptr) break;
      TRACE_ERROR(u"NiIConnect: called with service 0");
      return NIEINVAL;
    case NI_CONN_WAIT:
      address = nullptr;
      port = 0;
      break;
    case NI_CONNECTED:
      NI_TRACE(*rec, u"NiIConnect called in state NICONNECTED\n");
      return 0;
    case NI_LISTEN:
      return NI_FAILURE(NIEINTERN, u"NiIConnect called on listening handle");
    default:
      return NI_FAILURE(NIEINTERN, u"NiIConnect: internal state error");
  }

  i32 rc = connect_patiently(*rec, address, port, timeout);
  const bool goes_on = rc == NIETIMEOUT && timeout == 0;
  if (rc != 0 && !goes_on) NiHslForgetPeer((*rec)->peer_addr, (*rec)->peer_port);
  if (rc == 0) {
    NiSetStat(*rec, NI_CONNECTED);
  } else if (rc == NIETIMEOUT && allow_pending != 0) {
    NiSetStat(*rec, NI_CONN_WAIT);
    rc = NIECONN_PENDING;
  }
  return rc;
}

// ---- Listening -------------------------------------------------------------------------------

namespace {

// Two searches at the same moment, in any processes, can bind one port, since both allow reuse.
// Only the listen shows that; then the search goes on with a new socket, so many times at most.
constexpr i32 kSearchesAgain = 16;

i32 open_listener(u16* port, const u32* address, NiHandle* hdl, i32 (*accept_init)(NiHdlRec* rec),
                  i32 searches_left) {
  *hdl = kNoHandle;
  SI_SOCK sock = {.family = SI_AF_INET, .type = SI_SOCK_STREAM};
  i32 rc = NiIInitSocket(kNoHandle, &sock);
  if (rc != 0) {
    TRACE_ERROR(u"NiIListen: NiIInitSocket (rc=%d)", rc);
    return NI_FAILURE(rc, u"NiIListen: NiIInitSocket");
  }
  HeldHandle listener;
  rc = NiCreateHandle(sock.socket, &listener.rec);
  if (rc != 0) {
    TRACE_ERROR(u"NiIListen: NiCreateHandle (rc=%d)", rc);
    return rc;
  }
  NiHdlRec* const rec = listener.rec;
  rc = NiBind(rec, port, address, 1);
  if (rc != 0) {
    TRACE_ERROR(u"NiIListen: NiBind (rc=%d)", rc);
    return rc;
  }
  rc = NiPBlockMode(rec->sock.socket, false);
  if (rc != 0) TRACE(2, u"NiIListen: NiPBlockMode failed (rc=%d)\n", rc);

  // A listen checks the port anew, against closed connections too; then it is the listener's alone.
  network::release_range_port(rec);
  rc = SiListen(&rec->sock, ni_settings.queue_length);
  if (rc != SI_OK && searches_left > 0) {
    NiCloseHandle(NiRecToHdl(listener.release()));
    *port = NI_PORT_SEARCH;
    return open_listener(port, address, hdl, accept_init, searches_left - 1);
  }
  if (rc != SI_OK) {
    return NI_SOCKET_FAILURE(u"NiIListen", SI_FN_LISTEN, NiRecToHdl(rec), rec->sock, rc, nullptr);
  }
  NiSetStat(rec, NI_LISTEN);
  rec->conn_kind = NI_KIND_STREAM;
  rc = NiBufHdlInit(rec);
  if (rc != 0) return rc;
  rec->accept_init = accept_init;
  *hdl = NiRecToHdl(listener.release());
  NI_TRACE(rec, u"NiIListen: listen for client requests on hdl %d\n", *hdl);
  return 0;
}

}  // namespace

i32 NiIListen(u16* port, const u32* address, NiHandle* hdl, i32 (*accept_init)(NiHdlRec* rec)) {
  const i32 searches_left = *port == NI_PORT_SEARCH ? kSearchesAgain : 0;
  return open_listener(port, address, hdl, accept_init, searches_left);
}

i32 NiIAccListen(NiHdlRec* rec, NiPassInfo** pass_info) {
  NiSetStat(rec, NI_LISTEN);
  const i32 rc = NiBufHdlInit(rec);
  rec->accept_init = (*pass_info)->buffering != 0 ? NiBufHdlInit : nullptr;
  rec->conn_kind = NI_KIND_STREAM;
  rec->own_since = 0;  // others may have been given it, too
  NI_TRACE(rec, u"NiIAccListen: received listening hdl %d\n", NiRecToHdl(rec));
  delete std::exchange(*pass_info, nullptr);
  return rc;
}

// ---- Accepting -------------------------------------------------------------------------------

namespace {

struct Arrival {
  SI_SOCK sock = {.family = SI_AF_INET, .type = SI_SOCK_STREAM};
  platform::SocketAddress peer;
};

// Takes one socket that another process hands over. All but the last wait in the record, where a
// close finds them: NIETIMEOUT then.
i32 receive_socket(NiHdlRec* rec, Arrival* arrival) {
  NiPassInfo* const info = rec->pass_info;
  if (info == nullptr) return NI_FAILURE(NIEINTERN, u"NiIAccept: internal status error");
  platform::SocketAddress local;
  const i32 rc = NiPRecvSock(rec->sock.socket, &local, &arrival->sock.socket);
  if (rc != 0 && arrival->sock.socket != -1) SiClose(&arrival->sock);
  if (rc != 0) return rc;
  arrival->sock.family = local.family;
  if (info->sockets > 1) {
    --info->sockets;
    rec->local_sock = arrival->sock;
    return NIETIMEOUT;
  }
  if (info->listening == 0) NiPGetPeer(arrival->sock.socket, &arrival->peer);
  return 0;
}

// Takes a client's connection. A listening handle from another process can have a second socket,
// one of the local domain.
i32 accept_client(const NiHdlRec* rec, Arrival* arrival) {
  SI_SOCK second = rec->local_sock;
  const bool at_second = second.socket != -1 && SiPeek(&second, SI_PEEK_READ, 0) == SI_OK;
  const i32 rc = NiPAccept(at_second ? second.socket : rec->sock.socket, &arrival->peer,
                           &arrival->sock.socket);
  if (rc == 0 && arrival->peer.family == SI_AF_UNIX) arrival->sock.family = SI_AF_UNIX;
  return rc;
}

// Waits for a connection or a handed-over socket.
i32 await_arrival(NiHdlRec* rec, i32 timeout, Arrival* arrival) {
  constexpr i32 kNextSocketTimeout = 10;  // ms, when the caller does not want to wait at all
  const platform::Deadline deadline(timeout);
  const bool is_listening = rec->state == NI_LISTEN;
  i32 patience = timeout;
  for (;;) {
    i32 rc = is_listening ? NiIPeekListen(rec, patience)
                          : NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_READ, patience);
    if (rc != 0) return rc;
    if (!rec->in_use()) return NI_FAILURE(NIEINVAL, u"handle closed");
    rc = is_listening ? accept_client(rec, arrival) : receive_socket(rec, arrival);
    if (rc == 0) return 0;
    if (rc != NIETIMEOUT) return NI_FAILURE(rc, u"NiIAccept");
    patience = deadline.remaining_ms();
    if (!is_listening && timeout == 0) patience = kNextSocketTimeout;
  }
}

// Gives a connection that another process handed over the modes that it asked for.
i32 finish_passed_connection(NiHdlRec* rec, NiHdlRec* accepted) {
  const NiPassInfo info = *rec->pass_info;
  delete std::exchange(rec->pass_info, nullptr);
  NiIBlockMode(accepted, info.blocking);
  if (info.buffering == 2) return rec->accept_init != nullptr ? rec->accept_init(accepted) : 0;
  if (info.buffering != 1) return 0;
  const i32 rc = NiBufHdlInit(accepted);
  u32 talk_mode = info.talkmode;
  return rc != 0 ? rc : NiSetHdlParam(NiRecToHdl(accepted), NIBUF_TALKMODE, &talk_mode);
}

}  // namespace

i32 NiIAccept(NiHdlRec* rec, i32 timeout) {
  if (rec->accepted.resolve() != nullptr) {
    TRACE_ERROR(u"NiIAccept called with accepted socket");
    return 0;
  }
  Arrival arrival;
  i32 rc = await_arrival(rec, timeout, &arrival);
  if (rc != 0) return rc;
  rc = NiIInitSocket(kNoHandle, &arrival.sock);
  if (rc != 0) {
    TRACE_ERROR(u"NiIAccept: NiIInitSocket rc=%d", rc);
    return rc;
  }
  HeldHandle held;
  rc = NiCreateHandle(arrival.sock.socket, &held.rec);
  if (rc != 0) {
    TRACE_ERROR(u"NiIAccept: NiCreateHandle (rc=%d)", rc);
    return rc;
  }
  NiHdlRec* const accepted = held.rec;
  if (rec->trace_all != 0) accepted->trace_all = rec->trace_all.load();

  // The state says nothing any more when another thread closes the handle meanwhile.
  const bool was_passed = rec->pass_info != nullptr;
  if (was_passed) accepted->local_sock = std::exchange(rec->local_sock, {});
  if (was_passed && rec->pass_info->listening != 0) {
    TRACE(2, u"NiIAccept: accepted listening socket\n");
    rc = NiIAccListen(accepted, &rec->pass_info);
  } else {
    const bool is_local_domain = arrival.sock.family == SI_AF_UNIX;
    if (is_local_domain) arrival.peer = {.ipv4 = kLoopbackAddress};
    NiTrcSockAddr(arrival.peer, u"NiIAccept: connect from:");
    accepted->conn_kind = is_local_domain ? NI_KIND_LOCAL_STREAM : NI_KIND_STREAM;
    accepted->peer_addr = arrival.peer.ipv4;
    accepted->peer_port = arrival.peer.port;
    note_whether_partner_is_local(accepted);
    trace_local_port(accepted, u"NiIAccept");
    NiSetStat(accepted, NI_CONNECTED);
    if (was_passed) {
      rc = finish_passed_connection(rec, accepted);
    } else {
      NiIBlockMode(accepted, 0);
      if (rec->accept_init != nullptr) rc = rec->accept_init(accepted);
    }
  }
  if (rc == 0) rec->accepted = NiHdlRef::to(held.release());
  return rc;
}

// ---- Public calls ----------------------------------------------------------------------------

i32 NiListen(const VEM_UC* service, NiHandle* hdl) {
  if (hdl == nullptr || service == nullptr) return NIEINVAL;
  *hdl = kNoHandle;
  u16 port = 0;
  const i32 rc = NiServToNo(service, &port);
  return rc != 0 ? rc : Ni2Listen(&port, hdl);
}

i32 Ni2Listen(u16* port, NiHandle* hdl) { return Ni3Listen(port, nullptr, hdl); }

i32 Ni3Listen(u16* port, const u32* address, NiHandle* hdl) {
  if (port == nullptr || hdl == nullptr) return NIEINVAL;
  u16 bound = NiHtons(*port);
  const i32 rc = NiIListen(&bound, address, hdl, nullptr);
  if (rc == 0) *port = NiNtohs(bound);
  return rc;
}

i32 NiConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(host, service, nullptr, 0, timeout, false, hdl, false);
}
i32 NiRawConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(host, service, nullptr, 0, timeout, true, hdl, false);
}
i32 Ni2Connect(const u32* address, u16 port, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(nullptr, nullptr, address, NiHtons(port), timeout, false, hdl, false);
}
i32 Ni2RawConnect(const u32* address, u16 port, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(nullptr, nullptr, address, NiHtons(port), timeout, true, hdl, false);
}

i32 NiAccept(NiHandle hdl, i32 timeout, NiHandle* new_hdl, u32* partner_address) {
  if (new_hdl == nullptr) return NIEINVAL;
  return NiBufAccept(hdl, timeout, new_hdl, partner_address);
}
