#include "core/turn.h"

using platform::lock_enter;
using platform::lock_leave;

void Turn::take(TurnFor purpose) UNCHECKED_LOCKING {
  ++awaited_;
  for (;;) {
    lock_enter(&work_);
    // A channel of the program's may close its connection from within its own wait.
    if (purpose == TurnFor::kWork || !is_awaiting_input_ || platform::lock_is_own(&input_)) break;
    if (purpose == TurnFor::kEnding) {
      is_interrupted_ = true;
      if (interrupt_ != nullptr) interrupt_(argument_);
    }
    lock_leave(&work_);
    lock_enter(&input_);
    lock_leave(&input_);
  }
  --awaited_;
}

void Turn::end_wait_of_others() {
  if (!is_awaiting_input_) return;
  ++awaited_;
  give_back();
  take(TurnFor::kEnding);
  --awaited_;
}

void Turn::begin_wait(Interrupt interrupt, i32 argument) UNCHECKED_LOCKING {
  interrupt_ = interrupt;
  argument_ = argument;
  is_interrupted_ = false;
  is_awaiting_input_ = true;
  lock_leave(&work_);
  lock_enter(&input_);
}

void Turn::end_wait() UNCHECKED_LOCKING {
  lock_enter(&work_);
  is_awaiting_input_ = false;
  lock_leave(&input_);
}
