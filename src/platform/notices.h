// notices.h
// How the library learns of the events in its process's life.
#pragma once

namespace platform {

// What the library does when it is loaded, when a thread that used it ends, and when it is
// unloaded or the process ends. The room at the top supplies this one record.
struct LibraryNotices {
  void (*load)();
  void (*thread_end)();
  void (*unload)();
};
extern const LibraryNotices library_notices;

// Makes sure that the calling thread's end is noticed. Cheap after the first call.
void watch_thread_end();

}  // namespace platform
