#include "core/freed_handles.h"

#include <algorithm>
#include <span>

#include "platform/lock.h"

namespace {

using platform::LockGuard;

struct RestingHandle {
  ConnectionRef connection;
  u32 functions;           // at work on its calls, which have not returned
  bool is_left;            // to another thread, which may still answer its last call, however late
  bool is_closed = false;  // so that it rests for that thread alone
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
  for (RestingHandle& one : all_resting()) one.is_closed |= matches(one);
  const auto has_ended = [](const RestingHandle& one) { return one.is_closed && !one.is_left; };
  count -= static_cast<u32>(std::ranges::remove_if(all_resting(), has_ended).size());
}

}  // namespace

void zop_release_block(ZopCntl& connection) {
  const LockGuard guard(lock);
  const OpenCalls& calls = connection.calls;
  const bool is_left = calls.owed != 0 && calls.functions == 0;
  resting[count++] = {ConnectionRef::of(connection), calls.functions, is_left};
  connection.in_use = false;
}

bool zop_rests(ZOP_HANDLE handle) {
  const LockGuard guard(lock);
  return std::ranges::any_of(
      all_resting(), [=](const RestingHandle& one) { return one.connection.handle == handle; });
}

void zop_end_rest(ZOP_HANDLE handle) {
  end_rest_of([=](const RestingHandle& one) {
    return one.connection.handle == handle && one.functions == 0;
  });
}

void zop_end_rest(ConnectionRef connection) {
  end_rest_of([=](const RestingHandle& one) { return one.connection == connection; });
}

ZOP_HANDLE zop_end_longest_rest(u32 most) {
  const LockGuard guard(lock);
  // Those that late answers keep must not push out one that the program has still to close.
  for (const bool is_closed : {true, false}) {
    const auto is_such = [=](const RestingHandle& one) { return one.is_closed == is_closed; };
    if (std::ranges::count_if(all_resting(), is_such) <= most) continue;
    RestingHandle* const longest = &*std::ranges::find_if(all_resting(), is_such);
    const ZOP_HANDLE handle = longest->connection.handle;
    std::shift_left(longest, resting + count--, 1);
    return handle;
  }
  return 0;
}

ServedCall::~ServedCall() {
  if (ZopCntl* const connection = ref_.get()) {
    // A new caller, which the function has let in after its answer, began at 0.
    connection->calls.functions = std::min(connection->calls.functions.get(), outer_functions_);
    connection->calls.served = std::min(connection->calls.served.get(), outer_served_);
    connection->calls.thread = outer_thread_;
    return;
  }
  const LockGuard guard(lock);
  for (RestingHandle& one : all_resting()) {
    if (one.connection == ref_) one.functions = outer_functions_;
  }
}
