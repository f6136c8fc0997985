// close_and_shutdown.h
// The end of a handle, or of one direction of its stream.
#pragma once

#include <utility>

#include "network/network_records.h"

// Closes the handle with all it holds: its buffered extension, a connection accepted on it and not
// yet collected, sockets on their way from another process. The number is free again at once. The
// handle is gone even when closing the socket fails; *rec becomes null only on success.
// Where another thread reads, writes or waits on the handle (HandleInUse), the connection is broken
// off; that call fails, and frees the number as it returns. A socket that another process has, too,
// stays whole: there the call ends when something comes, which it leaves to that process, or with
// its time.
i32 NiICloseHandle(NiHdlRec** rec);
i32 NiCloseHandle(NiHandle hdl);
i32 NiCloseHandleKP(NiHandle hdl);  // the same

// direction 0 ends reading, 1 writing, 2 both. The handle stays open; reads of its socket then
// answer NIECONN_BROKEN, whatever has come.
i32 NiIShutdownHandle(NiHdlRec* rec, i32 direction);
i32 NiShutdownHandle(NiHandle hdl, i32 direction);

namespace network {

// Whether another process may have the handle's socket, too: after a fork or a hand-over.
bool is_shared(const NiHdlRec* rec);

// Breaks off what other threads do on the handle, which stays open. The connection ends, also for
// other processes that have it.
void break_off_calls(NiHandle hdl);
// A thread has left its call on the handle by longjmp, and no other one works there: closing the
// handle no longer waits for that call.
void forget_left_call(NiHandle hdl);

// valid_record for a call that may wait for the partner. While this lives, record, packets and
// socket stay those of its connection: a call that woke up in the next one's would send it the
// memory behind its buffer.
class HandleInUse {
 public:
  HandleInUse(const VEM_UC* caller, NiHandle hdl);
  ~HandleInUse();
  HandleInUse(const HandleInUse&) = delete;
  HandleInUse& operator=(const HandleInUse&) = delete;

  NiHdlRec* rec;  // null: no valid handle
};

// Closes a handle at the end unless it was given away.
class HeldHandle {
 public:
  explicit HeldHandle(NiHdlRec* owned = nullptr) : rec(owned) {}
  ~HeldHandle() {
    if (rec != nullptr) NiICloseHandle(&rec);
  }
  HeldHandle(const HeldHandle&) = delete;
  HeldHandle& operator=(const HeldHandle&) = delete;
  NiHdlRec* release() { return std::exchange(rec, nullptr); }

  NiHdlRec* rec;
};

}  // namespace network
