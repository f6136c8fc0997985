// turn.h
// Whose turn it is on a connection. Any thread may use one, but only one at a time works on it,
// from its first look at the block until its function of the interface returns. What is nested in
// that keeps the turn. Others have theirs meanwhile
//   - while code of the program runs: a function, a handler or a callback (OthersTurn);
//   - while the thread waits in the transport, unless it serves a partner's call (TransportWait).
//     The input is still its own. So whoever would read too waits for the end of that, and whoever
//     ends the connection ends it first. All else is decided by the state of the connection.
// So the longest function of a program doesn't hold up a close, nor a silent partner; but a caller
// does that sends its values slowly, or doesn't read its answer.
//
// Connections are addressed by their handles: see HeldTurn in connection_table.h.
#pragma once

#include "platform/lock.h"

enum class TurnFor : u8 {
  kNothing,  // the function works on another connection, or only names this one
  kWork,
  kInput,   // may read: also waits until no other thread waits in the transport
  kEnding,  // ends that wait, and with it maybe the connection
  kLook,    // never waits: gets the turn only if nobody has it or waits in the transport
};

// Lies in the control block. It is no part of the connection's state: whoever waits for it still
// gets it when the connection has ended, and until he gives it back no other one gets the block.
class Turn {
 public:
  Turn() = default;
  Turn(const Turn&) {}
  Turn& operator=(const Turn&) { return *this; }

  bool is_mine() const { return platform::lock_is_own(&work_); }
  bool take_at_once(TurnFor purpose) UNCHECKED_LOCKING {
    if (!platform::lock_try_enter(&work_)) return false;
    if (purpose == TurnFor::kWork || !is_awaiting_input_) return true;
    platform::lock_leave(&work_);
    return false;
  }
  void take(TurnFor purpose);  // not kLook
  void end_wait_of_others();   // keeps the turn
  void give_back() UNCHECKED_LOCKING { platform::lock_leave(&work_); }

  // Between them, nobody but this thread reads. interrupt(argument) ends the wait from any thread;
  // null: it is short.
  using Interrupt = void (*)(i32 argument);
  void begin_wait(Interrupt interrupt, i32 argument);
  void end_wait();
  // Whether somebody has come to end the connection during the last wait, and now waits for that.
  bool is_interrupted() const { return is_interrupted_; }
  bool is_awaiting_input() const { return is_awaiting_input_; }

  // Whether the block may be given to a new connection of this thread's.
  bool is_free() const {
    return (is_mine() || platform::lock_is_open(&work_)) && !is_awaiting_input_ && awaited_ == 0;
  }

 private:
  platform::Lock work_ = {};
  platform::Lock input_ = {};                    // held by who waits in the transport
  std::atomic<bool> is_awaiting_input_ = false;  // that there is one; changes under work_
  std::atomic<u32> awaited_ = 0;                 // the turn itself, by so many threads
  bool is_interrupted_ = false;
  Interrupt interrupt_ = nullptr;
  i32 argument_ = 0;
};
