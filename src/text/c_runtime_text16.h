// c_runtime_text16.h
// Calls of the C runtime that speak 8-bit text, for callers with 16-bit text. What does not convert
// or fit is reported (unicode_messages.h) and told by errno: 42 invalid UTF-8, 38 too small.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "platform/types.h"

namespace platform {
enum class FoundFile;
}

// ---- Files -----------------------------------------------------------------------------------
// Paths may hold '\' or '/'. At the highest message level every opened file is reported.
std::FILE* fopenU(const VEM_UC* path, const VEM_UC* mode);
// One that the program has not named, but the library finds or makes by itself (platform/files.h).
std::FILE* open_foundU(const VEM_UC* path, platform::FoundFile kind);
// What a file of settings holds (platform::settled_copy). One that the program has not named is a
// FoundFile::kSettings.
std::FILE* open_settingsU(const VEM_UC* path, bool is_named);
// Behind the reason why it has not opened one that the program has not named: how it can be read
// nevertheless. For a stranger's as given, "; ZOP_INI may name it", but not where that is ignored.
const VEM_UC* advice_on_settings(int error, const VEM_UC* on_strangers);
std::FILE* freopenU(const VEM_UC* path, const VEM_UC* mode, std::FILE* stream);

// A file descriptor, or -1. The flags are platform::OpenFlag; permissions count with OPEN_CREATE.
int openU(const VEM_UC* path, int flags, int permissions = 0);

// ---- Texts and names -------------------------------------------------------------------------
VEM_UC* strerrorU(int error);           // valid until the calling thread's next call
void perrorU(const VEM_UC* text);       // text, error text of errno, newline to standard error
int gethostnameU(VEM_UC* name, int n);  // 0, or -1

// The first `digits` digits of a value and where its decimal point stands; valid as strerrorU's.
VEM_UC* excvtU(double value, int digits, int* point, int* negative);

// A new array of 16-bit copies that ends with null, the caller's to free() like each copy. Ends the
// process when a text cannot be copied.
VEM_UC** nlsui_alloc_wcsar(int count, char** texts);
// And back into the caller's buffers; those that are null or of size 0 are left out. Answers 0.
int nlsui_wcsar_to_mbs(int count, VEM_UC** texts, char** buffers, const std::size_t* sizes);

// ---- Conversions with reports ----------------------------------------------------------------
// Convert a zero-terminated text into n units of the output and answer as Utf8ToU16Len and
// U16ToUtf8Len do; n means that the text did not fit whole. The names stand in the report.
int nlsui_U16ToUtf8Chk(char* output, const VEM_UC* text, std::size_t n, const char* file, int line,
                       const char* function, const char* array_name, const char* length_name);
int nlsui_Utf8ToU16Chk(VEM_UC* output, const char* text, std::size_t n, const char* file, int line,
                       const char* function, const char* array_name, const char* length_name);

// ---- Reports for other modules ---------------------------------------------------------------
void nlsui_arrayTooSmall(const char* length_name, const char* function, const char* array,
                         const char* file, int line);
void nlsui_invalidUtf8(VEM_UC* output, const char* input, std::size_t n, const char* file, int line,
                       const char* function);
void nlsui_traceFile(const VEM_UC* path, int file_number, const char* function, const char* file,
                     int line);
const void* nlsui_checkOddCast(const void* address, const char* file, int line);

// The C runtime's own wide formatting, which is that of formatted_text.h here. The second writes at
// most n units and answers -1 for a longer text; one of n units or more gets no terminator.
int vsprintfW(VEM_UC* buffer, const VEM_UC* format, va_list arguments);
int vsnprintfW(VEM_UC* buffer, std::size_t n, const VEM_UC* format, va_list arguments);
