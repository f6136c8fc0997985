// call_dispatch.h
// Serves one incoming call with the function that is installed under its name (ZopDispatchU).
#pragma once

#include "call/call_names.h"
#include "core/call_trace.h"

constexpr u32 kDeepestCall = 64;  // of calls that a connection serves inside one another

// Reads the name and answers what the handler answers, or why no name could be read. ZOP_NOT_FOUND:
// nothing is installed, and the connection stays open; from a handler that code becomes
// ZOP_FAILURE, or its call would be served twice. traced is 0, 1 or kAskIfTraced.
ZOP_RC zop_dispatch_function(ZOP_HANDLE handle, VEM_UC name[kCallNameUnits], i32 traced);

inline ZOP_RC zop_dispatch_name_any(ZOP_HANDLE handle, VEM_UC* name) {
  return zop_dispatch_function(handle, name, kAskIfTraced);
}

// For those who don't ask for the name.
ZOP_RC zop_dispatch_internal(ZOP_HANDLE handle);
