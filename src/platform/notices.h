// notices.h
// How the library learns of the events in its process's life.
#pragma once

namespace platform {

// The room at the top supplies this one record.
struct LibraryNotices {
  void (*load)();
  // In a watched thread, after the destructors of its thread_local objects. It comes again, a few
  // times at most, when the thread is watched anew.
  void (*thread_end)();
  // In the child of a fork. A lock may be held by a thread that is not there: it must not wait.
  void (*forked)();
  // The next is about to come, and first the calling thread's end. No lock is held yet.
  void (*before_unload)();
  // At the unloading or at the end of the process, in which case other threads may go on calling
  // for as long as they like. alone: no thread but this one has ever been watched, and none will be
  // before the notice returns. Only then may it free what watched threads share. The calling
  // thread has had its thread_end. A thread that asks to be watched waits meanwhile with whatever
  // it holds, so the notice must not wait for a lock under which that can happen (the trace's).
  // Neither notice comes in the child of a fork that was made among threads.
  void (*unload)(bool alone);
};
extern const LibraryNotices library_notices;

// Makes sure that the calling thread's end is noticed; the main thread ends with the process. From
// the first other thread on the library stays loaded, since the notice runs its code. Cheap after a
// thread's first call. false: no memory, or no thread key left.
[[nodiscard]] bool watch_thread_end();

// A thread makes itself known before it takes a lock or looks at what threads share. An unloading
// then either leaves everything in place, or is over before this thread begins, and never waits for
// it. Whoever asks for the thread's id or its block has done this too.
inline void announce_thread() { static_cast<void>(watch_thread_end()); }

// Keeps the library in the process whatever its host unloads. false: no memory.
[[nodiscard]] bool stay_loaded();

// The calling thread is about to end with a failure. If the process ends with it, as it does with
// its last thread, then not with status 0.
void note_thread_failure();

}  // namespace platform
