// trace_files.h
// The protocol's own files, all in $ZOP_TRACE_DIR or else the working directory:
//
//   dev_zop.trc            errors of all threads, whether tracing is on or not (error_file.h)
//   zopPPPPP_TTTTT.trc     what one thread does on traced connections
//   zopstxPPPPP_TTTTT.trc  its statistics, as XML
//
// Each is opened by its first line, and renamed to *.log when it reaches $ZOP_MAX_TRACE bytes. The
// writers write what they are given and never fail; whether a line is wanted is the caller's
// affair:
//
//   ZOP_TRACE(handle, u"%u lines received\n", count);
#pragma once

#include <cstdio>

#include "core/connection_table.h"
#include "core/error_file.h"
#include "core/hex_lines.h"
#include "core/settings.h"
#include "text/checked_format.h"

// ---- Who is traced -----------------------------------------------------------------------------
inline bool zop_is_trace_on(const ZopCntl& connection) {
  return zop_traces_all() || connection.traced;
}
inline bool zop_is_trace_on(ZOP_HANDLE handle) {  // any number, also 0
  if (zop_traces_all()) return true;
  const ZopCntl* connection = zop_get_cntl_any(handle);
  return connection != nullptr && connection->traced;
}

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

// A hex dump in the thread's trace.
void zop_trace_dump(u32 indent, const void* data, u32 length);

// ---- The files of a thread ---------------------------------------------------------------------
// Before each line: opens the calling thread's file, or starts it anew when that is due. Null when
// it cannot be had.
std::FILE* zop_check_thread_trace();
std::FILE* zop_check_stat_trace();
// The opening alone, unless the file is open.
void zop_open_thread_trace();
void zop_open_stat_trace();
bool zop_thread_trace_is_open();

// Close the calling thread's file and take this one over in its place, which may be null.
IoCode zop_set_thread_trace_file(std::FILE* file);
IoCode zop_set_stat_trace_file(std::FILE* file);
// At a thread's end: completes and closes both of its files.
void zop_close_thread_traces(ZopThreadGlobals* block);

// Files that are opened from now on go there. The error file and the calling thread's files are
// closed with a notice; other threads go on with theirs.
void zop_set_trace_dir(const VEM_UC* directory);

// Deletes the trace and the statistics file that any thread wrote to last. Answers the size of a
// ZopHandleTableState.
u32 zop_remove_trace_files();
