// freed_handles.h
// The handles of connections that the library has ended. The program learns of that later or never,
// and closes them in its turn: by then, none may be a stranger's. So such a handle rests until
// ZopCloseU comes for it; and even longer if a function has left a call unanswered, as another
// thread may still do that, however late. Only when more than kMostResting wait for ZopCloseU, or
// as many again for a late answer, is the one of these that has rested longest given to another
// connection.
#pragma once

#include <utility>

#include "core/connection_table.h"

constexpr u32 kMostResting = 300;

// Gives the block back. Its handle rests.
void zop_release_block(ZopCntl& connection);
bool zop_rests(ZOP_HANDLE handle);

// ZopCloseU has come for it. A function may close the connection whose call it serves, or find it
// lost and close it: the loop that has dispatched the call does so too, and is still awaited.
void zop_end_rest(ZOP_HANDLE handle);
// The program does not know the handle, or no longer.
void zop_end_rest(ConnectionRef connection);
// The handle that has rested longest, which may now be given; 0 when no more than that many wait
// for ZopCloseU, and no more for a late answer.
ZOP_HANDLE zop_end_longest_rest(u32 most);

// While it lives, the program serves a call of the connection, or judges one.
class ServedCall {
 public:
  explicit ServedCall(ZopCntl& connection)
      : ref_(ConnectionRef::of(connection)),
        outer_functions_(connection.calls.functions),
        outer_served_(connection.calls.served),
        outer_thread_(connection.calls.thread) {
    connection.calls.functions = outer_functions_ + 1;
    connection.calls.served = connection.calls.owed;
    connection.calls.thread = ThrGetCurrentId();
  }
  ~ServedCall();
  ServedCall(const ServedCall&) = delete;
  ServedCall& operator=(const ServedCall&) = delete;

 private:
  const ConnectionRef ref_;
  const u32 outer_functions_, outer_served_;
  const ThrId outer_thread_;
};
