#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "platform/files.h"
#include "platform/posix_system_files.h"
#include "platform/statistics.h"

namespace platform {
namespace {

// A short file of the system, read without the heap: it is asked for when memory is short.
class Figures {
 public:
  explicit Figures(const char* path) : text_(read_start_of_file(path, buffer_)) {}
  Figures(u32 process, const char* name) {
    char path[40];
    std::snprintf(path, sizeof path, "/proc/%u/%s", process, name);
    text_ = read_start_of_file(path, buffer_);
  }
  Figures(const Figures&) = delete;
  Figures& operator=(const Figures&) = delete;

  std::string_view text() const { return text_; }
  const char* c_str() const { return buffer_; }

  // From a line like "MemTotal:       32791532 kB"; 0 without one.
  u64 size(std::string_view name) const {
    for (std::string_view rest = text_; !rest.empty();) {
      std::string_view line = take_until('\n', &rest);
      if (take_until(':', &line) == name) return std::strtoull(line.data(), nullptr, 10) * 1024;
    }
    return 0;
  }

 private:
  char buffer_[8192];
  std::string_view text_;
};

}  // namespace

MemoryStatus memory_status() {
  const Figures figures("/proc/meminfo");
  return {.physical = figures.size("MemTotal"),
          .free_physical = figures.size("MemAvailable"),
          .file_cache = figures.size("Cached"),
          .swap = figures.size("SwapTotal"),
          .free_swap = figures.size("SwapFree"),
          .committed = figures.size("Committed_AS"),
          .commit_limit = figures.size("CommitLimit"),
          .kernel_returnable = figures.size("SReclaimable"),
          .kernel_fixed = figures.size("SUnreclaim")};
}

SystemCounts system_counts() {
  SystemCounts counts = {};
  counts.processes = static_cast<u32>(process_numbers().size());
  std::sscanf(Figures("/proc/sys/fs/file-nr").c_str(), "%u", &counts.open_files);
  // 0.20 0.18 0.12 1/80 11206
  std::sscanf(Figures("/proc/loadavg").c_str(), "%*s %*s %*s %u/%u", &counts.running_threads,
              &counts.threads);
  return counts;
}

ProcessorTimes processor_times() {
  const Figures figures("/proc/stat");  // cpu user nice system idle ...
  if (!figures.text().starts_with("cpu ")) return {};
  const char* next = figures.c_str() + 4;
  u64 times[8];  // what follows is part of the user times
  u64 total = 0;
  for (u64& time : times) {
    char* end;
    time = std::strtoull(next, &end, 10);
    total += time;
    next = end;
  }
  return {.user = times[0] + times[1], .system = times[2], .total = total};
}

std::vector<u32> process_numbers() try {
  std::vector<std::string> names;
  if (read_directory("/proc", &names) != 0) return {};
  std::vector<u32> numbers;
  for (const std::string& name : names) {
    const int number = std::atoi(name.c_str());  // 0 for everything else
    if (number > 0) numbers.push_back(static_cast<u32>(number));
  }
  std::ranges::sort(numbers);
  return numbers;
} catch (const std::bad_alloc&) {
  return {};
}

bool process_memory(u32 process, ProcessMemory* memory) try {
  const Figures status(process, "status");
  if (status.text().find("\nVmRSS:") == std::string_view::npos) return false;
  *memory = {.resident = status.size("VmRSS"),
             .most_resident = status.size("VmHWM"),
             .own = status.size("RssAnon") + status.size("VmSwap")};
  // 1234 (name) S and numbers: the 7th and the 9th from here count the page faults.
  const Figures counts(process, "stat");
  const std::string_view text = counts.text();
  const std::size_t begin = text.find('('), end = text.rfind(')');
  if (begin == text.npos || end == text.npos) return false;
  memory->name = text.substr(begin + 1, end - begin - 1);
  u64 minor = 0, major = 0;
  std::sscanf(&text[end], ") %*c %*s %*s %*s %*s %*s %*s %" SCNu64 " %*s %" SCNu64, &minor, &major);
  memory->page_faults = minor + major;
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace platform
