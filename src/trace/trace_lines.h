// trace_lines.h
// Puts the lines of the developer trace together and writes them. For src/trace alone.
#pragma once

#include "trace/trace.h"

enum DpEncoding : i32 {
  DP_NARROW = 1,  // format and texts are 8-bit
  DP_WIDE = 2,
};

enum DpLineFlags : u32 {
  DP_TIME_LINE = 1,   // a time line first, when the second has changed
  DP_THREAD_TAG = 2,  // "[Thr 1234] " in front of the text
  DP_WARNING = 4,     // a warning in place of an error
};

// A plain line; an error or warning line, which ends with the location; an error line with errno.
void DpITrc(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments);
void DpITrcErr(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments);
void DpISysErr(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments);

// Date and time, at most once a second for all handles together.
void DpITrcTime(DpHandle hdl, u32 flags);

// Writes the calling thread's tag into a buffer of at least 32 units; answers its length.
int DpTrcThrTag(VEM_UC* buffer);

namespace trace {

inline constexpr VEM_UC kErrorPrefix[] = u"*** ERROR => ";
inline constexpr VEM_UC kWarningPrefix[] = u"*** WARNING => ";

// The text of an error number as errno holds it; null for a number without one.
const VEM_UC* errno_text(int error);

}  // namespace trace
