// datagrams.h
// UDP datagrams over IPv4: on handles of the caller's own, and on the two handles that each thread
// has behind NiDgBind, NiDgReceive and NiDgSend. Addresses and ports are in network byte order.
// A *sent or *received may be null where it says so.
#pragma once

#include "network/network_records.h"

// ---- Datagram handles ------------------------------------------------------------------------
i32 NiDgHdlCreate(NiHandle* hdl);
i32 NiDgHdlSendTo(NiHandle hdl, u32 address, u16 port, const void* data, i32 length,
                  i32* sent);  // sent may be null, here and in the next two
i32 NiDgHdlSendToName(NiHandle hdl, const VEM_UC* host, const VEM_UC* service, const void* data,
                      i32 length, i32* sent);
i32 NiDgHdlSend(NiHandle hdl, const void* data, i32 length, i32* sent);  // to its fixed partner
// Waits for a datagram as the handle's blocking mode says. One that is larger than the buffer is
// refused. address and port may be null.
i32 NiDgHdlRecvFrom(NiHandle hdl, u32* address, u16* port, void* buffer, i32 size, i32* received);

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

namespace network {

constexpr u8 kWakeup = 'v';  // the one byte of a wake-up datagram

// A new datagram handle with its socket. caller: names the operation in traces and errors.
i32 make_datagram_handle(const VEM_UC* caller, NiHdlRec** rec);

// Puts the names of a partner that was not reached into the thread's error text.
void name_partner_in_error(u32 address, u16 port);

}  // namespace network
