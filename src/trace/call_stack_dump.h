// call_stack_dump.h
// Writes call stacks into the developer trace, with the program, the time and the machine. Register
// the process and its threads first. The stacks of threads other than the calling one cannot be
// read; the dump says so.
#pragma once

#include "trace/trace.h"

// Every registration answers 1. Handles are only printed; null will do.
int StkDbgSetProcess(u32 process_number, void* process);
int StkDbgAddThread(u32 thread_number, void* thread);  // at most 100

// With all_threads 0 the dump shows only a thread that has registered an exception.
int StkDbgSetOptions(u32 all_threads, u32 unused1, u32 unused2, u32 unused3);

// Writes the registered call stacks; answers 0.
int DpTrcCStack(DpHandle hdl);
int DpTrcCStackBare(DpHandle hdl);  // without the two lines around them
