#include "text/utf8_strings_and_fields.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>
#include <string_view>

#include "platform/end_process.h"
#include "text/checked_copy.h"
#include "text/text16.h"
#include "text/utf_converters.h"

namespace {

u8* bytes_of(void* text) { return static_cast<u8*>(text); }
const u8* bytes_of(const void* text) { return static_cast<const u8*>(text); }

// The converters with the target first, as everything here takes them.
i32 convert(VEM_UC** target, VEM_UC* target_end, const u8** source, const u8* source_end) {
  static constexpr VEM_UC kReplacement = 0xFFFD;
  return rscpUtf8ToUtf16(source, source_end, target, target_end, &kReplacement, nullptr);
}

i32 convert(u8** target, u8* target_end, const VEM_UC** source, const VEM_UC* source_end) {
  return rscpUtf16ToUtf8(source, source_end, target, target_end);
}

template <typename To, typename From>
i32 convert_counted(To* output, i32 size, u32* written, const From* text, std::size_t n) {
  To* end = output;
  const i32 result = convert(&end, output + count_of(size), &text, text + n);
  if (written != nullptr) *written = static_cast<u32>(end - output);
  return result;
}

template <typename To, typename From>
i32 convert_string(To* output, i32 size, u32* written, const From* text, std::size_t n) {
  u32 length = 0;
  const i32 result =
      size < 1 ? CONV_TARGET_FULL : convert_counted(output, size - 1, &length, text, n);
  if (size > 0) output[length] = 0;
  if (written != nullptr) *written = length;
  return result;
}

template <typename To, typename From>
i32 convert_and_pad(To** target, To* target_end, const From** source, const From* source_end) {
  const i32 result = convert(target, target_end, source, source_end);
  while (*target < target_end) *(*target)++ = ' ';
  return result;
}

// As convert_string, through a scratch buffer.
template <typename To, typename From>
i32 convert_overlapping(To* output, i32 size, u32* written, const From* text, std::size_t n) {
  constexpr i32 kLargest = INT32_MAX / sizeof(To);
  const i32 room = std::min(size, kLargest);
  To* const scratch = static_cast<To*>(rscpTmpBuf(room * static_cast<i32>(sizeof(To))));
  u32 length = 0;
  const i32 result = convert_string(scratch, room, &length, text, n);
  if (size > 0) std::copy_n(scratch, length + 1, output);
  if (written != nullptr) *written = length;
  return result;
}

// ---- Scratch buffers ---------------------------------------------------------------------------

// Plain data, so that a request stays harmless when the thread's objects have been destroyed.
struct ScratchRing {
  struct Buffer {
    u8* bytes;
    i32 capacity;
  };
  Buffer buffers[40];
  std::size_t next;
};
constinit thread_local ScratchRing ring = {};

struct ScratchRingRelease {
  ~ScratchRingRelease() {
    for (const ScratchRing::Buffer& buffer : ring.buffers) delete[] buffer.bytes;
    ring = {};
  }
};

VEM_UC swapped(VEM_UC unit) { return static_cast<VEM_UC>(unit << 8 | unit >> 8); }

}  // namespace

// ---- Strings -----------------------------------------------------------------------------------

i32 Utf8FromU16Str(char* output, i32 size, u32* written, const VEM_UC* string) {
  return convert_string(bytes_of(output), size, written, string, strlenU16(string));
}

i32 Utf8FromU16StrTmp(char* output, i32 size, u32* written, const VEM_UC* string) {
  return convert_overlapping(bytes_of(output), size, written, string, strlenU16(string));
}

i32 U16FromUtf8Str(VEM_UC* output, i32 size, u32* written, const char* string) {
  return convert_string(output, size, written, bytes_of(string), std::strlen(string));
}

i32 U16FromUtf8StrTmp(VEM_UC* output, i32 size, u32* written, const char* string) {
  return convert_overlapping(output, size, written, bytes_of(string), std::strlen(string));
}

i32 Utf8FromU16N(void* output, i32 size, u32* written, const VEM_UC* text, i32 n) {
  return convert_counted(bytes_of(output), size, written, text, count_of(n));
}

i32 U16FromUtf8N(VEM_UC* output, i32 size, u32* written, const void* text, i32 n) {
  return convert_counted(output, size, written, bytes_of(text), count_of(n));
}

// ---- Positions, target first -------------------------------------------------------------------

i32 rscpUtf8ToU16Pos(void*, VEM_UC** target, VEM_UC* target_end, const u8** source,
                     const u8* source_end) {
  return convert(target, target_end, source, source_end);
}

i32 rscpU16ToUtf8Pos(void*, u8** target, u8* target_end, const VEM_UC** source,
                     const VEM_UC* source_end) {
  return convert(target, target_end, source, source_end);
}

i32 rscpuc3_c2u(void*, VEM_UC** target, VEM_UC* target_end, const u8** source,
                const u8* source_end) {
  return convert(target, target_end, source, source_end);
}

void rscpuc3_c2u_strict(void*, VEM_UC** target, VEM_UC* target_end, const u8** source,
                        const u8* source_end) {
  rscpUtf8ToUtf16(source, source_end, target, target_end, nullptr, nullptr);
}

i32 rscpuc3_u2c(void*, u8** target, u8* target_end, const VEM_UC** source,
                const VEM_UC* source_end) {
  return convert(target, target_end, source, source_end);
}

i32 rscpuc3_u2u(void*, VEM_UC** target, VEM_UC* target_end, const VEM_UC** source,
                const VEM_UC* source_end) {
  const auto length = std::min(source_end - *source, target_end - *target);
  *target = std::copy_n(*source, length, *target);
  *source += length;
  return *source < source_end ? CONV_TARGET_FULL : CONV_OK;
}

void rscpuc3_u2u_check(void*, VEM_UC** target, VEM_UC* target_end, const VEM_UC** source,
                       const VEM_UC* source_end) {
  rscpu66r_u16_check_copy(source, source_end, target, target_end);
}

// ---- Fields ------------------------------------------------------------------------------------

i32 rscpuc3_c2u_pad(VEM_UC** target, VEM_UC* target_end, const u8** source, const u8* source_end) {
  return convert_and_pad(target, target_end, source, source_end);
}

i32 rscpuc3_u2c_pad(u8** target, u8* target_end, const VEM_UC** source, const VEM_UC* source_end) {
  return convert_and_pad(target, target_end, source, source_end);
}

// ---- 16-bit units ------------------------------------------------------------------------------

void* rscpTmpBuf(i32 size) {
  thread_local const ScratchRingRelease at_thread_end;
  ScratchRing::Buffer& buffer = ring.buffers[ring.next];
  ring.next = (ring.next + 1) % std::size(ring.buffers);
  if (buffer.capacity < size) {
    delete[] buffer.bytes;
    buffer.bytes = new (std::nothrow) u8[count_of(size)];
    if (buffer.bytes == nullptr) rscpAbort();
    buffer.capacity = size;
  }
  return buffer.bytes;
}

void rscpAbort() {
  platform::end_process("a text conversion cannot go on", platform::Ending::kAbort);
}

void rscpStrCpyU16(VEM_UC* target, const VEM_UC* source) {
  memcpyU16(target, source, strlenU16(source) + 1);
}

void rscpMemCpyU16(VEM_UC* target, const VEM_UC* source, i32 n) {
  memcpyU16(target, source, count_of(n));
}

void rscpSwapU16(VEM_UC* buffer, i32 n) { rscpSwapCpyU16(buffer, buffer, n); }

void rscpSwapCpyU16(VEM_UC* target, const VEM_UC* source, i32 n) {
  std::transform(source, source + count_of(n), target, swapped);
}

void rscpSwapCpyU16Safe(VEM_UC* target, const VEM_UC* source, i32 n) {
  rscpSwapCpyU16(target, source, n);
}

i32 rscpCheckUtf16Cp(const VEM_UC codepage[4], VEM_UC* buffer, i32 n) {
  const auto is_digit = [](VEM_UC unit) { return unit >= u'0' && unit <= u'9'; };
  VEM_UC digits[4];
  memcpyU16(digits, codepage, 4);
  const bool came_swapped = !is_digit(digits[0]);
  if (came_swapped) rscpSwapU16(digits, 4);
  if (!is_digit(digits[0])) return 128;

  const std::u16string_view number(digits, 4);
  if (number == u"4101" || number == u"4103") return CONV_OK;
  const bool known = number == u"4100" || number == u"4102";
  if (known || came_swapped) rscpSwapU16(buffer, n);
  return known ? CONV_OK : CONV_SOURCE_INCOMPLETE;
}
