// network_handles.h
// The table of handles, the start and stop of the layer, and what it keeps for each thread.
//
// The layer starts with its first user, or by itself when an operation needs it, and stops with the
// last one. Any thread may be the first.
#pragma once

#include "network/network_records.h"
#include "platform/lock.h"

// ---- Start and stop --------------------------------------------------------------------------
// Each start after the first only counts one more user; each exit counts one less.
i32 NiInit();                  // a table of 2048 records
i32 NiInit2(i32 max_handles);  // of that many. Callers rely on: 0 also when the layer runs
i32 NiInit3(u32 max_handles);  // 1 to 16384, else NIEINVAL; NI_ALREADY when the layer runs already
i32 NiExit();                  // NI_ALREADY when there is no user left to count
i32 NiThrInit();               // the thread's record; NI_ALREADY when the layer does not run
void NiThrExit(NiThreadRecord* record);  // the end of a thread, when the layer runs

// What the first start and the last exit do. A table that exists is kept, with a warning.
i32 NiIInit(u32 max_handles);
i32 NiIExit();

// ---- Handles ---------------------------------------------------------------------------------
// A record for a socket, or for -1 when it gets one later. Starts the layer when needed. Closes the
// socket when it fails (NIEINVAL: no free handle).
i32 NiCreateHandle(i32 socket, NiHdlRec** rec);

void NiSetStat(NiHdlRec* rec, NiState state);  // with its trace line

i32 NiHdlToSock(NiHandle hdl, i32* socket);  // -1 and NIEINVAL when there is none
i32 NiSockToHdl(i32 socket, NiHandle* hdl);  // the first in the table, or -1 and NIEINVAL

// Calls visit for every handle in use, with the lock of the handles held.
void NiWalkNiTab(void (*visit)(NiHandle hdl, void* argument), void* argument);
void NiTstWalk();
void NiTstWalkFunc(NiHandle hdl, void* text);
void NiISetTraceAll(NiHandle hdl, const u8* value);
void NiTraceAllOn();
void NiTraceAllOff();
void NiTrcMask(const NI_MASK_T* mask, const VEM_UC* name);

i32 NiICloseAll();  // closes every handle that has a socket

// ---- Threads ---------------------------------------------------------------------------------
i32 NiIThrInit();                         // NIEINTERN when memory is short
NiThreadRecord* NiIGetThrGlob();          // starts the layer when needed; null when that fails
void NiIThrExit(NiThreadRecord* record);  // null: that of the calling thread
i32 NiIDgGetHdl(NiHandle* hdl);           // the thread's bound datagram handle, else NIEINVAL
i32 NiIDgClose();                         // closes the thread's two datagram handles

// ---- For the other files of the room ---------------------------------------------------------
extern std::atomic<i32> ni_max_sock;          // the highest socket number of any handle so far
extern std::atomic<u8> ni_trace_all_default;  // trace_all of new handles

namespace network {

// Guards the free handles and the socket of every record. The owner of a handle may read its socket
// without it; who looks at handles of others takes it.
extern platform::Lock handles_lock;

inline bool is_in_table(const NiHdlRec* rec) { return rec >= nitab && rec < nitab + ni_max_hdls; }

const VEM_UC* state_name(u32 state);  // "???" for no NiState

// Starts the layer unless it runs. Answers NiInit's code.
i32 ensure_started();

// The only way to give a record another socket: others look at it, and keep what they saw until
// ni_socket_changes moves.
void install_socket(NiHdlRec* rec, const SI_SOCK& sock);

// The last step of a close: the number may be handed out again at once.
void give_back_number(const NiHdlRec* rec);

}  // namespace network
