// client_calls.h
// The calling side (zop/client.h), and its steps for the library's own calls.
#pragma once

#include "call/call_context.h"
#include "call/receive_reply.h"
#include "zop/client.h"

// Writes and sends a whole call. After a failure the caller closes the connection.
IoCode zop_call_body(ZOP_HANDLE handle, const VEM_UC* function, u32 function_length,
                     const ZOP_PARAMETER* first, const ZOP_PARAMETER* second,
                     const ZOP_TABLE* tables, CallKind kind);
inline IoCode zop_call_body(ZOP_HANDLE handle, const VEM_UC* function, u32 function_length,
                            const ZOP_PARAMETER* importing, const ZOP_TABLE* tables) {
  return zop_call_body(handle, function, function_length, importing, nullptr, tables,
                       kCallOrdinary);
}

// One receive into the caller's places. With a place for it the exception is taken, and *exception
// set after RCV_EXCEPTION, RCV_SYSTEM_FAILURE, RCV_CLOSED and RCV_CONVERSION.
ReceiveResult zop_receive_body(ZOP_HANDLE handle, const ZOP_PARAMETER* first,
                               const ZOP_PARAMETER* second, ZOP_TABLE* tables, VEM_UC** exception);

enum FrontEndMode : u32 {
  kNoFrontEnd = 0,
  kFrontEndShown = 1,
  kFrontEndHidden = 2,  // after each reply
};
// The first mode holds if it is kFrontEndShown, else the second.
void zop_set_gui_mode(ZOP_HANDLE handle, u32 mode, u32 otherwise);
u32 zop_get_gui_mode(ZOP_HANDLE handle);

// Asks the partner to hide the front end; the answer of that call.
ZOP_RC zop_invisible_gui(ZOP_HANDLE handle);
