// trace_core.h
// What the files of the developer trace share: the table of components, the threads' streams, and
// the meaning of a trace handle. For src/trace alone.
#pragma once

#include <cerrno>
#include <ctime>
#include <iterator>

#include "trace/trace.h"
#include "trace/trace_components.h"

namespace trace {

// Holds the trace's platform::Lock by way of DpLock, which counts its holders.
class [[nodiscard]] LOCK_HOLDER LockGuard {
 public:
  LockGuard() ACQUIRES(lock) { DpLock(); }
  ~LockGuard() RELEASES() { DpUnlock(); }
  LockGuard(const LockGuard&) = delete;
  LockGuard& operator=(const LockGuard&) = delete;
};

// Writing a line leaves errno as it was: callers look at it afterwards.
class [[nodiscard]] ErrnoGuard {
 public:
  ErrnoGuard() : error_(errno) {}
  ~ErrnoGuard() { errno = error_; }
  ErrnoGuard(const ErrnoGuard&) = delete;
  ErrnoGuard& operator=(const ErrnoGuard&) = delete;

 private:
  const int error_;
};

// Where a thread's component lines go.
struct ThreadTrace {
  std::FILE* stream;  // null: where notices go
  ThreadTrace* next;
};

struct Component {
  VEM_UC letter;  // upper case; 0 for a file with a level of its own (CTrcOpenHdl)
  i32 level;
  i32 indent;
  CTrcLevelHook hook;
  ThreadTrace* owner;  // of the thread that registered it; null once that thread has ended
};

// The address of a component's row is its handle. Row 0 is never used.
struct ComponentTable {
  Component rows[40];
  int next_free = 1;
  bool complete = false;  // no more may be registered

  bool full() const { return next_free == static_cast<int>(std::size(rows)); }
  Component* begin() { return rows + 1; }
  Component* end() { return rows + next_free; }
};

extern ComponentTable components GUARDED_BY(lock);
// Null until the first trace file is installed.
extern std::FILE* main_file GUARDED_BY(lock);
// Those of all threads, so that closing a stream reaches them.
extern ThreadTrace* thread_traces GUARDED_BY(lock);
extern u32 closed_streams GUARDED_BY(lock);  // how many there have been
// Of the last time line, whoever wrote it; 0 asks for one.
extern std::time_t time_line_second GUARDED_BY(lock);

// The calling thread's record, made when it is missing; null when that fails.
ThreadTrace* CTrcIGetThrAdm() REQUIRES(lock);

// Frees a thread's record; with null the calling thread's own.
void CTrcThrAdmFree(void* thread_trace);

// Where the calling thread's component lines go.
std::FILE* thread_stream() REQUIRES(lock);

// Where notices about the trace itself go: the main trace file or standard error.
std::FILE* notice_stream() REQUIRES(lock);

// What a handle means.
struct Target {
  std::FILE* stream;
  Component* component;   // null for a mere stream
  bool outdated = false;  // the handle was that of a component which is gone

  VEM_UC letter() const { return component != nullptr ? component->letter : u'\0'; }
  i32 indent() const { return component != nullptr ? component->indent : 0; }
  // Whether a component with a letter leaves out lines of this level, or only somebody's wish has
  // asked for them and it ends here.
  bool hides(i32 level) const REQUIRES(lock);
};
Target resolve(DpHandle hdl) REQUIRES(lock);

std::time_t current_second();

}  // namespace trace
