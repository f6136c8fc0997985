// lock.h
// The library's one kind of lock: recursive, and plain data. Zeroed storage is an open lock, so it
// needs no set-up, is never destroyed, and holds in every state of the process: before the first
// call, and while other threads are still inside at its end.
//
// The rule:
//   - What two threads may touch has a Lock beside it and says GUARDED_BY (thread_safety.h), which
//     `./run locks` checks.
//   - A LockGuard holds it, since a runtime error or a cancelled thread unwinds the stack. No lock
//     is held when a runtime error is raised.
//   - Work that is done once at first use is done under the lock, behind an atomic flag.
//   - The trace's lock is the innermost of the rooms above it: trace under any of their locks, but
//     take none of them in a trace hook.
//   - ThrCSLock, ThrMtxLock (base/named_locks.h) and DpLock (trace/trace.h) are shells over Lock.
//   - To wait for something to happen, use base/events_semaphores_rwlocks.h. Only there does a
//     std::mutex stand, which a condition variable needs.
//
// Entering and leaving keep errno. Only the thread that entered may leave.
//
// Taking and leaving an uncontended lock is on the road of every call into the library; both are
// inline and cost one atomic step each, or none as long as the process has a single thread.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>

#include "platform/thread_safety.h"
#include "platform/types.h"

#if defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#define LOCK_NOTE(call) call
#else
#define LOCK_NOTE(call)
#endif

namespace platform {

struct LOCK_TYPE Lock {
  i32 state;  // LockState
  i32 depth;  // entries of the owner beyond its first
  void* owner;
};

enum LockState : i32 { kLockOpen = 0, kLockTaken = 1, kLockAwaited = 2 };

// The slow side: a thread waits and takes the lock, and the owner's call that lets one go on.
void lock_wait(Lock* lock);
void lock_wake(Lock* lock);

// An address that no other living thread has.
inline void* thread_mark() { return __builtin_thread_pointer(); }

// These three are what taking a lock means, so there is nothing in them to check.
// False when another thread is inside.
inline bool lock_try_enter(Lock* lock) TRY_ACQUIRES(lock) UNCHECKED_LOCKING {
  // Only the owner itself can find its own mark here, so a relaxed look is enough.
  const std::atomic_ref<void*> owner(lock->owner);
  if (owner.load(std::memory_order_relaxed) == thread_mark()) {
    ++lock->depth;
    return true;
  }
  LOCK_NOTE(__tsan_mutex_pre_lock(lock, __tsan_mutex_try_lock));
  const std::atomic_ref<i32> state(lock->state);
  i32 open = kLockOpen;
  if (__libc_single_threaded != 0) {
    state.store(kLockTaken, std::memory_order_relaxed);
  } else if (!state.compare_exchange_strong(open, kLockTaken, std::memory_order_acquire,
                                            std::memory_order_relaxed)) {
    LOCK_NOTE(
        __tsan_mutex_post_lock(lock, __tsan_mutex_try_lock | __tsan_mutex_try_lock_failed, 0));
    return false;
  }
  LOCK_NOTE(__tsan_mutex_post_lock(lock, __tsan_mutex_try_lock, 0));
  owner.store(thread_mark(), std::memory_order_relaxed);
  return true;
}

inline void lock_enter(Lock* lock) ACQUIRES(lock) UNCHECKED_LOCKING {
  if (lock_try_enter(lock)) [[likely]]
    return;
  LOCK_NOTE(__tsan_mutex_pre_lock(lock, 0));
  lock_wait(lock);
  LOCK_NOTE(__tsan_mutex_post_lock(lock, 0, 0));
}

inline void lock_leave(Lock* lock) RELEASES(lock) UNCHECKED_LOCKING {
  if (lock->depth > 0) {
    --lock->depth;
    return;
  }
  std::atomic_ref<void*>(lock->owner).store(nullptr, std::memory_order_relaxed);
  LOCK_NOTE(__tsan_mutex_pre_unlock(lock, 0));
  const std::atomic_ref<i32> state(lock->state);
  if (__libc_single_threaded != 0) {
    state.store(kLockOpen, std::memory_order_relaxed);
  } else if (state.exchange(kLockOpen, std::memory_order_release) == kLockAwaited) {
    lock_wake(lock);
  }
  LOCK_NOTE(__tsan_mutex_post_unlock(lock, 0));
}

// What holds at this moment: whether the calling thread is inside, and whether nobody is.
inline bool lock_is_own(const Lock* lock) {
  return std::atomic_ref(const_cast<Lock*>(lock)->owner).load(std::memory_order_relaxed) ==
         thread_mark();
}
inline bool lock_is_open(const Lock* lock) {
  return std::atomic_ref(const_cast<Lock*>(lock)->state).load(std::memory_order_acquire) ==
         kLockOpen;
}

// For storage that may hold anything, and before it is used for something else.
inline void lock_init(Lock* lock) { *lock = {}; }
inline void lock_delete([[maybe_unused]] Lock* lock) { LOCK_NOTE(__tsan_mutex_destroy(lock, 0)); }

class [[nodiscard]] LOCK_HOLDER LockGuard {
 public:
  explicit LockGuard(Lock& lock) ACQUIRES(lock) : lock_(lock) { lock_enter(&lock_); }
  ~LockGuard() RELEASES() { lock_leave(&lock_); }
  LockGuard(const LockGuard&) = delete;
  LockGuard& operator=(const LockGuard&) = delete;

 private:
  Lock& lock_;
};

}  // namespace platform

#undef LOCK_NOTE
