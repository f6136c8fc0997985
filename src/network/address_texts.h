// address_texts.h
// Addresses, ports and routes as text, and the socket options of handles.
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

}  // namespace network

// ---- Socket options of a handle --------------------------------------------------------------
// A get answers NIEINVAL for a null pointer.
i32 NiGetSO_ReuseAddr(NiHandle hdl, u8* on);
i32 NiSetSO_ReuseAddr(NiHandle hdl, u8 on);
i32 NiGetSO_KeepAlive(NiHandle hdl, u8* on);
i32 NiSetSO_KeepAlive(NiHandle hdl, u8 on);
i32 NiGetSO_Linger(NiHandle hdl, u8* on, u32* seconds);
i32 NiSetSO_Linger(NiHandle hdl, u8 on, u32 seconds);
i32 NiGetSO_SndBuf(NiHandle hdl, u32* bytes);
i32 NiSetSO_SndBuf(NiHandle hdl, u32 bytes);
i32 NiGetSO_RcvBuf(NiHandle hdl, u32* bytes);
i32 NiSetSO_RcvBuf(NiHandle hdl, u32 bytes);
i32 NiGetIP_MulticastIF(NiHandle hdl, u32* address);
i32 NiSetIP_MulticastIF(NiHandle hdl, u32 address);
i32 NiGetIP_MulticastTTL(NiHandle hdl, u32* hops);
i32 NiSetIP_MulticastTTL(NiHandle hdl, u32 hops);
i32 NiGetTCP2_NoDelay(NiHandle hdl, i32 level, u8* on);
i32 NiSetTCP2_NoDelay(NiHandle hdl, i32 level, u8 on);
i32 NiGetTCP_NoDelay(NiHandle hdl, u8* on);
i32 NiSetTCP_NoDelay(NiHandle hdl, u8 on);

const VEM_UC* NiSockOptLevelName(i32 level);  // "?" for others
const VEM_UC* NiSockOptName(i32 option);

// What these rest on; values as in SiGetSockOpt. caller names the operation in traces and errors.
i32 NiIGetSockOpt(NiHandle hdl, i32 level, i32 option, void* first, void* second,
                  const VEM_UC* caller);
i32 NiISetSockOpt(NiHandle hdl, i32 level, i32 option, const void* first, const void* second,
                  const VEM_UC* caller);
