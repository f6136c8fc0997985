// The thread-local values of threads.h.

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/threads.h"
#include "platform/platform.h"

using platform::LockGuard;

namespace {

struct KeyEntry {
  ThrKey key;
  ThrKeyDestructor destructor;
};

constinit platform::Lock key_lock = {};  // guards the list and the creation of keys

std::vector<KeyEntry>& key_list() {  // newest last; never destroyed, as threads may outlive it
  static auto* const list = new std::vector<KeyEntry>;
  return *list;
}

// A key is read by every thread while the first to use it creates it.
ThrKey read_key(ThrKey* key) { return std::atomic_ref(*key).load(std::memory_order_acquire); }
void publish_key(ThrKey* key, ThrKey value) {
  std::atomic_ref(*key).store(value, std::memory_order_release);
}

// The key's slot, created without a destructor when there is none; false when that fails.
bool slot_of(ThrKey* key, ThrKey* slot) {
  *slot = read_key(key);
  if (*slot != kNoKey) return true;
  const int code = ThrKeyGet(key, nullptr);
  *slot = read_key(key);
  return code == THR_ERR_OK || code == THR_ERR_EXISTS;
}

void call_destructors(bool also_for_null) {
  // Called without the lock and on a copy: a destructor may take other locks and delete its key.
  std::vector<KeyEntry> keys;
  {
    LockGuard guard(key_lock);
    keys = key_list();
  }
  std::for_each(keys.rbegin(), keys.rend(), [also_for_null](const KeyEntry& entry) {
    if (entry.destructor == nullptr) return;
    void* const value = platform::thread_slot_get(entry.key);
    if (value == nullptr && !also_for_null) return;
    entry.destructor(value);
    platform::thread_slot_set(entry.key, nullptr);
  });
}

}  // namespace

int ThrKeyGet(ThrKey* key, ThrKeyDestructor destructor) {
  LockGuard guard(key_lock);
  std::vector<KeyEntry>& keys = key_list();
  const ThrKey old = read_key(key);
  if (std::ranges::find(keys, old, &KeyEntry::key) != keys.end()) return THR_ERR_EXISTS;

  ThrKey slot = kNoKey;
  const bool created = platform::thread_slot_create(&slot);
  if (created) keys.push_back({slot, destructor});
  publish_key(key, created ? slot : kNoKey);
  return created ? THR_ERR_OK : THR_ERR_NO_RESOURCES;
}

int ThrKeyVarSet(ThrKey* key, void* value) {
  ThrKey slot;
  if (!slot_of(key, &slot)) return THR_ERR_NO_RESOURCES;
  if (value != nullptr) platform::watch_thread_end();
  return platform::thread_slot_set(slot, value) ? THR_ERR_OK : THR_ERR_INVALID_KEY;
}

void* ThrKeyVarGet(ThrKey* key) {
  ThrKey slot;
  return slot_of(key, &slot) ? platform::thread_slot_get(slot) : nullptr;
}

int ThrKeyDel(ThrKey* key) {
  LockGuard guard(key_lock);
  const ThrKey slot = read_key(key);
  if (slot == kNoKey) return THR_ERR_INVALID_PARAM;
  const bool deleted = platform::thread_slot_delete(slot);
  std::erase_if(key_list(), [slot](const KeyEntry& entry) { return entry.key == slot; });
  publish_key(key, kNoKey);
  return deleted ? THR_ERR_OK : THR_ERR_INVALID_KEY;
}

void ThrKeyCallDestructors() { call_destructors(true); }
void release_thread_values() { call_destructors(false); }

void ThrExitThread(int exit_code) {
  ThrKeyCallDestructors();
  platform::thread_exit(static_cast<u32>(exit_code));
}
