// unicode_startup.h
// What the loading of ICU and of the text formatter needs before the developer trace and 16-bit
// formats can be used: a trace of its own, and the loading of libraries with traces. All texts here
// are 8-bit.
//
// The start-up trace goes to standard error or, when that is closed, to a file in the current
// directory; errors then also go to the system's log. NLSUI_INIT_TRACE_LEVEL sets its level to
// "none", "low" (errors, the default), "medium" or "high".
#pragma once

#include "platform/types.h"

enum StartupTraceLevel : i32 {
  STARTUP_NONE = 0,
  STARTUP_LOW = 1,
  STARTUP_MEDIUM = 4,
  STARTUP_HIGH = 16,
};

i32 startup_trace_level();
void nlsui_getInitTraceLevel();  // reads the environment variable until it is found set

// Writes one line when the trace level is at least `level`:
//   constexpr char kStartupModule[] = "nlsui1";  // once in a file that traces
//   STARTUP_TRACE(STARTUP_LOW, "Could not open %s", name);
// The second form puts an empty line before it.
#define STARTUP_TRACE(level, ...)                                        \
  do {                                                                   \
    if (startup_trace_level() >= (level))                                \
      write_startup_trace(level, kStartupModule, __LINE__, __VA_ARGS__); \
  } while (false)
#define STARTUP_TRACE_PARAGRAPH(level, ...)                              \
  do {                                                                   \
    if (startup_trace_level() >= (level)) {                              \
      write_startup_blank_line();                                        \
      write_startup_trace(level, kStartupModule, __LINE__, __VA_ARGS__); \
    }                                                                    \
  } while (false)
[[gnu::format(printf, 4, 5)]] void write_startup_trace(i32 level, const char* module, int line,
                                                       const char* format, ...);
void write_startup_blank_line();

// What takes a line when standard error is closed: the file, for errors also the system's log.
[[gnu::format(printf, 2, 3)]] void nlsui_initMsg(i32 level, const char* format, ...);
// Whether this process is a system service, with nobody to read a message box: 1 or 0, or another
// number where that cannot be found out, as here.
inline int nlsui_isServiceProcess() { return -1; }

// Longest path with its terminator.
constexpr std::size_t MAX_PATH_LN = 1024;

// Loads a library: a bare name along the system's search path. `kind` names it in a failure's
// trace. Null when it cannot be loaded.
void* nlsui_dlopen(const char* path, const char* kind);
void* nlsui_dlsym(void* library, const char* function, void* otherwise);
int nlsui_dlclose(void* library);  // not 0 on success

// Puts directory, separator and name into `path` of MAX_PATH_LN bytes; empty when they do not fit.
void nlsui_joinPath(const char* directory, const char* name, char* path);

// Copy and append into a buffer of n bytes. A text that does not fit is traced and cut.
void nlsui_strcpy(char* destination, const char* source, std::size_t n);
void nlsui_strcat(char* destination, const char* source, std::size_t n);

// Puts a directory in front of the environment's PATH, and gives PATH its old value back.
void nlsui_setPath(const char* directory);
void nlsui_resetPath();
