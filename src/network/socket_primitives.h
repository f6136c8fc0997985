// socket_primitives.h
// What the network room does with a bare socket: the system's calls with NiCodes as answers and
// each failure in the thread's error information.
//
// Data calls try the socket first and wait only when it is not ready, whatever its blocking mode,
// and never longer than their time-out. No operation closes a socket that it was given.
#pragma once

#include <atomic>

#include "network/network_records.h"
#include "network/socket_interface.h"
#include "platform/sockets.h"

// ---- Data ------------------------------------------------------------------------------------
// hdl stands in trace lines; kNoHandle for none. NIETIMEOUT: nothing was transferred.
// NIECONN_BROKEN: the partner has closed (count 0) or reset (count -1) the connection.
i32 NiPRead(NiHandle hdl, i32 socket, void* buffer, u32 length, i32 timeout, i32* received);
// One write of two areas; the second may be null. *written may be less than both have.
i32 NiPWrite(NiHandle hdl, i32 socket, const void* first, u32 first_length, const void* second,
             u32 second_length, i32 timeout, i32* written);

// Test switch: while it is not 0, a read or write with a time-out moves at most a random number of
// bytes up to this one.
extern std::atomic<i32> ni_fragment_limit;

// One datagram. Waits only when the socket is in blocking mode. A null target: the connected
// partner. On failure the count is -1.
i32 NiPRecvFrom(i32 socket, void* buffer, u32 length, platform::SocketAddress* sender,
                i32* received);
i32 NiPSendTo(i32 socket, const void* buffer, u32 length, const platform::SocketAddress* target,
              i32* sent);

// ---- Connections and addresses ---------------------------------------------------------------
// NIETIMEOUT, not recorded: there was no connection after all (it was broken off, or another
// thread took it); wait for the next. *peer is the partner's address.
i32 NiPAccept(i32 socket, platform::SocketAddress* peer, i32* accepted);
// NIESERV_USED, or NIEMYHOST_VERIFY when the address is not one of this host. reuse 1 allows a
// local address that was used lately; with 0 a failure is not recorded, so that ports can be tried.
i32 NiPBind(i32 socket, const platform::SocketAddress& address, u8 reuse);
i32 NiPGetPort(i32 socket, platform::SocketAddress* local);
i32 NiPGetPeer(i32 socket, platform::SocketAddress* peer);
i32 NiPBlockMode(i32 socket, bool blocking);
// 0: data waits; NIETIMEOUT: alive, nothing waits; NIECONN_BROKEN; NIEINVAL: another error. Takes
// no data, never waits, records nothing and leaves the blocking mode alone.
i32 NiPSockGetStatus(i32 socket);
i32 SetQoS(i32 socket, const platform::SocketAddress& peer);  // there is no provider for it: 0

// ---- Handing a socket to another process -----------------------------------------------------
// Both over a connection between the two processes. The receiver must have told its process number
// after prepare_to_take_sockets.
u32 prepare_to_take_sockets();  // answers the number of this process
i32 NiPSendSock(i32 carrier, i32 socket, u32 process);
i32 NiPRecvSock(i32 carrier, platform::SocketAddress* local, i32* socket);

// ---- Reporting -------------------------------------------------------------------------------
namespace network {

// Records a call of the socket interface that failed with rc: NIEINVAL when the socket was no
// socket, else NIEINTERN. what says more, for example the option; or null.
i32 record_socket_failure(const VEM_UC* module, int line, const VEM_UC* caller, SiFunction function,
                          NiHandle hdl, const SI_SOCK& sock, i32 rc, const VEM_UC* what);

}  // namespace network

#define NI_SOCKET_FAILURE(...) network::record_socket_failure(kTraceModule, __LINE__, __VA_ARGS__)
