#include "base/threads.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <new>
#include <vector>

#include "platform/lasting.h"
#include "platform/lock.h"
#include "platform/notices.h"
#include "platform/threads.h"
#include "text/error_number_texts.h"

using platform::LockGuard;
using threads::Mode;

constinit std::atomic<threads::Mode> threads::mode = threads::Mode::kStopped;

namespace {

// ---- State of the layer ----------------------------------------------------------------------
// All of it is plain data or never destroyed: threads may outlive the library's static objects.

struct ThreadEntry {
  ThrId id;
  u32 os_number;
  bool detached;
  platform::ThreadPointer started;  // null unless ThrCreate started it
  bool unregistered = false;        // it has left, and the entry waits for whoever joins it
};

constinit platform::Lock thread_lock = {};  // also held by ThrInit
constinit platform::Lasting<std::vector<ThreadEntry>> thread_table GUARDED_BY(thread_lock);
constinit ThrId next_id GUARDED_BY(thread_lock) = 1;
constinit std::atomic<bool> dll_mode = false;
constinit std::atomic<bool> collecting = false;  // one thread waits for any or for all others

// What each thread remembers of itself, so that no call has to search the table. ThrExit makes it
// void by raising the generation.
struct OwnId {
  ThrId id;
  u32 generation;
};
thread_local constinit OwnId own_id = {};
constinit std::atomic<u32> generation = 1;

// ---- Thread table ----------------------------------------------------------------------------

ThreadEntry* find_thread(ThrId id) REQUIRES(thread_lock) {
  for (ThreadEntry& entry : *thread_table) {
    if (entry.id == id) return &entry;
  }
  return nullptr;
}

void forget_thread(ThrId id) REQUIRES(thread_lock) {
  std::erase_if(*thread_table, [id](const ThreadEntry& entry) { return entry.id == id; });
  if (thread_table->empty()) thread_table->shrink_to_fit();  // an unloading leaves nothing behind
}

// Room for one more entry; false without memory.
bool reserve_entry(std::vector<ThreadEntry>& table) try {
  if (table.size() == table.capacity()) table.reserve(2 * table.size() + 1);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

// The entry of a thread whose end is not watched would stay for good.
ThrId register_current_thread(bool watched) REQUIRES(thread_lock) {
  own_id = {next_id++, generation};
  if (watched && reserve_entry(*thread_table)) {
    thread_table->push_back({own_id.id, platform::thread_number(), false, nullptr});
  }
  return own_id.id;
}

}  // namespace

// ---- Start and stop --------------------------------------------------------------------------

int ThrInit() {
  if (threads::mode != Mode::kStopped) return THR_ERR_OK;
  const bool watched = platform::watch_thread_end();
  LockGuard guard(thread_lock);
  if (threads::mode != Mode::kStopped) return THR_ERR_OK;
  register_current_thread(watched);
  threads::mode = Mode::kSingleThreaded;
  if (!dll_mode) std::atexit(ThrExit);
  return THR_ERR_OK;
}

void ThrInitMT() {
  if (ThrInit() == THR_ERR_OK) threads::mode = Mode::kMultithreaded;
}

void ThrSetDllMode() { dll_mode = true; }

void ThrExit() {
  LockGuard guard(thread_lock);
  thread_table->clear();
  ++generation;
  threads::mode = Mode::kStopped;
}

const VEM_UC* ThrErrText(int code) {
  static constexpr const VEM_UC* kTexts[] = {
      u"Operation completed successfully.",
      u"Thread still alive.",
      u"Invalid parameter passed.",
      u"Attempt was made to initialize an item which already exists.",
      u"Thread library internal error.",
      u"Thread ID is invalid.",
      u"Thread specific data key is invalid.",
      u"Error occurred while attempting to allocate memory.",
      u"Thread library not yet initialized.",
      u"Attempt was made to unlock a critical section which is not currently locked.",
      u"Attempt was made to unlock a critical section owned by another thread.",
      u"Threads not supported on this platform.",
      u"Operating system error occurred.",
      u"Operation would cause the calling thread to deadlock.",
      u"Operation failed due to lack of resources.",
      u"Operation timed out.",
  };
  if (code < 0 || code >= std::ssize(kTexts)) {
    return u"Error code not defined by the thread library.";
  }
  return kTexts[code];
}

// ---- Thread ids ------------------------------------------------------------------------------

ThrId ThrGetCurrentId() {
  if (own_id.generation == generation.load(std::memory_order_relaxed)) return own_id.id;
  ThrInit();
  const bool watched = platform::watch_thread_end();
  LockGuard guard(thread_lock);
  return own_id.generation == generation ? own_id.id : register_current_thread(watched);
}

int ThrIdEqual(ThrId a, ThrId b) { return a == b; }

void ThrIdToStr(VEM_UC* buffer, ThrId id) {
  char digits[10];
  char* const end = std::to_chars(digits, digits + sizeof digits, ThrGetOsId(id)).ptr;
  *std::copy(digits, end, buffer) = 0;
}

int ThrUnregisterSelf() {
  LockGuard guard(thread_lock);
  if (own_id.generation != generation) return THR_ERR_OK;
  ThreadEntry* entry = find_thread(own_id.id);
  if (entry != nullptr && entry->started != nullptr && !entry->detached) {
    entry->unregistered = true;
    return THR_ERR_OK;
  }
  forget_thread(own_id.id);
  own_id = {};
  return THR_ERR_OK;
}

ThrId ThrGetIdByOsId(u32 os_number) {
  ThrInit();
  LockGuard guard(thread_lock);
  // The system uses its numbers again: the last entry is the living thread.
  const std::vector<ThreadEntry>& table = *thread_table;
  const auto entry = std::find_if(table.rbegin(), table.rend(), [os_number](const ThreadEntry& e) {
    return e.os_number == os_number;
  });
  return entry != table.rend() ? entry->id : kNoThread;
}

u32 ThrGetOsId(ThrId id) {
  ThrInit();
  LockGuard guard(thread_lock);
  const ThreadEntry* entry = find_thread(id);
  return entry != nullptr ? entry->os_number : 0;
}

void renumber_forked_thread() {
  // Where another thread held the lock, the child calls nothing any more.
  if (!platform::lock_try_enter(&thread_lock)) return;
  if (ThreadEntry* entry = find_thread(own_id.id)) entry->os_number = platform::thread_number();
  platform::lock_leave(&thread_lock);
}

// ---- Shared counters -------------------------------------------------------------------------

u32 ThrGlobSet(u32* counter, u32 value) { return std::atomic_ref<u32>{*counter} = value; }
u32 ThrGlobInc(u32* counter) { return ++std::atomic_ref<u32>(*counter); }
u32 ThrGlobDec(u32* counter) { return --std::atomic_ref<u32>(*counter); }

// ---- Started threads -------------------------------------------------------------------------

namespace {

struct StartedRoutine {
  ThrRoutine routine;
  void* argument;
  OwnId id;
};

u32 run_started(void* argument) {
  const auto start = *std::unique_ptr<StartedRoutine>(static_cast<StartedRoutine*>(argument));
  own_id = start.id;
  return start.routine(start.argument);
}

// The started threads that the caller can wait for.
std::vector<ThreadEntry> joinable_threads() {
  LockGuard guard(thread_lock);
  std::vector<ThreadEntry> threads = *thread_table;
  std::erase_if(threads, [](const ThreadEntry& entry) {
    return entry.started == nullptr || entry.detached || entry.id == own_id.id;
  });
  return threads;
}

// Takes a started thread that has ended out of the table.
int collect_thread(ThrId id, u32* code) {
  LockGuard guard(thread_lock);
  const ThreadEntry* entry = find_thread(id);
  if (entry == nullptr) return THR_ERR_INVALID_ID;
  if (entry->started == nullptr || !platform::thread_ended(*entry->started, code)) {
    return THR_ERR_STILL_ALIVE;
  }
  forget_thread(id);
  return THR_ERR_OK;
}

int join_thread(ThrId id, u32* code) {
  platform::ThreadPointer thread;
  {
    LockGuard guard(thread_lock);
    if (const ThreadEntry* entry = find_thread(id)) thread = entry->started;
  }
  if (thread == nullptr) return THR_ERR_INVALID_ID;
  platform::thread_wait_any({&thread, 1});
  return collect_thread(id, code);
}

int join_all_threads(u32* code) {
  *code = 0;
  int result = THR_ERR_OK;
  for (auto threads = joinable_threads(); !threads.empty(); threads = joinable_threads()) {
    u32 thread_code = 0;
    const int joined = join_thread(threads.front().id, &thread_code);
    if (joined != THR_ERR_OK) result = joined;
    if (thread_code != 0) *code = thread_code;
  }
  return result;
}

int wait_any_thread(ThrId* id, u32* code) {
  *id = kNoThread;
  for (auto threads = joinable_threads(); !threads.empty(); threads = joinable_threads()) {
    std::vector<platform::ThreadPointer> started;
    for (const ThreadEntry& entry : threads) started.push_back(entry.started);
    platform::thread_wait_any(started);
    for (const ThreadEntry& entry : threads) {
      if (collect_thread(entry.id, code) != THR_ERR_OK) continue;
      *id = entry.id;
      return THR_ERR_OK;
    }
  }
  return THR_ERR_DEADLOCK;
}

// Waiting for any or for all threads is one thread's business at a time.
template <typename Wait>
int collect_alone(Wait wait) try {
  if (collecting.exchange(true)) return THR_ERR_DEADLOCK;
  struct Collector {
    ~Collector() { collecting = false; }
  } const collector;
  return wait();
} catch (const std::bad_alloc&) {
  return THR_ERR_NO_MEMORY;
}

}  // namespace

int ThrCreate(const ThrAttr* attr, ThrRoutine routine, void* argument, ThrId* id) {
  *id = kNoThread;
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  // Held until the entry stands, so that nobody meets the new thread without one.
  LockGuard guard(thread_lock);
  std::unique_ptr<StartedRoutine> start(
      new (std::nothrow) StartedRoutine{routine, argument, {next_id, generation}});
  if (start == nullptr || !reserve_entry(*thread_table)) return THR_ERR_NO_RESOURCES;
  platform::ThreadPointer thread =
      platform::thread_start(run_started, start.get(), attr->stack_size);
  if (thread == nullptr) return THR_ERR_NO_RESOURCES;
  start.release();  // the new thread frees it
  *id = next_id++;
  constexpr u32 kStartDetached = 2;
  const u32 os_number = platform::thread_number_of(*thread);
  thread_table->push_back(
      {*id, os_number, attr->detach_state == kStartDetached, std::move(thread)});
  return THR_ERR_OK;
}

int ThrCreateDefault(ThrRoutine routine, void* argument, ThrId* id) {
  constexpr ThrAttr kDefault = {};
  return ThrCreate(&kDefault, routine, argument, id);
}

int ThrDetach(ThrId id) {
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  LockGuard guard(thread_lock);
  ThreadEntry* entry = find_thread(id);
  if (entry == nullptr) return THR_ERR_INVALID_ID;
  if (entry->unregistered) {
    forget_thread(id);
  } else {
    entry->detached = true;
  }
  return THR_ERR_OK;
}

int ThrKill(ThrId id) {
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  LockGuard guard(thread_lock);
  const ThreadEntry* entry = find_thread(id);
  if (entry == nullptr || entry->started == nullptr || !platform::thread_cancel(*entry->started)) {
    return THR_ERR_INVALID_ID;
  }
  forget_thread(id);
  return THR_ERR_OK;
}

int ThrGetExitCode(ThrId id, u32* code) {
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  return id == ThrGetCurrentId() ? THR_ERR_STILL_ALIVE : collect_thread(id, code);
}

int ThrJoin(ThrId id, u32* code) {
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  if (id == ThrGetCurrentId()) return THR_ERR_DEADLOCK;
  if (id == kNoThread) return collect_alone([&] { return join_all_threads(code); });
  return join_thread(id, code);
}

int ThrWaitAny(ThrId* id, u32* code) {
  if (!ThrIsMT()) return THR_ERR_NOT_INIT;
  return collect_alone([&] { return wait_any_thread(id, code); });
}
