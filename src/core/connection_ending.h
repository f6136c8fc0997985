// connection_ending.h
// How the library ends a connection for reasons of its own. Both ways free the handle, unless it is
// another thread's; file and line are the caller's, for the trace.
#pragma once

#include "platform/types.h"
#include "text/record_texts.h"
#include "zop/types.h"

// Callers rely on: handle 0 closes and frees all connections.
void zopClose(ZOP_HANDLE handle, const VEM_UC* file, i32 line);
// The same without a word of the caller in the trace: the body of ZopCloseU. Before each connection
// ends, leave may tell its partner something.
void zop_close_and_free(ZOP_HANDLE handle, void (*leave)(ZOP_HANDLE) = nullptr);

// Only tells the partner why the connection will be closed.
void zop_tell_partner(ZOP_HANDLE handle, TextView reason);

// Tells the partner why (at most 511 units; may be null), as far as it can still be reached. A
// playback connection stays open and is marked as failed, with the text as the thread's message.
void zopAbort_ex(ZOP_HANDLE handle, const VEM_UC* text, const VEM_UC* file, i32 line);
