#include "host/memory_map_report.h"

#include <ctime>
#include <new>
#include <string>
#include <vector>

#include "base/memory_block_registry.h"
#include "base/performance_counter.h"
#include "base/threads.h"
#include "host/address_space.h"
#include "platform/platform.h"
#include "text/formatted_text.h"

namespace {

constexpr VEM_UC kRule[] = u"--------------------------------------------------";
constexpr VEM_UC kColumns[] = u"|%-16.16s|%-18.18s|%-10.10s|%-10.10s|%-10.10s|%-20.20s\n";

// Neighbouring regions of the same kind and label.
struct Run {
  AddressRegion region;
  std::u16string label;
};

std::u16string label_at(u64 address) {
  VEM_UC label[kMemoryLabel] = {};
  for (const auto describe :
       {NTHeapRegionDescribe, NTMemBlockDescribe, NTSystemRegionDescribe, NTModuleDescribe}) {
    describe(address, label);  // the last that knows the address names it
  }
  return label;
}

std::vector<Run> runs() {
  std::vector<Run> runs;
  for (const AddressRegion& region : address_regions()) {
    std::u16string label = region.state != MEM_FREE ? label_at(region.address) : u"";
    if (!runs.empty()) {
      AddressRegion& last = runs.back().region;
      if (region.state == last.state && region.type == last.type &&
          region.protection == last.protection && label == runs.back().label) {
        last.size += region.size;
        continue;
      }
    }
    runs.push_back({region, std::move(label)});
  }
  return runs;
}

void print_rule(std::FILE* stream) {
  fprintfU16(stream, kColumns, kRule, kRule, kRule, kRule, kRule, kRule);
}

// Callers rely on: the spelling of the last heading.
void print_header(std::FILE* stream) {
  fprintfU16(stream, kColumns, u"Address", u"Size", u"State", u"Typ", u"Protection", u"Desciption");
  print_rule(stream);
}

void print_run(std::FILE* stream, const Run& run) {
  const AddressRegion& region = run.region;
  fprintfU16(stream, u"|%016p|%16I64d K|%-10.10s|%-10.10s|%-10.10s|%s\n", region.address,
             region.size / 1024, NTMemStateText(region.state), NTMemTypeText(region.type),
             NTMemProtectText(region.protection), run.label.c_str());
}

// Seconds since this began.
class Stopwatch {
 public:
  double seconds() const { return static_cast<double>(platform::monotonic_ns() - start_) / 1e9; }

 private:
  const i64 start_ = platform::monotonic_ns();
};

void free_tables() {
  NTModulesFree();
  NTHeapRegionsFree();
}

}  // namespace

void NTVmDumpAll(std::FILE* stream) try {
  const Stopwatch whole;
  const std::time_t now = platform::wall_clock_seconds();
  VEM_UC created[26];
  fprintfU16(stream, u"\nAll virtual address regions\n-----------------------------\n");
  fprintfU16(stream, u"Created: %s", ThrCtime(&now, created));
  fprintfU16(stream, u"Begin  : %p\nEnd    : %p\n", kLowestAddress, kHighestAddress);
  const struct {
    const VEM_UC* name;
    i32 (*load)();
  } tables[] = {
      {u"System", NTSystemRegionsLoad}, {u"Heap  ", NTHeapRegionsLoad}, {u"Dll   ", NTModulesLoad}};
  for (const auto& table : tables) {
    const Stopwatch loading;
    table.load();
    fprintfU16(stream, u"%s : %.3f\n", table.name, loading.seconds());
  }

  print_header(stream);
  const Stopwatch walk;
  u64 free = 0, committed = 0, reserved = 0;
  for (const Run& run : runs()) {
    (run.region.state == MEM_FREE       ? free
     : run.region.state == MEM_RESERVED ? reserved
                                        : committed) += run.region.size;
    print_run(stream, run);
  }
  const double walk_time = walk.seconds();
  free_tables();

  static constexpr VEM_UC kLine[] = u"------------------------------------------------\n";
  fprintfU16(stream, kLine);
  fprintfU16(stream, u"%-25.25s : %.3f sec\n", u"Address", walk_time);
  fprintfU16(stream, u"%-25.25s : %.3f sec\n", u"Elapsed Time", whole.seconds());
  const struct {
    const VEM_UC* name;
    u64 size;
  } sums[] = {{u"Virtual total", free + committed + reserved},
              {u"Virtual free", free},
              {u"Virtual commit", committed},
              {u"Virtual reserve", reserved}};
  for (const auto& sum : sums) {
    fprintfU16(stream, u"%-25.25s : %16I64d K\n", sum.name, sum.size / 1024);
  }
  fprintfU16(stream, u"%s\n", kLine);
  std::fflush(stream);
} catch (const std::bad_alloc&) {
  free_tables();  // the report ends here
}

void NTVmDumpRange(std::FILE* stream, u64 start, u64 length) try {
  NTHeapRegionsLoad();
  NTModulesLoad();
  fprintfU16(stream, u"\nVirtual Address Space from 0x%p to 0x%p\n\n", start, start + length);
  print_header(stream);
  for (const Run& run : runs()) {
    const auto holds = [&run](u64 address) {
      return address >= run.region.address && address - run.region.address < run.region.size;
    };
    if (holds(start) || holds(start + length)) print_run(stream, run);
  }
  print_rule(stream);
  free_tables();
  std::fflush(stream);
} catch (const std::bad_alloc&) {
  free_tables();  // the report ends here
}
