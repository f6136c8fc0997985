// datagrams.h
// UDP datagrams over IPv4: on handles of the caller's own, and on the two handles that each thread
// has behind NiDgBind, NiDgReceive and NiDgSend. Addresses and ports are in network byte order.
#pragma once

#include "network/network_records.h"

// ---- Datagram handles ------------------------------------------------------------------------
// No program's call leads here yet.
i32 NiDgHdlCreate(NiHandle* hdl);
// Fix the handle's partner, or its own address. Without a host that is 0.0.0.0, any address; port
// 65535 binds to a free one of the range.
i32 NiDgHdlConnect(NiHandle hdl, u32 address, u16 port);
i32 NiDgHdlConnectName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service);
i32 NiDgHdlBind(NiHandle hdl, u32 address, u16 port);
i32 NiDgHdlBindName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service);

// No program's call leads here yet.
// Send one datagram. Without a host that is to the loopback address. sent may be null.
i32 NiDgHdlSendTo(NiHandle hdl, u32 address, u16 port, const void* data, i32 length, i32* sent);
i32 NiDgHdlSendToName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service, const void* data,
                      i32 length, i32* sent);
i32 NiDgHdlSend(NiHandle hdl, const void* data, i32 length, i32* sent);  // to its fixed partner
// Waits for a datagram as the handle's blocking mode says. One that is larger than the buffer is
// refused. address and port may be null.
i32 NiDgHdlRecvFrom(NiHandle hdl, u32* address, u16* port, void* buffer, i32 size, i32* received);

// No program's call leads here yet.
i32 NiDgHdlJoinGroup(NiHandle hdl, u32 group);
i32 NiDgHdlLeaveGroup(NiHandle hdl, u32 group);
i32 NiDgHdlGroupAdmV4(NiHandle hdl, const u32* group, const u32* interface_address, i32 option);
bool NiIsMulticastAddr(u8 first_byte);

// ---- Datagrams of the calling thread ---------------------------------------------------------
// Binds the thread's receiving handle, a new one each time; *port 0 takes any and gets the number.
i32 NiIDgBind(u16* port);
// The data stays good until the thread's next call. NIEWAKEUP when nothing but wake-ups came.
i32 NiIDgReceive(u8** data, u32* length, i32 timeout);
i32 NiIDgSend(const void* data, i32 length, const u32* address, u16 port);

// ---- For the room ----------------------------------------------------------------------------
namespace network {

// A new handle with a datagram socket, in state NI_INITIAL. caller names the operation in traces.
i32 make_datagram_handle(const VEM_UC* caller, NiHdlRec** rec);

// Fixes the partner of the socket. After NIECONN_REFUSED the thread's error text names it.
i32 connect_datagrams(NiHdlRec* rec, u32 address, u16 port, const VEM_UC* label);

}  // namespace network
