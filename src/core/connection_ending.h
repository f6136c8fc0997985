// connection_ending.h
// How the library ends a connection for reasons of its own. Both ways free the handle, unless it is
// another thread's; file and line are the caller's, for the trace.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// Callers rely on: handle 0 closes and frees all connections.
void zopClose(ZOP_HANDLE handle, const VEM_UC* file, i32 line);
// The same without a word of the caller in the trace: the body of ZopCloseU.
void zop_close_and_free(ZOP_HANDLE handle);

// Tells the partner why (at most 511 units; may be null), as far as it can still be reached. A
// playback connection stays open and is marked as failed, with the text as the thread's message.
void zopAbort_ex(ZOP_HANDLE handle, const VEM_UC* text, const VEM_UC* file, i32 line);

// Counts the calls whose reply is still to come; the count never falls below 0.
enum CallCount : u32 { kNoCallPending = 0, kCallSent = 1, kCallAnswered = 2 };
void zop_count_calls(ZOP_HANDLE handle, CallCount change);

// A server stays with a caller that has a transaction's id from it, until that is confirmed: it
// counts as a call. A client may serve such calls too, but awaits only the replies to its own.
void zop_await_confirmation(ZOP_HANDLE handle, bool awaited);
