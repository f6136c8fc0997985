#include "text/formatted_text.h"

#include <cerrno>
#include <climits>
#include <new>

#include "formatter/format_engine.h"
#include "text/formatter_library.h"

namespace {

int format_to_buffer(VEM_UC* buffer, u64 capacity, const VEM_UC* format, va_list arguments) {
  return vvfprintfU16.load(std::memory_order_acquire)(nullptr, buffer, &capacity, format,
                                                      arguments);
}

int scan_text(std::FILE* stream, const VEM_UC* text, const VEM_UC* format, va_list arguments) {
  return vvfscanfU16.load(std::memory_order_acquire)(stream, text, format, arguments);
}

bool fits(int result, std::size_t n) { return result >= 0 && static_cast<std::size_t>(result) < n; }

}  // namespace

// The body of a function with "...": the call, with the arguments behind `last` as `arguments`.
#define CALL_WITH_ARGUMENTS(last, call) \
  va_list arguments;                    \
  va_start(arguments, last);            \
  const int result = call;              \
  va_end(arguments);                    \
  return result

int vsprintfU16(VEM_UC* buffer, const VEM_UC* format, va_list arguments) {
  return format_to_buffer(buffer, kUnboundedBuffer, format, arguments);
}

int unchecked::sprintfU16(VEM_UC* buffer, const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vsprintfU16(buffer, format, arguments));
}

int vswprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, va_list arguments) {
  return format_to_buffer(buffer, n, format, arguments);
}

int unchecked::swprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vswprintfU16(buffer, n, format, arguments));
}

int unchecked::snprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = vswprintfU16(buffer, n, format, arguments);
  va_end(arguments);
  if (fits(result, n)) return result;
  if (n != 0) buffer[0] = 0;
  return -1;
}

int unchecked::snprintfTruncU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = vswprintfU16(buffer, n, format, arguments);
  va_end(arguments);
  if (n == 0) return 0;
  if (fits(result, n) || buffer[n - 1] == 0) return result;
  buffer[n - 1] = 0;
  return static_cast<int>(n);
}

int vfprintfU16(std::FILE* stream, const VEM_UC* format, va_list arguments) {
  constexpr u64 kNoBuffer = 0;
  return vvfprintfU16.load(std::memory_order_acquire)(stream, nullptr, &kNoBuffer, format,
                                                      arguments);
}

int unchecked::fprintfU16(std::FILE* stream, const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vfprintfU16(stream, format, arguments));
}

int vprintfU16(const VEM_UC* format, va_list arguments) {
  return vfprintfU16(stdout, format, arguments);
}

int unchecked::printfU16(const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vfprintfU16(stdout, format, arguments));
}

int vfscanfU16(std::FILE* stream, const VEM_UC* format, va_list arguments) {
  return scan_text(stream, nullptr, format, arguments);
}

int unchecked::fscanfU16(std::FILE* stream, const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vfscanfU16(stream, format, arguments));
}

int vscanfU16(const VEM_UC* format, va_list arguments) {
  return vfscanfU16(stdin, format, arguments);
}

int unchecked::scanfU16(const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vfscanfU16(stdin, format, arguments));
}

int vsscanfU16(const VEM_UC* text, const VEM_UC* format, va_list arguments) {
  if (text == nullptr) {
    errno = EBADF;
    return -1;
  }
  return scan_text(nullptr, text, format, arguments);
}

int unchecked::sscanfU16(const VEM_UC* text, const VEM_UC* format, ...) {
  CALL_WITH_ARGUMENTS(format, vsscanfU16(text, format, arguments));
}

int format_narrow_text(char* buffer, std::size_t n, const char* format, va_list arguments) try {
  using Output = formatter::BufferOutput<char>;
  Output output(buffer, n != 0 ? n - 1 : 0);
  const char* offender = formatter::FormatRun<char, Output>(output, arguments).run(format);
  if (n != 0) buffer[std::min<u64>(output.total(), n - 1)] = '\0';
  return offender == nullptr && output.total() <= INT_MAX ? static_cast<int>(output.total()) : -1;
} catch (const std::bad_alloc&) {
  if (n != 0) buffer[0] = '\0';
  errno = ENOMEM;
  return -1;
}

int unchecked::snprintfTerm(char* buffer, std::size_t n, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = format_narrow_text(buffer, n, format, arguments);
  va_end(arguments);
  return fits(result, n) ? result : -1;
}

int unchecked::snprintfTrunc(char* buffer, std::size_t n, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = format_narrow_text(buffer, n, format, arguments);
  va_end(arguments);
  return fits(result, n) ? result : static_cast<int>(n);
}
