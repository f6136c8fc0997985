#include "trace/trace_lines.h"

#include <algorithm>
#include <new>
#include <string>
#include <string_view>

#include "base/continuous_local_time.h"
#include "platform/platform.h"
#include "text/formatted_text.h"
#include "text/utf8_streams.h"
#include "trace/output_watch.h"
#include "trace/trace_core.h"

namespace {

using trace::Target;

constexpr VEM_UC kTraceModule[] = u"dptrace_r";

// ---- The line being put together -------------------------------------------------------------
constexpr int kLineCapacity = 8191;
constexpr int kErrorFormatCapacity = 1024;

// In static storage, so that a line costs no allocation.
struct Line {
  VEM_UC text[kLineCapacity + 1];
  int length;
  bool truncated;

  void start() {
    length = 0;
    truncated = false;
    text[0] = 0;
  }

  void add(VEM_UC unit, int count = 1) {
    count = std::min(count, kLineCapacity - length);
    std::fill_n(text + length, count, unit);
    length += count;
    text[length] = 0;
  }

  void add(std::u16string_view part) {
    for (const VEM_UC unit : part) add(unit);
  }

  // A component's letter with blanks behind it; nothing for a mere stream.
  void add_letter(const Target& target, int blanks) {
    if (target.letter() == 0) return;
    add(target.letter());
    add(u' ', blanks);
  }

  void add_thread_tag(u32 flags) {
    if ((flags & DP_THREAD_TAG) == 0) return;
    VEM_UC tag[32];
    add(std::u16string_view(tag, DpTrcThrTag(tag)));
  }

  // false when the format cannot be followed; the line then stays as it was.
  bool add_formatted(i32 encoding, const void* format, va_list arguments) {
    static char narrow[kLineCapacity + 1];
    const int space = kLineCapacity - length;
    const int needed =
        encoding == DP_WIDE
            ? vswprintfU16(text + length, space + 1, static_cast<const VEM_UC*>(format), arguments)
            : format_narrow_text(narrow, space + 1, static_cast<const char*>(format), arguments);
    if (needed >= 0) {
      const int added = std::min(needed, space);
      if (encoding == DP_NARROW) {
        std::copy_n(reinterpret_cast<const u8*>(narrow), added, text + length);
      }
      truncated |= needed > space;
      length += added;
    }
    text[length] = 0;
    return needed >= 0;
  }

  void add_format(const VEM_UC* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    add_formatted(DP_WIDE, format, arguments);
    va_end(arguments);
  }
};

Line line GUARDED_BY(trace::lock);

void write(std::FILE* stream, const VEM_UC* from, const VEM_UC* to) {
  fwriteU16(from, 1, to - from, stream);
}

void finish_line(std::FILE* stream) REQUIRES(trace::lock) {
  if (line.truncated) fprintfU16(stream, u"\n%sdata was truncated\n", trace::kWarningPrefix);
  std::fflush(stream);
}

// Adds the caller's text. When that fails, the trace says so, and the line is dropped.
bool add_text(std::FILE* stream, i32 encoding, const void* format, va_list arguments)
    REQUIRES(trace::lock) {
  if (encoding != DP_WIDE && encoding != DP_NARROW) {
    fprintfU16(stream, u"*** ERROR => Illegal encoding(%d) for Trace [%s %d]\n", encoding,
               kTraceModule, __LINE__);
  } else if (!line.add_formatted(encoding, format, arguments)) {
    fprintfU16(stream, u"*** ERROR => %s returned -1, errno=%d [%s %d]\n",
               encoding == DP_WIDE ? u"vsnprintfU" : u"vsnprintf", errno, kTraceModule, __LINE__);
  } else {
    return true;
  }
  std::fflush(stream);
  return false;
}

void write_time_line(const Target& target, u32 flags) REQUIRES(trace::lock) {
  const std::time_t now = trace::current_second();
  if (target.hides(1) || now == trace::time_line_second) return;
  trace::time_line_second = now;

  line.start();
  if (DpTraceLevel == 1) {
    line.add_letter(target, 2);
    line.add(u'\n');
  }
  line.add_letter(target, 1);
  line.add_thread_tag(flags);
  const VEM_UC* date = ctime_cont(&now);
  line.add(date != nullptr ? std::u16string_view(date, 24) : u"ERROR IN THRASCTIME");
  line.add(u'\n');
  write(target.stream, line.text, line.text + line.length);
  std::fflush(target.stream);
}

// ---- Lines of components ---------------------------------------------------------------------
constexpr int kMostIndentBlanks = 31;

// How the last component line was left.
VEM_UC last_letter GUARDED_BY(trace::lock) = 0;
bool at_line_start GUARDED_BY(trace::lock) = true;

// What every line of a component begins with.
struct ComponentPrefix {
  VEM_UC text[3 + kMostIndentBlanks];
  int length;

  explicit ComponentPrefix(const Target& target)
      : length(3 + std::min(2 * target.indent(), kMostIndentBlanks)) {
    std::fill_n(text, length, u' ');
    text[0] = target.letter();
  }
  operator std::u16string_view() const { return {text, static_cast<std::size_t>(length)}; }
};

// Writes the line with the prefix behind every newline inside it.
void write_component_line(std::FILE* stream, const ComponentPrefix& prefix, const VEM_UC* text)
    REQUIRES(trace::lock) {
  const VEM_UC* const end = line.text + line.length;
  const VEM_UC* written = line.text;
  at_line_start = false;
  while ((text = std::find(text, end, u'\n')) != end) {
    ++text;
    at_line_start = text == end || (text + 1 == end && *text == u'\r');
    if (at_line_start) break;
    write(stream, written, text);
    write(stream, prefix.text, prefix.text + prefix.length);
    written = text;
  }
  write(stream, written, end);
}

// ---- Error lines -----------------------------------------------------------------------------
// The format without a newline at its end, which would come before the location.
template <typename Char>
const Char* error_format(const void* format, bool* cut) {
  static Char copy[kErrorFormatCapacity + 1];
  std::basic_string_view<Char> text = static_cast<const Char*>(format);
  *cut = text.size() > kErrorFormatCapacity;
  text = text.substr(0, kErrorFormatCapacity);
  if (text.ends_with(Char{'\n'})) text.remove_suffix(1);
  copy[text.copy(copy, kErrorFormatCapacity)] = 0;
  return copy;
}

void write_error_line(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments,
                      bool with_errno) {
  const trace::ErrnoGuard keep_errno;
  const int error = errno;
  const trace::LockGuard lock;
  const Target target = trace::resolve(hdl);
  if (target.hides(1)) return;
  if (flags & DP_TIME_LINE) write_time_line(target, flags);

  line.start();
  line.add_letter(target, 2);
  line.add(u' ', 2 * target.indent());
  line.add_thread_tag(flags);
  line.add(flags & DP_WARNING ? trace::kWarningPrefix : trace::kErrorPrefix);

  bool cut = false;
  if (encoding == DP_WIDE) format = error_format<VEM_UC>(format, &cut);
  if (encoding == DP_NARROW) format = error_format<char>(format, &cut);
  if (cut && !with_errno) {
    fprintfU16(target.stream, u"%sDptrc fmt string truncated\n", trace::kErrorPrefix);
  }
  if (!add_text(target.stream, encoding, format, arguments)) return;

  if (with_errno) {
    const VEM_UC* text = trace::errno_text(error);
    line.add_format(u" (%d: %s)", error, text != nullptr ? text : u"illegal errno");
  }
  line.add_format(u" [%-12.12s %.5s]\n", DpLocationBuffer, DpLocationBuffer + 12);
  write(target.stream, line.text, line.text + line.length);
  finish_line(target.stream);
}

}  // namespace

void DpITrc(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  const Target target = trace::resolve(hdl);
  if (target.hides(DpLineLevel)) return;
  if (flags & DP_TIME_LINE) write_time_line(target, flags);

  const ComponentPrefix prefix(target);
  const VEM_UC letter = target.letter();
  line.start();
  if (letter != 0 && letter != last_letter && !at_line_start) line.add(u'\n');
  const VEM_UC* const text = line.text + line.length;
  if (letter != 0 && (letter != last_letter || at_line_start)) line.add(prefix);
  line.add_thread_tag(flags);
  if (!add_text(target.stream, encoding, format, arguments)) return;

  if (letter != 0) {
    write_component_line(target.stream, prefix, text);
    last_letter = letter;
  } else {
    write(target.stream, line.text, line.text + line.length);
  }
  finish_line(target.stream);
  trace::watch_output(hdl, target.stream, line.text);
}

void DpITrcErr(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments) {
  write_error_line(hdl, encoding, flags, format, arguments, false);
}

void DpISysErr(DpHandle hdl, i32 encoding, u32 flags, const void* format, va_list arguments) {
  write_error_line(hdl, encoding, flags & ~DP_WARNING, format, arguments, true);
}

void DpITrcTime(DpHandle hdl, u32 flags) {
  const trace::ErrnoGuard keep_errno;
  const trace::LockGuard lock;
  write_time_line(trace::resolve(hdl), flags);
}

int DpTrcThrTag(VEM_UC* buffer) {
  return sprintfU16(buffer, u"[Thr %02u] ", platform::thread_number());
}

const VEM_UC* trace::errno_text(int error) try {
  static VEM_UC buffer[256];
  const std::string text = platform::runtime_error_text(error);
  if (text.empty()) return nullptr;
  if (text.size() >= std::size(buffer)) return u"error text too long";
  *std::copy(text.begin(), text.end(), buffer) = 0;
  return buffer;
} catch (const std::bad_alloc&) {  // perhaps the very error that is being reported
  return u"out of memory";
}
