#include "trace/trace_writers.h"

#include <algorithm>
#include <iterator>
#include <type_traits>

#include "platform/platform.h"
#include "text/formatted_text.h"
#include "trace/trace_core.h"
#include "trace/trace_lines.h"

// ---- Plain, error and errno lines ------------------------------------------------------------
namespace {
template <typename Char>
constexpr i32 kEncoding = std::is_same_v<Char, char> ? DP_NARROW : DP_WIDE;
constexpr u32 kFull = DP_TIME_LINE | DP_THREAD_TAG;
}  // namespace

#define WRITER(name, core, Char, flags)                         \
  void unchecked::name(DpHandle hdl, const Char* format, ...) { \
    va_list arguments;                                          \
    va_start(arguments, format);                                \
    core(hdl, kEncoding<Char>, flags, format, arguments);       \
    va_end(arguments);                                          \
  }
#define LIST_WRITER(name, core, Char, flags)                       \
  void name(DpHandle hdl, const Char* format, va_list arguments) { \
    core(hdl, kEncoding<Char>, flags, format, arguments);          \
  }

// clang-format off
WRITER(DpTrc,           DpITrc,    VEM_UC, kFull)
WRITER(DpTrcNoThr,      DpITrc,    VEM_UC, DP_TIME_LINE)
WRITER(DpTrcNoTime,     DpITrc,    VEM_UC, DP_THREAD_TAG)
WRITER(DpTrcBare,       DpITrc,    VEM_UC, 0)
WRITER(DpTrcA,          DpITrc,    char,   kFull)
WRITER(DpTrcNoThrA,     DpITrc,    char,   DP_TIME_LINE)
WRITER(DpTrcNoTimeA,    DpITrc,    char,   DP_THREAD_TAG)
WRITER(DpTrcBareA,      DpITrc,    char,   0)
WRITER(DpTrcErr,        DpITrcErr, VEM_UC, kFull)
WRITER(DpTrcErrNoThr,   DpITrcErr, VEM_UC, DP_TIME_LINE)
WRITER(DpTrcErrA,       DpITrcErr, char,   kFull)
WRITER(DpTrcErrNoThrA,  DpITrcErr, char,   DP_TIME_LINE)
WRITER(DpTrcWarn,       DpITrcErr, VEM_UC, kFull | DP_WARNING)
WRITER(DpTrcWarnNoThr,  DpITrcErr, VEM_UC, DP_TIME_LINE | DP_WARNING)
WRITER(DpTrcWarnA,      DpITrcErr, char,   kFull | DP_WARNING)
WRITER(DpTrcWarnNoThrA, DpITrcErr, char,   DP_TIME_LINE | DP_WARNING)
WRITER(DpSysErr,        DpISysErr, VEM_UC, kFull)
WRITER(DpSysErrNoThr,   DpISysErr, VEM_UC, DP_TIME_LINE)
WRITER(DpSysErrA,       DpISysErr, char,   kFull)
WRITER(DpSysErrNoThrA,  DpISysErr, char,   DP_TIME_LINE)

// Callers rely on: with an argument list only the 8-bit writers add time line and thread tag.
LIST_WRITER(DpTrcV,      DpITrc,    VEM_UC, 0)
LIST_WRITER(DpTrcAV,     DpITrc,    char,   kFull)
LIST_WRITER(DpTrcErrV,   DpITrcErr, VEM_UC, 0)
LIST_WRITER(DpTrcErrAV,  DpITrcErr, char,   kFull)
LIST_WRITER(DpTrcWarnV,  DpITrcErr, VEM_UC, DP_WARNING)
LIST_WRITER(DpTrcWarnAV, DpITrcErr, char,   kFull | DP_WARNING)
// clang-format on

void DpTrcTime(DpHandle hdl) { DpITrcTime(hdl, DP_THREAD_TAG); }
void DpTrcTimeNoThr(DpHandle hdl) { DpITrcTime(hdl, 0); }

void DpTrcErrnoText(DpHandle hdl) {
  const trace::ErrnoGuard keep_errno;
  const int error = errno;
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  if (target.hides(1)) return;
  const VEM_UC* text = trace::errno_text(error);
  if (text != nullptr) {
    fprintfU16(target.stream, u" (%d: %s)", error, text);
  } else {
    fprintfU16(target.stream, u" (%d) - illegal errno", error);
  }
}

// ---- LOG lines and system-log records --------------------------------------------------------
void DpSqueezeBlanks(VEM_UC* text, i32 length) {
  if (text == nullptr || length < 1) return;
  const auto are_blanks = [](VEM_UC a, VEM_UC b) { return a == u' ' && b == u' '; };
  std::fill(std::unique(text, text + length, are_blanks), text + length, u'\0');
}

namespace {

const VEM_UC* const kLocationLine = DpLocationBuffer + 12;

// The text of a LOG line or system-log record.
struct LogText {
  static constexpr int kCapacity = 99;
  VEM_UC text[kCapacity + 1];
  int length;

  // Negative for a format that cannot be followed; the text is empty then.
  LogText(const VEM_UC* format, va_list arguments)
      : length(std::min(vswprintfU16(text, std::size(text), format, arguments), kCapacity)) {
    text[std::max(length, 0)] = 0;
  }
};

// Writes what every LOG line begins with. false when the component leaves the line out.
bool start_log_line(DpHandle hdl, const trace::Target& target, const VEM_UC* id)
    REQUIRES(trace::lock) {
  if (target.hides(1)) return false;
  DpITrcTime(hdl, DP_THREAD_TAG);
  VEM_UC tag[32];
  DpTrcThrTag(tag);
  fprintfU16(target.stream, u"%s", tag);
  if (target.letter() != 0) fprintfU16(target.stream, u"%c  ", target.letter());
  for (int i = 0; i < target.indent(); ++i) fprintfU16(target.stream, u"  ");
  fprintfU16(target.stream, u"***LOG %3.3s=> ", id);
  return true;
}

template <class... A>
void finish_log_line(std::FILE* stream, Format<A...> format, A... arguments) {
  fprintfU16(stream, format, arguments...);
  fprintfU16(stream, u" [%-12.12s %.5s]\n", DpLocationBuffer, kLocationLine);
  std::fflush(stream);
}

}  // namespace

void unchecked::DpTrcLog(const VEM_UC* id, const VEM_UC* first, const VEM_UC* second,
                         const VEM_UC* format, ...) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  const DpHandle hdl = DpTrcHandle;
  const trace::Target target = trace::resolve(hdl);
  if (!start_log_line(hdl, target, id)) return;
  va_list arguments;
  va_start(arguments, format);
  LogText message(format, arguments);
  va_end(arguments);
  DpSqueezeBlanks(message.text, message.length);
  finish_log_line(target.stream, u"%s, %s (%s)", first, second, message.text);
}

void unchecked::DpTrcLogText(const VEM_UC* id, const VEM_UC* format, ...) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  const DpHandle hdl = DpTrcHandle;
  const trace::Target target = trace::resolve(hdl);
  if (!start_log_line(hdl, target, id)) return;
  va_list arguments;
  va_start(arguments, format);
  LogText message(format, arguments);
  va_end(arguments);
  DpSqueezeBlanks(message.text, message.length);
  finish_log_line(target.stream, u"%s", message.text);
}

void unchecked::DpTrcLogHdl(DpHandle hdl, const VEM_UC* id, const VEM_UC* format, ...) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  if (!start_log_line(hdl, target, id)) return;
  va_list arguments;
  va_start(arguments, format);
  vfprintfU16(target.stream, format, arguments);
  va_end(arguments);
  finish_log_line(target.stream, u"");
}

// ---- Hooks of a host -------------------------------------------------------------------------
namespace {

DpCallTraceHook call_trace_hook = nullptr;
DpSysLogWriter system_log_writer = nullptr;
DpFieldCopier copy_field = nullptr;

// A record is filled from its start, field by field.
class SystemLogRecord {
 public:
  void add_text(const VEM_UC* text, u32 width) {
    copy_field(end_, text, width);
    end_ += width;
  }
  void add_location() {
    end_ = std::copy_n(DpLocationBuffer, 8, end_);
    end_ = std::copy_n(kLocationLine, 4, end_);
  }
  void hand_over(VEM_UC kind, const void* value) { system_log_writer(kind, value, units_); }

 private:
  VEM_UC units_[64] = {};
  VEM_UC* end_ = units_;
};

constexpr int kShortText = 38;   // leaves room for parameters and location
constexpr int kMediumText = 52;  // for the location
constexpr int kLongText = 64;

}  // namespace

void DpSetHooks(DpCallTraceHook call_trace, DpSysLogWriter writer, DpFieldCopier copier) {
  const trace::LockGuard lock;
  call_trace_hook = call_trace;
  system_log_writer = writer;
  copy_field = copier;
}

void DpTrcCallHook(const void* value, i64 detail) {
  if (call_trace_hook != nullptr) call_trace_hook(value, detail);
}

void unchecked::DpSysLog(const void* value, const VEM_UC* first, const VEM_UC* second,
                         const VEM_UC* format, ...) {
  const trace::LockGuard lock;
  if (system_log_writer == nullptr || copy_field == nullptr) return;
  va_list arguments;
  va_start(arguments, format);
  const LogText message(format, arguments);
  va_end(arguments);
  if (message.length > kShortText) {
    DpSysLogText(value, u"%s", message.text);
    return;
  }
  SystemLogRecord record;
  record.add_text(message.text, kShortText);
  record.add_text(first, 7);
  record.add_text(second, 7);
  record.add_location();
  record.hand_over(u'm', value);
}

void unchecked::DpSysLogText(const void* value, const VEM_UC* format, ...) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  if (system_log_writer == nullptr || copy_field == nullptr) return;
  va_list arguments;
  va_start(arguments, format);
  const LogText message(format, arguments);
  va_end(arguments);
  SystemLogRecord record;
  if (message.length > kMediumText) {
    record.add_text(message.text, kLongText);
    record.hand_over(u' ', value);
  } else {
    record.add_text(message.text, kMediumText);
    record.add_location();
    record.hand_over(u'l', value);
  }
}

void unchecked::DpSysLogLoc(DpHandle hdl, const void* value, const VEM_UC* format, ...) {
  const trace::LockGuard lock;
  if (system_log_writer == nullptr || trace::resolve(hdl).hides(1)) return;
  va_list arguments;
  va_start(arguments, format);
  const LogText message(format, arguments);
  va_end(arguments);
  if (message.length < 0) return;
  VEM_UC record[LogText::kCapacity + std::size(DpLocationBuffer)] = {};
  static_assert(std::size(record) >= kLongText);
  ::sprintfU16(record, u"%s%s", message.text, DpLocationBuffer);
  system_log_writer(u' ', value, record);
}

// ---- Description of the program --------------------------------------------------------------
int CTrcVersionBlock(DpHandle hdl, i32 release, i32 patch_level, i32 patch_number,
                     i32 internal_number, const VEM_UC* system_number, const VEM_UC* system_id) {
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  if (target.hides(DpLineLevel)) return -1;
  std::FILE* out = target.stream;
  const VEM_UC component[] = {target.letter(), u' ', 0};
  const VEM_UC* prefix = target.letter() != 0 ? component : u"";
  if (system_number != nullptr) fprintfU16(out, u"%ssysno      %s\n", prefix, system_number);
  if (system_id != nullptr) fprintfU16(out, u"%ssid        %s\n", prefix, system_id);
  // Callers rely on: the system is named as it is to partners, whatever it runs on.
  fprintfU16(out, u"%ssystemid   %d (%s)\n", prefix, 562, u"PC with Windows NT");
  fprintfU16(out, u"%srelno      %d\n", prefix, release);
  fprintfU16(out, u"%spatchlevel %d\n", prefix, patch_level);
  fprintfU16(out, u"%spatchno    %d\n", prefix, patch_number);
  fprintfU16(out, u"%sintno      %d\n", prefix, internal_number);
  fprintfU16(out, u"%smake:      %s, %s%s\n", prefix, u"multithreaded", u"Unicode", u", 64 bit");
  fprintfU16(out, u"%spid        %d\n", prefix, platform::process_number());
  fprintfU16(out, u"%s\n", prefix);
  std::fflush(out);
  return 0;
}

int CTrcVersion(DpHandle hdl, i32 release, i32 patch_level, i32 patch_number, i32 internal_number) {
  return CTrcVersionBlock(hdl, release, patch_level, patch_number, internal_number, nullptr,
                          nullptr);
}

// ---- Formatting without writing --------------------------------------------------------------
int unchecked::DpTrcDiscard(DpHandle, const VEM_UC* format, ...) {
  VEM_UC scratch[511];
  va_list arguments;
  va_start(arguments, format);
  const int length = vswprintfU16(scratch, std::size(scratch), format, arguments);
  va_end(arguments);
  return length;
}

int unchecked::DpTrcDiscardA(DpHandle, const char* format, ...) {
  char scratch[511];
  va_list arguments;
  va_start(arguments, format);
  const int length = format_narrow_text(scratch, std::size(scratch), format, arguments);
  va_end(arguments);
  return length;
}
