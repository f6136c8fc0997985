#include "base/named_locks.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <string>

#include "text/formatted_text.h"

namespace {

constexpr u32 kInitialised = std::bit_cast<u32>(std::array{'E', 'N', 'O', 'D'});

constinit platform::Lock master_section = {};  // held while a record is set up or taken back

bool is_initialised(ThrCSRec* lock) {
  return std::atomic_ref(lock->magic).load(std::memory_order_acquire) == kInitialised;
}

// With the master section held.
void set_up(ThrCSRec* lock, const VEM_UC* tag) {
  ThrICSInit(lock, tag);
  std::atomic_ref(lock->magic).store(kInitialised, std::memory_order_release);
}

void set_up_at_first_use(ThrCSRec* lock) {
  platform::LockGuard guard(master_section);
  if (!is_initialised(lock)) set_up(lock, nullptr);
}

[[gnu::noinline]] int lock_slowly(ThrCSRec* lock) {
  if (!is_initialised(lock)) set_up_at_first_use(lock);
  return ThrICSLock(lock);
}

[[noreturn]] void end_process_over(const ThrCSRec* lock) {
  fprintfU16(stderr, u"ThrCSUnlock: PANIC: #unlock > #lock, tag: \"%s\"\n",
             lock->tag != nullptr ? lock->tag : u"not set");
  std::abort();
}

}  // namespace

int ThrICSInit(ThrCSRec* lock, const VEM_UC* tag) {
  platform::lock_init(&lock->section);
  lock->depth = 0;
  lock->owner = kNoThread;
  lock->tag = nullptr;
  if (tag != nullptr) {
    const std::size_t size = std::char_traits<VEM_UC>::length(tag) + 1;
    lock->tag = std::copy_n(tag, size, new VEM_UC[size]) - size;
  }
  return THR_ERR_OK;
}

int ThrICSLock(ThrCSRec* lock) {
  platform::lock_enter(&lock->section);
  ++lock->depth;
  return THR_ERR_OK;
}

int ThrICSUnlock(ThrCSRec* lock) {
  if (--lock->depth < 0) [[unlikely]]
    end_process_over(lock);
  platform::lock_leave(&lock->section);
  return THR_ERR_OK;
}

int ThrICSDelete(ThrCSRec* lock) {
  delete[] lock->tag;
  lock->tag = nullptr;
  platform::lock_delete(&lock->section);
  return THR_ERR_OK;
}

int ThrCSInit(ThrCSRec* lock, const VEM_UC* tag) {
  if (const int code = ThrInit(); code != THR_ERR_OK) return code;
  platform::LockGuard guard(master_section);
  if (is_initialised(lock)) return THR_ERR_EXISTS;
  set_up(lock, tag);
  return THR_ERR_OK;
}

int ThrCSLock(ThrCSRec* lock) {
  if (!ThrIsMT()) return THR_ERR_OK;
  if (!is_initialised(lock) || !platform::lock_try_enter(&lock->section)) [[unlikely]]
    return lock_slowly(lock);
  ++lock->depth;
  return THR_ERR_OK;
}

int ThrCSUnlock(ThrCSRec* lock) {
  if (!ThrIsMT()) return THR_ERR_OK;
  return is_initialised(lock) ? ThrICSUnlock(lock) : int{THR_ERR_NOT_INIT};
}

int ThrCSDelete(ThrCSRec* lock) {
  if (!ThrIsMT()) return THR_ERR_OK;
  platform::LockGuard guard(master_section);
  if (!is_initialised(lock)) return THR_ERR_NOT_INIT;
  std::atomic_ref(lock->magic).store(0, std::memory_order_release);
  return ThrICSDelete(lock);
}

int ThrMtxInit(ThrMutex* mutex, const VEM_UC* /*name*/) {
  platform::lock_init(mutex);
  return THR_ERR_OK;
}

int ThrMtxLock(ThrMutex* mutex) {
  if (ThrIsMT()) platform::lock_enter(mutex);
  return THR_ERR_OK;
}

int ThrMtxUnlock(ThrMutex* mutex) {
  if (ThrIsMT()) platform::lock_leave(mutex);
  return THR_ERR_OK;
}

int ThrMtxDelete(ThrMutex* mutex) {
  if (threads::mode == threads::Mode::kStopped) return THR_ERR_NOT_INIT;
  platform::lock_delete(mutex);
  return THR_ERR_OK;
}
