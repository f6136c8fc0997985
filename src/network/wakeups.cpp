#include "network/wakeups.h"

#include <memory>
#include <new>

#include "network/close_and_shutdown.h"
#include "network/datagrams.h"
#include "network/network_calls.h"
#include "network/socket_primitives.h"
#include "network/socket_setup.h"
#include "network/wait_for_sockets.h"
#include "platform/lock.h"

struct NiWakeupServerRec {
  NiHdlRef hdl;
  u16 port = NI_PORT_SEARCH;
  i32 clients = 0;
  bool is_closed = false;  // the last client to leave deletes the record then
};

struct NiWakeupClientRec {
  NiHdlRef hdl;
  NiWakeupServerRec* server;
};

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr u8 kWakeup = 'v';

// Guards all servers and their clients. Nobody waits while it is held.
platform::Lock wakeup_lock;

i32 refuse(const VEM_UC* caller) { return NI_FAILURE(NIEINVAL, u"%s: invalid argument", caller); }

NiHandle handle_of(const NiHdlRef& ref) { return NiRecToHdl(ref.resolve()); }

i32 close(NiHdlRef* ref) {
  NiHdlRec* rec = ref->resolve();
  *ref = {};
  return rec != nullptr ? NiICloseHandle(&rec) : 0;
}

}  // namespace

// ---- On plain handles ------------------------------------------------------------------------
i32 NiIWakeupBind(const u32* address, u16* port, NiHandle* hdl) {
  constexpr VEM_UC kCaller[] = u"NiIWakeupBind";
  *hdl = kNoHandle;
  NiHdlRec* rec;
  if (const i32 code = network::make_datagram_handle(kCaller, &rec); code != 0) return code;
  if (const i32 code = NiBind(rec, port, address, 0); code != 0) {
    TRACE_ERROR(u"%s: NiBind (rc=%d)", kCaller, code);
    NiICloseHandle(&rec);
    return code;
  }
  NiSetStat(rec, NI_CONNECTED);
  *hdl = NiRecToHdl(rec);
  return 0;
}

i32 NiIWakeupConnect(u32 address, u16 port, NiHandle* hdl) {
  *hdl = kNoHandle;
  NiHdlRec* rec;
  i32 code = network::make_datagram_handle(u"NiIWakeupConnect", &rec);
  if (code != 0) return code;
  code = network::connect_datagrams(rec, address, port, u"NiWakeupConnect: connect dgram to:");
  if (code != 0) {
    NiICloseHandle(&rec);
    return code;
  }
  *hdl = NiRecToHdl(rec);
  return 0;
}

i32 NiWakeupBindServ(const VEM_UC* service, NiHandle* hdl) {
  *hdl = kNoHandle;
  u16 port = 0;
  const i32 code = NiServToNo(service, &port);
  return code != 0 ? code : NiWakeupBindPort(&port, hdl);
}

i32 NiWakeupBindPort(u16* port, NiHandle* hdl) { return NiWakeupBindAddr(nullptr, port, hdl); }

i32 NiWakeupBindAddr(const u32* address, u16* port, NiHandle* hdl) {
  u16 network_port = NiHtons(*port);
  const i32 code = NiIWakeupBind(address, &network_port, hdl);
  if (code == 0) *port = NiNtohs(network_port);
  return code;
}

i32 NiWakeupConnectName(const VEM_UC* host, const VEM_UC* service, NiHandle* hdl) {
  *hdl = kNoHandle;
  u32 address = 0;
  u16 port = 0;
  i32 code = NiHostToAddr(host, &address);
  if (code == 0) code = NiServToNo(service, &port);
  return code != 0 ? code : NiWakeupConnectPort(&address, port, hdl);
}

i32 NiWakeupConnectPort(const u32* address, u16 port, NiHandle* hdl) {
  return NiIWakeupConnect(address != nullptr ? *address : kLoopbackAddress, NiHtons(port), hdl);
}

i32 NiIWakeupSend(NiHdlRec* rec) {
  i32 sent = 0;
  const i32 code = NiPSendTo(rec->sock.socket, &kWakeup, 1, nullptr, &sent);
  if (code == 0) return 0;
  TRACE_ERROR(u"%s: NiPSendTo rc=%d", u"NiIWakeupSend", code);
  NiICloseHandle(&rec);
  return code;
}

i32 NiIWakeupReceive(NiHdlRec* rec, u8 drain, i32* count) {
  i32 wakeups = 0;
  if (count == nullptr) count = &wakeups;
  *count = 0;
  do {
    i32 code = NiIPeek(NiRecToHdl(rec), &rec->sock, SI_PEEK_READ, 0);
    if (code != 0) return *count > 0 ? 0 : code;
    u8 buffer[1024];
    platform::SocketAddress sender;
    i32 received = 0;
    code = NiPRecvFrom(rec->sock.socket, buffer, sizeof buffer, &sender, &received);
    if (code != 0) return code;
    TRACE(3, u"%s: (len %u)\n", u"NiIWakeupReceive", received);
    if (received != 1 || buffer[0] != kWakeup) return NI_FAILURE(NIETOO_BIG, u"NiIWakeupReceive");
    ++*count;
  } while (drain == 1);
  return 0;
}

i32 NiWakeupSend(NiHandle hdl) {
  NiHdlRec* const rec = network::valid_record(u"NiWakeupSend", hdl);
  return rec != nullptr ? NiIWakeupSend(rec) : NIEINVAL;
}

i32 NiWakeupReceive(NiHandle hdl, u8 drain, i32* count) {
  NiHdlRec* const rec = network::valid_record(u"NiWakeupReceive", hdl);
  return rec != nullptr ? NiIWakeupReceive(rec, drain, count) : NIEINVAL;
}

// ---- Servers and clients ---------------------------------------------------------------------
i32 NiWakeupOpen(NiWakeupServerRec** server) try {
  constexpr VEM_UC kCaller[] = u"NiWakeupOpen";
  if (server == nullptr || *server != nullptr) return refuse(kCaller);
  auto record = std::make_unique<NiWakeupServerRec>();
  // Clients come over the loopback address, so nobody else needs to reach the server.
  NiHandle hdl;
  if (const i32 code = NiIWakeupBind(&kLoopbackAddress, &record->port, &hdl); code != 0) {
    TRACE_ERROR(u"%s: NiIWakeupBind failed (%d)", kCaller, code);
    return code;
  }
  record->hdl = NiHdlRef::to(NiHdlToRec(hdl));
  TRACE(3, u"%s: new datagram wakeup server %d\n", kCaller, NiNtohs(record->port));
  *server = record.release();
  return 0;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiWakeupOpen");
}

i32 NiWakeupAttach(NiWakeupServerRec* server, NiWakeupClientRec** client) try {
  constexpr VEM_UC kCaller[] = u"NiWakeupAttach";
  const platform::LockGuard guard(wakeup_lock);
  if (server == nullptr || client == nullptr || *client != nullptr) return refuse(kCaller);
  auto record = std::make_unique<NiWakeupClientRec>();
  NiHandle hdl;
  if (const i32 code = NiIWakeupConnect(kLoopbackAddress, server->port, &hdl); code != 0) {
    TRACE_ERROR(u"%s: NiIWakeupConnect failed (%d)", kCaller, code);
    return code;
  }
  *record = {.hdl = NiHdlRef::to(NiHdlToRec(hdl)), .server = server};
  *client = record.release();
  ++server->clients;
  TRACE(3, u"%s: new wakeup client attached to %d (%d)\n", kCaller, NiNtohs(server->port),
        server->clients);
  return 0;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"NiWakeupAttach");
}

i32 NiWakeupExec(NiWakeupClientRec* client) {
  constexpr VEM_UC kCaller[] = u"NiWakeupExec";
  if (client == nullptr) return refuse(kCaller);
  const platform::LockGuard guard(wakeup_lock);
  NiHdlRec* const rec = client->hdl.resolve();
  if (rec == nullptr) return refuse(kCaller);
  if (client->server->hdl.resolve() == nullptr) return NIECONN_BROKEN;
  TRACE(3, u"%s: send wakeup signal to %d\n", kCaller, NiNtohs(client->server->port));
  return NiIWakeupSend(rec);
}

i32 NiWakeupClose(NiWakeupServerRec** server) {
  constexpr VEM_UC kCaller[] = u"NiWakeupClose";
  if (server == nullptr || *server == nullptr) return refuse(kCaller);
  const platform::LockGuard guard(wakeup_lock);
  const i32 code = close(&(*server)->hdl);
  (*server)->is_closed = true;
  const bool has_clients = (*server)->clients != 0;
  // Callers rely on: this spelling.
  TRACE(3, has_clients ? u"%s: close wakup server %d\n" : u"%s: delete wakup server %d\n", kCaller,
        NiNtohs((*server)->port));
  if (!has_clients) delete *server;
  *server = nullptr;
  return code;
}

i32 NiWakeupDetach(NiWakeupClientRec** client) {
  constexpr VEM_UC kCaller[] = u"NiWakeupDetach";
  if (client == nullptr || *client == nullptr) return refuse(kCaller);
  const platform::LockGuard guard(wakeup_lock);
  NiWakeupServerRec* const server = (*client)->server;
  const i32 code = close(&(*client)->hdl);
  --server->clients;
  if (server->clients == 0 && server->is_closed) {
    TRACE(3, u"%s: last wakeup client detached from %d\n", kCaller, NiNtohs(server->port));
    delete server;
  } else {
    TRACE(3, u"%s: wakeup client detached from %d (%d)\n", kCaller, NiNtohs(server->port),
          server->clients);
  }
  delete *client;
  *client = nullptr;
  return code;
}

NiHandle NiWakeupGetHdl(const NiWakeupServerRec* server) {
  const platform::LockGuard guard(wakeup_lock);
  return server != nullptr ? handle_of(server->hdl) : kNoHandle;
}
NiHandle NiWakeupGetHdl(const NiWakeupClientRec* client) {
  const platform::LockGuard guard(wakeup_lock);
  return client != nullptr ? handle_of(client->hdl) : kNoHandle;
}
i32 NiWakeupGetClients(NiWakeupServerRec* server) {
  const platform::LockGuard guard(wakeup_lock);
  return server != nullptr ? server->clients : -1;
}
