// freed_handles.h
// The handles of connections that the library has freed. The program may not know of that and close
// them in its turn, so no other connection gets one before the thread that was told of the failure
// has closed it, opens or accepts anew, or ends. Only a full table gives such a handle earlier.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// For the calling thread. It keeps the last 100, as many connections as a process has through
// gateways unless it asks for more: a thread may never open any itself.
void zop_hold_back_handle(ZOP_HANDLE handle);
bool zop_is_held_back(ZOP_HANDLE handle);
// Does nothing for a handle that is not held back for the calling thread.
void zop_let_go_of_handle(ZOP_HANDLE handle);
void zop_let_go_of_handles();
