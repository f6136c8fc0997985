// connection_table.h
// Handles, and the control blocks behind them. A handle is a number, so a stale or invented one can
// always be checked: its upper bits name a group of blocks, its lower five a slot from 1 to 30.
// Groups stay where they are until the library is unloaded, which is why lookups need no lock.
#pragma once

#include <atomic>

#include "core/control_block.h"
#include "core/thread_block.h"

namespace connection_table {

constexpr u32 kSlotBits = 5;
constexpr u32 kSlotMask = (1 << kSlotBits) - 1;
constexpr u32 kSlots = 30;  // of a group
constexpr u32 kMaxGroups = 2000;

extern std::atomic<ZopCntl*> groups[kMaxGroups];  // filled from the start, without gaps
extern std::atomic<bool> owner_check;             // ZOP_OWNER_CHECK is set

}  // namespace connection_table

// ---- Lookups: any thread, any number ---------------------------------------------------------
// The block of a handle, in use or not; null when there is none.
inline ZopCntl* zop_get_cntl_any(ZOP_HANDLE handle) {
  using namespace connection_table;
  const u32 group = handle >> kSlotBits;
  const u32 index = (handle & kSlotMask) - 1;
  if (group >= kMaxGroups || index >= kSlots) return nullptr;
  ZopCntl* blocks = groups[group].load(std::memory_order_acquire);
  return blocks ? blocks + index : nullptr;
}

// The same, and null for a block that is not in use.
inline ZopCntl* zop_get_cntl(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl_any(handle);
  return connection && connection->in_use ? connection : nullptr;
}

inline ZopDriverBlock* zop_get_drvblock(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  return connection ? &connection->driver : nullptr;
}

inline ConnectionRef ConnectionRef::of(const ZopCntl& connection) {
  return {connection.handle, connection.serial};
}
inline ZopCntl* ConnectionRef::get() const {
  ZopCntl* connection = zop_get_cntl(handle);
  return connection && connection->serial == serial ? connection : nullptr;
}

// ---- Who may use a handle --------------------------------------------------------------------
// With ZOP_OWNER_CHECK only the thread that opened it. Otherwise any thread, one at a time, and the
// one that asks becomes the owner.
inline bool zop_may_use(ZopCntl& connection, ThrId thread) {
  if (connection.owner == thread) return true;
  if (connection_table::owner_check.load(std::memory_order_relaxed)) return false;
  connection.owner = thread;
  return true;
}

// Callers rely on: without ZOP_OWNER_CHECK an unknown handle passes too.
bool zop_owner_check(ZOP_HANDLE handle);

// The block when it is in use and the calling thread may use it, else null.
ZopCntl* zop_get_usable_cntl(ZOP_HANDLE handle);
inline bool zop_handle_unusable(ZOP_HANDLE handle) { return !zop_get_usable_cntl(handle); }

// ---- Whose turn (turn.h) ---------------------------------------------------------------------
// Holds the turn on a connection as long as it lives, unless the thread has had it before. There is
// none for a handle that is not in use, nor where ZOP_OWNER_CHECK refuses the thread.
class HeldTurn {
 public:
  explicit HeldTurn(ZOP_HANDLE handle, TurnFor purpose = TurnFor::kWork) {
    ZopCntl* const connection = purpose != TurnFor::kNothing ? zop_get_cntl(handle) : nullptr;
    if (connection != nullptr) take(*connection, purpose);
  }
  ~HeldTurn() {
    if (connection_ != nullptr && connection_->turn.is_mine()) connection_->turn.give_back();
  }
  HeldTurn(const HeldTurn&) = delete;
  HeldTurn& operator=(const HeldTurn&) = delete;

  // With TurnFor::kIfIdle or kIfSpare: another thread is at work on it, or waits there.
  bool is_refused() const { return is_refused_; }
  // Not if this thread has had the turn before.
  bool is_taken_here() const { return connection_ != nullptr; }

 private:
  void take(ZopCntl& connection, TurnFor purpose) {
    if (connection.turn.is_mine()) {
      if (purpose == TurnFor::kEnding) connection.turn.change_to(purpose);
    } else if ((purpose == TurnFor::kEnding || purpose == TurnFor::kIfSpare) &&
               is_strangers(connection)) {
      return;  // or its owner's wait would be broken off
    } else if (connection.turn.take_at_once(purpose)) [[likely]] {
      connection_ = &connection;
    } else {
      wait(connection, purpose);
    }
  }
  void wait(ZopCntl& connection, TurnFor purpose);
  static bool is_strangers(const ZopCntl& connection) {
    return connection_table::owner_check && connection.owner != ThrGetCurrentId();
  }

  ZopCntl* connection_ = nullptr;  // whose block is no other's as long as the turn is held
  bool is_refused_ = false;
};

// Behind a function of the program, which has left the turn to others, for who goes on with the
// connection. Null when that has ended.
ZopCntl* zop_resume_turn(ConnectionRef connection, TurnFor purpose = TurnFor::kInput);

// Around code of the program that runs amid the work on a connection. Afterwards that may be gone.
class OthersTurn {
 public:
  explicit OthersTurn(ZopCntl* connection) {  // null is ignored
    if (connection == nullptr || !connection->turn.is_mine()) return;
    ref_ = ConnectionRef::of(*connection);
    connection->turn.give_back();
  }
  ~OthersTurn() {
    if (ref_.handle != 0) zop_resume_turn(ref_, TurnFor::kWork);
  }
  OthersTurn(const OthersTurn&) = delete;
  OthersTurn& operator=(const OthersTurn&) = delete;

 private:
  ConnectionRef ref_ = {};
};

// ---- Whose failure ---------------------------------------------------------------------------
// What fails next in this thread is that connection's failure.
inline void zop_set_current(ZopThreadGlobals& thread, const ZopCntl& connection) {
  thread.current = ConnectionRef::of(connection);
}
inline void zop_set_current(ZopThreadGlobals& thread, ZOP_HANDLE handle) {
  const ZopCntl* connection = zop_get_cntl(handle);
  thread.current = {handle, connection ? connection->serial.get() : 0};
}

// A failure that nothing has been recorded of is the connection's too, as an exception is. But an
// older code is that of a function without a connection.
inline void zop_name_failed(ConnectionRef connection) {
  ZopThreadGlobals* const thread = thread_block::current;
  if (!thread || thread->last.failed != ConnectionRef{}) return;
  if (thread->has_reason || !thread->last.has_code()) thread->last.failed = connection;
}

// Exported functions that take a connection begin with one, or with an ApiEntry, which has it;
// those that make a connection do so for handle 0. It holds the turn. Whoever can fail with a
// reason ends with zop_with_reason (last_error.h), which ApiEntry and zop_trace_return do by
// themselves. They may be called from a callback amid the work on another connection, which at the
// end is the current one again.
class CurrentConnection {
  // A thread is known before it looks at a block: an unloading then frees none.
  ZopThreadGlobals* const known_ = zop_get_globals();
  const HeldTurn turn_;

 public:
  explicit CurrentConnection(ZOP_HANDLE handle, TurnFor purpose = TurnFor::kWork)
      : turn_(handle, purpose) {
    ZopThreadGlobals* const thread = known_;
    if (!thread) return;
    earlier_ = thread->current;
    had_reason_ = thread->has_reason;
    thread->has_reason = false;
    zop_set_current(*thread, handle);
  }
  ~CurrentConnection() {
    ZopThreadGlobals* const thread = thread_block::current;
    if (!thread) return;
    thread->current = earlier_;
    thread->has_reason |= had_reason_;
  }
  CurrentConnection(const CurrentConnection&) = delete;
  CurrentConnection& operator=(const CurrentConnection&) = delete;

  bool is_refused() const { return turn_.is_refused(); }  // as HeldTurn
  bool is_outermost() const { return turn_.is_taken_here(); }

 private:
  ConnectionRef earlier_ = {};
  bool had_reason_ = false;
};

// ---- The table -------------------------------------------------------------------------------
// Reads ZOP_OWNER_CHECK and makes the calling thread's block, once. The first open_new does it too.
void zop_handle_table_init();
bool zop_handle_table_ready();

// A fresh block that belongs to the calling thread; 0 with the error recorded when there is none.
// ox_zopfree (connection_lifecycle.h) gives it back.
ZOP_HANDLE open_new();

// At unload: all handles become invalid, and the next open starts anew. Open connections are not
// closed, but their secrets are wiped. Unless the unload is alone (platform/notices.h), other
// threads may still be working, and the table stays as it is.
void zop_free_handle_table(bool alone);

// Gives back the calling thread's oversized conversion buffers.
void zop_handle_table_reset();

// The state of the table as a record. Both answer its size. Saving also closes the thread's trace
// files. Groups never go away, so restoring only moves the search for a free handle back.
struct ZopHandleTableState {
  u64 groups;
  u64 slots;
  u64 cursor;
  u64 groups_in_use;
  u64 reserved[4];
};
u32 zop_handle_table_save(ZopHandleTableState* state);
u32 zop_handle_table_restore(const ZopHandleTableState* state);

// ---- Walks: without a lock, and with the groups that are added meanwhile ------------------------
// All blocks, in use or not.
template <class Visit>
void zop_for_each_block(Visit visit) {
  using namespace connection_table;
  for (const std::atomic<ZopCntl*>& group : groups) {
    ZopCntl* const blocks = group.load(std::memory_order_acquire);
    if (!blocks) break;
    for (u32 index = 0; index < kSlots; ++index) visit(blocks[index]);
  }
}

// Calls visit(handle, block) for each block in use until it answers true; then that handle, else 0.
// Of a block that may be another thread's, only the SharedValue fields can be looked at.
template <class Visit>
ZOP_HANDLE zop_find_connection(Visit visit) {
  using namespace connection_table;
  for (u32 group = 0; group < kMaxGroups; ++group) {
    ZopCntl* blocks = groups[group].load(std::memory_order_acquire);
    if (!blocks) break;
    for (u32 index = 0; index < kSlots; ++index) {
      const ZOP_HANDLE handle = group << kSlotBits | (index + 1);
      if (blocks[index].in_use && visit(handle, blocks[index])) return handle;
    }
  }
  return 0;
}
template <class Visit>
void zop_for_each_connection(Visit visit) {
  zop_find_connection([&](ZOP_HANDLE handle, ZopCntl& connection) {
    visit(handle, connection);
    return false;
  });
}

enum ConnectionStatus : u32 {
  kStatusInUse = 0x1,
  kStatusOpened = 0x10,
  kStatusAccepted = 0x20,
  kStatusReading = 0x40,
  kStatusWriting = 0x80,
  kStatusAllocated = 0x100,  // the same as in use
  kStatusSpooled = 0x200,
  kStatusBroken = 0x400,
};
using ConnectionVisitor = i32 (*)(ZOP_HANDLE handle, ZopCntl* connection, void* first,
                                  void* second);

// Visits the connections (of that group, unless it is null) that have one of the ConnectionStatus
// bits in select and none of those in exclude. The first answer that is not 0 ends the walk.
i32 zop_iterate_handles(const u32* group_key, u32 select, u32 exclude, ConnectionVisitor visit,
                        void* first, void* second);

// ---- What hangs on a connection --------------------------------------------------------------
// The program's handlers and context. All answer ZOP_INVALID_HANDLE for a null block.
// ZOP_INVALID_PARAMETER: something is attached already, or a place for an answer is null.
// ZOP_FAILURE: nothing is attached.
ZOP_RC zop_attach_context(ZopCntl* connection, ZOP_ON_HANDLE on_close, ZOP_ON_HANDLE on_free,
                          void* context);
ZOP_RC zop_get_attached_context(const ZopCntl* connection, void** context);
ZOP_RC zop_detach_context(ZopCntl* connection, ZOP_ON_HANDLE* on_close, ZOP_ON_HANDLE* on_free,
                          void** context);

// The library's own handler for the free, which runs last. A null argument removes it.
ZOP_RC zop_set_free_callback(ZopCntl* connection, void* argument, ZOP_ON_HANDLE callback);

// The connection's scratch buffer with at least size bytes, good until the next call or the close.
// Null for size 0, for a handle that is not in use, and when it cannot grow.
u8* zop_get_cntl_buffer(ZOP_HANDLE handle, u32 size);
