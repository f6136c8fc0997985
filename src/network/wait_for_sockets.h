// wait_for_sockets.h
// Waiting for one socket, for a listening handle, for a connect, or for many handles at once.
// Each call keeps one deadline. NIETIMEOUT means that the time is over and is never recorded.
#pragma once

#include "network/network_records.h"
#include "network/socket_interface.h"
#include "platform/sockets.h"

// ---- One handle ------------------------------------------------------------------------------
// what: SI_PEEK_READ or SI_PEEK_WRITE. hdl stands in trace lines. Answers 0 also for a socket that
// has an error: the read or write that follows meets it.
i32 NiIPeek(NiHandle hdl, SI_SOCK* sock, u32 what, i32 timeout);
// Waits for a connection on a listening handle.
i32 NiIPeekListen(const NiHdlRec* rec, i32 timeout);
// Waits for the end of a connect that SiConnect left under way. 0 connected, NIETIMEOUT still under
// way, NIESERV_USED or NIECONN_REFUSED failed.
i32 NiPConnect2(SI_SOCK* sock, const platform::SocketAddress& peer, i32 timeout);

// Comes before a read that may wait. A close cannot wake that where another process has the socket,
// too (network::is_shared): this waits for input, and once the handle is closed it leaves that to
// the other process and answers NIEINVAL. 0 at once for a socket of this process alone.
namespace network {
i32 await_shared_input(NiHdlRec* rec, i32 timeout);
}

// The peer of the last failed connect: its next failure in a row is not logged again. true when
// this one is new and therefore to be logged.
bool note_failed_peer(const platform::SocketAddress& peer);
void forget_failed_peer();  // after a successful connect

// ---- Many handles ----------------------------------------------------------------------------
// Each mask or set may be null. They come back with what is ready.
i32 NiISelectImpl(NI_MASK_T* read, NI_MASK_T* write, i32 timeout);
// On bare sockets. *ready (or null) counts the entries of both sets.
i32 NiISelect(u32* ready, SI_FD_SET* read, SI_FD_SET* write, i32 timeout);

// NI_TO_SOCKETS fills the set with the sockets of the mask's first count handles; a handle can have
// two. NI_TO_HANDLES makes a mask of the first count handles that have one in the set.
constexpr i32 NI_TO_SOCKETS = 0;
constexpr i32 NI_TO_HANDLES = 1;
i32 NiTransMask(NI_MASK_T* mask, SI_FD_SET* set, u32 count, i32 direction);

i32 NiGetMaxSockets();  // how many sockets this process could open now
