#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <new>

#include "formatter/ascii_run.h"
#include "formatter/format_engine.h"
#include "formatter/formatter_interface.h"
#include "formatter/scan_engine.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

// Formatted text on its way to a stream, collected as UTF-8 and written in large pieces.
class StreamOutput {
 public:
  explicit StreamOutput(std::FILE* stream) : stream_(stream) {}

  void put(const VEM_UC* text, std::size_t length) {
    total_ += length;
    while (length != 0) {
      make_room(kLongestUnitForm);
      const std::size_t piece = std::min(length, room() / kLongestUnitForm);
      next_ = encode_units(text, piece, next_);
      text += piece;
      length -= piece;
    }
  }
  void put(const char* ascii, std::size_t length) {
    total_ += length;
    make_room(length);
    next_ = std::copy_n(ascii, length, next_);
  }
  void fill(char character, std::size_t count) {
    total_ += count;
    while (count != 0) {
      make_room(1);
      const std::size_t piece = std::min(count, room());
      next_ = std::fill_n(next_, piece, character);
      count -= piece;
    }
  }
  const VEM_UC* put_until(const VEM_UC* text, VEM_UC stop) {
    const VEM_UC* const start = text;
    for (;;) {
      make_room(sizeof(u64));
      char* next = next_;
      formatter::AsciiRun run;
      do {
        run = formatter::ascii_run(text, stop);
        std::memcpy(next, &run.bytes, sizeof run.bytes);
        next += run.length;
        text += run.length;
      } while (!run.ended && std::end(buffer_) - next >= std::ptrdiff_t{sizeof run.bytes});
      next_ = next;
      if (!run.ended) continue;
      if (*text < 0x80) break;
      for (; *text >= 0x80; text++) {
        make_room(kLongestUnitForm);
        next_ = encode_unit(*text, next_);
      }
    }
    total_ += static_cast<u64>(text - start);
    return text;
  }

  void flush() {
    const std::size_t length = static_cast<std::size_t>(next_ - buffer_);
    if (length != 0 && std::fwrite(buffer_, 1, length, stream_) != length) failed_ = true;
    next_ = buffer_;
  }

  bool failed() const { return failed_; }
  u64 total() const { return total_; }

 private:
  std::size_t room() const { return static_cast<std::size_t>(std::end(buffer_) - next_); }
  void make_room(std::size_t bytes) {
    if (room() < bytes) flush();
  }

  std::FILE* stream_;
  u64 total_ = 0;
  bool failed_ = false;
  char* next_ = buffer_;
  char buffer_[2048];
  static_assert(formatter::kFloatingSize <= sizeof buffer_);
};

int write_standard_error(const char* text, std::size_t length) {
  return static_cast<int>(std::fwrite(text, 1, length, stderr) + std::fwrite("\n", 1, 1, stderr));
}

constexpr int kFormatErrorLevel = 4;
std::atomic<TraceWriter> trace_writer = write_standard_error;
std::atomic<int> trace_level = kFormatErrorLevel;

void report_format_error(const VEM_UC* format, VEM_UC offender) {
  if (trace_level < kFormatErrorLevel) return;
  const VEM_UC near[] = {offender, 0};
  const std::string text = "Error in format string at or near '" +
                           formatter::converted_text(near, SIZE_MAX) + "':\n" +
                           formatter::converted_text(format, SIZE_MAX);
  trace_writer.load()(text.data(), text.length());
}

// Answers the length of the text, or -1.
template <typename Output>
int format_to(Output& output, const VEM_UC* format, va_list arguments) try {
  const VEM_UC* offender = formatter::FormatRun<VEM_UC, Output>(output, arguments).run(format);
  if (offender != nullptr) report_format_error(format, *offender);
  return offender == nullptr && output.total() <= INT_MAX ? static_cast<int>(output.total()) : -1;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return -1;
}

}  // namespace

EXPORT int vvfprintfU16(std::FILE* stream, VEM_UC* buffer, const u64* capacity,
                        const VEM_UC* format, va_list arguments) {
  const int old_errno = errno;
  int result;
  if (stream == nullptr) {
    formatter::BufferOutput<VEM_UC> output(buffer, *capacity);
    result = format_to(output, format, arguments);
    output.terminate();
  } else {
    StreamOutput output(stream);
    result = format_to(output, format, arguments);
    output.flush();
    if (output.failed()) return -1;  // errno tells why
  }
  if (result >= 0 || errno != ENOMEM) errno = old_errno;
  return result;
}

EXPORT int vvfscanfU16(std::FILE* stream, const VEM_UC* text, const VEM_UC* format,
                       va_list arguments) {
  return formatter::scan(stream, text, format, arguments);
}

EXPORT int checkVersionLibu16U16(const char* expected_version, int /*trace*/) {
  return std::strcmp(expected_version, kFormatterVersion);
}

EXPORT int getVersionLibu16U16(char* buffer, std::size_t size) {
  return std::snprintf(buffer, size, "%s", kFormatterVersion);
}

EXPORT int setTraceLibu16U16(TraceWriter writer, int level) {
  if (writer != nullptr) trace_writer = writer;
  trace_level = level;
  return 0;
}
