#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>

#include "formatter/format_engine.h"
#include "formatter/formatter_interface.h"
#include "formatter/scan_engine.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

// Collects the text as UTF-8 and hands it to the stream in large pieces.
class StreamSink {
 public:
  explicit StreamSink(std::FILE* stream) : stream_(stream) {}

  void put(const VEM_UC* text, std::size_t length) {
    total_ += length;
    for (; length != 0; text++, length--) {
      if (room() < kLongestUnitForm) flush();
      next_ = encode_unit(*text, next_);
    }
  }

  void put_ascii(const char* text, std::size_t length) {
    total_ += length;
    if (room() < length) flush();
    next_ = std::copy_n(text, length, next_);
  }

  void fill(char character, std::size_t count) {
    total_ += count;
    while (count != 0) {
      if (room() == 0) flush();
      const std::size_t piece = std::min(count, room());
      next_ = std::fill_n(next_, piece, character);
      count -= piece;
    }
  }

  void flush() {
    const std::size_t length = static_cast<std::size_t>(next_ - buffer_);
    if (length != 0 && std::fwrite(buffer_, 1, length, stream_) != length) failed_ = true;
    next_ = buffer_;
  }

  bool failed() const { return failed_; }
  u64 total() const { return total_; }

 private:
  std::size_t room() const { return static_cast<std::size_t>(buffer_ + sizeof buffer_ - next_); }

  std::FILE* stream_;
  char buffer_[2048];  // longer than any number
  char* next_ = buffer_;
  u64 total_ = 0;
  bool failed_ = false;
};
static_assert(formatter::kFloatingSize <= 2048);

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
                           formatter::converted_text(near, 1) + "':\n" +
                           formatter::converted_text(format, SIZE_MAX);
  trace_writer.load()(text.data(), text.length());
}

template <typename Sink>
bool format_to(Sink& sink, const VEM_UC* format, va_list arguments) {
  const VEM_UC* offender = formatter::FormatRun<VEM_UC, Sink>(sink, arguments).run(format);
  if (offender != nullptr) report_format_error(format, *offender);
  return offender == nullptr && sink.total() <= INT_MAX;
}

}  // namespace

EXPORT int vvfprintfU16(std::FILE* stream, VEM_UC* buffer, const u64* capacity,
                        const VEM_UC* format, va_list arguments) {
  const int old_errno = errno;
  if (stream == nullptr) {
    formatter::BufferSink<VEM_UC> sink(buffer, *capacity);
    const bool sound = format_to(sink, format, arguments);
    sink.terminate();
    errno = old_errno;
    return sound ? static_cast<int>(sink.total()) : -1;
  }
  StreamSink sink(stream);
  const bool sound = format_to(sink, format, arguments);
  sink.flush();
  if (sink.failed()) return -1;  // errno tells why
  errno = old_errno;
  return sound ? static_cast<int>(sink.total()) : -1;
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
