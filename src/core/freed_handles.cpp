#include "core/freed_handles.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "core/thread_block.h"

namespace {

constexpr u32 kMostHandles = connection_table::kMaxGroups << connection_table::kSlotBits;
constinit std::array<std::atomic<bool>, kMostHandles> held_back = {};

struct HeldHandle {
  ZOP_HANDLE handle;  // 0: none
  u32 functions;      // of its connection, which have not returned
};
struct OwnHandles {
  std::array<HeldHandle, 100> handles;
  u32 next;  // makes way when there is no room
  bool any;
};
thread_local constinit OwnHandles own = {};

void let_go(HeldHandle& held) { held_back[std::exchange(held, {}).handle] = false; }

HeldHandle& make_room() {
  const auto free = std::ranges::find(own.handles, 0u, &HeldHandle::handle);
  if (free != own.handles.end()) return *free;
  HeldHandle& oldest = own.handles[own.next];
  own.next = (own.next + 1) % own.handles.size();
  let_go(oldest);
  return oldest;
}

}  // namespace

void zop_hold_back_handle(const ZopCntl& connection) {
  if (!zop_get_globals()) return;  // whose end lets go of them
  make_room() = {connection.handle, connection.calls.functions};
  held_back[connection.handle] = true;
  own.any = true;
}

bool zop_is_held_back(ZOP_HANDLE handle) { return held_back[handle]; }

void zop_let_go_of_handle(ZOP_HANDLE handle) {
  for (HeldHandle& held : own.handles) {
    if (held.handle == handle && held.functions == 0) let_go(held);
  }
}

void zop_let_go_of_handles() {
  if (!std::exchange(own.any, false)) return;
  for (HeldHandle& held : own.handles) {
    if (held.functions == 0) let_go(held);
    own.any |= held.handle != 0;
  }
}

void zop_let_go_at_thread_end() { std::ranges::for_each(own.handles, let_go); }

ServedCall::~ServedCall() {
  if (ZopCntl* const connection = ref_.get()) {
    // A new caller, which the function has let in after its answer, began at 0.
    connection->calls.functions = std::min(connection->calls.functions, outer_functions_);
    return;
  }
  for (HeldHandle& held : own.handles) {
    if (held.handle == ref_.handle) held.functions = outer_functions_;
  }
}
