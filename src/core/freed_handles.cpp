#include "core/freed_handles.h"

#include <algorithm>
#include <span>

#include "platform/lock.h"

namespace {

using platform::LockGuard;

struct RestingHandle {
  ConnectionRef connection;
  u32 functions;  // at work on its calls, which have not returned
  bool is_left;   // a call is unanswered, and another thread may do so, however late
};

constinit platform::Lock lock = {};
// The first has rested longest. There is room for all handles, as a closed one rests for a moment
// too, and wakes none.
constinit RestingHandle resting[connection_table::kMaxGroups * connection_table::kSlots] GUARDED_BY(
    lock) = {};
constinit u32 count GUARDED_BY(lock) = 0;

std::span<RestingHandle> all_resting() REQUIRES(lock) { return {resting, count}; }

template <class Matches>
void end_rest_of(Matches matches) {
  const LockGuard guard(lock);
  count -= static_cast<u32>(std::ranges::remove_if(all_resting(), matches).size());
}

}  // namespace

void zop_release_block(ZopCntl& connection) {
  const LockGuard guard(lock);
  const OpenCalls& calls = connection.calls;
  resting[count++] = {ConnectionRef::of(connection), calls.functions, calls.owed != 0};
  connection.in_use = false;
}

bool zop_rests(ZOP_HANDLE handle) {
  const LockGuard guard(lock);
  return std::ranges::any_of(
      all_resting(), [=](const RestingHandle& one) { return one.connection.handle == handle; });
}

void zop_end_rest(ZOP_HANDLE handle) {
  end_rest_of([=](const RestingHandle& one) {
    return one.connection.handle == handle && one.functions == 0 && !one.is_left;
  });
}

void zop_end_rest(ConnectionRef connection) {
  end_rest_of(
      [=](const RestingHandle& one) { return one.connection == connection && !one.is_left; });
}

ZOP_HANDLE zop_end_longest_rest(u32 most) {
  const LockGuard guard(lock);
  if (count <= most) return 0;
  const ZOP_HANDLE handle = resting[0].connection.handle;
  std::shift_left(resting, resting + count--, 1);
  return handle;
}

ServedCall::~ServedCall() {
  if (ZopCntl* const connection = ref_.get()) {
    // A new caller, which the function has let in after its answer, began at 0.
    connection->calls.functions = std::min(connection->calls.functions.get(), outer_functions_);
    connection->calls.served = std::min(connection->calls.served.get(), outer_served_);
    return;
  }
  const LockGuard guard(lock);
  for (RestingHandle& one : all_resting()) {
    if (one.connection == ref_) one.functions = outer_functions_;
  }
}
