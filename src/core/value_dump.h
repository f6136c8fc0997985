// value_dump.h
// The values of a call's parameters and tables as hex dumps in the thread's trace. Nothing is read
// beyond the length that the program has given. Every pointer may be null.
#pragma once

#include <cstdio>

#include "core/io_trace.h"
#include "platform/types.h"
#include "zop/types.h"

// Whether no trace may show what its calls carry.
inline bool zop_hides_values(const ZopCntl* connection) {
  return connection != nullptr && (connection->secret_call || zop_hides_bytes(*connection));
}

// With a head line, if ZOP_TRACE_DUMP asks for it and the thread's trace is open. A mask stands for
// each value that must not be shown.
void zop_trc_function(ZOP_HANDLE handle, const VEM_UC* api_name, const VEM_UC* direction,
                      const ZOP_PARAMETER* parameters, const ZOP_PARAMETER* changing,
                      const ZOP_TABLE* tables, const VEM_UC* const* exception);

// The dump alone. wide doubles the lengths expected of fixed types. All levels show the same, and
// the file is the thread's trace, which may be started anew on the way.
void zop_trc_dump_call(u32 level, std::FILE* file, u32 wide, const ZOP_PARAMETER* parameters,
                       const ZOP_PARAMETER* changing, const ZOP_TABLE* tables,
                       const VEM_UC* const* exception);
