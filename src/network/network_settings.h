// network_settings.h
// Settings of the whole layer and of single handles, by number, and what can be asked of a handle.
#pragma once

#include <ctime>

#include "network/network_records.h"

// ---- Settings of the layer -------------------------------------------------------------------
// The buffered layer adds NIBUF_HEAP_LIMIT.
enum NiParam : u8 {
  NIP_PORTRANGE = 1,       // switch: searches for a free port use the next two
  NIP_MAXPORT = 2,         //
  NIP_MINPORT = 3,         //
  NIP_BUF_OPCOD = 4,       // lookup cache: 0 writes it into the trace, 1 empties it
  NIP_BUF_INDEXSIZE = 5,   // entries of the lookup cache
  NIP_VERSION = 6,         // read only
  NIP_BUF_RETRYTIME = 7,   // seconds until a failed lookup is tried again
  NIP_IGNORED = 8,         // may be set, without any effect
  NIP_FRAGTEST = 9,        // test: most bytes that one read or write moves; 0 is off
  NIP_CONNLOCAL = 10,      // switch: local-domain sockets on the own host
  NIP_UDS_PATH = 11,       // their path, with %d for the port
  NIP_QUEUE_LEN = 12,      // connections that may wait at a listening handle
  NIP_QTEST = 13,          // test: two packed numbers, 1..100 and above 0
  NIP_LOCAL_ADDR = 14,     // address that outgoing connections bind to
  NIP_DNS_TRC_LIMIT = 15,  // milliseconds from which on a lookup is traced as slow
  NIP_DNS_TIME_FUNC = 16,  // clock that times the lookups
  NIP_TRACE_ALL = 17,      // switch: new handles start with their own trace on
};

// What the rest of the layer reads of them (the fragment test: ni_fragment_limit, new handles'
// trace: ni_trace_all_default).
struct NiSettings {
  std::atomic<bool> port_range{false};
  std::atomic<u16> max_port{1023};
  std::atomic<u16> min_port{0};
  std::atomic<bool> local_domain{true};
  std::atomic<i32> queue_length{20};
  std::atomic<u32> local_address{0};
};
inline NiSettings ni_settings;

// The record holds number, type and value. A get fills in value and type, except for NIP_UDS_PATH:
// there the record brings a buffer of kUdsPathUnits.
constexpr u32 kUdsPathUnits = 107;
i32 NiSetParamEx(NI_PARAM_T* param);
i32 NiGetParamEx(NI_PARAM_T* param);
i32 NiSetParam(u8 param, u32 value);
i32 NiGetParam(u8 param);  // the value, or NIEINVAL

// ---- Settings of a handle --------------------------------------------------------------------
// Those of buffered handles are in buffered_handles.h.
enum NiHdlParam : u8 {
  NIHP_SINGLE_READ = 1,  // switch: a read makes one call of the socket
  NIHP_PING_STATE = 2,   // set only
  NIHP_BUFFERED = 7,     // switch; set only
};

// value is the address of a u32, except that NIHP_PING_STATE takes the number itself (null is 1)
// and NIBUF_ALLOC_FUNC the function itself. A get stores a u32, or a pointer for the function.
i32 NiSetHdlParam(NiHandle hdl, u8 param, void* value);
i32 NiGetHdlParam(NiHandle hdl, u8 param, void* value);

// ---- Questions about a handle ----------------------------------------------------------------
i32 NiIGetXhdl(NiHandle hdl, NiBufExt** extension);  // NIEINVAL when the handle is not buffered

// The socket's own address and that of its partner; the port in host byte order. path, for
// local-domain sockets, holds 108 units; it may be null, and so may the partner's port.
i32 NiHdlGetName(NiHandle hdl, u32* address, u16* port, VEM_UC* path);
i32 NiHdlGetPeer(NiHandle hdl, u32* address, u16* port, VEM_UC* path);

i32 NiHdlSetBlockmode(NiHandle hdl, u8 blocking);
u8 NiHdlGetBlockmode(NiHandle hdl);
// 0 when data waits, NIETIMEOUT when none does, NIECONN_BROKEN when the partner is gone. Reads
// nothing and never changes the blocking mode.
i32 NiHdlGetStatus(NiHandle hdl, u8 force);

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

bool NiHdlIsUDSock(NiHandle hdl);  // uses a local-domain socket
i32 NiHdlSetTrace(NiHandle hdl, u8 on);
bool NiHdlGetTrace(NiHandle hdl);

// A description of the handle for people, into the trace or a buffer of so many units.
i32 NiHdlDump(NiHandle hdl);
i32 NiIHdlDump(NiHandle hdl, VEM_UC* buffer, u32 size);
void NiIHdlDumpWalk(NiHandle hdl, void* unused);  // for NiWalkNiTab
