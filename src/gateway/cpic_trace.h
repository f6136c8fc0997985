// cpic_trace.h
// When the layer's trace is switched on. It is the developer trace, in a file "CPICTRC" + process
// number unless one is open already. The first call that decides does so for the process.
#pragma once

#include <cstdio>

#include "trace/trace.h"

// Unless it is decided already: a level that is set stays; else, with use_env, CPIC_TRACE decides;
// else, with use_level, a level above 0. mark_done makes "off" a decision too.
void CpicTrcInit(bool use_env, bool use_level, i32 level, bool mark_done, const VEM_UC* caller);

// The trace file that is open, or a new one of that name in CPIC_TRACE_DIR. Standard error at level
// 0, and when it cannot be opened.
DpHandle CpicTrcOpen(const VEM_UC* name, const VEM_UC* caller);

// No program's call leads here yet.
// Other ways for a program to decide. Results are 0 or a CpicReturnCode.
u32 VEM_CMTRACE(i32 level, const VEM_UC* name);
u32 VEM_CMSETTRACEPTR(std::FILE* file, const VEM_UC* name, i32 level);  // closes the old file
void CMSetCPICTrace();  // by the first line "CPIC_TRACE=" of the side-info file
u32 CpicTrcSetDone();
u32 CpicTrcGetLevel(i32* level);  // 20 while nothing is decided
u32 CpicTrcGetFile(DpHandle* file);

namespace cpic {

// How most calls begin.
inline void set_trace_up(const VEM_UC* caller) { CpicTrcInit(true, false, 0, true, caller); }

}  // namespace cpic
