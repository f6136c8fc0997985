// What the library does when it is loaded, when a thread that used it ends, and when it is
// unloaded.

#include "base/threads.h"
#include "codepages/converter_cache.h"
#include "codepages/converter_errors.h"
#include "platform/platform.h"

namespace platform {
namespace {

void load() {
  ThrSetDllMode();
  ThrInitMT();
}

void end_thread() {
  release_thread_values();
  ThrUnregisterSelf();
}

void unload() {
  ThrUnregisterSelf();
  // Threads of the host that are still inside the library while the process ends need its locks
  // and its code pages.
  if (other_threads_known()) return;
  rscpf_finish(kTolerateAll);
  ThrExit();
}

}  // namespace

constinit const LibraryNotices library_notices = {load, end_thread, unload};

}  // namespace platform
