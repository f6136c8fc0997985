// compare.h
// Measures our way of doing something beside another library's and prints the result as one line.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace bench {

using Clock = std::chrono::steady_clock;

// Nanoseconds of one call, as the mean of a run of calls.
template <typename Work>
double time_of(Work& work, long calls) {
  const auto start = Clock::now();
  for (long i = 0; i < calls; i++) work();
  return std::chrono::duration<double, std::nano>(Clock::now() - start).count() /
         static_cast<double>(calls);
}

// How many calls take about two milliseconds. Also warms up.
template <typename Work>
long calls_per_run(Work& work) {
  long calls = 1;
  while (time_of(work, calls) * static_cast<double>(calls) < 2e6) calls *= 2;
  return calls;
}

struct Duration {
  char text[32];
  explicit Duration(double ns) {
    const double divisor = ns < 1e3 ? 1 : ns < 1e6 ? 1e3 : 1e6;
    const char* unit = ns < 1e3 ? "ns" : ns < 1e6 ? "us" : "ms";
    std::snprintf(text, sizeof text, "%.3g %s", ns / divisor, unit);
  }
};

// Each callable does the same piece of work once; results must go through
// benchmark::DoNotOptimize, or the compiler drops the work. Runs of both alternate, so that a busy
// machine slows both, and the best run of each counts.
template <typename Ours, typename Other>
void compare(const char* what, Ours ours, const char* other_name, Other other) {
  constexpr int kRuns = 25;
  const long our_calls = calls_per_run(ours);
  const long other_calls = calls_per_run(other);
  double our_best = 1e300;
  double other_best = 1e300;
  for (int run = 0; run < kRuns; run++) {
    our_best = std::min(our_best, time_of(ours, our_calls));
    other_best = std::min(other_best, time_of(other, other_calls));
  }
  std::printf("%-44s %9s   %-22s %9s   %5.2f times as fast\n", what, Duration(our_best).text,
              other_name, Duration(other_best).text, other_best / our_best);
  std::fflush(stdout);
}

}  // namespace bench
