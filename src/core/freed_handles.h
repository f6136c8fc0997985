// freed_handles.h
// The handles of connections that the library has freed. The program may not know of that and close
// them in its turn, so no other connection gets one before the thread that was told of the failure
// has closed it, opens or accepts anew, or ends. Only a full table gives such a handle earlier.
//
// A function may close or lose the connection whose call it serves, and open others. The loop that
// has dispatched the call still closes that handle, so it is held back at least until the function
// has returned.
#pragma once

#include "core/connection_table.h"

// For the calling thread. It keeps the last 100, as many connections as a process has through
// gateways unless it asks for more: a thread may never open any itself.
void zop_hold_back_handle(const ZopCntl& connection);
bool zop_is_held_back(ZOP_HANDLE handle);
// Does nothing for a handle that is not held back for the calling thread.
void zop_let_go_of_handle(ZOP_HANDLE handle);
void zop_let_go_of_handles();
void zop_let_go_at_thread_end();

// While it lives, the program serves a call of the connection, or judges one.
class ServedCall {
 public:
  explicit ServedCall(ZopCntl& connection)
      : ref_(ConnectionRef::of(connection)), outer_functions_(connection.calls.functions++) {}
  ~ServedCall();
  ServedCall(const ServedCall&) = delete;
  ServedCall& operator=(const ServedCall&) = delete;

 private:
  const ConnectionRef ref_;
  const u32 outer_functions_;
};
