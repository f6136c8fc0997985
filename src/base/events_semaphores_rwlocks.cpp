#include "base/events_semaphores_rwlocks.h"

#include <chrono>

namespace {

// Waits until the condition holds, with one deadline for the whole call; false when time ran out.
template <typename Condition>
bool wait_for(std::condition_variable& signal, std::unique_lock<std::mutex>& guard, u32 timeout,
              Condition condition) {
  if (timeout == kThrForever) {
    signal.wait(guard, condition);
    return true;
  }
  return signal.wait_for(guard, std::chrono::milliseconds(timeout), condition);
}

int wait_for_event(ThrEvt* event, u32 timeout, bool keep_signal) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::unique_lock guard(event->mutex);
  if (!wait_for(event->signal, guard, timeout, [event] { return event->signalled; })) {
    return THR_ERR_TIMEOUT;
  }
  event->signalled = keep_signal;
  if (keep_signal) event->signal.notify_one();
  return THR_ERR_OK;
}

int set_event(ThrEvt* event, bool signalled) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::lock_guard guard(event->mutex);
  event->signalled = signalled;
  if (signalled) event->signal.notify_one();
  return THR_ERR_OK;
}

// Counts a writer as long as it waits, however its wait ends: it may be killed. The readers that
// were held back for the last one may share the lock again.
class WaitingWriter {
 public:
  explicit WaitingWriter(ThrRwl& lock) : lock_(lock) { ++lock_.waiting_writers; }
  ~WaitingWriter() {
    if (--lock_.waiting_writers == 0 && lock_.count >= 0) lock_.for_readers.notify_all();
  }
  WaitingWriter(const WaitingWriter&) = delete;
  WaitingWriter& operator=(const WaitingWriter&) = delete;

 private:
  ThrRwl& lock_;
};

int answer_to_delete() {
  return threads::mode == threads::Mode::kStopped ? THR_ERR_NOT_INIT : THR_ERR_OK;
}

}  // namespace

int ThrEvtInit(ThrEvt* event) {
  event->signalled = false;
  return THR_ERR_OK;
}

int ThrEvtSet(ThrEvt* event) { return set_event(event, true); }
int ThrEvtReset(ThrEvt* event) { return set_event(event, false); }
int ThrEvtWait(ThrEvt* event, u32 timeout) { return wait_for_event(event, timeout, false); }
int ThrEvtWaitKeep(ThrEvt* event, u32 timeout) { return wait_for_event(event, timeout, true); }
int ThrEvtDelete(ThrEvt* /*event*/) { return answer_to_delete(); }

int ThrSemInit(ThrSem* semaphore, u32 count) {
  semaphore->count = count;
  return THR_ERR_OK;
}

int ThrSemPost(ThrSem* semaphore, u32 n) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::lock_guard guard(semaphore->mutex);
  semaphore->count += n;
  semaphore->more.notify_all();
  return THR_ERR_OK;
}

int ThrSemWait(ThrSem* semaphore, u32 n) {
  if (n != 1) return THR_ERR_NOT_SUPPORTED;
  if (!ThrIsMT()) return THR_ERR_OK;
  std::unique_lock guard(semaphore->mutex);
  semaphore->more.wait(guard, [semaphore] { return semaphore->count != 0; });
  --semaphore->count;
  return THR_ERR_OK;
}

int ThrSemDelete(ThrSem* /*semaphore*/) { return answer_to_delete(); }

int ThrRwlInit(ThrRwl* lock) {
  lock->count = 0;
  lock->waiting_writers = 0;
  return THR_ERR_OK;
}

int ThrRwlReadLock(ThrRwl* lock, u32 timeout) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::unique_lock guard(lock->mutex);
  const auto shareable = [lock] { return lock->count >= 0 && lock->waiting_writers == 0; };
  if (!wait_for(lock->for_readers, guard, timeout, shareable)) return THR_ERR_TIMEOUT;
  ++lock->count;
  return THR_ERR_OK;
}

int ThrRwlWriteLock(ThrRwl* lock, u32 timeout) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::unique_lock guard(lock->mutex);
  const WaitingWriter waiting(*lock);
  if (!wait_for(lock->for_writers, guard, timeout, [lock] { return lock->count == 0; })) {
    return THR_ERR_TIMEOUT;
  }
  lock->count = -1;
  return THR_ERR_OK;
}

int ThrRwlUnlock(ThrRwl* lock) {
  if (!ThrIsMT()) return THR_ERR_OK;
  std::lock_guard guard(lock->mutex);
  lock->count = lock->count > 0 ? lock->count - 1 : 0;
  if (lock->waiting_writers == 0) {
    lock->for_readers.notify_all();
  } else if (lock->count == 0) {
    lock->for_writers.notify_one();
  }
  return THR_ERR_OK;
}

int ThrRwlDelete(ThrRwl* /*lock*/) { return answer_to_delete(); }
