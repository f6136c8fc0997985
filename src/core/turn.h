// turn.h
// Whose turn it is on a connection. Any thread may use one, but only one at a time works on it,
// from its first look at the block until its function of the interface returns. What is nested in
// that keeps the turn. Others have theirs meanwhile
//   - while code of the program runs: a function, a handler or a callback (OthersTurn);
//   - while the thread waits in the transport (transport_wait.h). Whom it admits then, TurnFor
//     says. What its own thread does there, in a signal's handler or a channel, is admitted.
// So whoever ends a connection, or asks about it, waits for the leisure of no program or partner.
//
// Connections are addressed by their handles: see HeldTurn in connection_table.h.
#pragma once

#include <utility>

#include "platform/clocks.h"
#include "platform/lock.h"

enum class TurnFor : u8 {
  kNothing,  // the function works on another connection, or only names this one
  kLook,     // only reads the block: also during any wait
  kWork,     // also during a wait, unless that thread reads or answers a partner's call
  kInput,    // may read: waits for the end of any wait
  kEnding,   // breaks any wait off, and with it maybe the connection. It has the next turn
  kIfIdle,   // never waits: gets the turn only if nobody has it or waits in the transport
  kIfSpare,  // the same, but also amid a wait of this thread's, or of a server for its next caller
};

// How long a partner may be silent when somebody wants to end the connection: an end that waits for
// that returns within three seconds.
constexpr i32 kPatienceMs = 2800;
// How long a caller may still come when somebody has closed all connections.
constexpr i32 kLastCallerMs = 100;

// How long nothing has moved. It begins anew with each new mark of what has.
class Silence {
 public:
  i32 ms_at(i64 mark) {
    if (std::exchange(mark_, mark) != mark) start_ = platform::monotonic_ns();
    return ms();
  }
  i32 ms() const { return static_cast<i32>((platform::monotonic_ns() - start_) / 1'000'000); }

 private:
  i64 start_ = platform::monotonic_ns();
  i64 mark_ = -1;
};

// What others can do about a wait in the transport.
struct WaitKind {
  void (*break_off)(i32 argument);    // from any thread
  i64 (*count_unsent)(i32 argument);  // bytes that the partner has yet to take
  void (*forget)(i32 argument);       // its thread has left it by longjmp
  // Without the last two: it runs in code of the program, which may call the library from there.
  bool runs_program() const { return forget == nullptr; }
};

struct Wait {
  const WaitKind* kind;  // null: a short one outside the transport
  i32 argument;
  bool serves;         // reads or answers a partner's call
  bool answers;        // an answer is leaving, and may go on as long as the partner takes it
  bool is_for_caller;  // of a server between its calls
  void* thread;        // the rest is filled in by begin_wait
  u32 process;
  const void* frame;  // of the function that waits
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
    if (!platform::lock_try_enter(&work_)) {
      if (purpose != TurnFor::kIfSpare || waiter_ == nullptr) return false;
      platform::lock_enter(&work_);  // whoever has it amid the wait of another soon leaves
    }
    if (purpose == TurnFor::kEnding) {
      begin_ending();
    } else if ((waiter_ != nullptr || ender_ != nullptr) && !admits(purpose)) {
      platform::lock_leave(&work_);
      return false;
    }
    return true;
  }
  void take(TurnFor purpose);  // not kIfIdle, not kIfSpare
  void give_back() UNCHECKED_LOCKING {
    if (is_for_ending()) [[unlikely]]
      return stop_ending();
    platform::lock_leave(&work_);
  }

  void change_to(TurnFor purpose);  // for who has it. Others may have theirs before he has it again
  bool is_for_ending() const { return ender_ == platform::thread_mark(); }
  // For who ends it, while he waits for the partner. False: he has done so long enough, which is
  // less if that holds others up.
  bool may_go_on_ending();
  // Behind a wait: lets whoever has broken it off end the connection. Whether there was somebody.
  bool let_end();

  // ---- Waits in the transport ------------------------------------------------------------------
  // Between the two, others have their turns. Answers the outer wait, amid which a signal has
  // struck, or one of zeros.
  Wait begin_wait(Wait wait);
  void end_wait(const Wait& outer);

  bool is_awaiting_input() const { return waiter_ != nullptr; }
  bool is_awaiting_input_here() const { return waiter_ == platform::thread_mark(); }
  bool is_serving_in_wait() const { return wait_.serves; }
  bool is_answering_in_wait() const { return wait_.answers; }
  // Whether the transport is still in use below: by a thread that has not left it in time, or by
  // this one, amid whose wait a signal has struck. That wait is broken off then.
  bool is_in_transport();
  // Whether this thread has left its wait by longjmp, and has forgotten it now.
  bool forget_left_wait();

  // Whether the block may be given to a new connection of this thread's.
  bool is_free() const {
    return (is_mine() || platform::lock_is_open(&work_)) && waiter_ == nullptr && awaited_ == 0;
  }

 private:
  bool admits(TurnFor purpose);
  bool is_of_parent() const;
  bool has_other_ender() const;
  template <class Pause>
  void let_others(Pause pause);
  void begin_ending();
  void await_change();
  void note_change();
  void break_off();
  void break_off_others();
  void stop_ending();

  platform::Lock work_ = {};
  // The thread that waits in the transport, and the one that ends the connection or waits for his
  // turn to do so. Both change under work_.
  std::atomic<void*> waiter_ = nullptr;
  std::atomic<void*> ender_ = nullptr;
  std::atomic<i64> claimed_at_ = 0;  // by ender_, who may have left by longjmp since
  i64 ends_since_ = 0;               // ender_, with the turn
  std::atomic<u32> awaited_ = 0;     // the turn itself, by so many threads
  std::atomic<u32> held_up_ = 0;     // so many of them, by ender_
  std::atomic<u32> changes_ = 1;     // of the two threads, for those who wait for one
  bool is_broken_off_ = false;       // the last wait, by ender_, who has not had his turn yet
  u32 given_up_at_ = 0;              // as changes_, when ender_ did not wait any longer for its end
  Wait wait_ = {};
};
