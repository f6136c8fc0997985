// connect_and_accept.h
// Stream connections of the layer itself, to an address: connect, listen and accept. Names, routes
// and buffering come on top (buffered_connect.h).
//
// Addresses are 4 bytes in network order behind a pointer, ports in network order unless said
// otherwise. Port 65535 asks for a free port of the range, 0 lets the system choose.
#pragma once

#include "network/network_records.h"
#include "platform/sockets.h"

// Connects *rec, or a new record when it is null. A connect that may stay pending and does not
// finish in time answers NIECONN_PENDING; the next call, read or write on the record continues it.
// After a failure the record stays with the caller, who closes it.
i32 NiIConnect(const u32* address, u16 port, i32 timeout, u8 allow_pending, NiHdlRec** rec);

// One attempt on a new socket; port 0 continues a pending connect.
i32 NiLowLevCon(NiHdlRec* rec, const u32* address, u16 port, i32 timeout);

// Connects the socket, whatever its kind. NIETIMEOUT: still pending, NiPConnect2
// (wait_for_sockets.h) waits on.
i32 NiPConnect(SI_SOCK* sock, const platform::SocketAddress& peer, i32 timeout);

// Opens a listening handle; *port receives the port bound. address may be null for all local ones.
// accept_init is applied to every handle accepted on it; null for none.
i32 NiIListen(u16* port, const u32* address, NiHandle* hdl, i32 (*accept_init)(NiHdlRec* rec));

// Accepts one connection and leaves it in rec->accepted for the caller to collect. A client that
// gave up before it was accepted is passed over.
i32 NiIAccept(NiHdlRec* rec, i32 timeout);

// Turns a record that received a listening socket from another process into a listening handle.
i32 NiIAccListen(NiHdlRec* rec, NiPassInfo** pass_info);

// ---- Public calls ----------------------------------------------------------------------------
// Ports here are in host order.
i32 NiListen(const VEM_UC* service, NiHandle* hdl);
i32 Ni2Listen(u16* port, NiHandle* hdl);
i32 Ni3Listen(u16* port, const u32* address, NiHandle* hdl);

// host and service may be a route through routers. *hdl is -1 after every failure.
i32 NiConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 NiRawConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 Ni2Connect(const u32* address, u16 port, i32 timeout, NiHandle* hdl);
i32 Ni2RawConnect(const u32* address, u16 port, i32 timeout, NiHandle* hdl);

i32 NiAccept(NiHandle hdl, i32 timeout, NiHandle* new_hdl, u32* partner_address);
