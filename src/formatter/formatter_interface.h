// formatter_interface.h
// The functions that the formatter library exports, as C functions of these names:
//   checkVersionLibu16U16  vvfprintfU16  vvfscanfU16  getVersionLibu16U16  setTraceLibu16U16
#pragma once

#include <cstdarg>
#include <cstdio>

#include "platform/types.h"

constexpr char kFormatterFile[] = "zizever16od71.so";
constexpr char kFormatterVersion[] = "@(#) libvemu16.0002.0023";

// Capacity of a buffer whose size is not known.
constexpr u64 kUnboundedBuffer = ~u64{0};

// Formats to the stream, or to the buffer with room for *capacity units, and answers the units of
// the whole text without terminator, also when they do not all fit (the terminator is then left
// out); a negative number when the format is faulty or the stream fails.
using FormatFunction = int (*)(std::FILE* stream, VEM_UC* buffer, const u64* capacity,
                               const VEM_UC* format, va_list arguments);

// Reads from the stream or the text; answers the fields assigned, or -1 at its end.
using ScanFunction = int (*)(std::FILE* stream, const VEM_UC* text, const VEM_UC* format,
                             va_list arguments);

// 0 when the library has the expected version.
using CheckVersionFunction = int (*)(const char* expected_version, int trace);

// Copies the version text into a buffer of the given size and answers its length.
using GetVersionFunction = int (*)(char* buffer, std::size_t size);

// Where faulty formats are reported (null: as before) and from which level on (4).
using TraceWriter = int (*)(const char* text, std::size_t length);
using SetTraceFunction = int (*)(TraceWriter writer, int level);
