#include "host/unix_services.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>

#include "platform/platform.h"
#include "text/formatted_text.h"

// ---- Command line ----------------------------------------------------------------------------

OptionState option_state;

i32 NTGetOpt(i32 count, char** arguments, const char* options) {
  OptionState& state = option_state;
  state.argument = nullptr;
  if (state.position == 0) {
    if (state.next_argument >= count) return -1;
    const std::string_view argument = arguments[state.next_argument];
    if (argument == "--") ++state.next_argument;
    if (!argument.starts_with('-') || argument == "-" || argument == "--") return -1;
    state.position = 1;
  }

  const char* const option = arguments[state.next_argument] + state.position;
  const char* const rest = option + 1;
  const auto next_argument = [&] {
    ++state.next_argument;
    state.position = 0;
  };
  const char* const known = std::strchr(options, *option);
  if (known != nullptr && known[1] == ':') {
    next_argument();
    if (*rest != '\0') {
      state.argument = rest;
    } else if (state.next_argument < count) {
      state.argument = arguments[state.next_argument++];
    } else {
      return *options == ':' ? ':' : '?';
    }
  } else if (*rest == '\0') {
    next_argument();
  } else {
    ++state.position;
  }
  return known != nullptr ? static_cast<u8>(*option) : '?';
}

// ---- Paths -----------------------------------------------------------------------------------

namespace {

constexpr std::u16string_view kSeparators = u"\\/";

// The length of a drive like u"C:" at the start of a path.
std::size_t drive_length(std::u16string_view path) {
  return path.size() >= 2 && path[1] == u':' ? 2 : 0;
}

}  // namespace

const VEM_UC* NTBaseName(const VEM_UC* path) {
  const std::u16string_view text = path;
  std::size_t separator = text.find_last_of(kSeparators);
  if (separator == text.npos) separator = text.find(u':');
  return separator == text.npos ? path : path + separator + 1;
}

const VEM_UC* NTDirName(const VEM_UC* path) try {
  static std::u16string& directory = *new std::u16string;  // outlives the end of main
  const std::u16string_view text = path;
  const std::size_t drive = drive_length(text);
  const std::size_t separator = text.find_last_of(kSeparators);
  directory = text.substr(0, separator == text.npos ? drive : separator + 1);
  if (directory.empty()) return (directory = u".").c_str();
  // A drive's current directory is its root.
  if (drive != 0 && kSeparators.find(path[drive]) == text.npos) directory.insert(drive, u"\\");
  const std::size_t root = drive + 1;
  if (directory.size() > root && kSeparators.find(directory.back()) != text.npos) {
    directory.pop_back();
  }
  return directory.c_str();
} catch (const std::bad_alloc&) {
  return nullptr;
}

// ---- Process ---------------------------------------------------------------------------------

i32 NTGetPPid() {
  const char* const parent = platform::environment("PPID");
  constexpr std::size_t kLongest = 19;
  const bool usable = parent != nullptr && std::strlen(parent) <= kLongest;
  return usable ? static_cast<i32>(std::strtol(parent, nullptr, 10)) : 0;
}

void NTThreadTimes(i64* system_us, i64* user_us) { platform::thread_times(system_us, user_us); }

const VEM_UC* NTGetPass(const VEM_UC* prompt) {
  static VEM_UC answer[260];
  struct SilentConsole {
    const bool was_on = platform::set_console_echo(false);
    ~SilentConsole() {
      if (was_on) platform::set_console_echo(true);
    }
  };
  *answer = 0;
  printfU16(u"%s", prompt);
  std::fflush(stdout);
  SilentConsole silent;
  scanfU16(u"%259s", answer);
  return answer;
}
