// What the library does at the events in its process's life; platform/notices.h says when they
// come.

#include "base/threads.h"
#include "codepages/converter_cache.h"
#include "codepages/converter_errors.h"
#include "compression/compression_handles.h"
#include "platform/notices.h"

namespace {

void load() {
  ThrSetDllMode();
  ThrInitMT();
}

void release_calling_thread() {
  release_thread_values();
  ThrUnregisterSelf();
}

// No ThrExit: threads of the host may call until the process is gone, and need the locks.
void unload(bool alone) {
  release_calling_thread();
  if (!alone) return;
  rscpf_finish(kTolerateAll);
  CsRFreeIdleWorkAreas();
}

}  // namespace

constinit const platform::LibraryNotices platform::library_notices = {
    .load = load,
    .thread_end = release_calling_thread,
    .forked = renumber_forked_thread,
    .unload = unload,
};
