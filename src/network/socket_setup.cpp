#include "network/socket_setup.h"

#include <string_view>

#include "network/address_texts.h"
#include "network/connect_and_accept.h"
#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "network/network_handles.h"
#include "network/network_settings.h"
#include "network/socket_interface.h"
#include "network/socket_primitives.h"
#include "trace/error_record.h"

using network::AddressText;
using network::PortText;
using platform::SocketAddress;

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

// ---- Options ---------------------------------------------------------------------------------
struct SwitchRow {
  i32 level;
  i32 option;
  u8 value;
  const VEM_UC* name;
};

// Datagram sockets allow reuse only for a port that was asked for (NiIBind): the system gives one
// free port to several that allow it, and the datagrams of all go to one of them.
constexpr SwitchRow kStreamSwitches[] = {
    {SI_IPPROTO_TCP, SI_TCP_NODELAY, 1, u"TCP_NODELAY TRUE"},
    {SI_SOL_SOCKET, SI_SO_REUSEADDR, 1, u"SO_REUSEADDR TRUE"},
    {SI_SOL_SOCKET, SI_SO_KEEPALIVE, 0, u"SO_KEEPALIVE FALSE"},
};

constexpr u32 kLeastBuffer = 32768;

// For datagrams only: the system lets the buffers of a stream grow with its traffic, far beyond
// this, as long as nobody sets them. With a send buffer of this size 1 MB takes half a second even
// on the loopback address.
void raise_buffer(NiHandle hdl, SI_SOCK* sock, i32 option, const VEM_UC* name) {
  u32 size = 0;
  i32 rc = SiGetSockOpt(sock, SI_SOL_SOCKET, option, &size, nullptr);
  if (rc == SI_OK && size >= kLeastBuffer) return;
  rc = SiSetSockOpt(sock, SI_SOL_SOCKET, option, &kLeastBuffer, nullptr);
  if (rc != SI_OK) NI_SOCKET_FAILURE(u"NiIInitSocket", SI_FN_SET_SOCK_OPT, hdl, *sock, rc, name);
}

// ---- Ports -----------------------------------------------------------------------------------
struct PortRange {
  i32 min;
  i32 max;
};
PortRange port_range() {
  if (!ni_settings.port_range) return {10000, 65000};
  return {ni_settings.min_port, ni_settings.max_port};
}

// Where the next search begins, in host byte order. Two searches at once may try the same port; one
// of them then finds it in use.
constinit std::atomic<i32> next_port = 0;

void allow_reuse(const NiHdlRec* rec, u8 on) {
  SI_SOCK sock = rec->sock;
  const i32 rc = SiSetSockOpt(&sock, SI_SOL_SOCKET, SI_SO_REUSEADDR, &on, nullptr);
  if (rc != SI_OK) {
    NI_SOCKET_FAILURE(u"NiBind", SI_FN_SET_SOCK_OPT, NiRecToHdl(rec), sock, rc,
                      on != 0 ? u"SO_REUSEADDR TRUE" : u"SO_REUSEADDR FALSE");
  }
}

// This system keeps the port of a closed connection for a minute, unless both that socket and the
// new one allow reuse. A stream does so when it ends and while it takes such a port, but not in
// between: the port of an open connection stays its own. Nor does it while it takes a fresh port:
// the system may remember that and let in all who allow reuse, whatever the owner does since.
i32 bind_unless_used(NiHdlRec* rec, u16* port, const u32* address) {
  i32 code = NiIBind(rec, port, address, 0);
  if (code != NIESERV_USED || rec->sock.type != SI_SOCK_STREAM) return code;
  allow_reuse(rec, 1);
  code = NiIBind(rec, port, address, 0);
  allow_reuse(rec, 0);
  return code;
}

i32 search_port(NiHdlRec* rec, u16* port, const u32* address) {
  allow_reuse(rec, 0);
  const auto [min, max] = port_range();
  i32 candidate = next_port;
  for (i32 tries = max - min + 1; tries > 0; tries--) {
    if (candidate < min || candidate > max) candidate = max;
    u16 tried = NiHtons(static_cast<u16>(candidate--));
    const i32 code = bind_unless_used(rec, &tried, address);
    if (code == 0) {
      rec->has_range_port = rec->sock.type == SI_SOCK_STREAM;
      next_port = candidate;
      *port = tried;
      NI_TRACE(rec, u"%s: hdl %d took service %s\n", u"NiBind", NiRecToHdl(rec),
               PortText(tried).text);
      return 0;
    }
    if (code != NIESERV_USED) return code;
    TRACE(3, u"%s: port %d used...\n", u"NiBind", candidate + 1);
  }
  return NI_TRACED_FAILURE(NIENOFREEPORT, u"%s: no free port within min %d max %d", u"NiBind", min,
                           max);
}

}  // namespace

// ---- Sockets ---------------------------------------------------------------------------------

i32 NiISocket(NiHdlRec* rec, u8 kind, u8 local) {
  SI_SOCK old = local != 0 ? rec->local_sock : rec->sock;
  const auto install = [&](const SI_SOCK& sock) {
    if (local != 0) {
      rec->local_sock = sock;
    } else {
      network::install_socket(rec, sock);
    }
  };
  if (old.socket != -1) {
    NI_TRACE(rec, u"NiISocket: Closing socket %d\n", old.socket);
    install({});  // nobody may wait on the number once it is free
    SiClose(&old);
  }
  SI_SOCK made;
  made.family = (kind & NI_SOCKET_LOCAL) != 0 ? SI_AF_UNIX : SI_AF_INET;
  made.type = (kind & NI_SOCKET_STREAM) != 0 ? SI_SOCK_STREAM : SI_SOCK_DGRAM;
  const NiHandle hdl = NiRecToHdl(rec);
  const i32 rc = NiIInitSocket(hdl, &made);
  install(made);
  if (rc != 0) {
    TRACE_ERROR(u"NiISocket: NiIInitSocket rc=%d", rc);
    return rc;
  }
  NI_TRACE(rec, u"NiISocket: hdl %d got %ssocket %d\n", hdl, local != 0 ? u"local " : u"",
           made.socket);
  return (rec->flags & NI_BLOCKING) != 0 ? 0 : NiPBlockMode(made.socket, false);
}

i32 NiIInitSocket(NiHandle hdl, SI_SOCK* sock) {
  const VEM_UC* const name = u"NiIInitSocket";
  if (sock->socket == -1) {
    const i32 rc = SiSocket(sock->family, sock->type, 0, sock);
    if (rc != SI_OK) return NI_SOCKET_FAILURE(name, SI_FN_SOCKET, hdl, *sock, rc, nullptr);
  }
  if (sock->type != SI_SOCK_STREAM && sock->type != SI_SOCK_DGRAM) {
    TRACE_ERROR(u"%s: invalid socket type (%d)", name, sock->type);
    SiClose(sock);
    sock->socket = -1;
    return NIEINVAL;
  }
  if (sock->family != SI_AF_INET) return 0;

  if (sock->type == SI_SOCK_DGRAM) {
    raise_buffer(hdl, sock, SI_SO_RCVBUF, u"SO_RCVBUF");
    raise_buffer(hdl, sock, SI_SO_SNDBUF, u"SO_SNDBUF");
  } else {
    for (const SwitchRow& row : kStreamSwitches) {
      const i32 rc = SiSetSockOpt(sock, row.level, row.option, &row.value, nullptr);
      if (rc != SI_OK) NI_SOCKET_FAILURE(name, SI_FN_SET_SOCK_OPT, hdl, *sock, rc, row.name);
    }
  }
  NI_TRACE(NiHdlToRec(hdl), u"%s: set default settings for socket %d\n", name, sock->socket);
  return 0;
}

i32 NiIBlockMode(NiHdlRec* rec, u8 on) {
  const NiHandle hdl = NiRecToHdl(rec);
  if (!network::is_in_table(rec)) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiIBlockMode: hdl %d invalid", hdl);
  }
  if (rec->sock.socket != -1 && NiPBlockMode(rec->sock.socket, on != 0) != 0) {
    return NI_FAILURE(NIEINTERN, u"NiIBlockMode: NiPBlockMode failed for socket %d",
                      rec->sock.socket);
  }
  rec->flags = on != 0 ? rec->flags | NI_BLOCKING : rec->flags & ~NI_BLOCKING;
  NI_TRACE(rec, u"NiIBlockMode: switch %s block-mode for hdl %d / socket %d\n",
           on != 0 ? u"on" : u"off", hdl, rec->sock.socket);
  return 0;
}

// ---- Binding ---------------------------------------------------------------------------------

i32 NiBind(NiHdlRec* rec, u16* port, const u32* address, u8) {
  if (!network::is_in_table(rec) || rec->sock.socket == -1) {
    const i32 socket = network::is_in_table(rec) ? rec->sock.socket : -1;
    TRACE_ERROR(u"%s: hdl %d or socket %d invalid", u"NiBind", NiRecToHdl(rec), socket);
    return NI_FAILURE(NIEINVAL, u"%s: hdl or socket invalid", u"NiBind");
  }
  return *port == NI_PORT_SEARCH ? search_port(rec, port, address) : NiIBind(rec, port, address, 1);
}

void network::release_range_port(const NiHdlRec* rec) {
  if (rec->has_range_port && rec->sock.socket != -1) allow_reuse(rec, 1);
}

i32 NiIBind(NiHdlRec* rec, u16* port, const u32* address, u8 named) {
  const VEM_UC* const name = u"NiIBind";
  SocketAddress local = {.port = *port, .ipv4 = address != nullptr ? *address : 0};
  if (trace::is_on(3)) NiTrcSockAddr(local, u"NiIBind: bind service:");
  const i32 rc = NiPBind(rec->sock.socket, local, *port != 0 ? named : u8{0});
  if (rc == 0) {
    if (*port != 0) return 0;
    const i32 code = NiPGetPort(rec->sock.socket, &local);
    if (code != 0) return code;
    *port = local.port;
    NI_TRACE(rec, u"%s: took service %s\n", name, PortText(*port).text);
    return 0;
  }
  if (rc == NIESERV_USED && named == 0) return rc;

  NI_FAILURE(rc, u"%s: NiPBind rc=%d", name, rc);
  if (rc == NIESERV_USED) {
    // A name that the system does not know would put itself into the error information.
    const VEM_UC* const service = NiINoToServ(*port, 1);
    TRACE_ERROR(u"%s: service '%s' (%d) in use", name, service, NiNtohs(*port));
    ErrReplace(ERR_FLD_ERROR, NiTxt(rc), service);
  } else if (rc == NIEMYHOST_VERIFY) {
    ErrReplace(ERR_FLD_ERROR, NiTxt(rc), AddressText(local.ipv4).text);
  }
  return rc;
}
