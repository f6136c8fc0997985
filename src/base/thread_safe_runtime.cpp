// The calls of the C runtime in threads.h, which would otherwise share a static result.

#include <algorithm>
#include <string_view>

#include "base/threads.h"
#include "text/error_number_texts.h"

namespace {

constexpr std::size_t kTimeTextSize = 26;  // "Wed Jan  2 02:03:55 1980\n" and the terminator

VEM_UC* widen_time_text(const char* text, VEM_UC* buffer) {
  if (text == nullptr) return nullptr;
  std::copy_n(text, kTimeTextSize, buffer);
  return buffer;
}

thread_local constinit VEM_UC* token_position = nullptr;
thread_local constinit u32 random_state = 1;

}  // namespace

std::tm* ThrLocaltime(const std::time_t* time, std::tm* result) {
  return localtime_r(time, result);
}
std::tm* ThrGmtime(const std::time_t* time, std::tm* result) { return gmtime_r(time, result); }

VEM_UC* ThrCtime(const std::time_t* time, VEM_UC* buffer) {
  std::tm local;
  return ThrLocaltime(time, &local) != nullptr ? ThrAsctime(&local, buffer) : nullptr;
}

VEM_UC* ThrAsctime(const std::tm* time, VEM_UC* buffer) {
  char text[kTimeTextSize] = {};
  return widen_time_text(asctime_r(time, text), buffer);
}

VEM_UC* ThrWcstok(VEM_UC* text, const VEM_UC* delimiters, VEM_UC** /*context*/) {
  if (text == nullptr) text = token_position;
  if (text == nullptr) return nullptr;
  const std::u16string_view rest(text);
  const std::size_t begin = rest.find_first_not_of(delimiters);
  if (begin == rest.npos) {
    token_position = nullptr;
    return nullptr;
  }
  const std::size_t end = rest.find_first_of(delimiters, begin);
  if (end == rest.npos) {
    token_position = nullptr;
  } else {
    text[end] = 0;
    token_position = text + end + 1;
  }
  return text + begin;
}

// 0 to 32767, a sequence of its own in every thread.
int ThrRand(u32* /*seed*/) {
  random_state = random_state * 214013 + 2531011;
  return static_cast<int>(random_state >> 16 & 0x7FFF);
}

VEM_UC* ThrStrerror(int error, VEM_UC* buffer, int length) {
  if (length <= 0) return buffer;
  const std::u16string_view text = NTErrorText(static_cast<u32>(error));
  const std::size_t copied = text.copy(buffer, static_cast<std::size_t>(length) - 1);
  buffer[copied] = 0;
  return buffer;
}
