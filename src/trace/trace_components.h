// trace_components.h
// No program's call leads here yet, except to CTrcNewComp and CTrcAddComp.
// Components of the developer trace: areas of the library with a letter, a level and an indent of
// their own. Their handles work wherever a trace handle is asked for. A component's lines appear
// when both its own level and the global one allow it.
#pragma once

#include "trace/trace.h"

// Told a component's effective level, the smaller of its own and the global one, at every change.
// Runs with the trace lock held.
using CTrcLevelHook = void (*)(int level);

// Registers a component; needs a main trace file. Level 3 for the letter M, else 1. On failure -1,
// and the handle is standard error. With last, no component can follow.
int CTrcNewComp(VEM_UC letter, DpHandle* hdl, CTrcLevelHook hook, u8 last);
int CTrcAddComp(VEM_UC letter, DpHandle* hdl, CTrcLevelHook hook);

enum CTrcParam : u32 {
  CTP_LEVEL = 0x10000000,        // i32; reads as the effective level
  CTP_FILEPOINTER = 0x10000001,  // std::FILE*, the calling thread's trace stream; cannot be set
  CTP_HOOKFUNC = 0x10000002,     // CTrcLevelHook
};
int CTrcGetParam(DpHandle hdl, u32 parameter, void* value);
int CTrcSetParam(DpHandle hdl, u32 parameter, i64 value);  // a pointer as its address

// Sets the levels of the components named by their letters: lower case 1, upper case 3. Mode 1
// raises them, 2 lowers them, 3 switches all others off and allows "all" or "All" in front. A level
// of 0 or more becomes the global one. The old state is answered in what is not null. 0 or -1.
int CTrcSetComps(const VEM_UC* components, u8 mode, i32 level, const VEM_UC** old_components,
                 i32* old_level);

// The components that are on, in the same form, into a buffer of at least 41 units.
const VEM_UC* CTrcGetActiveComps(VEM_UC* buffer, i32 size);

// Writes levels and components to the main trace file; -1 when there is none.
int CTrcPrintActive();

// Calls the level hook of a component, or with null those of all.
void CTrcCallHooks(DpHandle component);

// Two blanks a step in front of a component's lines. Always 0.
int CTrcAddIndent(DpHandle hdl, i32 delta);
int CTrcSetIndent(DpHandle hdl, i32 indent);
int CTrcAddIndentAll(i32 delta);
int CTrcSetIndentAll(i32 indent);
