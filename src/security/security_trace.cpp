#include "security/security_trace.h"

#include <algorithm>
#include <string_view>

#include "security/security_records.h"
#include "text/formatted_text.h"

namespace {

constexpr std::size_t kLineSize = 512;
constexpr std::size_t kBytesPerLine = 16;

constinit std::atomic<DpHandle> trace_stream = nullptr;

const char* name_in(std::span<const char* const> names, u32 value) {
  return value < names.size() && names[value] != nullptr ? names[value] : "????";
}

void dump_line(std::size_t offset, std::span<const u8> bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  char hex[] = "                                    ";  // four groups of four bytes
  char characters[] = "                  ";             // two groups of eight
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    hex[2 * i + i / 4] = kDigits[bytes[i] >> 4];
    hex[2 * i + i / 4 + 1] = kDigits[bytes[i] & 15];
    characters[1 + i + i / 8] = bytes[i] >= ' ' && bytes[i] <= '~' ? bytes[i] : '.';
  }
  QapTrace(1, "  0x%05lx  %s%s\n", static_cast<u32>(offset), hex, characters);
}

}  // namespace

i32 QapSetTraceFile(DpHandle stream) {
  trace_stream = stream;
  return QAP_OK;
}

void QapTraceText(i32 level, const char* text) {
  const trace::LineBracket bracket(level);
  DpTrcA(trace_stream, "%s", text);
}

void unchecked::QapTrace(i32 level, const char* format, ...) {
  char text[kLineSize] = {};
  va_list arguments;
  va_start(arguments, format);
  const int length = format_narrow_text(text, sizeof text, format, arguments);
  va_end(arguments);
  if (length >= std::ssize(text)) text[sizeof text - 2] = '\n';
  QapTraceText(level, text);
}

void unchecked::QapTraceErr(const char* module, u32 line, const char* format, ...) {
  char message[kLineSize] = {};
  va_list arguments;
  va_start(arguments, format);
  format_narrow_text(message, sizeof message, format, arguments);
  va_end(arguments);
  message[std::string_view(message).find_last_not_of('\n') + 1] = 0;
  const trace::LineBracket bracket(0);
  DpTrcA(trace_stream, "*** ERROR => %s [%-8.8s%.4d]\n", message, module, line);
}

void QapPHexDump(const char* title, const void* bytes, std::size_t length, std::size_t limit) {
  if (!trace::is_on(1)) return;
  const trace::LineBracket keeps_lines_together(1);
  const char* const extent = limit == 0 ? "no" : limit < length ? "head-only" : "full";
  QapTrace(1, "  '%.50s' (addr=%p, len=%lu) %s hexdump\n", title, bytes, static_cast<u32>(length),
           extent);
  if (bytes == nullptr) return;
  const std::span shown(static_cast<const u8*>(bytes), std::min(length, limit));
  for (std::size_t offset = 0; offset < shown.size(); offset += kBytesPerLine) {
    dump_line(offset, shown.subspan(offset, std::min(kBytesPerLine, shown.size() - offset)));
  }
}

const char* qop_name(i32 qop) {
  static constexpr const char* kNames[] = {"None",    "Open",       "Integrity", "Privacy",
                                           nullptr,   nullptr,      nullptr,     "min default",
                                           "default", "max default"};
  return name_in(kNames, qop);
}

const char* state_name(u32 state) {
  static constexpr const char* kNames[] = {
      "NONE",        "UNDECIDED",  "DO_INITIATE",  "DO_ACCEPT", "DO_INI_REFR",
      "DO_ACC_REFR", "INITIATING", "ACCEPTING",    "INI_REFR",  "ACC_REFR",
      "ESTABLISHED", "SHUTDOWN",   "SHUTDOWN_MSG", "DEAD",      "ERROR"};
  return name_in(kNames, state);
}

const char* role_name(u32 role) {
  static constexpr const char* kNames[] = {"NO_ROLE", "INITIATE", "ACCEPT", "HIDDEN_INITIATE"};
  return name_in(kNames, role);
}

const char* QapLifetimeText(u32 seconds) {
  if (seconds == GSS_C_INDEFINITE) return "Indefinite";
  if (seconds == 0) return "Expired";
  thread_local char text[24];
  snprintfTrunc(text, sizeof text, "%02uh %02um %02us", seconds / 3600, seconds / 60 % 60,
                seconds % 60);
  return text;
}
