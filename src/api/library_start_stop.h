// library_start_stop.h
// The library's life in a process:
//
//   attached     by its loading. Drivers, hooks and settings are in place; no file has been
//                touched, and functions that take a connection answer ZOP_NOT_INITIALIZED.
//   initialised  by ZopInitU, which whatever opens, accepts or installs calls first.
//   detached     by its unloading, or by the end of the process.
//
// A program that links the rooms statically is attached by its first ZopInitU.
//
// Locks are taken in this order: the library's, the fast driver's, that of the installed functions,
// that of the types, that of the data ids. Call ZopInitU under none of them.
#pragma once

#include "core/error_file.h"
#include "core/settings.h"
#include "platform/lock.h"
#include "zop/settings.h"

inline constinit platform::Lock zop_library_lock = {};  // guards attaching and initialising
inline void zopCsLock() ACQUIRES(zop_library_lock) { platform::lock_enter(&zop_library_lock); }
inline void zopCsUnlock() RELEASES(zop_library_lock) { platform::lock_leave(&zop_library_lock); }

inline constinit platform::Lock zop_fast_driver_lock = {};  // guards the loading of that driver
inline void zopCsLock2() ACQUIRES(zop_fast_driver_lock) {
  platform::lock_enter(&zop_fast_driver_lock);
}
inline void zopCsUnlock2() RELEASES(zop_fast_driver_lock) {
  platform::lock_leave(&zop_fast_driver_lock);
}

// With ZOP_TRACE_TIME=1 the line goes into the error file.
inline void zop_trace_step(const VEM_UC* line) {
  if (zop_settings.trace_time == 1) zop_error_file_printf(0, line);
}

// Tells the thread layer that the process is another's.
void zop_attach_early();

// Attaches, once. A server's arguments (or null) start the gateway's layer, which copies them.
// Answers 0.
i32 ZopProcessAttach(VEM_UC** argv);

// The part of it that is done once.
void ZopInitInternal() REQUIRES(zop_library_lock);

// Frees what the library keeps for the calling thread. Answers 0.
i32 zop_thread_detach();

// Frees what threads share, so none but the calling one may ever have used it (platform/notices.h).
// Open connections are dropped, not closed. A later ZopInitU starts anew. Answers 0.
i32 ZopProcessDetach();

// The own host's name as the start has found it, and the most units that it can have.
VEM_UC* zop_init_hook_slot(u32* size);
