// attempt.h
// For work on tables whose size a partner has chosen: memory that runs out must fail that work, not
// end the process.
//
//   if (!tables::attempt([&] { line = ox_tappend(table, nullptr); })) return ZOPGET_NO_MEMORY;
#pragma once

#include <utility>

namespace tables {

// While it is set, a runtime error of this thread throws FailedAttempt and calls no handler.
inline thread_local constinit bool attempting = false;
struct FailedAttempt {};

// False when the work has raised a runtime error. A table that could not grow may be empty then.
template <class Work>
[[nodiscard]] bool attempt(Work work) {
  struct Scope {
    const bool before = std::exchange(attempting, true);
    ~Scope() { attempting = before; }
  } scope;
  try {
    work();
    return true;
  } catch (const FailedAttempt&) {
    return false;
  }
}

// The same for work that adds or deletes one line at a time: a table keeps the lines it has.
inline thread_local constinit bool keeping_lines = false;
template <class Work>
[[nodiscard]] bool attempt_keeping_lines(Work work) {
  struct Scope {
    const bool before = std::exchange(keeping_lines, true);
    ~Scope() { keeping_lines = before; }
  } scope;
  return attempt(work);
}

}  // namespace tables
