#include "gateway/cpic_trace.h"

#include <algorithm>
#include <atomic>
#include <string_view>

#include "gateway/cpic_codes.h"
#include "gateway/program_arguments.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "text/c_runtime_text16.h"
#include "text/digits.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"
#include "text/utf8_streams.h"
#include "trace/trace_files.h"

using platform::LockGuard;

namespace {

constinit platform::Lock lock = {};  // lets one thread decide and open the file
constinit std::atomic<bool> is_decided = false;

void decide(i32 level, const VEM_UC* caller) {
  DpTrcSetLevel(level);
  if (level != 0) {
    VEM_UC name[32];
    sprintfU16(name, u"CPICTRC%d", platform::process_number());
    DpTrcSetFile(CpicTrcOpen(name, caller));
  }
  is_decided = true;
}

i32 level_in_environment() {
  return number_at_start(text_or_empty(environment_text(u"CPIC_TRACE"))).value_or(-1);
}

// The level that the side-info file names first, or the present one.
i32 level_in_side_info() {
  constexpr std::u16string_view kKey = u"CPIC_TRACE=";
  const VEM_UC* const name = environment_text(u"SIDE_INFO");
  i32 level = DpTrcGetLevel();
  std::FILE* const file = fopenU(name != nullptr ? name : u"sideinfo", u"r");
  if (file == nullptr) return level;
  for (VEM_UC line[257]; fgetsU16(line, std::size(line), file) != nullptr;) {
    if (!std::u16string_view(line).starts_with(kKey)) continue;
    level = leading_number(line + kKey.size());
    break;
  }
  std::fclose(file);
  return level;
}

}  // namespace

void CpicTrcInit(bool use_env, bool use_level, i32 level, bool mark_done, const VEM_UC* caller) {
  if (is_decided) return;
  const LockGuard guard(lock);
  if (is_decided) return;
  if (DpTrcGetLevel() != 0) return decide(DpTrcGetLevel(), caller);
  if (const i32 wanted = use_env ? level_in_environment() : -1; wanted >= 0) {
    return decide(wanted, caller);
  }
  if (use_level && level >= 1) return decide(level, caller);
  is_decided = mark_done;
}

DpHandle CpicTrcOpen(const VEM_UC* name, const VEM_UC* caller) {
  constexpr VEM_UC kCall[] = u"CpicTrcOpen";
  const i32 level = DpTrcGetLevel();
  if (level == 0) return stderr;
  if (const DpHandle open = DpTrcGetFile()) {
    TRACE(2, u"%s: trace already initialized\n", kCall);
    return open;
  }

  VEM_UC path[4096];
  if (const VEM_UC* directory = environment_text(u"CPIC_TRACE_DIR")) {
    snprintfU16(path, std::size(path), u"%s/%s", directory, name);
    name = path;
  }
  std::FILE* const file = CTrcThrInit(name, 0, level);
  if (file == stderr) fprintfU16(stderr, u"*** ERROR => %s: fopen %s\n", kCall, name);

  const trace::LineBracket at_every_level(1);
  DpTrc(file, u"opened by %s\n", caller);
  return file;
}

u32 VEM_CMTRACE(i32 level, const VEM_UC* name) {
  const LockGuard guard(lock);
  DpTrcSetLevel(level);
  is_decided = true;
  DpTrcSetFile(CpicTrcOpen(name, u"VEM_CMTRACE"));
  return CM_OK;
}

u32 VEM_CMSETTRACEPTR(std::FILE* file, const VEM_UC* name, i32 level) {
  constexpr VEM_UC kCall[] = u"VEM_CMSETTRACEPTR";
  if (file == nullptr) {
    TRACE(2, u"%s: trace file pointer = <NULL>\n", kCall);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  const LockGuard guard(lock);
  const DpHandle old = DpTrcGetFile();
  if (is_decided && old != nullptr && old != file) {
    TRACE(1, u"%s: switch trace file%s%s\n", kCall, name != nullptr ? u" to " : u"",
          name != nullptr ? name : u"");
    DpTrcSetFile(nullptr);
    CTrcClose(old);
  }
  level = std::clamp(level, 0, 3);
  DpTrcSetFile(CTrcThrInitFp(file, level));
  if (name != nullptr) TRACE(2, u"%s: write trace to %s\n", kCall, name);
  TRACE(2, u"%s: set trace level to %d\n", kCall, level);
  is_decided = true;
  return CM_OK;
}

void CMSetCPICTrace() {
  const LockGuard guard(lock);
  decide(std::max(level_in_side_info(), 0), u"CMSetCPICTrace");
}

u32 CpicTrcSetDone() {
  const LockGuard guard(lock);
  is_decided = true;
  return CM_OK;
}

u32 CpicTrcGetLevel(i32* level) {
  const bool known = is_decided;
  if (level != nullptr) *level = known ? DpTrcGetLevel() : 0;
  return known ? CM_OK : CM_PRODUCT_SPECIFIC_ERROR;
}

u32 CpicTrcGetFile(DpHandle* file) {
  if (file == nullptr) return CM_PARAMETER_ERROR;
  *file = DpTrcGetFile();
  return CM_OK;
}
