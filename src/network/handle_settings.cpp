#include "network/handle_settings.h"

#include <algorithm>
#include <iterator>

#include "base/threads.h"
#include "network/address_texts.h"
#include "network/buffered_handles.h"
#include "network/message_framing.h"
#include "network/network_handles.h"
#include "network/socket_primitives.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";

NiHdlRec* record_of(const VEM_UC* caller, NiHandle hdl) {
  if (handle_is_in_use(hdl)) return &nitab[hdl];
  NI_TRACED_FAILURE(NIEINVAL, u"%s: hdl %d invalid", caller, hdl);
  return nullptr;
}

bool has_socket(const VEM_UC* caller, const NiHdlRec* rec) {
  if (rec == nullptr) return false;
  if (rec->sock.socket != -1) return true;
  NI_TRACED_FAILURE(NIEINVAL, u"%s: socket %d invalid", caller, rec->sock.socket);
  return false;
}

// ---- Parameters ------------------------------------------------------------------------------
i32 refuse(const VEM_UC* format, u32 value) { return NI_TRACED_FAILURE(NIEINVAL, format, value); }

i32 set_buffering(NiHdlRec* rec, u32 on) {
  if (on == 0) return refuse(u"NiSetHdlParam: bufstat already OFF", on);
  if (on != 1) return refuse(u"NiSetHdlParam: invalid bufstat (%d)", on);
  TRACE(2, u"NiBufSetParam: hdl %d, bufstat %d\n", NiRecToHdl(rec), on);
  return NiBufHdlInit(rec);
}

}  // namespace

i32 NiSetHdlParam(NiHandle hdl, u8 param, void* value) {
  NiHdlRec* const rec = record_of(u"NiSetHdlParam", hdl);
  if (rec == nullptr) return NIEINVAL;
  const bool needs_value = param != NIHP_PING_STATE && param != NIBUF_QUEUE_MARK;
  if (needs_value && value == nullptr) {
    return refuse(u"NiSetHdlParam: no value for parameter (%d)", param);
  }
  if (rec->buf_ops != nullptr) {
    NI_PARAM_T record = {.param = param, .type = NI_TYPE_REFERENCE, .as_pointer = value};
    const i32 code = rec->buf_ops->set_param(rec->buf_ext, &record);
    if (code != NIEINVAL) return code;
  }
  switch (param) {
    case NIHP_SINGLE_READ:
      return NiISetSingleRead(hdl, *static_cast<u32*>(value) == 1);
    case NIHP_PING_STATE: {
      // Callers rely on: the state is the pointer itself, not what it points to.
      const platform::LockGuard guard(rec->lock);
      rec->ping_state =
          value != nullptr ? static_cast<u32>(reinterpret_cast<u64>(value)) : u32{NI_PING_SINGLE};
      return 0;
    }
    case NIHP_BUFFERED:
      return set_buffering(rec, *static_cast<u32*>(value));
    default:
      return refuse(u"NiSetHdlParam: invalid parameter (%d)", param);
  }
}

i32 NiGetHdlParam(NiHandle hdl, u8 param, void* value) {
  const NiHdlRec* const rec = record_of(u"NiGetHdlParam", hdl);
  if (rec == nullptr || value == nullptr) return NIEINVAL;
  if (rec->buf_ops != nullptr) {
    NI_PARAM_T record = {.param = param, .type = NI_TYPE_REFERENCE, .as_pointer = value};
    const i32 code = rec->buf_ops->get_param(rec->buf_ext, &record);
    if (code != NIEINVAL) return code;
  }
  if (param != NIHP_SINGLE_READ) {
    return refuse(u"NiGetHdlParam: invalid parameter (%d)", param);
  }
  *static_cast<u32*>(value) = NiIGetSingleRead(hdl);
  return 0;
}

i32 NiIGetXhdl(NiHandle hdl, NiBufExt** extension) {
  const NiHdlRec* const rec = network::valid_record(u"NiIGetXhdl", hdl);
  if (rec == nullptr) return NIEINVAL;
  if (rec->buf_ext == nullptr) {
    return refuse(u"NiIGetXhdl: request for normal hdl %d", static_cast<u32>(hdl));
  }
  *extension = rec->buf_ext;
  return 0;
}

// ---- Addresses -------------------------------------------------------------------------------
namespace {

using NameOfSocket = i32 (*)(i32 socket, platform::SocketAddress* address);

i32 read_name(const NiHdlRec* rec, NameOfSocket name_of, u32* address, u16* port) {
  platform::SocketAddress name;
  if (name_of(rec->sock.socket, &name) != 0 || name.family != SI_AF_INET) return NIEINTERN;
  if (address != nullptr) *address = name.ipv4;
  if (port != nullptr) *port = NiNtohs(name.port);
  return 0;
}

void clear(u32* address, u16* port, VEM_UC* path) {
  if (address != nullptr) *address = 0;
  if (port != nullptr) *port = 0;
  if (path != nullptr) *path = 0;
}

}  // namespace

i32 NiHdlGetName(NiHandle hdl, u32* address, u16* port, VEM_UC* path) {
  clear(address, port, path);
  const NiHdlRec* const rec = record_of(u"NiIHdlGetName", hdl);
  if (rec == nullptr) return NIEINVAL;
  if (port == nullptr) {
    TRACE(2, u"NiHdlGetName: port is (nil)\n");
    return NIEINVAL;
  }
  return read_name(rec, NiPGetPort, address, port);
}

i32 NiHdlGetPeer(NiHandle hdl, u32* address, u16* port, VEM_UC* path) {
  clear(address, port, path);
  const NiHdlRec* const rec = record_of(u"NiIHdlGetPeer", hdl);
  return has_socket(u"NiHdlGetPeer", rec) ? read_name(rec, NiPGetPeer, address, port) : NIEINVAL;
}

bool NiHdlIsUDSock(NiHandle hdl) {
  const NiHdlRec* const rec = record_of(u"NiHdlIsUDSock", hdl);
  if (rec == nullptr) return false;
  if (rec->state == NI_LISTEN) return rec->local_sock.socket != -1;
  if (rec->state != NI_CONNECTED) return false;
  u16 port;
  const i32 code = NiHdlGetName(hdl, nullptr, &port, nullptr);
  if (code != 0) TRACE_ERROR(u"NiHdlIsUDSock: NiHdlGetName returned %d", code);
  return code == 0 && port == 0;
}

// ---- Blocking mode and status ----------------------------------------------------------------
i32 NiHdlSetBlockmode(NiHandle hdl, u8 blocking) {
  NiHdlRec* const rec = record_of(u"NiHdlSetBlockmode", hdl);
  if (rec == nullptr) return NIEINVAL;
  const bool on = blocking != 0;
  const VEM_UC* const name = on ? u"TRUE" : u"FALSE";
  if (on == ((rec->flags & NI_BLOCKING) != 0)) {
    TRACE(2, u"NiHdlSetBlockmode: leave blockmode hdl %d %s\n", hdl, name);
    return 0;
  }
  if (NiPBlockMode(rec->sock.socket, on) != 0) {
    TRACE_ERROR(u"NiHdlSetBlockmode: failed (hdl %d / socket %d", hdl, rec->sock.socket);
    return NIEINTERN;
  }
  if (rec->local_sock.socket != -1 && NiPBlockMode(rec->local_sock.socket, on) != 0) {
    TRACE_ERROR(u"NiHdlSetBlockmode: failed hdl %d / socket %d (2)", hdl, rec->local_sock.socket);
    return NIEINTERN;
  }
  rec->flags = on ? rec->flags | NI_BLOCKING : rec->flags & ~NI_BLOCKING;
  TRACE(2, u"NiHdlSetBlockmode: set blockmode hdl %d %s\n", hdl, name);
  return 0;
}

u8 NiHdlGetBlockmode(NiHandle hdl) {
  const NiHdlRec* const rec = record_of(u"NiHdlGetBlockmode", hdl);
  return rec != nullptr && (rec->flags & NI_BLOCKING) != 0;
}

i32 NiHdlGetStatus(NiHandle hdl, u8) {
  const NiHdlRec* const rec = record_of(u"NiHdlGetStatus", hdl);
  return has_socket(u"NiHdlGetStatus", rec) ? NiPSockGetStatus(rec->sock.socket) : NIEINVAL;
}

// ---- Counters and trace ----------------------------------------------------------------------
namespace {

template <class Counter>
i32 read_counter(const VEM_UC* caller, NiHandle hdl, Counter NiConnection::*counter) {
  NiHdlRec* const rec = network::valid_record(caller, hdl);
  if (rec == nullptr) return NIEINVAL;
  const platform::LockGuard guard(rec->lock);
  return static_cast<i32>(rec->*counter);
}

}  // namespace

i32 NiHdlGetOutOctets(NiHandle hdl) {
  return read_counter(u"NiHdlGetOutOctets", hdl, &NiConnection::out_octets);
}
i32 NiHdlGetInOctets(NiHandle hdl) {
  return read_counter(u"NiHdlGetInOctets", hdl, &NiConnection::in_octets);
}
i32 NiHdlGetOutMsgs(NiHandle hdl) {
  return read_counter(u"NiHdlGetOutMsgs", hdl, &NiConnection::out_msgs);
}
i32 NiHdlGetInMsgs(NiHandle hdl) {
  return read_counter(u"NiHdlGetInMsgs", hdl, &NiConnection::in_msgs);
}
i32 NiHdlGetStartTime(NiHandle hdl) {
  return read_counter(u"NiHdlGetStartTime", hdl, &NiConnection::start_time);
}

i32 NiHdlGetStatRec(NiHandle hdl, NiHdlStatistics* statistics) {
  NiHdlRec* const rec = network::valid_record(u"NiHdlGetStatRec", hdl);
  if (rec == nullptr) return NIEINVAL;
  const platform::LockGuard guard(rec->lock);
  *statistics = {rec->out_octets, rec->in_octets, rec->out_msgs, rec->in_msgs, rec->start_time};
  return 0;
}

i32 NiHdlSetTrace(NiHandle hdl, u8 on) {
  NiHdlRec* const rec = record_of(u"NiHdlSetTrace", hdl);
  if (rec == nullptr) return NIEINVAL;
  rec->trace_all = on;
  return 0;
}

bool NiHdlGetTrace(NiHandle hdl) {
  const NiHdlRec* const rec = record_of(u"NiHdlGetTrace", hdl);
  return rec != nullptr && rec->trace_all != 0;
}

// ---- Description -----------------------------------------------------------------------------
namespace {

constexpr VEM_UC kDescription[] =
    u"\nHANDLE   = %-5d\n"
    u"TIME     = %s"
    u"SOCKET   = %s\n"
    u"STAT     = %s\n"
    u"TYPE     = %s %s\n"
    u"OUT      = %lu messages %lu bytes\n"
    u"IN       = %lu messages %lu bytes\n"
    u"LOCAL    = %s\n"
    u"REMOTE   = %s\n"
    u"OPTIONS  = %s%s\n";

const VEM_UC* kind_name(u32 kind) {
  if (kind == NI_KIND_DATAGRAM) return u"DATAGRAM";
  return kind == NI_KIND_STREAM || kind == NI_KIND_LOCAL_STREAM ? u"STREAM" : u"INVALID";
}

const VEM_UC* family_name(u32 family) {
  switch (family) {
    case SI_AF_INET:
      return u"IPv4";
    case SI_AF_INET6:
      return u"IPv6";
    case SI_AF_UNIX:
      return u"LOCAL";
    default:
      return u"INVALID";
  }
}

// "address:port", or "-" for what has none.
struct NameText {
  NameText(const NiHdlRec* rec, NameOfSocket name_of) {
    u32 address;
    u16 port;
    if (rec->sock.socket == -1 || read_name(rec, name_of, &address, &port) != 0) return;
    snprintfTruncU16(text, std::size(text), u"%s:%d", network::AddressText(address).text, port);
  }
  VEM_UC text[24] = u"-";
};

struct SocketText {
  explicit SocketText(const NiHdlRec* rec) {
    const i32 second = rec->local_sock.socket;
    snprintfTruncU16(text, std::size(text), second != -1 ? u"%d, %d" : u"%d", rec->sock.socket,
                     second);
  }
  VEM_UC text[32];
};

}  // namespace

i32 NiIHdlDump(NiHandle hdl, VEM_UC* buffer, u32 size) {
  const NiHdlRec* const rec = network::valid_record(u"NiIHdlDump", hdl);
  if (rec == nullptr) return NIEINVAL;
  VEM_UC own_text[1024];
  VEM_UC* const text = buffer != nullptr ? buffer : own_text;
  VEM_UC time[26];
  const bool is_connected = rec->state == NI_CONNECTED;
  const bool is_buffered = rec->buf_ext != nullptr;
  const bool is_traced = rec->trace_all != 0;
  const i32 length = snprintfU16(
      text, buffer != nullptr ? size : std::size(own_text), kDescription, hdl,
      ThrCtime(&rec->start_time, time), SocketText(rec).text, network::state_name(rec->state),
      kind_name(rec->conn_kind), family_name(rec->sock.family), rec->out_msgs, rec->out_octets,
      rec->in_msgs, rec->in_octets, NameText(rec, NiPGetPort).text,
      is_connected ? NameText(rec, NiPGetPeer).text : u"-", is_buffered ? u"BUFFERED " : u"",
      is_traced     ? u"TRACE"
      : is_buffered ? u""
                    : u"-");
  if (length < 0) return NIETOO_SMALL;
  if (buffer == nullptr) TRACE(1, u"%s", text);
  return 0;
}

i32 NiHdlDump(NiHandle hdl) { return NiIHdlDump(hdl, nullptr, 0); }
void NiIHdlDumpWalk(NiHandle hdl, void*) { NiHdlDump(hdl); }
