#include "api/library_notices.h"

#include "base/threads.h"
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

void end_thread() {
  if (const AttachedNotices* attached = attached_notices) attached->thread_end();
  release_calling_thread();
}

void before_unload() {
  if (const AttachedNotices* attached = attached_notices) attached->before_unload();
}

// No ThrExit: threads of the host may call until the process is gone, and need the locks.
void unload(bool alone) {
  const AttachedNotices* attached = attached_notices;
  if (alone && attached != nullptr) attached->unload_alone();
  release_calling_thread();
}

}  // namespace

constinit const platform::LibraryNotices platform::library_notices = {
    .load = load,
    .thread_end = end_thread,
    .forked = renumber_forked_thread,
    .before_unload = before_unload,
    .unload = unload,
};
