// statistics.h
// No program's call leads here yet.
// What the system counts of its memory, its processors and its processes. A figure that it does not
// tell is 0. Sizes are in bytes.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

struct MemoryStatus {
  u64 physical;
  u64 free_physical;  // without taking it from anybody
  u64 file_cache;
  u64 swap;
  u64 free_swap;
  u64 committed;  // promised to programs
  u64 commit_limit;
  u64 kernel_returnable;  // taken by the system itself; this part can be given up
  u64 kernel_fixed;
};
MemoryStatus memory_status();

struct SystemCounts {
  u32 processes;
  u32 threads;
  u32 open_files;
  u32 running_threads;
};
SystemCounts system_counts();

// Times of all processors since the start, in ticks.
struct ProcessorTimes {
  u64 user;
  u64 system;
  u64 total;
};
ProcessorTimes processor_times();

struct ProcessMemory {
  std::string name;
  u64 resident;
  u64 most_resident;
  u64 own;  // shared with nobody, swapped out or not
  u64 page_faults;
};
std::vector<u32> process_numbers();                       // empty when they cannot be had
bool process_memory(u32 process, ProcessMemory* memory);  // false: there is no such program

}  // namespace platform
