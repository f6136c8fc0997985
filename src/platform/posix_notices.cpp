#include <dlfcn.h>
#include <execinfo.h>
#include <link.h>
#include <pthread.h>
#include <sys/single_threaded.h>

#include <atomic>
#include <cerrno>

#include "platform/end_process.h"
#include "platform/lock.h"
#include "platform/notices.h"
#include "platform/threads.h"

namespace platform {
namespace {

constinit std::atomic<bool> staying = false;  // the library cannot be unloaded any more
constinit std::atomic<bool> unloading = false;
constinit std::atomic<bool> forks_among_threads = false;
// In the child of a fork: threads that have not come along may hold locks for ever.
constinit bool has_lost_threads = false;

// The library's one key of the system. It exists only once the library stays, so no unloading
// leaves it behind. (The destructor of a thread_local object would do without a key, but the C
// library ends the process when it has no memory to register one.)
constinit Lock key_lock = {};
constinit bool key_exists GUARDED_BY(key_lock) = false;
constinit pthread_key_t end_key GUARDED_BY(key_lock) = 0;

thread_local constinit bool watched = false;
thread_local constinit bool failed = false;

void notice_thread_end(void*) {
  watched = false;
  library_notices.thread_end();
}

bool register_thread_end() {
  if (!unloading && !stay_loaded()) return false;
  const LockGuard guard(key_lock);
  if (!staying) return true;  // the code of the notice is about to go
  if (!key_exists) key_exists = pthread_key_create(&end_key, notice_thread_end) == 0;
  return key_exists && pthread_setspecific(end_key, &watched) == 0;
}

// The C library loads what unwinds a stack at the first need, and aborts when it cannot. That would
// be the end of a thread whose memory has run out.
void load_unwinder() {
  void* frame = nullptr;
  backtrace(&frame, 1);
}

// Also threads that nobody watches may be in the library.
void prepare_fork() { forks_among_threads = staying || __libc_single_threaded == 0; }

void notice_fork() {
  has_lost_threads = forks_among_threads;
  library_notices.forked();
}

__attribute__((constructor)) void notice_load() {
  load_unwinder();
  pthread_atfork(prepare_fork, nullptr, notice_fork);  // unloading takes it back
  library_notices.load();
}

void send_unload_notices() {
  // Not under key_lock: these take locks under which another thread may ask to be watched.
  library_notices.before_unload();
  library_notices.thread_end();
  const LockGuard guard(key_lock);
  unloading = true;
  library_notices.unload(!staying && is_main_thread());
}

__attribute__((destructor)) void notice_unload() {
  if (!has_lost_threads) send_unload_notices();
  // The C library calls exit(0) in the last thread.
  if (failed) end_process("its last thread has ended with an error");
}

}  // namespace

bool watch_thread_end() {
  if (watched) return true;
  const int error = errno;
  watched = is_main_thread() || register_thread_end();
  errno = error;
  return watched;
}

bool stay_loaded() {
  if (staying) return true;
  Dl_info place;
  void* module = nullptr;
  if (dladdr1(&staying, &place, &module, RTLD_DL_LINKMAP) != 0) {
    const char* const file = static_cast<link_map*>(module)->l_name;
    const bool in_program = *file == '\0';
    if (!in_program && dlopen(file, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE) == nullptr)
      return false;
  }
  return staying = true;
}

void note_thread_failure() { failed = stay_loaded(); }

}  // namespace platform
