// call_names.h
// The head of an incoming call, up to the name of its function (ZopGetNameU and its siblings).
//
// A head is read once, however many pieces it has, and its name stays in the connection. Whoever
// has asked for it and finds that the call is somebody else's puts it back for the next to ask.
#pragma once

#include "core/connection_table.h"
#include "zop/server.h"

// Of any call's name, with a terminator.
constexpr u32 kCallNameUnits = std::extent_v<decltype(IncomingCall::name)> + 1;

// The name that has been put back, or else that of the next call, without trailing blanks. Nothing
// is dispatched, but the connection's logon handler has allowed the name. One that does not fit the
// buffer is that of an unknown function. After a failure the connection is closed. ZOP_CLOSED when
// the caller has gone, or ZOP_FAILURE; the first also tells ZOP_CONVERSION and
// ZOP_INVALID_PROTOCOL.
ZOP_RC ox_ZopGetName(ZOP_HANDLE handle, VEM_UC* name, u32 units = ZOP_NAME_UNITS);
ZOP_RC zop_get_long_name(ZOP_HANDLE handle, VEM_UC* name, u32 units);
// Their body, for a buffer of at least one unit. ZOPGET_FAILED when the call has been refused.
GetCode zop_get_name_body(ZOP_HANDLE handle, VEM_UC* name, u32 units);

// Aborts the connection: nobody here serves its call.
void zop_refuse_unknown(ZOP_HANDLE handle, TextView name);

// The same: the function that served its last call has returned without an answer.
void zop_abort_unanswered(const ZopCntl& connection);
// Before the program turns away from the last call: that is aborted if it has none. False then.
bool zop_leave_last_call(ZOP_HANDLE handle);

// Puts back the name that was asked for last.
inline void zop_put_name_back(ZOP_HANDLE handle) {
  if (ZopCntl* const connection = zop_get_cntl(handle)) connection->incoming.put_back = true;
}
// The conversation goes on, whether the program has asked for the name or not.
inline void zop_forget_name(ZOP_HANDLE handle) {
  if (ZopCntl* const connection = zop_get_cntl(handle)) connection->incoming.put_back = false;
}

// Reads the head of the next call and lets the installed functions serve it: ZOP_OK or their
// failure, or that of ox_ZopGetName. ZOP_NOT_FOUND: the call is the program's, and its name is
// back.
ZOP_RC zop_offer_call(ZOP_HANDLE handle);
