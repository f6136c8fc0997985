#include "text/c_runtime_text16.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <new>
#include <string>

#include "platform/end_process.h"
#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text16.h"
#include "text/unicode_messages.h"
#include "text/utf8_units.h"

namespace {

constexpr char kFile[] = "nlsui1";
constexpr std::size_t kMaxError = 512;
constexpr std::size_t kMaxDigits = 128;

template <class Open>
std::FILE* open_stream(const VEM_UC* path, Open open, const char* function, int line) try {
  std::FILE* stream = open(system_path(path).c_str());
  if (stream != nullptr) nlsui_traceFile(path, fileno(stream), function, kFile, line);
  return stream;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

int too_small(std::size_t n, const char* file, int line, const char* function,
              const char* array_name, const char* length_name) {
  u16aux_arrayTooSmall(length_name, function, array_name, file, line);
  errno = RT_ENAMETOOLONG;
  return static_cast<int>(n);
}

VEM_UC* new_copy(const char* text) {
  constexpr char kFunction[] = "nlsui_alloc_wcsar";
  const std::size_t size = std::char_traits<char>::length(text) + 1;
  VEM_UC* copy = mallocU16(size);
  if (copy == nullptr) {
    u16aux_outOfMemory(kFunction, kFile, 2673);
    platform::end_process("no memory for the program's arguments");
  }
  if (Utf8ToU16Len(copy, text, size) < 0) {
    u16aux_invalidUtf8(copy, text, size, kFile, 2681, kFunction);
    platform::end_process("an argument of the program is not UTF-8");
  }
  return copy;
}

}  // namespace

std::FILE* fopenU(const VEM_UC* path, const VEM_UC* mode) {
  return open_stream(
      path, [&](const char* name) { return platform::open_file(name, system_name(mode).c_str()); },
      "fopenU", 2019);
}

std::FILE* open_foundU(const VEM_UC* path, platform::FoundFile kind) {
  return open_stream(
      path, [&](const char* name) { return platform::open_found_file(name, kind); }, "fopenU",
      2019);
}

std::FILE* open_settingsU(const VEM_UC* path, bool is_named) {
  return platform::settled_copy(is_named ? fopenU(path, u"r")
                                         : open_foundU(path, platform::FoundFile::kSettings));
}

const VEM_UC* advice_on_settings(int error, const VEM_UC* on_strangers) {
  const bool is_strangers = why_no_settings(error) == NoSettings::kOfAStranger;
  if (platform::is_started_with_anothers_rights() && (is_strangers || error == EACCES)) {
    return u"; root or the user whose rights the program has must own it";
  }
  return is_strangers ? on_strangers : u"";
}

std::FILE* freopenU(const VEM_UC* path, const VEM_UC* mode, std::FILE* stream) {
  return open_stream(
      path,
      [&](const char* name) {
        return platform::open_file(name, system_name(mode).c_str(), stream);
      },
      "freopenU", 366);
}

int openU(const VEM_UC* path, int flags, int permissions) try {
  const bool creates = flags & platform::OPEN_CREATE;
  const int descriptor =
      platform::open_descriptor(system_path(path).c_str(), flags, creates ? permissions : 0);
  if (descriptor >= 0) nlsui_traceFile(path, descriptor, "openU", kFile, 1932);
  return descriptor;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return -1;
}

VEM_UC* strerrorU(int error) {
  thread_local VEM_UC text[kMaxError];
  std::string message;
  try {
    message = platform::runtime_error_text(error);
  } catch (const std::bad_alloc&) {  // it stays unknown
  }
  const int length =
      nlsui_Utf8ToU16Chk(text, message.empty() ? "Unknown error" : message.c_str(), kMaxError,
                         kFile, 1217, "strerrorU", "werror", "MAX_ERROR_LN");
  if (length < 0) {
    // Callers rely on: this text, with the 3 behind the number.
    snprintfU16(text, kMaxError, u"Could not convert error no. %d3 to wide characters", error);
  }
  text[kMaxError - 1] = 0;
  return text;
}

void perrorU(const VEM_UC* text) {
  const int error = errno;
  fprintfU16(stderr, u"%s: %s\n", text, strerrorU(error));
}

int gethostnameU(VEM_UC* name, int n) try {
  std::string host;
  if (n <= 0 || !platform::own_host_name(&host)) return -1;
  const int length = nlsui_Utf8ToU16Chk(name, host.c_str(), static_cast<std::size_t>(n), kFile, 432,
                                        "gethostnameU", "wname", "length");
  return length < 0 || length == n ? -1 : 0;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return -1;
}

VEM_UC* excvtU(double value, int digits, int* point, int* negative) {
  thread_local VEM_UC text[kMaxDigits];
  const int count = std::clamp<int>(digits, 0, kMaxDigits);
  char number[kMaxDigits + 8] = {};  // "d.ddde+xx"
  char* const end = std::to_chars(number, std::end(number) - 1, std::fabs(value),
                                  std::chars_format::scientific, std::max(count - 1, 0))
                        .ptr;
  char* const exponent = std::find(number, end, 'e');
  *negative = std::signbit(value) ? 1 : 0;
  *point = value == 0 || exponent == end ? 0 : std::atoi(exponent + 1) + 1;
  *(count == 0 ? number : std::remove(number, exponent, '.')) = '\0';
  nlsui_Utf8ToU16Chk(text, number, kMaxDigits, kFile, 3166, "excvtU", "wstring", "MAX_NDIGITS");
  text[kMaxDigits - 1] = 0;
  return text;
}

VEM_UC** nlsui_alloc_wcsar(int count, char** texts) {
  const std::size_t length = static_cast<std::size_t>(std::max(count, 0));
  VEM_UC** copies = static_cast<VEM_UC**>(std::calloc(length + 1, sizeof(VEM_UC*)));
  if (copies == nullptr) {
    u16aux_outOfMemory("nlsui_alloc_wcsar", kFile, 2661);
    platform::end_process("no memory for the program's arguments");
  }
  std::transform(texts, texts + length, copies, new_copy);
  return copies;
}

int nlsui_wcsar_to_mbs(int count, VEM_UC** texts, char** buffers, const std::size_t* sizes) {
  for (int i = count - 1; i >= 0; i--) {
    if (buffers[i] != nullptr && sizes[i] != 0) U16ToUtf8Len(buffers[i], texts[i], sizes[i]);
  }
  return 0;
}

int nlsui_U16ToUtf8Chk(char* output, const VEM_UC* text, std::size_t n, const char* file, int line,
                       const char* function, const char* array_name, const char* length_name) {
  const std::size_t length = U16ToUtf8Len(output, text, n);
  // A character of several bytes may have been left out though there was room for the terminator.
  if (U16ToUtf8Len(nullptr, text, 0) < n) return static_cast<int>(length);
  return too_small(n, file, line, function, array_name, length_name);
}

int nlsui_Utf8ToU16Chk(VEM_UC* output, const char* text, std::size_t n, const char* file, int line,
                       const char* function, const char* array_name, const char* length_name) {
  const int length = Utf8ToU16Len(output, text, n);
  if (length < 0) u16aux_invalidUtf8(output, text, n, file, line, function);
  if (length != static_cast<int>(n)) return length;
  return too_small(n, file, line, function, array_name, length_name);
}

void nlsui_arrayTooSmall(const char* length_name, const char* function, const char* array,
                         const char* file, int line) {
  u16aux_arrayTooSmall(length_name, function, array, file, line);
}

void nlsui_invalidUtf8(VEM_UC* output, const char* input, std::size_t n, const char* file, int line,
                       const char* function) {
  u16aux_invalidUtf8(output, input, n, file, line, function);
}

void nlsui_traceFile(const VEM_UC* path, int file_number, const char* function, const char* file,
                     int line) {
  if (unicode_message_level() < U16AUX_HIGH) return;
  char low_bytes[128] = {};  // of the end of the path, which is all that is shown
  const VEM_UC* const end = path + strlenU16(path);
  std::copy(end - std::min<std::size_t>(end - path, sizeof low_bytes - 1), end, low_bytes);
  u16aux_fileTrace(low_bytes, file_number, function, file, line);
}

const void* nlsui_checkOddCast(const void* address, const char* file, int line) {
  if (reinterpret_cast<std::uintptr_t>(address) % 2 != 0) {
    // Callers rely on: this spelling.
    std::fprintf(stderr, "WARNING: Casting an odd adress to VEM_UTF16*in file %s, line %d\n", file,
                 line);
  }
  return address;
}

int vsprintfW(VEM_UC* buffer, const VEM_UC* format, va_list arguments) {
  return vsprintfU16(buffer, format, arguments);
}

int vsnprintfW(VEM_UC* buffer, std::size_t n, const VEM_UC* format, va_list arguments) {
  const int length = vswprintfU16(buffer, n, format, arguments);
  return count_of(length) <= n ? length : -1;
}
