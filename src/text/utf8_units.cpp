#include "text/utf8_units.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/error_numbers.h"
#include "text/text16.h"
#include "text/unicode_messages.h"

namespace {

// Stores a character as far as `room` units allow (without output it only counts) and answers the
// units produced: of a pair that does not fit whole only the first.
std::size_t store_character(i32 character, VEM_UC* output, std::size_t room) {
  if (character <= 0xFFFF) {
    if (output != nullptr) *output = static_cast<VEM_UC>(character);
    return 1;
  }
  if (output != nullptr) *output = high_surrogate(character);
  if (room == 1) return 1;
  if (output != nullptr) output[1] = low_surrogate(character);
  return 2;
}

}  // namespace

int Utf8ToU16Len(VEM_UC* output, const char* text, std::size_t n) {
  if (output == nullptr) n = SIZE_MAX;
  std::size_t units = 0;
  while (units < n) {
    Utf8Form form;
    const i32 character = decode_utf8([&] { return static_cast<u8>(*text++); }, &form);
    if (character == kUtf8Invalid) {
      errno = RT_EILSEQ;
      return -1;
    }
    VEM_UC* target = output != nullptr ? output + units : nullptr;
    const std::size_t produced = store_character(character, target, n - units);
    if (character == 0) break;
    units += produced;
  }
  return static_cast<int>(units);
}

std::size_t Utf8ToU16Repl(VEM_UC* output, std::size_t n, const char* input, std::size_t length,
                          std::size_t* replaced, VEM_UC replacement) {
  if (replaced != nullptr) *replaced = 0;
  if (n == 0) output = nullptr;
  if (output == nullptr) n = SIZE_MAX;
  const bool terminated = length == kZeroTerminated;
  if (terminated) length = std::strlen(input) + 1;
  const char* const end = input + length;

  std::size_t units = 0;
  while (input != end) {
    if (units == n) {
      errno = ERANGE;
      return 0;
    }
    const char* next = input;
    Utf8Form form;
    i32 character = decode_utf8([&] { return next == end ? -1 : static_cast<u8>(*next++); }, &form);
    if (character < 0) {
      if (replaced == nullptr) {
        if (output != nullptr) output[units] = 0;
        errno = RT_EILSEQ;
        return 0;
      }
      ++*replaced;
      character = replacement;
      next = input + 1;
    }
    units += store_character(character, output != nullptr ? output + units : nullptr, n - units);
    input = next;
  }
  return units;
}

const VEM_UC* ConvertSCCSID_w(const char* text) {
  static constexpr VEM_UC kFailed[] = u"ConvertSCCSID_w failed";
  constexpr char kFunction[] = "ConvertSCCSID_w";
  constexpr char kFile[] = "nlsui1";
  const std::size_t length = std::strlen(text) + 1;
  VEM_UC* copy = mallocU16(length);
  if (copy == nullptr) {
    u16aux_outOfMemory(kFunction, kFile, 1410);
    return kFailed;
  }
  if (Utf8ToU16Len(copy, text, length) < 0) {
    u16aux_invalidUtf8(copy, text, length, kFile, 1415, kFunction);
    std::free(copy);
    return kFailed;
  }
  return copy;
}

std::size_t U16ToUtf8Len(char* output, const VEM_UC* text, std::size_t n) {
  if (output == nullptr) return static_cast<std::size_t>(utf8LenOfU16(text, strlenU16(text)));
  char* const end = output + n;
  for (char* next = output; next != end; next = encode_unit(*text++, next)) {
    if (*text == 0 || unit_form_length(*text) > end - next) {
      *next = '\0';
      return static_cast<std::size_t>(next - output);
    }
  }
  return n;
}

i64 U16ToUtf8N(char* output, const VEM_UC* text, std::size_t n) {
  if (output == nullptr) return -1;
  char* next = output;
  for (; n != 0; n--) next = encode_unit(*text++, next);
  return next - output;
}

std::size_t U16ToUtf8Ex(char* output, std::size_t size, const VEM_UC* input, std::size_t length) {
  if (length == kZeroTerminated) length = strlenU16(input) + 1;
  if (output == nullptr || size == 0) return static_cast<std::size_t>(utf8LenOfU16(input, length));
  char* const end = output + size;
  char* next = output;
  for (; length != 0; length--) {
    if (unit_form_length(*input) > end - next) {
      errno = ERANGE;
      return 0;
    }
    next = encode_unit(*input++, next);
  }
  return static_cast<std::size_t>(next - output);
}

i64 utf8LenOfU16(const VEM_UC* text, std::size_t n) {
  if (text == nullptr) return -1;
  i64 bytes = 0;
  for (; n != 0; n--) bytes += unit_form_length(*text++);
  return bytes;
}
