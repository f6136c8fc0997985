// utf8_streams.h
// Streams of the C runtime read and written as 16-bit text; the file holds UTF-8 (utf8_units.h).
// Invalid UTF-8 sets errno 42 and is reported (unicode_messages.h); reading can go on behind it.
#pragma once

#include <cstdio>

#include "platform/types.h"

// The next character; -1 at the end or for invalid input.
// Callers rely on: one above U+FFFF comes as U+FFFD, not as a pair.
int fgetcU16(std::FILE* stream);
inline int getcU16(std::FILE* stream) { return fgetcU16(stream); }

// A line of at most n - 1 units with its newline (CR LF counts as one). Null when there is none, or
// for invalid input.
VEM_UC* fgetsU16(VEM_UC* buffer, int n, std::FILE* stream);
// The same for settings that people write: a line that is no UTF-8 ends at its first wrong byte,
// with U+FFFD and a newline. Taken for the file's end it would hide the lines behind it. The buffer
// has room for n + 1 units.
bool read_line_of_settings(VEM_UC* buffer, int n, std::FILE* stream);

// A line of standard input without its newline, at most n - 1 units or bytes; the rest stays. When
// there is none the buffer becomes empty and the answer null.
VEM_UC* gets_sU16(VEM_UC* buffer, std::size_t n);
char* gets_sA(char* buffer, std::size_t n);

// Reads up to size * count units; answers the units stored divided by size.
std::size_t freadU16(VEM_UC* buffer, std::size_t size, std::size_t count, std::FILE* stream);

int fputcU16(VEM_UC unit, std::FILE* stream);  // the unit, or -1
inline int putcU16(VEM_UC unit, std::FILE* stream) { return fputcU16(unit, stream); }
int fputsU16(const VEM_UC* text, std::FILE* stream);  // the number of units, or -1
int putsU16(const VEM_UC* text);                      // with a newline, which counts

// Writes size * count units; answers the whole items written. fwriteU16Ex also tells the bytes.
std::size_t fwriteU16(const VEM_UC* buffer, std::size_t size, std::size_t count, std::FILE* stream);
std::size_t fwriteU16Ex(const VEM_UC* buffer, std::size_t size, std::size_t count,
                        std::FILE* stream, std::size_t* bytes_written);

// At the start of a file: behind the mark that some editors put there.
void skip_byte_order_mark(std::FILE* stream);
