#include "core/turn.h"

#include <algorithm>
#include <utility>

#include "platform/clocks.h"
#include "platform/programs.h"
#include "platform/threads.h"

using platform::lock_enter;
using platform::lock_leave;
using platform::thread_mark;

namespace {

constexpr i64 kLongestPauseUs = 5000;
constexpr i64 kClaimNs = 2'000'000'000;
// With a partner who goes on, but never comes to an end; and with an answer that leaves through
// code of the program, which tells nobody how far it is.
constexpr i32 kLongPatienceMs = 30'000;

struct Awaited {
  explicit Awaited(std::atomic<u32>& count) : count_(count) { ++count_; }
  ~Awaited() { --count_; }
  std::atomic<u32>& count_;
};

}  // namespace

bool Turn::has_other_ender() const {
  const void* const ender = ender_;
  return ender != nullptr && ender != thread_mark() &&
         platform::monotonic_ns() - claimed_at_ < kClaimNs;
}

bool Turn::admits(TurnFor purpose) {
  void* const me = thread_mark();
  if (purpose == TurnFor::kLook) return true;
  const bool is_own_wait = waiter_ == me && !is_of_parent();
  if (is_own_wait) forget_left_wait();
  if (has_other_ender()) return false;
  if (waiter_ == nullptr) return true;
  if (purpose == TurnFor::kIfIdle) return false;
  if (is_own_wait) return true;
  if (purpose == TurnFor::kIfSpare) return wait_.is_for_caller && !is_of_parent();
  return purpose == TurnFor::kWork && !wait_.serves;
}

// In the child of a fork: the wait is that of a thread of its parent, whom it must not disturb.
bool Turn::is_of_parent() const {
  return wait_.process != platform::process_mark() && waiter_ != platform::forked_thread();
}

// Others may have the turn while this thread pauses.
template <class Pause>
void Turn::let_others(Pause pause) UNCHECKED_LOCKING {
  const Awaited awaited(awaited_);
  lock_leave(&work_);
  pause();
  lock_enter(&work_);
}

// Until it is worth while to try again. A claim may lapse without a word.
void Turn::await_change() {
  const u32 seen = changes_;
  if (!has_other_ender()) return let_others([&] { changes_.wait(seen); });
  const Awaited held_up(held_up_);
  let_others([] { platform::sleep_us(kLongestPauseUs / 5); });
}

void Turn::note_change() {
  ++changes_;
  if (awaited_ != 0) changes_.notify_all();
}

void Turn::take(TurnFor purpose) UNCHECKED_LOCKING {
  const Awaited awaited(awaited_);
  lock_enter(&work_);
  change_to(purpose);
}

void Turn::change_to(TurnFor purpose) {
  if (purpose == TurnFor::kEnding) return begin_ending();
  while (!admits(purpose)) await_change();
}

// Looks again and again, as it must tell a partner that takes nothing from one that is slow, and
// may wait in vain for a thread that has left its wait by longjmp, or that is stopped.
void Turn::begin_ending() {
  void* const me = thread_mark();
  if (is_broken_off_ && ender_ == me) return;  // from the code that breaks the wait off
  const bool ends_already = ender_ == me;
  Silence silence;
  u32 last_broken_off = 0;
  for (i64 pause_us = 20;; pause_us = std::min(2 * pause_us, kLongestPauseUs)) {
    while (has_other_ender()) await_change();
    ender_ = me;
    claimed_at_ = platform::monotonic_ns();
    if (!ends_already) ends_since_ = claimed_at_;
    if (waiter_ == nullptr || waiter_ == me || given_up_at_ == changes_ || is_of_parent()) return;

    const WaitKind* const kind = wait_.kind;
    const bool is_blind = kind == nullptr || kind->runs_program();
    const i64 unsent = is_blind ? 0 : kind->count_unsent(wait_.argument);
    const i32 silent_ms = silence.ms_at(i64{changes_} << 32 | unsent);
    if (wait_.answers && !is_broken_off_) {
      if (silent_ms >= (is_blind ? kLongPatienceMs : kPatienceMs)) is_broken_off_ = true;
    } else if (last_broken_off != changes_) {
      last_broken_off = changes_;
      break_off_others();
      silence = {};
    } else if (silent_ms >= kPatienceMs) {
      given_up_at_ = changes_;
    }
    let_others([=] { platform::sleep_us(pause_us); });
  }
}

bool Turn::may_go_on_ending() {
  if (!is_for_ending()) return true;
  claimed_at_ = platform::monotonic_ns();
  const i32 most_ms = held_up_ != 0 ? kPatienceMs : kLongPatienceMs;
  return claimed_at_ - ends_since_ < i64{most_ms} * 1'000'000;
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

// The program's code may wait for the thread that it breaks off.
void Turn::break_off_others() {
  if (wait_.kind == nullptr || !wait_.kind->runs_program()) return break_off();
  is_broken_off_ = true;
  let_others([wait = wait_] { wait.kind->break_off(wait.argument); });
}

// The wait is noted first, or a signal that strikes in between would find another thread's.
Wait Turn::begin_wait(Wait wait) UNCHECKED_LOCKING {
  wait.thread = thread_mark();
  wait.process = platform::process_mark();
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
  if (wait_.kind != nullptr) {
    const bool may_be_within = wait_.frame >= __builtin_frame_address(0);
    if (wait_.kind->runs_program() && may_be_within) return false;
    if (!wait_.kind->runs_program()) wait_.kind->forget(wait_.argument);
  }
  wait_ = {};
  waiter_ = nullptr;
  note_change();
  return true;
}

bool Turn::is_in_transport() {
  if (waiter_ == nullptr) return false;
  if (is_of_parent()) return true;
  if (wait_.kind == nullptr || forget_left_wait()) return false;
  if (waiter_ == thread_mark()) break_off();
  return true;
}
