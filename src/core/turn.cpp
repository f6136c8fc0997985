#include "core/turn.h"

using platform::lock_enter;
using platform::lock_leave;

void Turn::take(TurnFor purpose) UNCHECKED_LOCKING {
  ++awaited_;
  for (;;) {
    lock_enter(&work_);
    if (purpose == TurnFor::kWork || !is_anyone_waiting()) break;
    if (purpose == TurnFor::kEnding) {
      if (interrupt_ == nullptr) break;
      interrupt_(argument_);
    }
    lock_leave(&work_);
    lock_enter(&input_);
    lock_leave(&input_);
  }
  --awaited_;
}

void Turn::end_wait_of_others() {
  if (!is_anyone_waiting()) return;
  ++awaited_;
  give_back();
  take(TurnFor::kEnding);
  --awaited_;
}

bool Turn::begin_wait(Interrupt interrupt, i32 argument) UNCHECKED_LOCKING {
  if (!platform::lock_try_enter(&input_)) return false;
  interrupt_ = interrupt;
  argument_ = argument;
  lock_leave(&work_);
  return true;
}

void Turn::end_wait() UNCHECKED_LOCKING {
  lock_enter(&work_);
  lock_leave(&input_);
}
