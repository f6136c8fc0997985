// address_texts.h
// Addresses, ports and routes as text.
//
// Functions that answer a text keep it in the thread's record: it stays good until the thread's
// next call of the same function. Addresses and ports are in network byte order.
#pragma once

#include "network/network_records.h"
#include "platform/sockets.h"

// ---- Texts -----------------------------------------------------------------------------------
const VEM_UC* NiAdrToStr(const u32* address);                       // "127.0.0.1"; null: "0.0.0.0"
const VEM_UC* NiSrvToStr(u16 port);                                 // "3300"
const VEM_UC* NiSrvToStrL(u16 port);                                // "0C.E4/3300"
i32 NiAdrToStr2(const u32* address, VEM_UC* buffer, u32 capacity);  // at least 16 units
i32 NiSrvToStr2(u16 port, VEM_UC* buffer, u32 capacity);            // 6
i32 NiSrvToStrL2(u16 port, VEM_UC* buffer, u32 capacity);           // 12

// A route with "***" in place of its passwords. The first form answers "*** ERROR ***" for one that
// is too long, never the route itself.
const VEM_UC* NiSecStr(const VEM_UC* route);
i32 NiSecStr2(const VEM_UC* route, VEM_UC* buffer, u32 capacity);

// The name, or the dotted address or number when it cannot be had. cache_only 1 never waits for the
// system: for trace lines.
const VEM_UC* NiIAddrToHost(const u32* address, u8 fully_qualified, u8 cache_only);
const VEM_UC* NiINoToServ(u16 port, u8 cache_only);

i32 NiCpStrToU16(const char* text, VEM_UC* buffer, u32 capacity);
i32 NiLocalCheck(const u32* address);  // 1: an address of this host

// A line "label host 1.2.3.4, port 0C.E4/3300, ..." at level 2.
void NiTrcSockAddr(const platform::SocketAddress& address, const VEM_UC* label);

namespace network {

// For the arguments of a trace line: AddressText(address).text
struct AddressText {
  explicit AddressText(u32 address);
  VEM_UC text[16];
};
struct PortText {  // the long form
  explicit PortText(u16 port);
  VEM_UC text[12];
};

// Puts host and service of a partner that was not reached into the thread's error text.
void name_partner_in_error(u32 address, u16 port);

}  // namespace network
