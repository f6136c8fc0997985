#include "core/freed_handles.h"

#include <array>
#include <atomic>
#include <utility>

#include "core/connection_table.h"
#include "core/thread_block.h"

namespace {

constexpr u32 kMostHandles = connection_table::kMaxGroups << connection_table::kSlotBits;
constinit std::array<std::atomic<bool>, kMostHandles> held_back = {};

struct OwnHandles {
  std::array<ZOP_HANDLE, 100> handles;  // 0: let go
  u32 next;                             // the oldest, which makes way
  bool any;
};
thread_local constinit OwnHandles own = {};

}  // namespace

void zop_hold_back_handle(ZOP_HANDLE handle) {
  if (!zop_get_globals()) return;  // whose end lets go of them
  held_back[std::exchange(own.handles[own.next], handle)] = false;
  held_back[handle] = true;
  own.next = (own.next + 1) % own.handles.size();
  own.any = true;
}

bool zop_is_held_back(ZOP_HANDLE handle) { return held_back[handle]; }

void zop_let_go_of_handle(ZOP_HANDLE handle) {
  for (ZOP_HANDLE& held : own.handles) {
    if (held == handle) held_back[std::exchange(held, 0)] = false;
  }
}

void zop_let_go_of_handles() {
  if (!std::exchange(own.any, false)) return;
  for (ZOP_HANDLE& held : own.handles) held_back[std::exchange(held, 0)] = false;
}
