#include <limits.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "platform/platform.h"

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

bool thread_slot_create(u32* slot) { return pthread_key_create(slot, nullptr) == 0; }
bool thread_slot_delete(u32 slot) { return pthread_key_delete(slot) == 0; }
bool thread_slot_set(u32 slot, void* value) { return pthread_setspecific(slot, value) == 0; }
void* thread_slot_get(u32 slot) { return pthread_getspecific(slot); }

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

// The first thread-local object of a started thread, so its destructor runs last: whoever waits for
// the thread finds everything done that happens at its end.
struct EndMark {
  ThreadPointer thread;

  ~EndMark() {
    if (thread == nullptr) return;
    {
      LockGuard guard(thread->handle_lock);
      thread->ended = true;
    }
    ++ends;
    ends.notify_all();
  }
};
thread_local EndMark end_mark;

void* run_thread(void* start) {
  end_mark.thread = std::move(*std::unique_ptr<ThreadPointer>(static_cast<ThreadPointer*>(start)));
  Thread& thread = *end_mark.thread;
  thread.number = thread_number();
  thread.number.notify_all();
  thread.exit_code = thread.routine(thread.argument);
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);  // destructors must not be cut short
  return nullptr;
}

}  // namespace

ThreadPointer thread_start(ThreadRoutine routine, void* argument, u64 stack_size) {
  auto thread = std::make_shared<Thread>();
  thread->routine = routine;
  thread->argument = argument;

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  if (stack_size != 0) {
    pthread_attr_setstacksize(&attributes, std::max<u64>(stack_size, PTHREAD_STACK_MIN));
  }
  auto start = std::make_unique<ThreadPointer>(thread);
  const int error = pthread_create(&thread->handle, &attributes, run_thread, start.get());
  pthread_attr_destroy(&attributes);
  if (error != 0) return nullptr;
  start.release();  // the new thread frees it
  thread->number.wait(0);
  return thread;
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
  if (end_mark.thread != nullptr) end_mark.thread->exit_code = exit_code;
  pthread_exit(nullptr);
}

}  // namespace platform
