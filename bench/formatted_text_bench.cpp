// A typical trace line (two texts, two numbers) formatted into a buffer and into a file, beside the
// C library with the same content in 8-bit text.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "compare.h"
#include "text/formatted_text.h"

namespace {

// The file starts over from time to time, so that it stays small.
void start_over(std::FILE* file, long* lines) {
  if (++*lines % 10'000 == 0) std::rewind(file);
}

}  // namespace

int main() {
  VEM_UC buffer[256];
  char narrow[256];
  bench::compare(
      "trace line into a buffer",
      [&] {
        snprintfU16(buffer, 256, u"NiHsLGetNodeAddr: got hostname '%s' (%s) in %d ms, handle %d\n",
                    u"app01.example.com", u"192.168.17.23", 12, 4711);
        benchmark::DoNotOptimize(buffer);
      },
      "snprintf",
      [&] {
        std::snprintf(narrow, 256, "NiHsLGetNodeAddr: got hostname '%s' (%s) in %d ms, handle %d\n",
                      "app01.example.com", "192.168.17.23", 12, 4711);
        benchmark::DoNotOptimize(narrow);
      });

  std::FILE* const file = std::tmpfile();
  long lines = 0;
  bench::compare(
      "trace line into a file",
      [&] {
        fprintfU16(file, u"NiHsLGetNodeAddr: got hostname '%s' (%s) in %d ms, handle %d\n",
                   u"app01.example.com", u"192.168.17.23", 12, 4711);
        start_over(file, &lines);
      },
      "fprintf",
      [&] {
        std::fprintf(file, "NiHsLGetNodeAddr: got hostname '%s' (%s) in %d ms, handle %d\n",
                     "app01.example.com", "192.168.17.23", 12, 4711);
        start_over(file, &lines);
      });
  std::fclose(file);
}
