#include "network/buffered_connect.h"

#include <algorithm>

#include "network/buffered_input.h"
#include "network/handle_settings.h"
#include "network/network_calls.h"
#include "network/output_queue.h"
#include "network/router_routes.h"
#include "platform/platform.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";
constexpr u32 kRouteFixedPart = sizeof(NI_ROUTE) - NI_ROUTE_AREA;

void trace_route(const NI_ROUTE& route) {
  if (!trace::is_on(2) || route.hops_left < 2) return;
  TRACE(2, u"connect to route:\n");
  u8 next[4];
  std::copy_n(route.next, sizeof next, next);
  VEM_UC host[kRouteHostUnits];
  VEM_UC service[kRouteServiceUnits];
  VEM_UC password[kRoutePasswordUnits];
  for (u8 hop = 0; hop < route.hops_left; ++hop) {
    const i32 rc =
        NiIRouteGetNxt(&route, &next, host, service, password, nullptr, nullptr, nullptr);
    if (rc != 0) return;
    TRACE(2, u"\t<%s>\t\t<%s>\t\t%s\n", host, service, password[0] != 0 ? u"<pass>" : u"");
  }
}

// Sends the rest of the route to the first router and waits for its word that the partner is
// reached, or why not. NIETIMEOUT: neither came in time.
i32 forward_route(NiBufExt* ext, const NI_ROUTE& route, const platform::Deadline& deadline) {
  TRACE(2, u"NiBufIConnect: forward route to VEMrouter\n");
  NiBufSetStat(ext, NIBUF_CONN_WAIT);
  ext->hdl->ping_state = NI_PING_SINGLE;  // the good news is the answer to a ping
  NiBufHandshake(ext, true);
  const u32 length = kRouteFixedPart + NiNtohl(std::bit_cast<u32>(route.used));
  const i32 rc = NiBufIWrite(ext, nullptr, &route, static_cast<i32>(length), deadline);
  return rc != 0 ? rc : NiBufDrain(ext, deadline);
}

// What follows a connect to the first of several hops. The connect may still be pending.
i32 complete_route(NiHdlRec* rec, const NI_ROUTE& route, bool buffered,
                   const platform::Deadline& deadline) {
  const i32 rc = forward_route(rec->buf_ext, route, deadline);
  rec->flags &= ~NI_PARTNER_LOCAL;  // it is the router that may be local
  if (!buffered) NiBufClose(rec->buf_ext);
  if (rc != NIETIMEOUT) return rc;

  if (rec->state == NI_CONN_WAIT) NiIConnect(nullptr, 0, 0, 0, &rec);
  NI_FAILURE(NIECONN_PENDING, u"");
  if (!buffered) return NIETIMEOUT;
  return rec->state == NI_CONN_WAIT ? NIECONN_PENDING : 0;  // the rest happens in the background
}

// Makes of a connected handle, or one whose connect is pending, what the caller asked for.
i32 set_up(NiHdlRec* rec, i32 connected, const NI_ROUTE& route, bool raw, bool buffered,
           const platform::Deadline& deadline) {
  const bool through_router = route.hops_left > 0;
  if (!buffered && !through_router) return connected;
  if (const i32 rc = NiBufHdlInit(rec); rc != 0) return rc;
  if (raw) rec->buf_ext->talkmode = rec->buf_ext->saved_talkmode = RAW_IO;
  return through_router ? complete_route(rec, route, buffered, deadline) : connected;
}

bool stands(i32 rc, bool buffered) { return rc == 0 || (rc == NIECONN_PENDING && buffered); }

// The handle is not in use yet, so this comes in time for the first connection.
i32 buffer_accepted(i32 rc, const NiHandle* hdl) {
  if (rc == 0) NiHdlToRec(*hdl)->accept_init = NiBufHdlInit;
  return rc;
}

}  // namespace

i32 NiBufConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(host, service, nullptr, 0, timeout, false, hdl, true);
}
i32 NiBuf2Connect(const u32* address, u16 port, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(nullptr, nullptr, address, NiHtons(port), timeout, false, hdl, true);
}
i32 NiBufRawConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(host, service, nullptr, 0, timeout, true, hdl, true);
}
i32 NiBuf2RawConnect(const u32* address, u16 port, i32 timeout, NiHandle* hdl) {
  return NiBufIConnect(nullptr, nullptr, address, NiHtons(port), timeout, true, hdl, true);
}

i32 NiBufListen(const VEM_UC* service, NiHandle* hdl) {
  return buffer_accepted(NiListen(service, hdl), hdl);
}
i32 NiBuf2Listen(u16* port, NiHandle* hdl) { return buffer_accepted(Ni2Listen(port, hdl), hdl); }
i32 NiBuf3Listen(u16* port, const u32* address, NiHandle* hdl) {
  return buffer_accepted(Ni3Listen(port, address, hdl), hdl);
}

i32 NiBufIConnect(const VEM_UC* host, const VEM_UC* service, const u32* address, u16 port,
                  i32 timeout, bool raw, NiHandle* hdl, bool buffered) {
  const bool has_target = host != nullptr ? service != nullptr : address != nullptr;
  if (!has_target || hdl == nullptr) return NIEINVAL;
  *hdl = kNoHandle;
  NI_ROUTE route;
  route.hops_left = 0;
  u32 first_hop = 0;
  if (host != nullptr) {
    i32 rc = NiIHostToRoute(host, service, raw ? RAW_IO : MESG_IO, &route);
    if (rc != 0) return rc;
    trace_route(route);
    rc = NiIRouteGetNxt(&route, &route.next, nullptr, nullptr, nullptr, &first_hop, &port, nullptr);
    if (rc != 0) return rc;
    --route.hops_left;
    address = &first_hop;
  }
  // Callers rely on: a plain connect with a time-out of 0 waits without limit.
  const platform::Deadline deadline(timeout == 0 && !buffered ? NI_BLOCK : timeout);
  NiHdlRec* rec = nullptr;
  i32 rc = NiIConnect(address, port, deadline.remaining_ms(), 1, &rec);
  if (stands(rc, buffered)) rc = set_up(rec, rc, route, raw, buffered, deadline);
  if (stands(rc, buffered)) {
    *hdl = NiRecToHdl(rec);
  } else if (rec != nullptr) {
    NiICloseHandle(&rec);
  }
  return rc;
}

i32 NiBufAccept(NiHandle hdl, i32 timeout, NiHandle* accepted, u32* partner) {
  *accepted = kNoHandle;
  const network::HandleInUse use(u"NiIGetXhdl", hdl);
  if (use.rec == nullptr) return NIEINVAL;
  NiBufExt* ext = nullptr;
  if (const i32 rc = NiIGetXhdl(hdl, &ext); rc != 0) return rc;
  if (const i32 rc = NiPeek(hdl, timeout); rc != 0) return rc;
  const i32 rc = NiBufCheckErr(ext, 1);
  if (rc == 0) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiAccept called on wrong handle\n");
  }
  const NiHdlRec* const rec = ext->hdl->accepted.resolve();
  if (rc != NIEACCEPT || rec == nullptr) return rc;
  *accepted = NiRecToHdl(rec);
  if (partner != nullptr) *partner = rec->peer_addr;
  ext->hdl->accepted = {};
  ext->event = false;
  return 0;
}
