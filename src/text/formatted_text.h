// formatted_text.h
// printf and scanf for 16-bit text. Formats are those of the C library with these readings:
//   %s %c   16-bit text and unit        %S   text of the other width (8-bit here)
//   l       32 bits (i32, u32)          I64  64 bits
//   %p      16 upper-case hex digits
// Streams receive UTF-8. The work is done by a small library beside the product, which is loaded
// at the first call; without it the process ends. Formats that are constants are checked by the
// compiler (checked_format.h). A call that runs out of memory (%S, scanning a long number) fails
// with errno 12.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "platform/types.h"
#include "text/checked_format.h"

// The bodies of the checked operations below (text/checked_format.h).
namespace unchecked {
int sprintfU16(VEM_UC* buffer, const VEM_UC* format, ...);
int swprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);
int snprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);
int snprintfTruncU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);
int printfU16(const VEM_UC* format, ...);
int fprintfU16(std::FILE* stream, const VEM_UC* format, ...);
int scanfU16(const VEM_UC* format, ...);
int sscanfU16(const VEM_UC* text, const VEM_UC* format, ...);
int fscanfU16(std::FILE* stream, const VEM_UC* format, ...);
int snprintfTerm(char* buffer, std::size_t n, const char* format, ...);
int snprintfTrunc(char* buffer, std::size_t n, const char* format, ...);
}  // namespace unchecked

// Into a buffer without a limit. Only for results whose length is known.
template <class... A>
int sprintfU16(VEM_UC* buffer, Format<A...> format, A... arguments) {
  return unchecked::sprintfU16(buffer, format, arguments...);
}
int vsprintfU16(VEM_UC* buffer, const VEM_UC* format, va_list arguments);

// Into a buffer of n units, terminator included; the bare answer of the formatter: a text that
// does not fit gives a negative answer or at least n, and the buffer may lack its terminator.
template <class... A>
int swprintfU16(VEM_UC* buffer, std::size_t n, Format<A...> format, A... arguments) {
  return unchecked::swprintfU16(buffer, n, format, arguments...);
}
int vswprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, va_list arguments);

// Into a buffer of n units.
// Callers rely on: a text that does not fit leaves the buffer empty and gives -1.
template <class... A>
int snprintfU16(VEM_UC* buffer, std::size_t n, Format<A...> format, A... arguments) {
  return unchecked::snprintfU16(buffer, n, format, arguments...);
}

// Into a buffer of n units. A text that does not fit is cut and gives n.
template <class... A>
int snprintfTruncU16(VEM_UC* buffer, std::size_t n, Format<A...> format, A... arguments) {
  return unchecked::snprintfTruncU16(buffer, n, format, arguments...);
}

template <class... A>
int printfU16(Format<A...> format, A... arguments) {
  return unchecked::printfU16(format, arguments...);
}
int vprintfU16(const VEM_UC* format, va_list arguments);
template <class... A>
int fprintfU16(std::FILE* stream, Format<A...> format, A... arguments) {
  return unchecked::fprintfU16(stream, format, arguments...);
}
int vfprintfU16(std::FILE* stream, const VEM_UC* format, va_list arguments);

template <class... A>
int scanfU16(ScanFormat<A...> format, A... arguments) {
  return unchecked::scanfU16(format, arguments...);
}
int vscanfU16(const VEM_UC* format, va_list arguments);
template <class... A>
int sscanfU16(const VEM_UC* text, ScanFormat<A...> format, A... arguments) {
  return unchecked::sscanfU16(text, format, arguments...);
}
int vsscanfU16(const VEM_UC* text, const VEM_UC* format, va_list arguments);
template <class... A>
int fscanfU16(std::FILE* stream, ScanFormat<A...> format, A... arguments) {
  return unchecked::fscanfU16(stream, format, arguments...);
}
int vfscanfU16(std::FILE* stream, const VEM_UC* format, va_list arguments);

// The same format language over 8-bit text, into a buffer of n bytes. A text that does not fit is
// cut; snprintfTerm then gives -1, snprintfTrunc gives n.
template <class... A>
int snprintfTerm(char* buffer, std::size_t n, NarrowFormat<A...> format, A... arguments) {
  return unchecked::snprintfTerm(buffer, n, format, arguments...);
}
template <class... A>
int snprintfTrunc(char* buffer, std::size_t n, NarrowFormat<A...> format, A... arguments) {
  return unchecked::snprintfTrunc(buffer, n, format, arguments...);
}

// What both rest on: like vsnprintf, it writes at most n bytes, terminator included, and answers
// the length of the whole text, or a negative number for a format that cannot be followed.
int format_narrow_text(char* buffer, std::size_t n, const char* format, va_list arguments);
