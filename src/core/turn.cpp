#include "core/turn.h"

#include <algorithm>
#include <utility>

#include "platform/clocks.h"
#include "platform/threads.h"

using platform::lock_enter;
using platform::lock_leave;
using platform::thread_mark;

namespace {

constexpr i64 kLongestPauseUs = 5000;

}  // namespace

bool Turn::admits(TurnFor purpose) {
  void* const me = thread_mark();
  if (purpose == TurnFor::kLook) return true;
  if (waiter_ == me) forget_left_wait();
  if (purpose == TurnFor::kIfIdle) return waiter_ == nullptr && ender_ == nullptr;
  if (ender_ != nullptr && ender_ != me) return false;
  if (waiter_ == nullptr || waiter_ == me) return true;
  return purpose == TurnFor::kWork && !wait_.serves;
}

// Gives the turn back until it is worth while to try again.
void Turn::await_change() UNCHECKED_LOCKING {
  const u32 seen = changes_;
  lock_leave(&work_);
  changes_.wait(seen);
  lock_enter(&work_);
}

void Turn::note_change() {
  ++changes_;
  if (awaited_ != 0) changes_.notify_all();
}

void Turn::take(TurnFor purpose) UNCHECKED_LOCKING {
  ++awaited_;
  lock_enter(&work_);
  change_to(purpose);
  --awaited_;
}

void Turn::change_to(TurnFor purpose) {
  if (purpose == TurnFor::kEnding) return begin_ending();
  ++awaited_;
  while (!admits(purpose)) await_change();
  --awaited_;
}

// Looks again and again, as it must tell a partner that takes nothing from one that is slow, and
// may wait in vain for a thread that has left its wait by longjmp, or that is stopped.
void Turn::begin_ending() UNCHECKED_LOCKING {
  void* const me = thread_mark();
  ++awaited_;
  while (ender_ != nullptr && ender_ != me) await_change();
  ender_ = me;
  Patience patience(kPatienceMs);
  u32 last_broken_off = changes_ - 1;
  for (i64 pause_us = 20; waiter_ != nullptr && waiter_ != me; pause_us *= 2) {
    const bool is_left_alone = wait_.answers && !is_broken_off_;
    const i64 unsent = wait_.kind != nullptr && wait_.kind->count_unsent != nullptr
                           ? wait_.kind->count_unsent(wait_.argument)
                           : 0;
    const bool is_over = patience.is_over(i64{changes_} << 32 | unsent);
    if (is_over && !is_left_alone) break;
    if (last_broken_off != changes_ && (is_over || !is_left_alone)) {
      last_broken_off = changes_;
      break_off();
      patience = Patience(kPatienceMs);
    }
    lock_leave(&work_);
    platform::sleep_us(std::min(pause_us, kLongestPauseUs));
    lock_enter(&work_);
  }
  --awaited_;
}

void Turn::stop_ending() UNCHECKED_LOCKING {
  ender_ = nullptr;
  is_broken_off_ = false;
  lock_leave(&work_);
  note_change();
}

bool Turn::let_end() UNCHECKED_LOCKING {
  if (!std::exchange(is_broken_off_, false)) return false;
  change_to(TurnFor::kWork);
  return true;
}

void Turn::break_off() {
  is_broken_off_ = true;
  if (wait_.kind != nullptr) wait_.kind->break_off(wait_.argument);
}

// The wait is noted first, or a signal that strikes in between would find another thread's.
Wait Turn::begin_wait(Wait wait) UNCHECKED_LOCKING {
  wait.thread = thread_mark();
  wait.frame = __builtin_frame_address(0);
  const Wait outer = std::exchange(wait_, wait);
  waiter_ = wait.thread;
  lock_leave(&work_);
  return outer;
}

void Turn::end_wait(const Wait& outer) UNCHECKED_LOCKING {
  lock_enter(&work_);
  wait_ = outer;
  waiter_ = outer.thread;
  note_change();
}

bool Turn::forget_left_wait() {
  if (waiter_ != thread_mark() || !platform::has_left_frame(wait_.frame)) return false;
  wait_ = {};
  waiter_ = nullptr;
  note_change();
  return true;
}

bool Turn::is_in_transport() {
  if (waiter_ == nullptr || wait_.kind == nullptr || forget_left_wait()) return false;
  if (waiter_ == thread_mark()) break_off();
  return true;
}
