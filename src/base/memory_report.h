// memory_report.h
// The memory diagnostic of the process: a text report and the figures behind it. Callers use one
// thread at a time.
//
// Counters that Windows keeps of all processes, of its kernel and of its page files do not exist
// here: their figures are 0 and their calls answer that they cannot be had.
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
u32 NTMemoryLimitMB();  // the physical memory, or half of what can be committed when that is less

// The default of a memory parameter for this machine. The value text is the memory to plan with: in
// megabytes, or in percent of the physical memory ("50%"); null is all of it. 1, or 0 for a name
// without such a default.
i32 NTMemProfileDefault(const VEM_UC* value, const VEM_UC* name, VEM_UC* text);

// ---- Figures that cannot be had --------------------------------------------------------------
struct NTPerfFigures {
  u32 first;
  u32 second;
  u32 third;
};
inline i32 no_figures(NTPerfFigures* figures) {
  *figures = {};
  return 1;
}
inline i32 NTPdhGetTotals(NTPerfFigures* figures) { return no_figures(figures); }
inline i32 NTPdhGetCommit(NTPerfFigures* figures) { return no_figures(figures); }
inline i32 NTPdhGetPhys(NTPerfFigures* figures) { return no_figures(figures); }
inline i32 NTPdhGetKernel(NTPerfFigures* figures) { return no_figures(figures); }
inline i32 NTPdhGetTaskManager(NTPerfFigures* four) {
  for (int i = 0; i < 4; ++i) no_figures(&four[i]);
  return 0;
}
inline i32 NTPdhGetPrivate(u32* kilobytes) { return *kilobytes = 0, 1; }

struct NTCpuFigures {
  u32 processors;
  u32 queue_length;
  double user;
  double privileged;
  double sum;
};
inline const NTCpuFigures* NTPdhGetCpu() { return nullptr; }

inline i32 NTPdhOpenTotals() { return 1; }
inline i32 NTPdhOpenCommit() { return 1; }
inline i32 NTPdhOpenPhys() { return 1; }
inline i32 NTPdhOpenKernel() { return 1; }
inline i32 NTPdhOpenPrivate() { return 1; }
inline i32 NTPdhOpenCpu() { return 1; }
inline i32 NTPdhCloseTotals() { return 0; }
inline i32 NTPdhCloseCommit() { return 0; }
inline i32 NTPdhClosePhys() { return 0; }
inline i32 NTPdhCloseKernel() { return 0; }
inline i32 NTPdhClosePrivate() { return 0; }
inline i32 NTPdhCloseCpu() { return 0; }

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
