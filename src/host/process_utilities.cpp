#include "host/process_utilities.h"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <limits>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "text/digits.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text16.h"
#include "text/text_case.h"
#include "text/utf8_strings_and_fields.h"

// ---- Arguments -------------------------------------------------------------------------------

namespace {

struct Arguments {
  std::vector<std::u16string> texts;
  std::vector<VEM_UC*> pointers;  // to the texts, and null
};
constinit platform::Lock arguments_lock = {};
Arguments* arguments GUARDED_BY(arguments_lock);

// Null when they cannot be had.
Arguments* read_arguments() try {
  auto read = std::make_unique<Arguments>();
  for (const std::string& text : platform::process_arguments()) {
    read->texts.push_back(text_from_system(text));
  }
  if (read->texts.empty()) return nullptr;  // every program has a name
  for (std::u16string& text : read->texts) read->pointers.push_back(text.data());
  read->pointers.push_back(nullptr);
  return read.release();
} catch (const std::bad_alloc&) {
  return nullptr;
}

}  // namespace

VEM_UC** NTGetArgv(i32* count) {
  const platform::LockGuard guard(arguments_lock);
  if (arguments == nullptr) arguments = read_arguments();
  *count = arguments != nullptr ? static_cast<i32>(arguments->texts.size()) : 0;
  return arguments != nullptr ? arguments->pointers.data() : nullptr;
}

void NTFreeArgv() {
  const platform::LockGuard guard(arguments_lock);
  delete arguments;
  arguments = nullptr;
}

// ---- Processors ------------------------------------------------------------------------------

namespace {

u64 processor_mask(std::u16string_view list) {
  u64 mask = 0;
  while (!list.empty()) {
    const std::size_t end = std::min(list.find(u','), list.size());
    const i32 number = leading_number(list.substr(0, end));
    if (number >= 1 && number <= 64) mask |= u64{1} << (number - 1);
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return mask;
}

}  // namespace

i32 NTSetProcessCpu(u32 process, const VEM_UC* processors) {
  if (processors == nullptr || *processors == 0) return 1;
  const i32 error = platform::set_process_affinity(process, processor_mask(processors));
  if (error == 0) return 1;
  fprintfU16(stderr,
             error == ESRCH ? u"[NTSetProcessCpu] Can't open process (PID:%d) (RC=%d)\n"
                            : u"[NTSetProcessCpu] Can't set affinity mask (PID:%d) (RC=%d)\n",
             process, error);
  std::fflush(stderr);
  return 0;
}

i32 NTSetProcessPrio(u32 process, const VEM_UC* priority) {
  if (priority == nullptr || *priority == 0) return 0;
  const i32 niceness = strcasecmpU16(priority, u"Low") == 0    ? 19
                       : strcasecmpU16(priority, u"High") == 0 ? -10
                                                               : 0;
  const i32 error = platform::set_process_niceness(process, niceness);
  if (error == 0) return 1;
  if (process == platform::process_number()) {
    fprintfU16(stderr, u"[NTSetProcessPrio] Can't set priority (Current) (RC=%d)\n", error);
  } else if (error == ESRCH) {
    fprintfU16(stderr, u"[NTSetProcessPrio] Can't open process (PID:%d) (RC=%d)\n", process, error);
  } else {
    fprintfU16(stderr, u"[NTSetProcessPrio] Can't set priority (PID:%d) (RC=%d)\n", process, error);
  }
  std::fflush(stderr);
  return 0;
}

double NTGetProcessCpuTime(u32 process) {
  return static_cast<double>(platform::process_time_us(process));
}

// ---- Waits -----------------------------------------------------------------------------------

u32 NTWaitAlertable(ThrEvt* event, u32 timeout) {
  return ThrEvtWait(event, timeout) == THR_ERR_TIMEOUT ? kWaitTimeout : 0;
}

u32 NTSleepMs(u32 milliseconds) {
  do {
    platform::sleep_ms(milliseconds);
  } while (milliseconds == kThrForever);
  return 0;
}

u64 NTMicroSleep(u64 microseconds) {
  // The system wakes a sleeper too late for short waits.
  constexpr u64 kPolled = 1000;
  const i64 start = platform::monotonic_ns();
  const i64 end = start + static_cast<i64>(microseconds) * 1000;
  if (microseconds > kPolled) platform::services.sleep_until_ns(end);
  i64 now = platform::monotonic_ns();
  while (now < end) now = platform::monotonic_ns();
  return static_cast<u64>(now - start) / 1000;
}

// ---- Settings and names ----------------------------------------------------------------------

void NTReportEvent(const VEM_UC* text, u16 type) try {
  platform::log_event(platform::EventType{type}, "VEMxxxxx", system_name(text).c_str());
} catch (const std::bad_alloc&) {
  // The event is lost, as when the log is full.
}

i32 NTGetDbmsKind() try {
  static const i32 kind = [] {
    static constexpr struct {
      const VEM_UC* name;
      i32 kind;
    } kKinds[] = {{u"db6", 1}, {u"db2", 1}, {u"ora", 2}, {u"inf", 2}, {u"ada", 2}};
    const VEM_UC* const name = environment_text(u"DBMS_TYPE");
    for (const auto& known : kKinds) {
      if (name != nullptr && strcasecmpU16(name, known.name) == 0) return known.kind;
    }
    return 0;
  }();
  return kind;
} catch (const std::bad_alloc&) {
  return 0;  // and the next call asks again
}

const VEM_UC* NTGlobalObjectName(const VEM_UC* name) {
  thread_local VEM_UC global_name[264];
  snprintfTruncU16(global_name, std::size(global_name), u"Global\\%s", name);
  return global_name;
}

// ---- Conversions -----------------------------------------------------------------------------

std::size_t NTwcscpyLen(VEM_UC* target, const VEM_UC* source) {
  const std::size_t length = strlenU16(source);
  memcpyU16(target, source, length + 1);
  return length;
}

namespace {

i32 limited(std::size_t size) {
  return static_cast<i32>(std::min<std::size_t>(size, std::numeric_limits<i32>::max()));
}

}  // namespace

void NTwcstombs(char* target, const VEM_UC* source, std::size_t size) {
  Utf8FromU16Str(target, limited(size), nullptr, source);
}

void NTmbstowcs(VEM_UC* target, const char* source, std::size_t size) {
  U16FromUtf8Str(target, limited(size), nullptr, source);
}

void NTSlashToBackslash(VEM_UC* text) { std::replace(text, text + strlenU16(text), u'/', u'\\'); }
