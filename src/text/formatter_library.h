// formatter_library.h
// The small library beside the product that formats and scans 16-bit text: loaded at the first
// formatted call, checked for its version and bound. The process ends when it cannot be used.
#pragma once

#include <atomic>

#include "formatter/formatter_interface.h"
#include "text/unicode_messages.h"

// What formatted_text.cpp calls. Until the library is loaded they hold functions that load it.
extern std::atomic<FormatFunction> vvfprintfU16;
extern std::atomic<ScanFunction> vvfscanfU16;

void* nlsui_openLibu16();  // the library's handle, or null
void nlsui_loadLibu16();   // unless it is loaded; for those who may be unable to do it later

// Starts ICU (character_classes.h) and the formatter now, which their first use would do.
void nlsui_initUnicodeLayer();

int nlsui_checkVersionLibu16(const char* expected_version, int trace);
int nlsui_getVersionLibu16(char* buffer, std::size_t size);
int nlsui_setTraceLibu16(UnicodeMessageWriter writer, int level);

// Sets the message level of the library and of unicode_messages.h, the first one from the variable
// NLSUI_TRACE_LEVEL ("none", "low", "medium", "high"; nothing else has an effect).
void nlsui_setTraceLevel();
void nlsui_setTraceLevels(UnicodeMessageWriter writer, int level);
