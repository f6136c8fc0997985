// memory_report.h
// No program's call leads here yet.
// The memory diagnostic of the process: a text report and the figures behind it. Callers use one
// thread at a time. When memory runs out, a report ends early and a figure is 0.
#pragma once

#include <cstdio>

#include "platform/types.h"

// ---- Reports ---------------------------------------------------------------------------------
void NTMemDiagnostic(std::FILE* stream);  // the next three
void NTMemDumpSystem(std::FILE* stream);
void NTMemDumpProcess(std::FILE* stream);
void NTMemDumpProcesses(std::FILE* stream);
void NTHeapDump(std::FILE* stream);

// Remembers how much of the heap is in use. NTHeapCheck answers 1 while it has not grown by more
// than the allowed bytes since then (a megabyte without a snapshot), else 0 and a report to the
// snapshot's stream.
void NTHeapSnapshot(std::FILE* stream, u32 allowed_growth);
i32 NTHeapCheck();

// ---- Figures ---------------------------------------------------------------------------------
// Sums over the heap in bytes, at most what 32 bits hold; 1.
i32 NTHeapSummary(u32* total, u32* region, u32* uncommitted, u32* busy, u32* moveable,
                  u32* dde_shared);

struct NTMemStatusRec {
  u32 length;
  u32 load;  // percent of the physical memory in use
  u32 physical_kb;
  u32 free_physical_kb;
  u32 page_file_kb;  // all that can be committed: physical memory and page files
  u32 free_page_file_kb;
  u64 virtual_bytes;
  u64 free_virtual_bytes;
};
void NTMemStatus(NTMemStatusRec* status);
u32 NTPhysMemoryMB();
u32 NTMemoryLimitMB();  // the physical memory, or half the commit limit when that is less

// The default of a memory parameter for this machine. The value text is the memory to plan with: in
// megabytes, or in percent of the physical memory ("50%"); null is all of it. 1, or 0 for a name
// without such a default.
i32 NTMemProfileDefault(const VEM_UC* value, const VEM_UC* name, VEM_UC* text);

// ---- Figures of the whole system -------------------------------------------------------------
// Sizes are in K. The calls answer 0.
struct NTPerfFigures {
  u32 first;
  u32 second;
  u32 third;
};
i32 NTPdhGetTotals(NTPerfFigures* figures);       // processes, threads, open files
i32 NTPdhGetCommit(NTPerfFigures* figures);       // promised to programs: now, limit, most so far
i32 NTPdhGetPhys(NTPerfFigures* figures);         // physical memory: all, free, file cache
i32 NTPdhGetKernel(NTPerfFigures* figures);       // the system's own: all, returnable, fixed
i32 NTPdhGetTaskManager(NTPerfFigures* figures);  // these four
i32 NTPdhGetPrivate(u32* kilobytes);              // what this process shares with nobody

struct NTCpuFigures {
  u32 processors;
  u32 queue_length;  // threads that run or could run
  double user;       // percent of the processors' time since the last call
  double privileged;
  double sum;
};
const NTCpuFigures* NTPdhGetCpu();  // takes 100 ms at the first call

// The counters need no preparation: 0.
inline i32 NTPdhOpenTotals() { return 0; }
inline i32 NTPdhOpenCommit() { return 0; }
inline i32 NTPdhOpenPhys() { return 0; }
inline i32 NTPdhOpenKernel() { return 0; }
inline i32 NTPdhOpenPrivate() { return 0; }
inline i32 NTPdhOpenCpu() { return 0; }
inline i32 NTPdhCloseTotals() { return 0; }
inline i32 NTPdhCloseCommit() { return 0; }
inline i32 NTPdhClosePhys() { return 0; }
inline i32 NTPdhCloseKernel() { return 0; }
inline i32 NTPdhClosePrivate() { return 0; }
inline i32 NTPdhCloseCpu() { return 0; }

// ---- Page files ------------------------------------------------------------------------------
// This system has none in the form of files with limits of their own.
struct NTPageFileEntry {
  VEM_UC path[256];
  u32 minimum_kb;
  u32 maximum_kb;
  u32 available_kb;
  u32 current_kb;
  u32 free_disk_kb;
};
inline i32 NTPageFilesLoad() { return 2; }
inline i32 NTPageFilesGet(u32* /*minimum*/, u32* /*maximum*/, u32* /*available*/, u32* /*current*/,
                          NTPageFileEntry** /*table*/, u32* /*count*/) {
  return 1;
}
inline void NTPageFilesFree() {}
