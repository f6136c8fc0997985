// handle_options.h
// The socket options of a handle.
#pragma once

#include "network/network_records.h"

// For who may wait without limit: a partner that has been silent for five minutes is asked each
// minute whether it is still there. After five questions without an answer, or when it no longer
// knows the connection, that is broken. While it owes the receipt of data, it has the system's own
// time, mostly a quarter of an hour.
i32 NiNoticeSilence(NiHandle hdl);

// No program's call leads here yet, except to NiSetSO_KeepAlive.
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
