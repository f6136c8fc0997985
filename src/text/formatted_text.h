// formatted_text.h
// printf and scanf for 16-bit text. Formats are those of the C library with these readings:
//   %s %c   16-bit text and unit        %S   text of the other width (8-bit here)
//   l       32 bits (i32, u32)          I64  64 bits
//   %p      16 upper-case hex digits
// Streams receive UTF-8. The work is done by a small library beside the product, which is loaded
// at the first call; without it the process ends.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "platform/types.h"

// Into a buffer without a limit. Only for results whose length is known.
int sprintfU16(VEM_UC* buffer, const VEM_UC* format, ...);
int vsprintfU16(VEM_UC* buffer, const VEM_UC* format, va_list arguments);

// Into a buffer of n units, terminator included; the bare answer of the formatter: a text that
// does not fit gives a negative answer or at least n, and the buffer may lack its terminator.
int swprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);
int vswprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, va_list arguments);

// Into a buffer of n units. A text that does not fit leaves the buffer empty and gives -1.
int snprintfU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);

// Into a buffer of n units. A text that does not fit is cut and gives n.
int snprintfTruncU16(VEM_UC* buffer, std::size_t n, const VEM_UC* format, ...);

int printfU16(const VEM_UC* format, ...);
int vprintfU16(const VEM_UC* format, va_list arguments);
int fprintfU16(std::FILE* stream, const VEM_UC* format, ...);
int vfprintfU16(std::FILE* stream, const VEM_UC* format, va_list arguments);

int scanfU16(const VEM_UC* format, ...);
int vscanfU16(const VEM_UC* format, va_list arguments);
int sscanfU16(const VEM_UC* text, const VEM_UC* format, ...);
int vsscanfU16(const VEM_UC* text, const VEM_UC* format, va_list arguments);
int fscanfU16(std::FILE* stream, const VEM_UC* format, ...);
int vfscanfU16(std::FILE* stream, const VEM_UC* format, va_list arguments);

// The same format language over 8-bit text, into a buffer of n bytes. A text that does not fit is
// cut; snprintfTerm then gives -1, snprintfTrunc gives n.
int snprintfTerm(char* buffer, std::size_t n, const char* format, ...);
int snprintfTrunc(char* buffer, std::size_t n, const char* format, ...);

// What both rest on: like vsnprintf, it writes at most n bytes, terminator included, and answers
// the length of the whole text, or a negative number for a format that cannot be followed.
int format_narrow_text(char* buffer, std::size_t n, const char* format, va_list arguments);
