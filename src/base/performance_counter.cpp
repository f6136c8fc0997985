#include "base/performance_counter.h"

#include <limits>

#include "platform/processors.h"

int NTTimerRdtsc(i64* counter) {
  *counter = platform::time_stamp_counter();
  return 1;
}

int NTTimerTscRate() {
  i64 stamp, counter;
  NTTimerRdtsc(&stamp);
  NTTimerQpc(&counter);
  if (counter == 0) return 0;
  const double ratio = static_cast<double>(stamp) / static_cast<double>(counter);
  return ratio > 0.9 && ratio < 1.1;
}

int NTTimerTscCheck(u32 of_performance_counter) {
  struct {
    int (*read)(i64*);
    i64 last = std::numeric_limits<i64>::min();
    bool visited = false;
    bool rises = true;
  } walk = {of_performance_counter != 0 ? NTTimerQpc : NTTimerRdtsc};
  platform::visit_processors([&walk] {
    const i64 before = walk.last;
    walk.read(&walk.last);
    walk.visited = true;
    return walk.rises = walk.last > before;
  });
  if (!walk.visited) return 1;
  return walk.rises && (of_performance_counter != 0 || NTTimerTscRate() != 0);
}
