// trace_files.h
// The protocol's own files, all in $ZOP_TRACE_DIR or else the working directory:
//
//   dev_zop.trc          errors of all threads, whether tracing is on or not
//   zopPPPPP_TTTTT.trc   what one thread does on traced connections
//   zopstxPPPPP_TTTTT.trc  its statistics, as XML
//
// Each is opened by its first line, and renamed to *.log when it reaches $ZOP_MAX_TRACE bytes. The
// writers write what they are given and never fail; whether a line is wanted is the caller's
// affair:
//
//   ZOP_TRACE(handle, u"%u lines received\n", count);
#pragma once

#include <cstdio>

#include "core/control_block.h"
#include "core/settings.h"
#include "core/thread_globals.h"
#include "text/checked_format.h"

// ---- Who is traced -----------------------------------------------------------------------------
inline bool zop_is_trace_on(const ZopCntl& connection) {
  return zop_traces_all() || connection.traced;
}
bool zop_is_trace_on(ZOP_HANDLE handle);  // any number, also 0

// Writes a line if the connection (a handle or a ZopCntl) is traced; else evaluates no argument.
#define ZOP_TRACE(connection, ...)                  \
  do {                                              \
    if (zop_is_trace_on(connection)) [[unlikely]] { \
      zop_trace_printf(__VA_ARGS__);                \
    }                                               \
  } while (false)

// Bit 0 of on switches one connection. Handle 0 is the process and all its connections: 0 off,
// 1 on, 2 on without the bytes that travel, 3 on with the values of parameters.
void zop_set_trace(ZOP_HANDLE handle, i32 on);

// At the library's first start, and at each start: look the trace variables up.
void zop_trace_env_init();
void zop_trace_env_reread();

// ---- Writers -----------------------------------------------------------------------------------
namespace unchecked {
void zop_trace_printf(const VEM_UC* format, ...);
void zop_stx_printf(const VEM_UC* format, ...);
void zop_error_printf(ZOP_HANDLE handle, const VEM_UC* format, ...);
}  // namespace unchecked

// Into the thread's trace, and from level 2 into the developer trace too.
void zop_trace_puts(const VEM_UC* text);
template <class... A>
void zop_trace_printf(Format<A...> format, A... arguments) {
  unchecked::zop_trace_printf(format, arguments...);
}
template <class... A>
void zop_trace_printf_l3(Format<A...> format, A... arguments) {  // a detail, written all the same
  unchecked::zop_trace_printf(format, arguments...);
}

// Into the thread's statistics file.
template <class... A>
void zop_stx_printf(Format<A...> format, A... arguments) {
  unchecked::zop_stx_printf(format, arguments...);
}

// Into the error file, and into the thread's trace if that is open or the handle (0: none) is
// traced. A formatted text is cut to 1023 units.
void zop_error_file_printf(ZOP_HANDLE handle, const VEM_UC* text);
template <class... A>
void zop_error_printf(ZOP_HANDLE handle, Format<A...> format, A... arguments) {
  unchecked::zop_error_printf(handle, format, arguments...);
}

// Sixteen bytes a line. Nothing for a missing file or missing data.
void zop_hex_dump(std::FILE* file, u32 indent, const void* data, u32 length);
// The same into the thread's trace.
void zop_trace_dump(u32 indent, const void* data, u32 length);

// The text and the calling thread's stack, into the error file, which stays its developer trace.
// Nothing when the developer trace has a file of its own.
void zopStackTrace(const VEM_UC* text);

// ---- The files ---------------------------------------------------------------------------------
// Before each line: opens the calling thread's file, or starts it anew when that is due. Null when
// it cannot be had.
std::FILE* zop_check_thread_trace();
std::FILE* zop_check_stat_trace();
// At a thread's end: completes and closes both of its files.
void zop_close_thread_traces(ZopThreadGlobals* block);
// Deletes the trace and the statistics file that any thread wrote to last.
void zop_remove_last_traces();

void zop_trace_init_dir();  // settles the error file's name and size, once
const VEM_UC* zop_get_error_file_name();
void zop_open_error_file();
void zop_close_error_file();  // the next error opens it again
void zop_error_file_exit();   // the same at the library's unloading, which forgets the name too
