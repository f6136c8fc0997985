// The thread-local values of threads.h. Keys and values are plain data of the library: they take no
// key of the system and no heap, outlast the end of main, and go with the library's unloading.

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>

#include "base/threads.h"
#include "platform/lock.h"
#include "platform/notices.h"
#include "platform/threads.h"

using platform::LockGuard;

namespace {

// A key is an index into these two tables. Its serial tells it from earlier keys of that index.
constinit platform::Lock key_lock = {};
// 0: free. Written under the lock.
constinit std::array<std::atomic<u64>, kMostKeys> serials = {};
constinit std::array<ThrKeyDestructor, kMostKeys> destructors GUARDED_BY(key_lock) = {};
constinit u64 last_serial GUARDED_BY(key_lock) = 0;

struct Value {
  void* value;
  u64 serial;  // of the key that it was stored under
};
thread_local constinit std::array<Value, kMostKeys> values = {};

u64 serial_of(ThrKey key) {
  return key < kMostKeys ? serials[key].load(std::memory_order_relaxed) : 0;
}

void* value_of(ThrKey key) {
  const u64 serial = serial_of(key);
  return serial != 0 && values[key].serial == serial ? values[key].value : nullptr;
}

// A key is read by every thread while the first to use it creates it.
ThrKey read_key(ThrKey* key) { return std::atomic_ref(*key).load(std::memory_order_acquire); }
void publish_key(ThrKey* key, ThrKey value) {
  std::atomic_ref(*key).store(value, std::memory_order_release);
}

// The key, created without a destructor when there is none; kNoKey when that fails.
ThrKey key_at(ThrKey* key) {
  if (read_key(key) == kNoKey) ThrKeyGet(key, nullptr);
  return read_key(key);
}

void call_destructors(bool also_for_null) {
  // Called without the lock and from a copy: a destructor may take other locks and delete keys.
  struct Call {
    u64 serial;
    ThrKey key;
    ThrKeyDestructor destructor;
  };
  std::array<Call, kMostKeys> calls;
  auto end = calls.begin();
  {
    LockGuard guard(key_lock);
    for (ThrKey key = 0; key < kMostKeys; ++key) {
      if (destructors[key] != nullptr) *end++ = {serials[key], key, destructors[key]};
    }
  }
  std::ranges::sort(calls.begin(), end, std::greater(), &Call::serial);
  std::for_each(calls.begin(), end, [also_for_null](const Call& call) {
    void* const value = value_of(call.key);
    if (serial_of(call.key) != call.serial || (value == nullptr && !also_for_null)) return;
    call.destructor(value);
    if (values[call.key].serial == call.serial) values[call.key] = {};
  });
}

}  // namespace

int ThrKeyGet(ThrKey* key, ThrKeyDestructor destructor) {
  LockGuard guard(key_lock);
  if (serial_of(read_key(key)) != 0) return THR_ERR_EXISTS;
  for (ThrKey free = 0; free < kMostKeys; ++free) {
    if (serials[free] != 0) continue;
    serials[free] = ++last_serial;
    destructors[free] = destructor;
    publish_key(key, free);
    return THR_ERR_OK;
  }
  publish_key(key, kNoKey);
  return THR_ERR_NO_RESOURCES;
}

int ThrKeyVarSet(ThrKey* key, void* value) {
  const ThrKey index = key_at(key);
  if (index == kNoKey) return THR_ERR_NO_RESOURCES;
  const u64 serial = serial_of(index);
  if (serial == 0) return THR_ERR_INVALID_KEY;
  if (value != nullptr && !platform::watch_thread_end()) return THR_ERR_NO_MEMORY;
  values[index] = {value, serial};
  return THR_ERR_OK;
}

void* ThrKeyVarGet(ThrKey* key) { return value_of(key_at(key)); }

int ThrKeyDel(ThrKey* key) {
  LockGuard guard(key_lock);
  const ThrKey index = read_key(key);
  if (index == kNoKey) return THR_ERR_INVALID_PARAM;
  publish_key(key, kNoKey);
  if (serial_of(index) == 0) return THR_ERR_INVALID_KEY;
  serials[index] = 0;
  destructors[index] = nullptr;
  return THR_ERR_OK;
}

void ThrKeyCallDestructors() { call_destructors(true); }
void release_thread_values() { call_destructors(false); }

void ThrExitThread(int exit_code) {
  ThrKeyCallDestructors();
  platform::thread_exit(static_cast<u32>(exit_code));
}
