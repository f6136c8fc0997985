#include "network/datagrams.h"

#include "network/address_texts.h"
#include "network/close_and_shutdown.h"
#include "network/connect_and_accept.h"
#include "network/network_calls.h"
#include "network/network_handles.h"
#include "network/socket_primitives.h"
#include "network/socket_setup.h"
#include "network/wait_for_sockets.h"

using network::AddressText;
using network::PortText;
using platform::SocketAddress;

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

i32 invalid_argument(const VEM_UC* caller) {
  return NI_TRACED_FAILURE(NIEINVAL, u"%s: invalid argument", caller);
}

NiHdlRec* datagram_record(const VEM_UC* caller, NiHandle hdl) {
  NiHdlRec* const rec = network::valid_record(caller, hdl);
  if (rec == nullptr || rec->conn_kind == NI_KIND_DATAGRAM) return rec;
  NI_TRACED_FAILURE(NIEINVAL, u"%s: invalid hdl %d", caller, hdl);
  return nullptr;
}

// Receives for a caller that holds the record (HandleInUse): another thread's close ends the wait.
i32 receive_datagram(NiHdlRec* rec, void* buffer, u32 size, SocketAddress* sender, i32* received) {
  const bool may_wait = (rec->flags & NI_BLOCKING) != 0;
  i32 code = may_wait ? network::await_shared_input(rec, NI_BLOCK) : 0;
  if (code == 0) code = NiPRecvFrom(rec->sock.socket, buffer, size, sender, received);
  return rec->in_use() ? code : NI_FAILURE(NIEINVAL, u"handle closed");
}

// Where a host and a service are. Without a host *address stays as it is. NIEINVAL for names that
// are too long or unknown.
i32 find_destination(const VEM_UC* caller, const VEM_UC* host, const VEM_UC* service, u32* address,
                     u16* port) {
  if (host != nullptr && *host != 0 && NiHostToAddr(host, address) != 0) {
    return NI_TRACED_FAILURE(NIEINVAL, u"%s: invalid hostname %s", caller, host);
  }
  if (NiServToNo(service, port) != 0) {
    const VEM_UC* const shown = service != nullptr ? service : u"";
    return NI_TRACED_FAILURE(NIEINVAL, u"%s: invalid service %s", caller, shown);
  }
  *port = NiHtons(*port);
  return 0;
}

}  // namespace

// ---- What datagrams and wake-ups share -------------------------------------------------------
i32 network::make_datagram_handle(const VEM_UC* caller, NiHdlRec** rec) {
  if (const i32 code = NiCreateHandle(-1, rec); code != 0) {
    TRACE_ERROR(u"%s: NiCreateHandle (rc=%d)", caller, code);
    return code;
  }
  (*rec)->conn_kind = NI_KIND_DATAGRAM;
  if (const i32 code = NiISocket(*rec, 0, 0); code != 0) {
    TRACE_ERROR(u"%s: NiISocket (rc=%d)", caller, code);
    NiICloseHandle(rec);
    return NI_FAILURE(code, u"%s: NiISocket", caller);
  }
  TRACE(2, u"%s: init datagram hdl %d / socket %d\n", caller, NiRecToHdl(*rec),
        (*rec)->sock.socket);
  return 0;
}

i32 network::connect_datagrams(NiHdlRec* rec, u32 address, u16 port, const VEM_UC* label) {
  const SocketAddress partner = {.port = port, .ipv4 = address};
  NiTrcSockAddr(partner, label);
  const i32 code = NiPConnect(&rec->sock, partner, 0);
  if (code != 0) {
    if (code == NIECONN_REFUSED) name_partner_in_error(address, port);
    if (rec->peer_port != 0) {  // the old partner is given up by now
      rec->peer_addr = 0;
      rec->peer_port = 0;
      NiSetStat(rec, NI_DG_UNCONNECTED);
    }
    return code;
  }
  rec->peer_addr = address;
  rec->peer_port = port;
  NiSetStat(rec, NI_CONNECTED);
  return 0;
}

// ---- Datagram handles ------------------------------------------------------------------------
i32 NiDgHdlCreate(NiHandle* hdl) {
  if (hdl == nullptr) {
    TRACE_ERROR(u"%s: hdl = NULL", u"NiDgHdlCreate");
    return NI_FAILURE(NIEINVAL, u"NiDgHdlCreate: hdl = NULL");
  }
  *hdl = kNoHandle;
  NiHdlRec* rec;
  if (const i32 code = network::make_datagram_handle(u"NiDgHdlCreate", &rec); code != 0) {
    return code;
  }
  NiSetStat(rec, NI_DG_UNCONNECTED);
  *hdl = NiRecToHdl(rec);
  return 0;
}

i32 NiDgHdlConnect(NiHandle hdl, u32 address, u16 port) {
  NiHdlRec* const rec = datagram_record(u"NiDgHdlConnect", hdl);
  return rec != nullptr
             ? network::connect_datagrams(rec, address, port, u"NiDgHdlConnect: connect dgram to:")
             : NIEINVAL;
}

i32 NiDgHdlConnectName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service) {
  u32 address = 0;
  u16 port;
  const i32 code = find_destination(u"NiDgHdlConnectName", host, service, &address, &port);
  return code != 0 ? code : NiDgHdlConnect(hdl, address, port);
}

i32 NiDgHdlBind(NiHandle hdl, u32 address, u16 port) {
  NiHdlRec* const rec = datagram_record(u"NiDgHdlBind", hdl);
  return rec != nullptr ? NiBind(rec, &port, &address, 0) : NIEINVAL;
}

i32 NiDgHdlBindName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service) {
  u32 address = 0;
  u16 port;
  const i32 code = find_destination(u"NiDgHdlBindName", host, service, &address, &port);
  return code != 0 ? code : NiDgHdlBind(hdl, address, port);
}

namespace {

// target null: the connected partner.
i32 send_datagram(const VEM_UC* caller, const NiHdlRec* rec, const void* data, i32 length,
                  const SocketAddress* target, i32* sent) {
  i32 count = 0;
  const i32 code = NiPSendTo(rec->sock.socket, data, static_cast<u32>(length), target, &count);
  if (sent != nullptr) *sent = count;
  if (code != 0) {
    TRACE_ERROR(u"%s: NiPSendTo rc=%d", caller, code);
    return code;
  }
  TRACE(2, u"%s: sent %d (from %d) bytes to %s/%s\n", caller, count, length,
        AddressText(target != nullptr ? target->ipv4 : rec->peer_addr).text,
        PortText(target != nullptr ? target->port : rec->peer_port).text);
  return 0;
}

}  // namespace

i32 NiDgHdlSendTo(NiHandle hdl, u32 address, u16 port, const void* data, i32 length, i32* sent) {
  constexpr VEM_UC kCaller[] = u"NiDgHdlSendTo";
  const NiHdlRec* const rec = datagram_record(kCaller, hdl);
  if (rec == nullptr) return NIEINVAL;
  if (data == nullptr || length < 0) return invalid_argument(kCaller);
  const SocketAddress target = {.port = port, .ipv4 = address};
  return send_datagram(kCaller, rec, data, length, &target, sent);
}

i32 NiDgHdlSendToName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service, const void* data,
                      i32 length, i32* sent) {
  u32 address = kLoopbackAddress;
  u16 port;
  const i32 code = find_destination(u"NiDgHdlSendToName", host, service, &address, &port);
  return code != 0 ? code : NiDgHdlSendTo(hdl, address, port, data, length, sent);
}

i32 NiDgHdlSend(NiHandle hdl, const void* data, i32 length, i32* sent) {
  constexpr VEM_UC kCaller[] = u"NiDgHdlSend";
  const NiHdlRec* const rec = datagram_record(kCaller, hdl);
  if (rec == nullptr) return NIEINVAL;
  if (rec->state != NI_CONNECTED) {
    return NI_TRACED_FAILURE(NIEINVAL, u"%s: hdl %d not connected", kCaller, hdl);
  }
  if (data == nullptr || length < 0) return invalid_argument(kCaller);
  return send_datagram(kCaller, rec, data, length, nullptr, sent);
}

i32 NiDgHdlRecvFrom(NiHandle hdl, u32* address, u16* port, void* buffer, i32 size, i32* received) {
  constexpr VEM_UC kCaller[] = u"NiDgHdlRecvFrom";
  const network::HandleInUse use(kCaller, hdl);
  NiHdlRec* const rec = use.rec != nullptr ? datagram_record(kCaller, hdl) : nullptr;
  if (rec == nullptr) return NIEINVAL;
  if (buffer == nullptr || size < 0 || received == nullptr) return invalid_argument(kCaller);
  if (rec->input_ended)
    return NI_CALL_FAILURE(NIEINTERN, u"recvfrom", WSAESHUTDOWN, u"NiPRecvFrom");
  SocketAddress sender;
  const i32 code = receive_datagram(rec, buffer, static_cast<u32>(size), &sender, received);
  if (code != 0) return code;
  if (address != nullptr) *address = sender.ipv4;
  if (port != nullptr) *port = sender.port;
  TRACE(2, u"%s: %d bytes received from %s/%s\n", kCaller, *received, AddressText(sender.ipv4).text,
        PortText(sender.port).text);
  return 0;
}

i32 NiDgHdlJoinGroup(NiHandle hdl, u32 group) {
  return NiDgHdlGroupAdmV4(hdl, &group, nullptr, SI_IP_ADD_MEMBERSHIP);
}
i32 NiDgHdlLeaveGroup(NiHandle hdl, u32 group) {
  return NiDgHdlGroupAdmV4(hdl, &group, nullptr, SI_IP_DROP_MEMBERSHIP);
}

i32 NiDgHdlGroupAdmV4(NiHandle hdl, const u32* group, const u32* interface_address, i32 option) {
  constexpr VEM_UC kCaller[] = u"NiDgHdlGroupAdmV4";
  NiHdlRec* const rec = datagram_record(kCaller, hdl);
  if (rec == nullptr) return NIEINVAL;
  if (group == nullptr) return invalid_argument(kCaller);
  const u32 on_interface = interface_address != nullptr ? *interface_address : 0;
  const VEM_UC* const action = option == SI_IP_ADD_MEMBERSHIP ? u"join" : u"leave";
  if (SiSetSockOpt(&rec->sock, SI_IPPROTO_IP, option, group, &on_interface) != SI_OK) {
    TRACE_ERROR(u"%s: failed to %s %s on interface %s", kCaller, action, AddressText(*group).text,
                AddressText(on_interface).text);
    return NIEINTERN;
  }
  TRACE(2, u"%s: %s %s on interface %s\n", kCaller, action, AddressText(*group).text,
        AddressText(on_interface).text);
  return 0;
}

bool NiIsMulticastAddr(u8 first_byte) { return first_byte >= 224 && first_byte <= 239; }

// ---- Datagrams of the calling thread ---------------------------------------------------------
i32 NiIDgBind(u16* port) {
  NiThreadRecord* const thread = NiIGetThrGlob();
  if (thread == nullptr) return NIEINTERN;
  if (NiHdlRec* old = thread->nidg_hdl.resolve()) {
    TRACE(1, u"NiIDgBind: nidg_hdl already exists\n");
    NiICloseHandle(&old);
  }
  NiHdlRec* rec;
  if (const i32 code = network::make_datagram_handle(u"NiIDgBind", &rec); code != 0) return code;
  if (const i32 code = NiBind(rec, port, nullptr, 0); code != 0) {
    TRACE_ERROR(u"NiIDgBind: NiBind (rc=%d)", code);
    NiICloseHandle(&rec);
    return code;
  }
  NiSetStat(rec, NI_CONNECTED);
  thread->nidg_hdl = NiHdlRef::to(rec);
  return 0;
}

i32 NiIDgReceive(u8** data, u32* length, i32 timeout) {
  NiThreadRecord* const thread = NiIGetThrGlob();
  const NiHdlRef bound = thread != nullptr ? thread->nidg_hdl : NiHdlRef{};
  const NiHandle hdl = bound.hdl;
  const network::HandleInUse use(u"NiIDgReceive", hdl);
  NiHdlRec* const rec = use.rec != nullptr ? bound.resolve() : nullptr;
  if (rec == nullptr) return NI_FAILURE(NIEINVAL, u"NiIDgReceive: no handle is bound");
  i32 code = NiIPeek(hdl, &rec->sock, SI_PEEK_READ, timeout);
  while (code == 0) {
    SocketAddress sender;
    i32 received = 0;
    code = receive_datagram(rec, thread->dg_buf, sizeof thread->dg_buf, &sender, &received);
    if (code != 0) return code;
    if (received > 1) {
      NiTrcSockAddr(sender, u"NiIDgReceive - normal DGRAM received from:");
      TRACE(2, u"NiIDgReceive: (len %u)\n", received);
      *data = thread->dg_buf;
      *length = static_cast<u32>(received);
      return 0;
    }
    NiTrcSockAddr(sender, u"NiIDgReceive - WAKEUP DGRAM received from:");
    code = NiIPeek(hdl, &rec->sock, SI_PEEK_READ, 0);
    if (code == NIETIMEOUT) return NIEWAKEUP;
  }
  return code;
}

namespace {

// The thread's sending handle, connected to the partner when that can be done.
i32 prepare_sending(NiThreadRecord* thread, u32 address, u16 port, NiHdlRec** rec) {
  *rec = thread->dgsend_hdl.resolve();
  if (*rec == nullptr) {
    if (const i32 code = network::make_datagram_handle(u"NiIDgSend", rec); code != 0) return code;
    const i32 code =
        network::connect_datagrams(*rec, address, port, u"NiIDgSend: connect dgram to:");
    if (code != 0) {
      NiICloseHandle(rec);
      return code;
    }
    thread->dgsend_hdl = NiHdlRef::to(*rec);
    return 0;
  }
  if ((*rec)->state != NI_CONNECTED) return 0;
  if ((*rec)->peer_addr == address && (*rec)->peer_port == port) {
    TRACE(2, u"NiIDgsend: sending on connected datagram-handle\n");
    return 0;
  }
  network::connect_datagrams(*rec, address, port, u"NiIDgSend: re-connect dgram to:");
  return 0;
}

}  // namespace

i32 NiIDgSend(const void* data, i32 length, const u32* address, u16 port) {
  constexpr VEM_UC kCaller[] = u"NiIDgSend";
  if (data == nullptr || length < 0 || address == nullptr) return invalid_argument(kCaller);
  NiThreadRecord* const thread = NiIGetThrGlob();
  if (thread == nullptr) return NIEINTERN;
  NiHdlRec* rec;
  if (const i32 code = prepare_sending(thread, *address, port, &rec); code != 0) return code;

  const SocketAddress target = {.port = port, .ipv4 = *address};
  i32 sent = 0;
  const i32 code = send_datagram(kCaller, rec, data, length,
                                 rec->state == NI_CONNECTED ? nullptr : &target, &sent);
  if (code != 0) {
    NiICloseHandle(&rec);
    return code;
  }
  if (sent == length) return 0;
  TRACE_ERROR(u"%s: ret: %u, len %u", kCaller, sent, length);
  return NI_FAILURE(NIEINTERN, u"%s", kCaller);
}
