// call_stack_dump.h
// Writes call stacks into the developer trace, with the program, the time and the machine. Register
// the process and its threads first. Only the calling thread's stack can be read, and the one of a
// thread as it was when it registered an exception; the dump says so of the others.
#pragma once

#include "trace/trace.h"

// Writes the stacks into the trace; answers 0. The bare form leaves out the lines around them.
int DpTrcCStack(DpHandle hdl);
int DpTrcCStackBare(DpHandle hdl);

// Registration. Threads go by the system's numbers (platform::thread_number). Handles are only
// printed; null will do. Each answers 1.
int StkDbgSetProcess(u32 process_number, void* process);
int StkDbgAddThread(u32 thread_number, void* thread);  // at most 100

// With all_threads 0 the dump shows only the thread that has registered an exception.
int StkDbgSetOptions(u32 all_threads, u32 unused1, u32 unused2, u32 unused3);

// The calling thread met an exception; its code is one of Windows. Null changes nothing.
struct StkDbgException {
  u32 code;
};
int StkDbgSetException(const StkDbgException* exception);
const VEM_UC* StkDbgExceptionName(u32 code);

// Registers the exception and runs the routine, unless VEM_DEBUG_IGNORE is "YES". Answers 0.
int StkDbgRunFilter(void (*routine)(), const StkDbgException* exception);

// The dump itself, to a stream (null: standard output); answers 0.
void StkDbgSetOutput(std::FILE* stream);
int StkDbgDump();
