// section.h
// A recursive lock as plain data. Zeroed storage is an open lock, so it needs no set-up and can
// guard static data from the first moment on.
//
// Taking and leaving an uncontended lock is on the road of every call into the library; both are
// inline and cost one atomic step each, or none as long as the process has a single thread.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>

#include "platform/types.h"

#if defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#define SECTION_NOTE(call) call
#else
#define SECTION_NOTE(call)
#endif

namespace platform {

struct Section {
  i32 state;  // SectionState
  i32 depth;  // entries of the owner beyond its first
  void* owner;
};

enum SectionState : i32 { kSectionOpen = 0, kSectionTaken = 1, kSectionAwaited = 2 };

// The slow side: a thread waits and takes the section, and the owner's call that lets one go on.
void section_wait(Section* section);
void section_wake(Section* section);

// An address that no other living thread has.
inline void* thread_mark() { return __builtin_thread_pointer(); }

// False when another thread is inside.
inline bool section_try_enter(Section* section) {
  // Only the owner itself can find its own mark here, so a relaxed look is enough.
  const std::atomic_ref<void*> owner(section->owner);
  if (owner.load(std::memory_order_relaxed) == thread_mark()) {
    ++section->depth;
    return true;
  }
  SECTION_NOTE(__tsan_mutex_pre_lock(section, __tsan_mutex_try_lock));
  const std::atomic_ref<i32> state(section->state);
  i32 open = kSectionOpen;
  if (__libc_single_threaded != 0) {
    state.store(kSectionTaken, std::memory_order_relaxed);
  } else if (!state.compare_exchange_strong(open, kSectionTaken, std::memory_order_acquire,
                                            std::memory_order_relaxed)) {
    SECTION_NOTE(
        __tsan_mutex_post_lock(section, __tsan_mutex_try_lock | __tsan_mutex_try_lock_failed, 0));
    return false;
  }
  SECTION_NOTE(__tsan_mutex_post_lock(section, __tsan_mutex_try_lock, 0));
  owner.store(thread_mark(), std::memory_order_relaxed);
  return true;
}

inline void section_enter(Section* section) {
  if (section_try_enter(section)) [[likely]]
    return;
  SECTION_NOTE(__tsan_mutex_pre_lock(section, 0));
  section_wait(section);
  SECTION_NOTE(__tsan_mutex_post_lock(section, 0, 0));
}

inline void section_leave(Section* section) {
  if (section->depth > 0) {
    --section->depth;
    return;
  }
  std::atomic_ref<void*>(section->owner).store(nullptr, std::memory_order_relaxed);
  SECTION_NOTE(__tsan_mutex_pre_unlock(section, 0));
  const std::atomic_ref<i32> state(section->state);
  if (__libc_single_threaded != 0) {
    state.store(kSectionOpen, std::memory_order_relaxed);
  } else if (state.exchange(kSectionOpen, std::memory_order_release) == kSectionAwaited) {
    section_wake(section);
  }
  SECTION_NOTE(__tsan_mutex_post_unlock(section, 0));
}

// For storage that may hold anything, and before it is used for something else.
inline void section_init(Section* section) { *section = {}; }
inline void section_delete([[maybe_unused]] Section* section) {
  SECTION_NOTE(__tsan_mutex_destroy(section, 0));
}

class [[nodiscard]] SectionGuard {
 public:
  explicit SectionGuard(Section& section) : section_(section) { section_enter(&section_); }
  ~SectionGuard() { section_leave(&section_); }
  SectionGuard(const SectionGuard&) = delete;
  SectionGuard& operator=(const SectionGuard&) = delete;

 private:
  Section& section_;
};

}  // namespace platform

#undef SECTION_NOTE
