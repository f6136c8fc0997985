#include "host/memory_report.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <iterator>
#include <limits>
#include <new>
#include <string>
#include <vector>

#include "base/threads.h"
#include "host/address_space.h"
#include "host/process_signals.h"
#include "platform/memory.h"
#include "platform/platform.h"
#include "platform/statistics.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text_case.h"

namespace {

constexpr VEM_UC kLine[] = u"------------------------------------------------\n";
// Cut to the width of a column.
constexpr VEM_UC kRule[] = u"--------------------------------------------------";
constexpr VEM_UC kStars[] = u"**************************************************";

u32 saturated(u64 value) {
  return static_cast<u32>(std::min<u64>(value, std::numeric_limits<u32>::max()));
}

u32 kilobytes(u64 bytes) { return saturated(bytes / 1024); }

struct Figure {
  const VEM_UC* name;
  u32 value;
};

template <std::size_t kCount>
void print_figures(std::FILE* stream, const VEM_UC* format, const Figure (&figures)[kCount]) {
  for (const Figure& figure : figures) fprintfU16(stream, format, figure.name, figure.value);
}

void print_heap(std::FILE* stream, const VEM_UC* format) {
  const platform::HeapFigures heap = platform::heap_figures();
  print_figures(stream, format,
                {{u"Total heap size", kilobytes(heap.taken)},
                 {u"Virtual memory regions", kilobytes(heap.taken)},
                 {u"Uncommitted heap memory", 0},
                 {u"Allocated heap memory", kilobytes(heap.used)},
                 {u"Moveable heap memory", 0},
                 {u"DDE shared heap memory", 0}});
}

}  // namespace

// ---- Reports ---------------------------------------------------------------------------------

void NTMemDiagnostic(std::FILE* stream) {
  constexpr VEM_UC kFrame[] = u"*****************************************************\n";
  fprintfU16(stream, u"\n%s* Memory diagnostic                                 *\n%s", kFrame,
             kFrame);
  NTMemDumpSystem(stream);
  NTMemDumpProcess(stream);
  NTMemDumpProcesses(stream);
}

void NTMemDumpSystem(std::FILE* stream) try {
  fprintfU16(stream, u"\nSysteminformation\n%s", kLine);
  fprintfU16(stream, u"%-25.25s : \n", u"Processor-Typ");
  fprintfU16(stream, u"%-25.25s : %d\n", u"Processor-Count", platform::processor_count());
  fprintfU16(stream, u"%-25.25s : NT %d.%d, Build %s\n", u"Operating System",
             platform::kWindowsMajor, platform::kWindowsMinor,
             text_from_system(platform::system_build()).c_str());
  fprintfU16(stream, u"%-25.25s : %s\n%s\n", u"Service Pack", u"", kLine);

  NTPerfFigures figures[4];
  NTPdhGetTaskManager(figures);
  const NTPerfFigures& totals = figures[0];
  // Callers rely on: this spelling.
  fprintfU16(stream, u"\nNT Task Manager Informations\n%s", kLine);
  print_figures(stream, u"%-25.25s : %8d\n",
                {{u"Total Handles", totals.third},
                 {u"Total Threads", totals.second},
                 {u"Total Processes", totals.first}});
  constexpr const VEM_UC* kNames[][3] = {
      {u"Commit Charge Total", u"Commit Charge Limit", u"Commit Charge Peak"},
      {u"Phys.Memory Total", u"Phys.Memory Available", u"File Cache"},
      {u"Kernel Memory Total", u"Kernel Memory Paged", u"Kernel Memory Nonpaged"},
  };
  for (std::size_t i = 0; i < std::size(kNames); ++i) {
    const NTPerfFigures& sizes = figures[i + 1];
    fprintfU16(stream, u"\n");
    print_figures(
        stream, u"%-25.25s : %8d K\n",
        {{kNames[i][0], sizes.first}, {kNames[i][1], sizes.second}, {kNames[i][2], sizes.third}});
  }
  fprintfU16(stream, u"%s\n", kLine);
} catch (const std::bad_alloc&) {
  // The report ends here.
}

void NTMemDumpProcess(std::FILE* stream) {
  NTMemStatusRec status;
  NTMemStatus(&status);
  u32 private_kb;
  NTPdhGetPrivate(&private_kb);
  fprintfU16(stream, u"\nMemory usage of current process\n%s", kLine);
  fprintfU16(stream, u"%-25.25s : %016I64d K\n%-25.25s : %016I64d K\n", u"Total virt.address space",
             status.virtual_bytes / 1024, u"Avail.virt.address space",
             status.free_virtual_bytes / 1024);
  static constexpr VEM_UC kFormat[] = u"%-25.25s : %8d K\n";
  fprintfU16(stream, kFormat, u"Private Pages", private_kb);
  print_heap(stream, kFormat);
  fprintfU16(stream, u"%s\n", kLine);
}

namespace {

// What a process says of itself, or blanks.
void print_process_type(std::FILE* stream, u32 process) {
  VEM_UC rest[60], token[60], type[60];
  if (NTGetProcessType(process, rest, token, type) == 0) {
    fprintfU16(stream, u"|[%s] %s_%s", type, rest, token);
  } else {
    fprintfU16(stream, u"|%-11.11s", u"");
  }
}

}  // namespace

void NTMemDumpProcesses(std::FILE* stream) try {
  constexpr std::size_t kMostProcesses = 500;
  static constexpr VEM_UC kColumns[] =
      u"|%4.4s|%-20.20s|%-11.11s|%10.10s|%10.10s|%10.10s|%10.10s|%8.8s|\n";
  std::vector<u32> processes = platform::process_numbers();
  if (processes.empty()) {
    fprintfU16(stream, u"VEMEnumProcesses fails\n");
    return;
  }
  if (processes.size() > kMostProcesses) processes.resize(kMostProcesses);

  fprintfU16(stream, u"\nMemory usage of all processes\n-----------------------------\n\n");
  fprintfU16(stream, kColumns, u"PID", u"Image", u"Instance", u"Work.Set", u"WS Peak",
             u"Priv.Pages", u"PP Peak", u"Pg Fault");
  fprintfU16(stream, kColumns, kRule, kRule, kRule, kRule, kRule, kRule, kRule, kRule);
  u64 resident = 0, own = 0;
  for (u32 process : processes) {
    platform::ProcessMemory memory;
    if (!platform::process_memory(process, &memory)) continue;
    resident += memory.resident;
    own += memory.own;
    fprintfU16(stream, u"|%4d|%-20.20s", process, text_from_system(memory.name).c_str());
    print_process_type(stream, process);
    // The system keeps no peak of a process's own pages.
    fprintfU16(stream, u"|%8u K|%8u K|%8u K|%-10.10s|%8u|\n", kilobytes(memory.resident),
               kilobytes(memory.most_resident), kilobytes(memory.own), kStars,
               saturated(memory.page_faults / 1024));
  }
  fprintfU16(stream, kColumns, kRule, kRule, kRule, kRule, kRule, kRule, kRule, kRule);
  fprintfU16(stream, u"|%-4.4s|%-20.20s|%-11.11s|%8u K|%-10.10s|%8u K|%-10.10s|%-8.8s|\n\n", u"",
             u"Sum", u"", kilobytes(resident), kStars, kilobytes(own), kStars, kStars);
} catch (const std::bad_alloc&) {
  // The report ends here.
}

void NTHeapDump(std::FILE* stream) try {
  fprintfU16(stream, u"\nHeap - Information\n%s\n", kLine);
  fprintfU16(stream, u"|%4.4s|%-16.16s|%10.10s|%-10.10s|\n", u"Heap", u"Address", u"Size",
             u"Status");
  fprintfU16(stream, u"|%4.4s|%-16.16s|%10.10s|%10.10s|\n", kRule, kRule, kRule, kRule);
  for (const platform::MemoryRegion& heap : platform::memory_regions()) {
    if (heap.source != "[heap]") continue;
    fprintfU16(stream, u"|%4d|%016p|%10I64d|Region    |\n", 0, heap.begin, heap.end - heap.begin);
  }
  fprintfU16(stream, u"\n%s\n", kLine);
  print_heap(stream, u"%-25.25s : %d K\n");
  fprintfU16(stream, u"%s\n", kLine);
} catch (const std::bad_alloc&) {
  // The report ends here.
}

namespace {

struct Snapshot {
  std::FILE* stream = nullptr;
  u32 allowed_growth = 1'048'576;
  std::time_t time = 0;
  u64 busy = 0;
};
Snapshot snapshot;

}  // namespace

void NTHeapSnapshot(std::FILE* stream, u32 allowed_growth) {
  snapshot = {stream, allowed_growth, platform::wall_clock_seconds(),
              platform::heap_figures().used};
}

i32 NTHeapCheck() {
  const u64 busy = platform::heap_figures().used;
  if (busy <= snapshot.busy + snapshot.allowed_growth) return 1;
  if (snapshot.stream == nullptr) return 0;
  constexpr VEM_UC kFrame[] =
      u"**********************************************************************";
  const std::time_t now = platform::wall_clock_seconds();
  VEM_UC then_text[26], now_text[26];
  fprintfU16(snapshot.stream, u"%s\nHEAP exhausted\n%s\n\n", kFrame, kFrame);
  fprintfU16(snapshot.stream, u"Old Heap Size   : %10I64d Bytes %s", snapshot.busy,
             ThrCtime(&snapshot.time, then_text));
  fprintfU16(snapshot.stream, u"New Heap Size   : %10I64d Bytes %s", busy,
             ThrCtime(&now, now_text));
  fprintfU16(snapshot.stream, u"Max. Difference : %10d Bytes\n\n", snapshot.allowed_growth);
  NTHeapDump(snapshot.stream);
  return 0;
}

// ---- Figures ---------------------------------------------------------------------------------

i32 NTHeapSummary(u32* total, u32* region, u32* uncommitted, u32* busy, u32* moveable,
                  u32* dde_shared) {
  const platform::HeapFigures heap = platform::heap_figures();
  *total = *region = saturated(heap.taken);
  *busy = saturated(heap.used);
  *uncommitted = *moveable = *dde_shared = 0;
  return 1;
}

void NTMemStatus(NTMemStatusRec* status) {
  const platform::MemoryStatus memory = platform::memory_status();
  *status = {};
  status->length = sizeof *status;
  if (memory.physical == 0) return;
  status->load = static_cast<u32>(100 - memory.free_physical * 100 / memory.physical);
  status->physical_kb = kilobytes(memory.physical);
  status->free_physical_kb = kilobytes(memory.free_physical);
  status->page_file_kb = kilobytes(memory.physical + memory.swap);
  status->free_page_file_kb = kilobytes(memory.free_physical + memory.free_swap);
  status->virtual_bytes = kHighestAddress - kLowestAddress;
  for (const AddressRegion& region : address_regions()) {
    if (region.state == MEM_FREE) status->free_virtual_bytes += region.size;
  }
}

u32 NTPhysMemoryMB() { return saturated(platform::memory_status().physical >> 20); }

u32 NTMemoryLimitMB() {
  const platform::MemoryStatus memory = platform::memory_status();
  return saturated(std::min(memory.physical, memory.commit_limit / 2) >> 20);
}

// ---- Figures of the whole system -------------------------------------------------------------

i32 NTPdhGetTotals(NTPerfFigures* figures) {
  const platform::SystemCounts counts = platform::system_counts();
  *figures = {counts.processes, counts.threads, counts.open_files};
  return 0;
}

i32 NTPdhGetCommit(NTPerfFigures* figures) {
  static u32 most = 0;
  const platform::MemoryStatus memory = platform::memory_status();
  most = std::max(most, kilobytes(memory.committed));
  *figures = {kilobytes(memory.committed), kilobytes(memory.commit_limit), most};
  return 0;
}

i32 NTPdhGetPhys(NTPerfFigures* figures) {
  const platform::MemoryStatus memory = platform::memory_status();
  *figures = {kilobytes(memory.physical), kilobytes(memory.free_physical),
              kilobytes(memory.file_cache)};
  return 0;
}

i32 NTPdhGetKernel(NTPerfFigures* figures) {
  const platform::MemoryStatus memory = platform::memory_status();
  *figures = {kilobytes(memory.kernel_returnable + memory.kernel_fixed),
              kilobytes(memory.kernel_returnable), kilobytes(memory.kernel_fixed)};
  return 0;
}

i32 NTPdhGetTaskManager(NTPerfFigures* figures) {
  NTPdhGetTotals(&figures[0]);
  NTPdhGetCommit(&figures[1]);
  NTPdhGetPhys(&figures[2]);
  NTPdhGetKernel(&figures[3]);
  return 0;
}

i32 NTPdhGetPrivate(u32* own_kilobytes) {
  platform::ProcessMemory memory = {};
  platform::process_memory(platform::process_number(), &memory);
  *own_kilobytes = kilobytes(memory.own);
  return 0;
}

const NTCpuFigures* NTPdhGetCpu() {
  static NTCpuFigures figures;
  static platform::ProcessorTimes last;
  constexpr i64 kFirstSample = 100;
  if (last.total == 0) {
    last = platform::processor_times();
    platform::sleep_ms(kFirstSample);
  }
  const platform::ProcessorTimes now = platform::processor_times();
  const double total = static_cast<double>(std::max<u64>(now.total - last.total, 1));
  figures.processors = platform::processor_count();
  figures.queue_length = platform::system_counts().running_threads;
  figures.user = 100 * static_cast<double>(now.user - last.user) / total;
  figures.privileged = 100 * static_cast<double>(now.system - last.system) / total;
  figures.sum = figures.user + figures.privileged;
  last = now;
  return &figures;
}

// ---- Defaults of memory parameters -----------------------------------------------------------

namespace {

// The memory to plan with, in megabytes.
i64 planned_memory(const VEM_UC* value) {
  const i64 physical = NTPhysMemoryMB();
  if (value == nullptr) return physical;
  const std::string text = system_name(value);
  i64 memory = std::atoll(text.c_str());
  if (text.find('%') != text.npos) memory = std::clamp<i64>(memory, 5, 200) * physical / 100;
  return std::min(2 * physical, std::max<i64>(memory, 30));
}

}  // namespace

i32 NTMemProfileDefault(const VEM_UC* value, const VEM_UC* name, VEM_UC* text) try {
  const i64 memory = planned_memory(value);
  const i64 step = std::max<i64>((memory - 128) * 25 / 128, 5);
  const i64 roll_buffer = std::clamp<i64>(step * 100, 1024, 32768);
  const struct {
    const VEM_UC* name;
    i64 value;
  } defaults[] = {
      {u"em/initial_size_MB", memory},
      {u"rdisp/roll_shm", roll_buffer},
      {u"rdisp/roll_maxfs", roll_buffer},
      {u"rdisp/pg_shm", std::clamp<i64>((step * 5 + 125) * 8, 1024, 16384)},
      {u"rdisp/pg_maxfs", 32768},
      {u"em/global_area_MB", std::clamp<i64>(memory * 7 / 100, 96, 512)},
  };
  for (const auto& parameter : defaults) {
    if (strcasecmpU16(name, parameter.name) != 0) continue;
    sprintfU16(text, u"%d", static_cast<i32>(parameter.value));
    return 1;
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 0;
}
