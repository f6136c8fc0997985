// call_statistics.h
// Measures the calls of a connection (ZopCallStatistics), notes who takes part in them, and reports
// each as the connection's level asks. A handle without a connection is ignored.
//
// A client's call lasts from the start of its write to the end of its read, a server's from the
// start of its read to the end of its write.
#pragma once

#include "core/control_block.h"

// Milliseconds since 1970, which never run backwards.
double zop_stx_now_ms();
inline double zop_stx_diff(double a, double b) { return a - b; }

inline bool zop_stx_is_client(const ZopCntl& connection) {
  return connection.state.opened && !connection.state.accepted;
}
inline bool zop_stx_only_serves(const ZopCntl& connection) {
  return connection.state.accepted && !connection.state.opened;
}
// Not while a client serves a call back.
inline bool zop_stx_is_calling(const ZopCntl& connection) {
  return connection.state.opened && connection.role == kRoleClient;
}

// ---- Times and bytes ---------------------------------------------------------------------------
void zop_stx_open_start(ZOP_HANDLE handle);  // at open and accept: all values start from 0

// Around each message. The first answers how long this side has worked since it last read, or 0.
double ox_zopstartwrite(ZOP_HANDLE handle, const VEM_UC* text);
void ox_zopendwrite(ZOP_HANDLE handle);
void ox_zopstartread(ZOP_HANDLE handle);
void ox_zopendread(ZOP_HANDLE handle);

// Those four do this by themselves: clear the values of a call; add them up and report them.
void zop_stx_call_start(ZOP_HANDLE handle);
void zop_stx_call_end(ZOP_HANDLE handle, const VEM_UC* text);

void zop_stx_add_rexe(ZOP_HANDLE handle, double ms);  // what the partner says it has worked
// Bit 0 of off: calls are still measured and reported, but zop_stx_complete is left out.
void zop_stx_switch(ZOP_HANDLE handle, u32 off);

// ---- Who takes part ----------------------------------------------------------------------------
// Lengths are in units. A text is kept up to its first blank, and cut to its field.
void zop_stx_set_prog_func(ZOP_HANDLE handle, const VEM_UC* function, u32 function_length,
                           const VEM_UC* program, u32 program_length);
void zop_stx_set_ip(ZOP_HANDLE handle, const VEM_UC* text, u32 length);        // the own address
void zop_stx_set_own_dest(ZOP_HANDLE handle, const VEM_UC* text, u32 length);  // the own host
void zop_stx_set_rip(ZOP_HANDLE handle, const VEM_UC* text, u32 length);    // the partner's address
void zop_stx_set_cdest(ZOP_HANDLE handle, const VEM_UC* text, u32 length);  // its host
void zop_stx_set_dest(ZOP_HANDLE handle, const VEM_UC* text, u32 length);   // its name
void zop_stx_set_caller(ZOP_HANDLE handle, const VEM_UC* text, u32 length);
void zop_stx_set_conv_id(ZOP_HANDLE handle, const void* eight_bytes);

// Fills in what nobody has told: the own address and host; and beside those, the partner's name and
// the conversation.
void zop_fill_own_sysinfo(ZOP_HANDLE handle);
void zop_stx_complete(ZOP_HANDLE handle);

// ---- Reports -----------------------------------------------------------------------------------
// The current call as a block of text in the thread's trace; nothing at level 0.
void zop_stx_trace_call(ZOP_HANDLE handle, const VEM_UC* text);

// For the library's start and stop. Connections share no statistics, so nothing is left to do.
inline void zop_stx_lock_init() {}
inline void zop_stx_lock_exit() {}
