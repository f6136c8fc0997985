// handle_settings.h
// Settings of single handles, by number, and what can be asked of a handle.
#pragma once

#include "network/network_records.h"

// ---- Settings of a handle --------------------------------------------------------------------
// Those of buffered handles are in buffered_handles.h.
enum NiHdlParam : u8 {
  NIHP_SINGLE_READ = 1,  // switch: a read makes one call of the socket
  NIHP_PING_STATE = 2,   // set only
  NIHP_BUFFERED = 7,     // switch; set only
};

// value is the address of a u32; NIBUF_ALLOC_FUNC takes the function itself. A get stores a u32, or
// a pointer for the function. Callers rely on: NIHP_PING_STATE takes the number itself (null is 1).
i32 NiSetHdlParam(NiHandle hdl, u8 param, void* value);
i32 NiGetHdlParam(NiHandle hdl, u8 param, void* value);

// ---- Questions about a handle ----------------------------------------------------------------
i32 NiIGetXhdl(NiHandle hdl, NiBufExt** extension);  // NIEINVAL when the handle is not buffered

// The socket's own address and that of its partner; the port in host byte order. path, for
// local-domain sockets, holds 108 units; it may be null, and so may the partner's port.
i32 NiHdlGetName(NiHandle hdl, u32* address, u16* port, VEM_UC* path);
i32 NiHdlGetPeer(NiHandle hdl, u32* address, u16* port, VEM_UC* path);

// No program's call leads here yet.
i32 NiHdlSetBlockmode(NiHandle hdl, u8 blocking);
u8 NiHdlGetBlockmode(NiHandle hdl);
// 0 when data waits, NIETIMEOUT when none does, NIECONN_BROKEN when the partner is gone. Reads
// nothing and never changes the blocking mode.
i32 NiHdlGetStatus(NiHandle hdl, u8 force);

// No program's call leads here yet.
// Bytes and messages since the handle was made, and when that was. NIEINVAL for a bad handle.
struct NiHdlStatistics {
  u32 out_octets;
  u32 in_octets;
  u32 out_msgs;
  u32 in_msgs;
  i64 start_time;
};
i32 NiHdlGetOutOctets(NiHandle hdl);
i32 NiHdlGetInOctets(NiHandle hdl);
i32 NiHdlGetOutMsgs(NiHandle hdl);
i32 NiHdlGetInMsgs(NiHandle hdl);
i32 NiHdlGetStartTime(NiHandle hdl);
i32 NiHdlGetStatRec(NiHandle hdl, NiHdlStatistics* statistics);

// No program's call leads here yet.
bool NiHdlIsUDSock(NiHandle hdl);  // uses a local-domain socket
i32 NiHdlSetTrace(NiHandle hdl, u8 on);
bool NiHdlGetTrace(NiHandle hdl);

// A description of the handle for people, into the trace or a buffer of so many units.
i32 NiHdlDump(NiHandle hdl);
i32 NiIHdlDump(NiHandle hdl, VEM_UC* buffer, u32 size);
void NiIHdlDumpWalk(NiHandle hdl, void* unused);  // for NiWalkNiTab
