#include "base/memory_report.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <string>

#include "base/address_space.h"
#include "base/formatted_text.h"
#include "base/system_names.h"
#include "base/text_case.h"
#include "base/threads.h"
#include "platform/memory.h"
#include "platform/platform.h"

namespace {

constexpr VEM_UC kLine[] = u"------------------------------------------------\n";

u32 saturated(u64 value) {
  return static_cast<u32>(std::min<u64>(value, std::numeric_limits<u32>::max()));
}

struct Figure {
  const VEM_UC* name;
  u32 value;
};

template <std::size_t kCount>
void print_figures(std::FILE* stream, const VEM_UC* format, const Figure (&figures)[kCount]) {
  for (const Figure& figure : figures) fprintfU16(stream, format, figure.name, figure.value);
}

}  // namespace

// ---- Reports ---------------------------------------------------------------------------------

void NTMemDiagnostic(std::FILE* stream) {
  constexpr VEM_UC kStars[] = u"*****************************************************\n";
  fprintfU16(stream, u"\n%s* Memory diagnostic                                 *\n%s", kStars,
             kStars);
  NTMemDumpSystem(stream);
  NTMemDumpProcess(stream);
  NTMemDumpProcesses(stream);
}

void NTMemDumpSystem(std::FILE* stream) {
  fprintfU16(stream, u"\nSysteminformation\n%s", kLine);
  fprintfU16(stream, u"%-25.25s : \n", u"Processor-Typ");
  fprintfU16(stream, u"%-25.25s : %d\n", u"Processor-Count", platform::processor_count());
  fprintfU16(stream, u"%-25.25s : NT %d.%d, Build %s\n", u"Operating System",
             platform::kWindowsMajor, platform::kWindowsMinor,
             text_from_system(platform::system_build()).c_str());
  fprintfU16(stream, u"%-25.25s : %s\n%s\n", u"Service Pack", u"", kLine);

  NTPerfFigures totals, commit, physical, kernel;
  NTPdhGetTotals(&totals);
  NTPdhGetCommit(&commit);
  NTPdhGetPhys(&physical);
  NTPdhGetKernel(&kernel);
  fprintfU16(stream, u"\nNT Task Manager Informations\n%s", kLine);
  print_figures(stream, u"%-25.25s : %8d\n",
                {{u"Total Handles", totals.third},
                 {u"Total Threads", totals.second},
                 {u"Total Processes", totals.first}});
  const struct {
    const VEM_UC* names[3];
    const NTPerfFigures& figures;
  } groups[] = {
      {{u"Commit Charge Total", u"Commit Charge Limit", u"Commit Charge Peak"}, commit},
      {{u"Phys.Memory Total", u"Phys.Memory Available", u"File Cache"}, physical},
      {{u"Kernel Memory Total", u"Kernel Memory Paged", u"Kernel Memory Nonpaged"}, kernel},
  };
  for (const auto& [names, figures] : groups) {
    fprintfU16(stream, u"\n");
    print_figures(
        stream, u"%-25.25s : %8d K\n",
        {{names[0], figures.first}, {names[1], figures.second}, {names[2], figures.third}});
  }
  fprintfU16(stream, u"%s\n", kLine);
}

void NTMemDumpProcess(std::FILE* stream) {
  NTMemStatusRec status;
  NTMemStatus(&status);
  u32 total, region, uncommitted, busy, moveable, dde_shared, private_kb;
  NTHeapSummary(&total, &region, &uncommitted, &busy, &moveable, &dde_shared);
  NTPdhGetPrivate(&private_kb);
  fprintfU16(stream, u"\nMemory usage of current process\n%s", kLine);
  fprintfU16(stream, u"%-25.25s : %016I64d K\n%-25.25s : %016I64d K\n", u"Total virt.address space",
             status.virtual_bytes / 1024, u"Avail.virt.address space",
             status.free_virtual_bytes / 1024);
  print_figures(stream, u"%-25.25s : %8d K\n",
                {{u"Private Pages", private_kb},
                 {u"Total heap size", total / 1024},
                 {u"Virtual memory regions", region / 1024},
                 {u"Uncommitted heap memory", uncommitted / 1024},
                 {u"Allocated heap memory", busy / 1024},
                 {u"Moveable heap memory", moveable / 1024},
                 {u"DDE shared heap memory", dde_shared / 1024}});
  fprintfU16(stream, u"%s\n", kLine);
}

void NTMemDumpProcesses(std::FILE* stream) { fprintfU16(stream, u"VEMEnumProcesses fails\n"); }

void NTHeapDump(std::FILE* stream) {
  constexpr VEM_UC kRule[] = u"--------------------------------------------------";
  fprintfU16(stream, u"\nHeap - Information\n%s\n", kLine);
  fprintfU16(stream, u"|%4.4s|%-16.16s|%10.10s|%-10.10s|\n", u"Heap", u"Address", u"Size",
             u"Status");
  fprintfU16(stream, u"|%4.4s|%-16.16s|%10.10s|%10.10s|\n", kRule, kRule, kRule, kRule);
  for (const platform::MemoryRegion& heap : platform::memory_regions()) {
    if (heap.source != "[heap]") continue;
    fprintfU16(stream, u"|%4d|%016p|%10d|Region    |\n", 0, heap.begin,
               saturated(heap.end - heap.begin));
  }
  u32 total, region, uncommitted, busy, moveable, dde_shared;
  NTHeapSummary(&total, &region, &uncommitted, &busy, &moveable, &dde_shared);
  fprintfU16(stream, u"\n%s\n", kLine);
  print_figures(stream, u"%-25.25s : %d K\n",
                {{u"Total heap size", total / 1024},
                 {u"Virtual memory regions", region / 1024},
                 {u"Uncommitted heap memory", uncommitted / 1024},
                 {u"Allocated heap memory", busy / 1024},
                 {u"Moveable heap memory", moveable / 1024},
                 {u"DDE shared heap memory", dde_shared / 1024}});
  fprintfU16(stream, u"%s\n", kLine);
}

namespace {

struct Snapshot {
  std::FILE* stream = nullptr;
  u32 allowed_growth = 1'048'576;
  std::time_t time = 0;
  u64 busy = 0;
};
Snapshot snapshot;

std::time_t current_time() { return platform::wall_clock_ns() / 1'000'000'000; }

}  // namespace

void NTHeapSnapshot(std::FILE* stream, u32 allowed_growth) {
  snapshot = {stream, allowed_growth, current_time(), platform::heap_figures().used};
}

i32 NTHeapCheck() {
  const u64 busy = platform::heap_figures().used;
  if (busy <= snapshot.busy + snapshot.allowed_growth) return 1;
  if (snapshot.stream == nullptr) return 0;
  const std::u16string stars(70, u'*');
  const std::time_t now = current_time();
  VEM_UC then_text[26], now_text[26];
  fprintfU16(snapshot.stream, u"%s\nHEAP exhausted\n%s\n\n", stars.c_str(), stars.c_str());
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
  const auto kilobytes = [](u64 bytes) { return saturated(bytes / 1024); };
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
  return std::min(NTPhysMemoryMB(), saturated((memory.physical + memory.swap) >> 21));
}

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

i32 NTMemProfileDefault(const VEM_UC* value, const VEM_UC* name, VEM_UC* text) {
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
}
