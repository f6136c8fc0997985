#include "platform/end_process.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace platform {

void end_process(const char* why, Ending ending) {
  constexpr int kFailure = 255;
  static constinit std::atomic<bool> begun = false;

  std::fprintf(stderr, "zop: the process ends: %s\n", why);
  std::fflush(stderr);
  if (ending == Ending::kAbort) std::abort();
  if (begun.exchange(true)) std::_Exit(kFailure);  // the exit handlers are running already
  std::exit(kFailure);
}

}  // namespace platform
