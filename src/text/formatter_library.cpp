#include "text/formatter_library.h"

#include "platform/end_process.h"
#include "platform/platform.h"
#include "text/character_classes.h"
#include "text/unicode_startup.h"

namespace {

constexpr char kStartupModule[] = "nlsui1";

int load_and_format(std::FILE* stream, VEM_UC* buffer, const u64* capacity, const VEM_UC* format,
                    va_list arguments);
int load_and_scan(std::FILE* stream, const VEM_UC* text, const VEM_UC* format, va_list arguments);

std::atomic<CheckVersionFunction> check_version;
std::atomic<GetVersionFunction> get_version;
std::atomic<SetTraceFunction> set_trace;
std::atomic<bool> loaded;  // set once the functions above and the two slots are bound

[[noreturn]] void give_up() {
  STARTUP_TRACE(STARTUP_LOW, "Terminating.");
  platform::end_process("the formatter library cannot be used");
}

// A function that the library lacks leaves its slot as it is.
template <typename Function>
void bind(void* library, const char* name, std::atomic<Function>* slot) {
  void* function = nlsui_dlsym(library, name, nullptr);
  if (function != nullptr) *slot = reinterpret_cast<Function>(function);
}

void check_library(void* library) {
  bind(library, "checkVersionLibu16U16", &check_version);
  if (check_version == nullptr) {
    STARTUP_TRACE(STARTUP_LOW, "No function checkVersionLibu16U16 in %s", kFormatterFile);
  } else {
    const int trace = startup_trace_level() >= STARTUP_MEDIUM ? 1 : 0;
    if (check_version.load()(kFormatterVersion, trace) == 0) return;
    STARTUP_TRACE(STARTUP_LOW, "Expected %s version: %s", kFormatterFile, kFormatterVersion);
    if (platform::environment("IGNORE_VERSION_OF_LIBVEMU16") != nullptr) {
      STARTUP_TRACE(STARTUP_LOW, "Trying to continue with wrong version of %s", kFormatterFile);
      return;
    }
  }
  STARTUP_TRACE(STARTUP_LOW, "%s cannot be used.", kFormatterFile);
  give_up();
}

// Answers the function that loading has put into the slot in place of the one that loads.
template <typename Function>
Function loaded_function(const std::atomic<Function>& slot, Function loader) {
  nlsui_loadLibu16();
  const Function function = slot;
  if (function != loader) return function;
  STARTUP_TRACE(STARTUP_LOW, "Fatal error when opening %s", kFormatterFile);
  platform::end_process("the formatter library lacks a function");
}

int load_and_format(std::FILE* stream, VEM_UC* buffer, const u64* capacity, const VEM_UC* format,
                    va_list arguments) {
  const FormatFunction function = loaded_function(vvfprintfU16, FormatFunction{load_and_format});
  return function(stream, buffer, capacity, format, arguments);
}

int load_and_scan(std::FILE* stream, const VEM_UC* text, const VEM_UC* format, va_list arguments) {
  const ScanFunction function = loaded_function(vvfscanfU16, ScanFunction{load_and_scan});
  return function(stream, text, format, arguments);
}

// Calls one of the other functions; -1 when the library lacks it.
template <typename Function, typename... Arguments>
int call_bound(const std::atomic<Function>& slot, Arguments... arguments) {
  if (slot == nullptr) nlsui_loadLibu16();
  const Function function = slot;
  return function != nullptr ? function(arguments...) : -1;
}

}  // namespace

constinit std::atomic<FormatFunction> vvfprintfU16 = load_and_format;
constinit std::atomic<ScanFunction> vvfscanfU16 = load_and_scan;

void* nlsui_openLibu16() {
  STARTUP_TRACE_PARAGRAPH(STARTUP_MEDIUM, "Search for %s in environment path", kFormatterFile);
  const char* path = platform::environment("PATH");
  STARTUP_TRACE(STARTUP_HIGH, "PATH is set to %s ", path != nullptr ? path : "<not set>");
  // The search counts from the caller of the system's function, and in a program under a sanitizer
  // or a profiler that isn't this library. So its own folder comes first, by its path.
  char own_path[MAX_PATH_LN];
  platform::write_path_beside(kFormatterFile, own_path);
  void* library = *own_path != '\0' ? nlsui_dlopen(own_path, kFormatterFile) : nullptr;
  if (library == nullptr) library = nlsui_dlopen(kFormatterFile, kFormatterFile);
  if (library == nullptr) STARTUP_TRACE(STARTUP_LOW, "Could not open %s", kFormatterFile);
  return library;
}

void nlsui_loadLibu16() {
  if (loaded) return;
  void* library = nlsui_openLibu16();
  if (library == nullptr) give_up();
  check_library(library);
  bind(library, "vvfprintfU16", &vvfprintfU16);
  bind(library, "vvfscanfU16", &vvfscanfU16);
  bind(library, "getVersionLibu16U16", &get_version);
  bind(library, "setTraceLibu16U16", &set_trace);
  // Marked before the level is set, which may come back here. One of several threads sets it.
  if (!loaded.exchange(true)) nlsui_setTraceLevel();
}

void nlsui_initUnicodeLayer() {
  nlsui_getInitTraceLevel();
  nlsui_startIcu();
  nlsui_loadLibu16();
}

int nlsui_checkVersionLibu16(const char* expected_version, int trace) {
  return call_bound(check_version, expected_version, trace);
}

int nlsui_getVersionLibu16(char* buffer, std::size_t size) {
  return call_bound(get_version, buffer, size);
}

int nlsui_setTraceLibu16(UnicodeMessageWriter writer, int level) {
  return call_bound(set_trace, writer, level);
}

void nlsui_setTraceLevel() {
  const char* name = platform::environment("NLSUI_TRACE_LEVEL");
  if (name == nullptr) return;
  const int level = unicode_level_named(name, unicode_message_level());
  silence_unicode_messages();  // so that "none" is not reported
  nlsui_setTraceLevels(nullptr, level);
}

void nlsui_setTraceLevels(UnicodeMessageWriter writer, int level) {
  u16aux_setLevel(writer, level);
  nlsui_setTraceLibu16(writer, level);
}
