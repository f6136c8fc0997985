// runtime_error.h
// The one failure path of the runtime: misuse of a table, exhausted storage, damaged memory. A
// raise hands a description to the installed handler and ends the calling thread; it never returns.
// Code raises one with OX_RAISE (raise.h).
//
// The stack is unwound, and a handler may throw: no lock is held at a raise, and no function on the
// way is noexcept.
#pragma once

#include "platform/types.h"
#include "text/checked_format.h"

// source_id reads "$Id: src/tables/linear_index.cpp#1 $"; a handler prints the file's name alone.
using OxErrorHandler = void (*)(const VEM_UC* function, const VEM_UC* error_id, u32 line,
                                const VEM_UC* source_id, const VEM_UC* const* parameters,
                                u32 parameter_count);

// Installs the handler for all threads (null removes it) and answers the one before. Without a
// handler a raise writes its id and parameters to standard error. Then, as after a handler that
// returns, it ends the calling thread with exit code -1; the main thread takes the process with it.
OxErrorHandler ox_zenukSetHandler(OxErrorHandler handler);

namespace unchecked {
void ox_zenukPar(u32 n, const VEM_UC* format, ...);
}  // namespace unchecked

// Sets parameter n (1 to 9) of this thread's next raise, in the format language of
// text/formatted_text.h. At most 200 characters are kept; an empty text changes nothing.
template <class... A>
void ox_zenukPar(u32 n, Format<A...> format, A... arguments) {
  unchecked::ox_zenukPar(n, format, arguments...);
}

[[noreturn]] void ox_zenuk(const VEM_UC* function, const VEM_UC* error_id, u32 line,
                           const VEM_UC* source_id);
[[noreturn]] void ox_assert(const VEM_UC* function, u32 line, const VEM_UC* source_id);

// The parameters that a thread has set for its next raise.
struct OxErrorParameters {
  struct Slot {
    VEM_UC text[201];
    u32 length;  // 0: not set
  };
  Slot slots[9];
};

// The calling thread's parameters, made at first use; null when they cannot be had.
OxErrorParameters* ox_zenukGetPar();

// Frees the calling thread's parameters (pass them, or null). Runs at the thread's end.
void ox_zenukParFree(void* parameters);

// Deletes the thread-local key behind them. Not for the library's unload notice: other threads may
// still raise.
void ox_zenukKeyDelete();

// Notes of the table or the kind of memory that the next raise is about. Nothing records them.
inline void ox_zenukSetTab(u32, const void*) {}
inline void ox_zenukSetMem(u32) {}
