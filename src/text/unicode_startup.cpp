#include "text/unicode_startup.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstring>
#include <new>
#include <string>

#include "platform/lasting.h"
#include "platform/platform.h"
#include "text/unicode_messages.h"

namespace {

constexpr char kStartupModule[] = "nlsui_startup";
constexpr std::size_t kMaxMessage = 1024;
constexpr int kMessageColumns = 79;  // what follows the message begins in the next column

std::atomic<i32> trace_level = STARTUP_LOW;
std::atomic<bool> trace_level_read = false;

// The file that takes the place of a closed standard error; null when it cannot be written.
std::FILE* trace_file() {
  static std::FILE* const file = [] {
    char name[48];
    std::snprintf(name, sizeof name, "nlsui_init_trc_file_%u.trc", platform::process_number());
    return platform::open_file(name, "w");
  }();
  return file;
}

// Needs no memory: it may have to say that there is none.
struct TraceLine {
  char message[kMaxMessage + 1];
  char text[kMaxMessage + 128];  // the message with its place

  TraceLine(const char* module, int number, const char* format, va_list arguments) {
    std::vsnprintf(message, sizeof message, format, arguments);
    const int columns = trace_level >= STARTUP_MEDIUM ? kMessageColumns : 0;
    std::snprintf(text, sizeof text, "%-*s [%.64s %d] pid = %u\n", columns, message, module, number,
                  platform::process_number());
  }
};

// Once closed it counts as closed for good: the trace file may have got its descriptor.
bool has_standard_error() {
  static std::atomic<bool> closed = false;
  if (!platform::is_open(stderr)) closed = true;
  return !closed;
}

void write_without_standard_error(i32 level, const TraceLine& line) {
  if (std::FILE* file = trace_file()) {
    std::fputs(line.text, file);
    std::fflush(file);
  }
  if (level == STARTUP_LOW) {
    platform::log_event(platform::EVENT_ERROR, "VEM-UNICODE", line.message);
  }
}

bool path_changed = false;
platform::Lasting<std::string> old_path;

}  // namespace

i32 startup_trace_level() { return trace_level; }

void nlsui_getInitTraceLevel() {
  if (trace_level_read) return;
  const char* name = platform::environment("NLSUI_INIT_TRACE_LEVEL");
  if (name == nullptr) return;
  trace_level_read = true;
  trace_level = unicode_level_named(name, trace_level);
  STARTUP_TRACE_PARAGRAPH(STARTUP_HIGH, "NLSUI_INIT_TRACE_LEVEL set to 'high'");
}

void write_startup_blank_line() { std::fputc('\n', stderr); }

void write_startup_trace(i32 level, const char* module, int line, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const TraceLine written(module, line, format, arguments);
  va_end(arguments);

  if (has_standard_error()) {
    std::fputs(written.text, stderr);
  } else {
    write_without_standard_error(level, written);
  }
}

void nlsui_initMsg(i32 level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const TraceLine line(kStartupModule, __LINE__, format, arguments);
  va_end(arguments);
  write_without_standard_error(level, line);
}

void* nlsui_dlopen(const char* path, const char* kind) {
  if (std::strlen(path) >= MAX_PATH_LN) {
    STARTUP_TRACE(STARTUP_LOW, "Length of libname %s exceeds MAX_PATH_LN %d. nlsui_dlopen failed.",
                  path, static_cast<int>(MAX_PATH_LN));
    return nullptr;
  }
  char name[MAX_PATH_LN];
  std::replace_copy(path, path + std::strlen(path) + 1, name, '\\', '/');
  void* library = platform::open_library(name);
  if (library != nullptr) {
    STARTUP_TRACE(STARTUP_HIGH, "Library handle for %s: %p", path, library);
  } else {
    STARTUP_TRACE(STARTUP_HIGH, "Could not open %s shared library %s", kind, path);
    STARTUP_TRACE(STARTUP_HIGH, "Error number: %d", platform::last_system_error());
  }
  return library;
}

void* nlsui_dlsym(void* library, const char* function, void* otherwise) {
  void* address = platform::library_function(library, function);
  if (address == nullptr) {
    STARTUP_TRACE(STARTUP_MEDIUM, "GetProcAddress %s failed with error: %d", function,
                  platform::last_system_error());
    return otherwise;
  }
  STARTUP_TRACE(STARTUP_HIGH, "Function pointer for %s: %p", function, address);
  return address;
}

int nlsui_dlclose(void* library) {
  if (platform::close_library(library)) return 1;
  STARTUP_TRACE(STARTUP_HIGH, "Could not close shared library handle %p", library);
  STARTUP_TRACE(STARTUP_HIGH, "Error number: %d", platform::last_system_error());
  return 0;
}

void nlsui_joinPath(const char* directory, const char* name, char* path) {
  std::size_t length = std::strlen(directory);
  if (length + std::strlen(name) + 2 > MAX_PATH_LN) {
    STARTUP_TRACE(STARTUP_LOW, "Path %s\\%s exceeds MAX_PATH_LN", directory, name);
    *path = '\0';
    return;
  }
  std::memmove(path, directory, length);  // it may lie in the buffer that is filled
  if (length != 0 && path[length - 1] != '\\') path[length++] = '\\';
  std::strcpy(path + length, name);
}

void nlsui_strcpy(char* destination, const char* source, std::size_t n) {
  const std::size_t size = std::strlen(source) + 1;
  if (size > n) {
    STARTUP_TRACE(STARTUP_LOW, "strcpy error: Source array %s has length %zu. It exceeds the ... ",
                  source, size);
    STARTUP_TRACE(STARTUP_LOW, "... destination array %s (length %zu) and will be truncated.",
                  destination, n);
  }
  std::snprintf(destination, n, "%s", source);
}

void nlsui_strcat(char* destination, const char* source, std::size_t n) {
  const std::size_t used = strnlen(destination, n);
  const std::size_t size = std::strlen(source) + 1;
  if (used + size > n) {
    STARTUP_TRACE(STARTUP_LOW,
                  "strcat error: Source array %s has length %zu. After concatenation ... ", source,
                  size);
    STARTUP_TRACE(
        STARTUP_LOW,
        "... it would exceed the destination array %s (length %zu). It will be truncated.",
        destination, n);
  }
  std::snprintf(destination + used, n - used, "%s", source);
}

void nlsui_setPath(const char* directory) {
  if (path_changed) {
    STARTUP_TRACE(STARTUP_MEDIUM, "Unnecessary call of nlsui_setPath(), PATH will not be changed.");
    return;
  }
  const char* path = platform::environment("PATH");
  std::string new_path;
  try {
    *old_path = path != nullptr ? path : "";
    new_path = path != nullptr ? directory + (";" + *old_path) : directory;
  } catch (const std::bad_alloc&) {
    STARTUP_TRACE(STARTUP_LOW, "Not enough memory to keep PATH, it will not be changed.");
    return;
  }
  path_changed = platform::set_environment("PATH", new_path.c_str());
  STARTUP_TRACE_PARAGRAPH(STARTUP_HIGH, "Environment variable set:  PATH=%s", new_path.c_str());
}

void nlsui_resetPath() {
  if (!path_changed) return;
  platform::set_environment("PATH", old_path->c_str());
  path_changed = false;
  STARTUP_TRACE_PARAGRAPH(STARTUP_HIGH, "Environment variable reset:  PATH=%s", old_path->c_str());
}
