// buffered_connect.h
// Waiting for buffered handles, connecting them, also through routers, and accepting.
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

// Listening handles whose accepted connections are buffered. *port 65535 asks for a free one of the
// range, 0 for one of the system's; it receives the port taken.
i32 NiBufListen(const VEM_UC* service, NiHandle* hdl);
i32 NiBuf2Listen(u16* port, NiHandle* hdl);
i32 NiBuf3Listen(u16* port, const u32* address, NiHandle* hdl);

// ---- For the room ----------------------------------------------------------------------------
// All connects: to host and service, or with a null host to address and port. Not buffered, the
// call waits until the way stands (a time-out of 0: without limit) and gives a plain handle.
i32 NiBufIConnect(const VEM_UC* host, const VEM_UC* service, const u32* address, u16 port,
                  i32 timeout, bool raw, NiHandle* hdl, bool buffered);

// Collects a connection accepted on a listening handle, or received over a connected one. The
// partner's address may be null.
i32 NiBufAccept(NiHandle hdl, i32 timeout, NiHandle* accepted, u32* partner);

// Waits for sockets; those of buffered handles are reported only when there is something for the
// caller. Both sets receive what is ready, *ready how many entries that is. The originals are equal
// copies of the sets.
i32 NiBufSelect(u32* ready, SI_FD_SET* read_set, SI_FD_SET* write_set,
                const SI_FD_SET* read_original, const SI_FD_SET* write_original, i32 timeout);

// Direction 1: is there something to read (*count: its bytes)? Direction 2: can a message be
// written? NIETIMEOUT: not within the time-out. count may be null.
i32 NiBufCheck(NiBufExt* ext, i32 timeout, u32* count, i32 direction);

// For a caller with a wait of its own. *interest: 1 wait for reading, 2 for writing, or both.
// Answers *ready_kind when it is ready without waiting (1, or 3 after a failure), else the state.
u32 NiBufWaitMask(NiBufExt* ext, u32* ready_kind, u32* interest, u8* ready);
// Masks of 1 reading and 2 writing: moves data for what is wanted, then says what of the report
// mask is ready and what to wait for.
void NiBufPollMask(NiBufExt* ext, u32 wanted, u32 report, u32* wait, u32* ready);
