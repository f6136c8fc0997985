// buffered_connect.h
// Connections of buffered handles: connecting, also through routers, listening and accepting.
//
// Addresses are in network byte order. Ports are in host byte order in the public calls and in
// network byte order in the room's own.
#pragma once

#include "network/buffered_handles.h"

// ---- Connecting and listening ----------------------------------------------------------------
// host may be a route (router_routes.h). *hdl is -1 when no connection stands. With a time-out of 0
// the answer is NIECONN_PENDING with a handle that completes its connection later. Missing
// arguments are NIEINVAL.
i32 NiBufConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 NiBuf2Connect(const u32* address, u16 port, i32 timeout, NiHandle* hdl);
i32 NiBufRawConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl);
i32 NiBuf2RawConnect(const u32* address, u16 port, i32 timeout, NiHandle* hdl);

// No program's call leads here yet.
// Listening handles whose accepted connections are buffered. *port 65535 asks for a free one of the
// range, 0 for one of the system's; it receives the port taken.
i32 NiBufListen(const VEM_UC* service, NiHandle* hdl);
i32 NiBuf2Listen(u16* port, NiHandle* hdl);
i32 NiBuf3Listen(u16* port, const u32* address, NiHandle* hdl);

// ---- For the room ----------------------------------------------------------------------------
// All connects, those of connect_and_accept.h too: to host and service, or with a null host to
// address and port. Not buffered, the call waits until the way stands and gives a plain handle.
// Callers rely on: a time-out of 0 then waits without limit.
i32 NiBufIConnect(const VEM_UC* host, const VEM_UC* service, const u32* address, u16 port,
                  i32 timeout, bool raw, NiHandle* hdl, bool buffered);

// Collects a connection accepted on a listening handle, or received over a connected one. The
// partner's address may be null.
i32 NiBufAccept(NiHandle hdl, i32 timeout, NiHandle* accepted, u32* partner);
