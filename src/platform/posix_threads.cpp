#include <limits.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <new>

#include "platform/end_process.h"
#include "platform/lock.h"
#include "platform/notices.h"
#include "platform/threads.h"

namespace platform {

void lock_wait(Lock* lock) {
  const int error = errno;
  const std::atomic_ref<i32> state(lock->state);
  while (state.exchange(kLockAwaited, std::memory_order_acquire) != kLockOpen) {
    state.wait(kLockAwaited, std::memory_order_relaxed);
  }
  std::atomic_ref<void*>(lock->owner).store(thread_mark(), std::memory_order_relaxed);
  errno = error;
}

void lock_wake(Lock* lock) {
  const int error = errno;
  std::atomic_ref<i32>(lock->state).notify_one();
  errno = error;
}

u32 thread_number() { return static_cast<u32>(gettid()); }
bool is_main_thread() { return gettid() == getpid(); }

struct Thread {
  ThreadRoutine routine;
  void* argument;
  pthread_t handle;
  std::atomic<u32> number = 0;           // 0 until the thread runs
  u32 exit_code = static_cast<u32>(-1);  // stays so when the thread is cancelled
  std::atomic<bool> ended = false;
  Lock handle_lock = {};  // held while the handle is used, which the thread's end waits for
};

namespace {

std::atomic<u32> ends = 0;  // threads that have ended, for those who wait for one

thread_local constinit Thread* own_record = nullptr;  // while a started thread is in its routine

// Ends a started thread's life in the library, whether its routine returns, exits or is cancelled.
struct EndMark {
  ThreadPointer thread;

  ~EndMark() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);  // clean-up must not be cut short
    library_notices.thread_end();
    own_record = nullptr;
    {
      LockGuard guard(thread->handle_lock);
      thread->ended = true;
    }
    ++ends;
    ends.notify_all();
  }
};

void* run_thread(void* start) {
  const EndMark mark = {*static_cast<ThreadPointer*>(start)};
  Thread& thread = *mark.thread;
  own_record = &thread;
  thread.number = thread_number();  // lets thread_start return
  thread.number.notify_all();
  thread.exit_code = thread.routine(thread.argument);
  return nullptr;
}

}  // namespace

ThreadPointer thread_start(ThreadRoutine routine, void* argument, u64 stack_size) try {
  if (!stay_loaded()) return nullptr;
  auto thread = std::make_shared<Thread>();
  thread->routine = routine;
  thread->argument = argument;

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  if (stack_size != 0) {
    pthread_attr_setstacksize(&attributes, std::max<u64>(stack_size, PTHREAD_STACK_MIN));
  }
  const int error = pthread_create(&thread->handle, &attributes, run_thread, &thread);
  pthread_attr_destroy(&attributes);
  if (error != 0) return nullptr;
  thread->number.wait(0);
  return thread;
} catch (const std::bad_alloc&) {
  return nullptr;
}

u32 thread_number_of(const Thread& thread) { return thread.number; }

bool thread_ended(const Thread& thread, u32* exit_code) {
  if (!thread.ended) return false;
  *exit_code = thread.exit_code;
  return true;
}

void thread_wait_any(std::span<const ThreadPointer> threads) {
  const auto ended = [](const ThreadPointer& thread) { return thread->ended.load(); };
  for (;;) {
    const u32 seen = ends;
    if (std::any_of(threads.begin(), threads.end(), ended)) return;
    ends.wait(seen);
  }
}

bool thread_cancel(Thread& thread) {
  LockGuard guard(thread.handle_lock);
  return !thread.ended && pthread_cancel(thread.handle) == 0;
}

void thread_exit(u32 exit_code) {
  if (exit_code != 0) {
    // Without its main thread a program would hang, or end with success.
    if (is_main_thread()) end_process("its main thread has ended with an error");
    note_thread_failure();
  }
  if (own_record != nullptr) own_record->exit_code = exit_code;
  pthread_exit(nullptr);
}

}  // namespace platform
