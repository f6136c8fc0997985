#include "platform/statistics.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>

#include "platform/platform.h"

namespace platform {
namespace {

// Sizes by name, from lines like "MemTotal:       32791532 kB".
std::map<std::string, u64> read_sizes(const std::string& path) {
  std::map<std::string, u64> sizes;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos || !line.ends_with(" kB")) continue;
    sizes[line.substr(0, colon)] = std::strtoull(line.c_str() + colon + 1, nullptr, 10) * 1024;
  }
  return sizes;
}

std::string process_file(u32 process, const char* name) {
  return "/proc/" + std::to_string(process) + '/' + name;
}

}  // namespace

MemoryStatus memory_status() {
  std::map<std::string, u64> sizes = read_sizes("/proc/meminfo");
  return {.physical = sizes["MemTotal"],
          .free_physical = sizes["MemAvailable"],
          .file_cache = sizes["Cached"],
          .swap = sizes["SwapTotal"],
          .free_swap = sizes["SwapFree"],
          .committed = sizes["Committed_AS"],
          .commit_limit = sizes["CommitLimit"],
          .kernel_returnable = sizes["SReclaimable"],
          .kernel_fixed = sizes["SUnreclaim"]};
}

SystemCounts system_counts() {
  SystemCounts counts = {};
  counts.processes = static_cast<u32>(process_numbers().size());
  std::ifstream("/proc/sys/fs/file-nr") >> counts.open_files;
  std::ifstream load("/proc/loadavg");  // 0.20 0.18 0.12 1/80 11206
  std::string average;
  char slash;
  load >> average >> average >> average >> counts.running_threads >> slash >> counts.threads;
  return counts;
}

ProcessorTimes processor_times() {
  std::ifstream file("/proc/stat");  // cpu user nice system idle ...
  std::string line, label;
  std::getline(file, line);
  std::istringstream fields(line);
  fields >> label;
  std::vector<u64> times;
  for (u64 time; fields >> time;) times.push_back(time);
  times.resize(8);  // what follows is part of the user times
  ProcessorTimes result = {.user = times[0] + times[1], .system = times[2], .total = 0};
  for (u64 time : times) result.total += time;
  return result;
}

std::vector<u32> process_numbers() {
  std::vector<std::string> names;
  read_directory("/proc", &names);
  std::vector<u32> numbers;
  for (const std::string& name : names) {
    const int number = std::atoi(name.c_str());  // 0 for everything else
    if (number > 0) numbers.push_back(static_cast<u32>(number));
  }
  std::ranges::sort(numbers);
  return numbers;
}

bool process_memory(u32 process, ProcessMemory* memory) {
  std::map<std::string, u64> sizes = read_sizes(process_file(process, "status"));
  if (!sizes.contains("VmRSS")) return false;
  *memory = {.resident = sizes["VmRSS"],
             .most_resident = sizes["VmHWM"],
             .own = sizes["RssAnon"] + sizes["VmSwap"]};
  // 1234 (name) S and numbers: the 7th and the 9th from here count the page faults.
  std::ifstream file(process_file(process, "stat"));
  std::string text;
  std::getline(file, text);
  const std::size_t begin = text.find('('), end = text.rfind(')');
  if (begin == text.npos || end == text.npos) return false;
  memory->name = text.substr(begin + 1, end - begin - 1);
  std::istringstream fields(text.substr(end + 3));
  i64 value;
  for (int i = 1; i <= 9 && fields >> value; ++i) {
    if (i == 7 || i == 9) memory->page_faults += static_cast<u64>(value);
  }
  return true;
}

}  // namespace platform
