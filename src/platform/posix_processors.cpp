#include <sched.h>

#include "platform/clocks.h"
#include "platform/diagnostics.h"
#include "platform/processors.h"

namespace platform {
namespace {

bool move_to(u32 processor) {
  cpu_set_t set;
  CPU_ZERO(&set);
  CPU_SET(processor, &set);
  return sched_setaffinity(0, sizeof set, &set) == 0;
}

}  // namespace

i64 time_stamp_counter() {
#if defined(__x86_64__)
  return static_cast<i64>(__builtin_ia32_rdtsc());
#else
  return monotonic_ns();
#endif
}

void visit_processors(const std::function<bool()>& visit) {
  cpu_set_t before;
  if (sched_getaffinity(0, sizeof before, &before) != 0 || !move_to(0)) return;
  const u32 count = processor_count();
  for (u32 i = 1; visit() && i <= count; ++i) move_to(i % count);
  sched_setaffinity(0, sizeof before, &before);
}

}  // namespace platform
