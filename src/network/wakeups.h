// wakeups.h
// No program's call leads here yet.
// Waking a thread that waits on handles: a server has a datagram socket to wait on, and the clients
// attached to it send it a datagram of one byte over the loopback address.
#pragma once

#include "network/network_records.h"

struct NiWakeupServerRec;
struct NiWakeupClientRec;

// *server and *client are null as long as they hold no record.
i32 NiWakeupOpen(NiWakeupServerRec** server);
i32 NiWakeupClose(NiWakeupServerRec** server);  // its clients stay until they are detached
i32 NiWakeupAttach(NiWakeupServerRec* server, NiWakeupClientRec** client);
i32 NiWakeupDetach(NiWakeupClientRec** client);
i32 NiWakeupExec(NiWakeupClientRec* client);  // NIECONN_BROKEN when the server is closed

NiHandle NiWakeupGetHdl(const NiWakeupServerRec* server);
NiHandle NiWakeupGetHdl(const NiWakeupClientRec* client);
i32 NiWakeupGetClients(NiWakeupServerRec* server);

// ---- On plain handles ------------------------------------------------------------------------
i32 NiWakeupSend(NiHandle hdl);  // closes the handle when it fails
// Takes one wake-up, or with drain 1 all that wait, and counts them. NIETIMEOUT when there is none,
// NIETOO_BIG for any other datagram. count may be null.
i32 NiWakeupReceive(NiHandle hdl, u8 drain, i32* count);

// Ports are in host byte order; 65535 binds to a free one of the range. Without a host or address
// they bind to all addresses and connect to the loopback address.
i32 NiWakeupBindServ(const VEM_UC* service, NiHandle* hdl);
i32 NiWakeupBindPort(u16* port, NiHandle* hdl);
i32 NiWakeupBindAddr(const u32* address, u16* port, NiHandle* hdl);
i32 NiWakeupConnectName(const VEM_UC* host, const VEM_UC* service, NiHandle* hdl);
i32 NiWakeupConnectPort(const u32* address, u16 port, NiHandle* hdl);

// Ports are in network byte order here.
i32 NiIWakeupBind(const u32* address, u16* port, NiHandle* hdl);
i32 NiIWakeupConnect(u32 address, u16 port, NiHandle* hdl);
i32 NiIWakeupSend(NiHdlRec* rec);
i32 NiIWakeupReceive(NiHdlRec* rec, u8 drain, i32* count);
