#include "services/statistics/statistics_library.h"

#include <algorithm>
#include <atomic>

#include "core/cut_text.h"
#include "platform/libraries.h"
#include "platform/lock.h"

namespace {

#define ZOP_STA_NAME(name, family) #name,
constexpr const char* kNames[] = {ZOP_STA_FUNCTIONS(ZOP_STA_NAME)};
#undef ZOP_STA_NAME

constinit platform::Lock load_lock = {};  // guards the functions until they are loaded
constinit void* functions[std::size(kNames)] = {};
constinit std::atomic<bool> loaded = false;

}  // namespace

bool zop_sta_is_loaded() { return loaded.load(std::memory_order_acquire); }

// Straight through the platform, so that a missing library leaves no line in the developer trace.
i32 zop_sta_load() {
  if (zop_sta_is_loaded()) return 0;
  // Not under the lock: a thread that holds the lock of the system's loader may be waiting for it.
  void* const library = platform::open_library("stalib.dll");
  if (library == nullptr) return 1;
  void* found[std::size(kNames)];
  for (std::size_t i = 0; i < std::size(kNames); ++i) {
    found[i] = platform::library_function(library, kNames[i]);
  }
  const platform::LockGuard guard(load_lock);
  if (zop_sta_is_loaded()) return 0;
  std::ranges::copy(found, functions);
  loaded.store(true, std::memory_order_release);
  return 0;
}

void RstrStaUnbind() {
  const platform::LockGuard guard(load_lock);
  loaded = false;
  std::ranges::fill(functions, nullptr);
}

namespace statistics_library {

void* function_in(Slot slot) { return functions[static_cast<std::size_t>(slot)]; }

i32 write_trace(i32 level, const TraceValues* values, const VEM_UC* format, ...) {
  if (zop_sta_load() != 0) return kLongCodes.without_library;
  if (!function_in(Slot::staWriteTrace) || !function_in(Slot::staGetTraceLevel)) {
    return kLongCodes.without_function;
  }
  if (staGetTraceLevel() < level) return 0;
  va_list arguments;
  va_start(arguments, format);
  const CutText<4099> text(format, arguments);
  va_end(arguments);
  const TraceValues& v = *values;
  return staWriteTrace(level, v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], text.c_str(), v[8],
                       v[9]);
}

}  // namespace statistics_library
