#include "api/library_environment.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>

#include "compression/compression_debug.h"
#include "core/environment_cache.h"
#include "core/settings.h"
#include "core/trace_files.h"
#include "platform/process.h"
#include "tables/table_api.h"

namespace {

constexpr i32 kLevelWithTables = 2;  // of ZOP_TRACE
constexpr i32 kLeastDumpLimit = 16;
constexpr i32 kUsualDumpLimit = 512;

// The number at the start of the value, if there is one.
std::optional<i32> number_of(const char* variable, int base = 10) {
  const char* const text = platform::environment(variable);
  if (text == nullptr) return std::nullopt;
  char* end;
  const i64 number = std::strtoll(text, &end, base);
  if (end == text) return std::nullopt;
  using Limits = std::numeric_limits<i32>;
  return static_cast<i32>(std::clamp<i64>(number, Limits::min(), Limits::max()));
}

template <class T>
void read(const char* variable, SharedValue<T>& setting, int base = 10) {
  if (const auto number = number_of(variable, base)) setting = static_cast<T>(*number);
}

}  // namespace

void zop_read_environment() {
  ZopSettings& settings = zop_settings;
  read("ZOP_NO_ADD_FIELD", settings.no_add_field);
  read("ZOP_IGNORE_CONV_ERROR", settings.ignore_conversion_errors);
  read("ZOP_REPL_CHAR", settings.replacement_char, 16);
  read("ZOP_WAN_THRESHOLD", settings.wan_threshold);
  read("ZOP_TRACE_STATISTIC", settings.statistics_level);
  read("ZOP_TRACE", settings.trace_level);
  read("CPIC_TRACE", settings.cpic_trace_level);
  read("ZOP_TRACE_DUMP", settings.trace_dump_level);
  read("ZOP_TRACE_TIME", settings.trace_time);
  read("ZOP_NO_COMPRESS", settings.no_compress);
  read("ZOP_SAFE_MODE", settings.safe_mode);
  read("ZOP_NO_TZOP_CLEANUP", settings.no_unit_cleanup);
  read("ZOP_MAX_REG_IDLE", settings.max_registered_idle_s);
  if (number_of("ZOP_CONNECT_TIMEOUT") > 0) read("ZOP_CONNECT_TIMEOUT", settings.logon_timeout_s);
  read("ZOP_EXCEPTION_ZENUK", settings.exception_is_fatal);
  read("ZOP_NO_UUID_CHECK", settings.no_uuid_check);
  read("ZOP_NO_DELTA", settings.no_delta);
  read("ZOP_DELTA_TRACE_LEVEL", settings.delta_trace_level);
  settings.fallback_host = zop_getenv(u"FZOP_FALLBACK_HOST");
  settings.fallback_sysnr = zop_getenv(u"FZOP_FALLBACK_SYSNR");

  if (const auto limit = number_of("ZOP_TRACE_NO_HEX_DUMP")) {
    settings.hex_dump_limit = *limit < kLeastDumpLimit ? kUsualDumpLimit : *limit;
  }
  if (number_of("ZOP_TRACE") >= kLevelWithTables || number_of("ZOP_TRACE_ITAB") >= 1) {
    ox_tSetTraceHook(unchecked::zop_trace_printf);
  }
  if (const auto flags = number_of("CS_DEBUG")) CsRSetDebug(*flags, unchecked::zop_trace_printf);
}
