#include "base/named_locks.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <new>
#include <string>

#include "platform/end_process.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kInitialised = std::bit_cast<u32>(std::array{'E', 'N', 'O', 'D'});

constinit platform::Lock master_lock = {};  // held while a record is set up or taken back

bool is_initialised(ThrCSRec* record) {
  return std::atomic_ref(record->magic).load(std::memory_order_acquire) == kInitialised;
}

void set_up(ThrCSRec* record, const VEM_UC* tag) REQUIRES(master_lock) {
  ThrICSInit(record, tag);
  std::atomic_ref(record->magic).store(kInitialised, std::memory_order_release);
}

void set_up_at_first_use(ThrCSRec* record) {
  platform::LockGuard guard(master_lock);
  if (!is_initialised(record)) set_up(record, nullptr);
}

[[gnu::noinline]] int lock_slowly(ThrCSRec* record) ACQUIRES(record->lock) {
  if (!is_initialised(record)) set_up_at_first_use(record);
  return ThrICSLock(record);
}

[[noreturn]] void end_process_over(const ThrCSRec* record) {
  fprintfU16(stderr, u"ThrCSUnlock: PANIC: #unlock > #lock, tag: \"%s\"\n",
             record->tag != nullptr ? record->tag : u"not set");
  platform::end_process("a lock was left more often than entered", platform::Ending::kAbort);
}

}  // namespace

int ThrICSInit(ThrCSRec* record, const VEM_UC* tag) {
  platform::lock_init(&record->lock);
  record->depth = 0;
  record->owner = kNoThread;
  record->tag = nullptr;
  if (tag != nullptr) {
    const std::size_t size = std::char_traits<VEM_UC>::length(tag) + 1;
    record->tag = new (std::nothrow) VEM_UC[size];  // a lock works without its tag
    if (record->tag != nullptr) std::copy_n(tag, size, record->tag);
  }
  return THR_ERR_OK;
}

int ThrICSLock(ThrCSRec* record) {
  platform::lock_enter(&record->lock);
  ++record->depth;
  return THR_ERR_OK;
}

int ThrICSUnlock(ThrCSRec* record) {
  if (--record->depth < 0) [[unlikely]]
    end_process_over(record);
  platform::lock_leave(&record->lock);
  return THR_ERR_OK;
}

int ThrICSDelete(ThrCSRec* record) {
  delete[] record->tag;
  record->tag = nullptr;
  platform::lock_delete(&record->lock);
  return THR_ERR_OK;
}

int ThrCSInit(ThrCSRec* record, const VEM_UC* tag) {
  if (const int code = ThrInit(); code != THR_ERR_OK) return code;
  platform::LockGuard guard(master_lock);
  if (is_initialised(record)) return THR_ERR_EXISTS;
  set_up(record, tag);
  return THR_ERR_OK;
}

// These four do nothing in single-threaded mode, which no check of the locks can follow.
int ThrCSLock(ThrCSRec* record) UNCHECKED_LOCKING {
  if (!ThrIsMT()) return THR_ERR_OK;
  if (!is_initialised(record) || !platform::lock_try_enter(&record->lock)) [[unlikely]]
    return lock_slowly(record);
  ++record->depth;
  return THR_ERR_OK;
}

int ThrCSUnlock(ThrCSRec* record) UNCHECKED_LOCKING {
  if (!ThrIsMT()) return THR_ERR_OK;
  return is_initialised(record) ? ThrICSUnlock(record) : int{THR_ERR_NOT_INIT};
}

int ThrCSDelete(ThrCSRec* record) {
  if (!ThrIsMT()) return THR_ERR_OK;
  platform::LockGuard guard(master_lock);
  if (!is_initialised(record)) return THR_ERR_NOT_INIT;
  std::atomic_ref(record->magic).store(0, std::memory_order_release);
  return ThrICSDelete(record);
}

int ThrMtxInit(ThrMutex* mutex, const VEM_UC* /*name*/) {
  platform::lock_init(mutex);
  return THR_ERR_OK;
}

int ThrMtxLock(ThrMutex* mutex) UNCHECKED_LOCKING {
  if (ThrIsMT()) platform::lock_enter(mutex);
  return THR_ERR_OK;
}

int ThrMtxUnlock(ThrMutex* mutex) UNCHECKED_LOCKING {
  if (ThrIsMT()) platform::lock_leave(mutex);
  return THR_ERR_OK;
}

int ThrMtxDelete(ThrMutex* mutex) {
  if (threads::mode == threads::Mode::kStopped) return THR_ERR_NOT_INIT;
  platform::lock_delete(mutex);
  return THR_ERR_OK;
}
