#include <cxxabi.h>

#include "platform/platform.h"

extern "C" __attribute__((visibility("hidden"))) void* __dso_handle;  // this library

namespace platform {
namespace {

// The host's own thread-local objects may still call the library after the thread's notice. The
// thread then gets another one, but not without end.
constexpr int kMostNotices = 4;

thread_local bool watched = false;
thread_local int notices = 0;

void notice_thread_end(void*) {
  watched = false;
  ++notices;
  library_notices.thread_end();
}

__attribute__((constructor)) void notice_load() { library_notices.load(); }
__attribute__((destructor)) void notice_unload() { library_notices.unload(); }

}  // namespace

void watch_thread_end() {
  if (watched) return;
  watched = true;
  // The main thread ends with the process, which has its own notice.
  const bool is_main_thread = thread_number() == process_number();
  if (is_main_thread || notices == kMostNotices) return;
  abi::__cxa_thread_atexit(notice_thread_end, nullptr, &__dso_handle);
}

}  // namespace platform
