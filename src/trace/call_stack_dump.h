// call_stack_dump.h
// Writes call stacks into the developer trace, with the program, the time and the machine. Register
// the process and its threads first. Only the calling thread's stack can be read, and the one of a
// thread as it was when it registered an exception; the dump says so of the others.
#pragma once

#include <string>
#include <vector>

#include "platform/platform.h"
#include "trace/trace.h"

// Writes the stacks into the trace; answers 0. The bare form leaves out the lines around them.
int DpTrcCStack(DpHandle hdl);
int DpTrcCStackBare(DpHandle hdl);

// ---- Registration ----------------------------------------------------------------------------
// Threads go by the system's numbers (platform::thread_number). Handles are only printed; null will
// do. Each answers 1.
int StkDbgSetProcess(u32 process_number, void* process);
int StkDbgAddThread(u32 thread_number, void* thread);     // at most 100
int StkDbgAddThreadRec(u32 thread_number, void* thread);  // the same: no handle needs a duplicate
inline int StkDbgAlloc() { return 1; }  // what is registered lives in static storage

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
// Says that such a routine, or the dump, has met an exception itself. Answers 1: it is given up.
int StkDbgFilter();

// ---- The dump --------------------------------------------------------------------------------
void StkDbgSetOutput(std::FILE* stream);  // null: standard output
int StkDbgDump();                         // answers 0

// Writes a piece of the dump.
void stack_dump_print_unchecked(const VEM_UC* format, ...);
template <class... A>
void StkDbgPrint(Format<A...> format, A... arguments) {
  stack_dump_print_unchecked(format, arguments...);
}

// Function names come from symbol tables in program files. Mode 1 releases the tables after each
// dump, 0 keeps them for the next one. DpTrcCStack chooses once, by the profile parameter
// "nt/unload_modules" ("yes": 1); a plain StkDbgDump by VEM_DEBUG_UNLOAD_MODULES ("NO": 0).
void StkDbgSetUnloadMode(u32 mode);
inline int StkDbgInitSymbols() { return 1; }  // each table is read when a frame first needs it
int StkDbgCleanup();                          // the end of each dump; answers 1

// The parts of the dump. A thread goes by its place in the order of registration, from 0.
// They and the small services may throw std::bad_alloc, which StkDbgDump catches.
void StkDbgMarkFault();  // finds the thread that registered the exception
void StkDbgPrintDump();
void StkDbgPrintSystem();
void StkDbgPrintCpu();
void StkDbgPrintBuild();
// Reads a thread's stack; false, and a line that says so, when it cannot be had.
bool StkDbgGetContext(u32 thread, std::vector<platform::StackFrame>* stack);
void StkDbgWalk(u32 thread, const std::vector<platform::StackFrame>& stack);

// ---- Small services --------------------------------------------------------------------------
std::u16string StkDbgProgramDir();  // with a slash at its end
// That folder, ';' and the variable _NT_SYMBOL_PATH (its name between '%' when it is not set). The
// dump has no use for it: here symbols stand in the program files themselves.
std::u16string StkDbgSymbolPath();
u64 StkDbgModuleBase(u64 address);  // where the file that holds the address is loaded; 0: in none
// A text of the registry (platform/registry.h); empty when it cannot be read.
void StkDbgRegValue(const VEM_UC* key, const VEM_UC* name, std::u16string* text);

// No program's call leads here yet.
// What the system does not tell; each answers its failure.
inline int StkDbgLineOf(u64 /*address*/, std::u16string* /*file*/, u32* /*line*/) { return 0; }
inline int StkDbgReadMemory(u64 /*address*/, void* /*target*/, u32 /*size*/) { return 0; }
inline void* StkDbgFunctionTable(u64 /*address*/) { return nullptr; }
