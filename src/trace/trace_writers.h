// trace_writers.h
// No program's call leads here yet, except to DpSqueezeBlanks.
// What a host of the library may add to the developer trace. The writers stand in trace.h.
#pragma once

#include "trace/trace.h"

// Hooks of a host; null for none. A record has 64 units; its kind says how they are divided:
//   'm'  text 38, first parameter 7, second parameter 7, file 8, line 4
//   'l'  text 52, file 8, line 4
//   ' '  text 64. From DpSysLogLoc: text and location, filled up with zeros, and ended by one if
//        they are longer
using DpCallTraceHook = void (*)(const void* value, i64 detail);
using DpSysLogWriter = void (*)(VEM_UC kind, const void* value, const VEM_UC* record);
using DpFieldCopier = void (*)(VEM_UC* target, const VEM_UC* text, u32 width);
void DpSetHooks(DpCallTraceHook call_trace, DpSysLogWriter writer, DpFieldCopier copier);

// Describes the program at the head of a trace; system number and id may be null. -1 when the
// component's level is below the line's.
int CTrcVersionBlock(DpHandle hdl, i32 release, i32 patch_level, i32 patch_number,
                     i32 internal_number, const VEM_UC* system_number, const VEM_UC* system_id);
int CTrcVersion(DpHandle hdl, i32 release, i32 patch_level, i32 patch_number, i32 internal_number);

// Writes " (errno: text)" without a newline.
void DpTrcErrnoText(DpHandle hdl);

// Leaves one blank of every run among the first length units; zeros fill the rest.
void DpSqueezeBlanks(VEM_UC* text, i32 length);

// The bodies of the checked operations below (text/checked_format.h).
namespace unchecked {
int DpTrcDiscard(DpHandle hdl, const VEM_UC* format, ...);
int DpTrcDiscardA(DpHandle hdl, const char* format, ...);
}  // namespace unchecked

// Formats and writes nothing; answers the length.
template <class... A>
int DpTrcDiscard(DpHandle hdl, Format<A...> format, A... arguments) {
  return unchecked::DpTrcDiscard(hdl, format, arguments...);
}
template <class... A>
int DpTrcDiscardA(DpHandle hdl, NarrowFormat<A...> format, A... arguments) {
  return unchecked::DpTrcDiscardA(hdl, format, arguments...);
}
