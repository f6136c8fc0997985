// utf8_units.h
// UTF-8 the way the library's files hold it. (utf8.h compares all conversions.)
// Callers rely on: every 16-bit unit is encoded by itself, in one to three bytes, so that a
// surrogate pair becomes two three-byte forms. Reading takes this and four-byte forms alike.
#pragma once

#include <cstring>

#include "platform/types.h"

// ---- One character ---------------------------------------------------------------------------
constexpr int kLongestUnitForm = 3;

// Writes the form of one unit and answers where it ends.
template <typename Byte>
Byte* encode_unit(VEM_UC unit, Byte* out) {
  if (unit < 0x80) {
    *out++ = static_cast<Byte>(unit);
    return out;
  }
  if (unit < 0x800) {
    *out++ = static_cast<Byte>(0xC0 | unit >> 6);
  } else {
    *out++ = static_cast<Byte>(0xE0 | unit >> 12);
    *out++ = static_cast<Byte>(0x80 | (unit >> 6 & 0x3F));
  }
  *out++ = static_cast<Byte>(0x80 | (unit & 0x3F));
  return out;
}

// Writes eight units that are all ASCII, or answers false.
inline bool encode_ascii_block(const VEM_UC* text, char* out) {
  using Units [[gnu::vector_size(16)]] = u16;
  using Bytes [[gnu::vector_size(8)]] = char;
  u64 halves[2];
  std::memcpy(halves, text, sizeof halves);
  if ((halves[0] | halves[1]) & 0xFF80'FF80'FF80'FF80) return false;
  Units units;
  std::memcpy(&units, text, sizeof units);
  const Bytes bytes = __builtin_convertvector(units, Bytes);
  std::memcpy(out, &bytes, sizeof bytes);
  return true;
}

// Writes the forms of n units; `out` has room for the longest form of each.
inline char* encode_units(const VEM_UC* text, std::size_t n, char* out) {
  while (n != 0) {
    if (n >= 8 && encode_ascii_block(text, out)) {
      text += 8;
      out += 8;
      n -= 8;
    } else {
      out = encode_unit(*text++, out);
      n--;
    }
  }
  return out;
}

inline int unit_form_length(VEM_UC unit) { return unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3; }

// The bytes of the last form read, up to the one that made it invalid.
struct Utf8Form {
  u8 count;
  u8 bytes[4];
};

constexpr i32 kUtf8End = -1;      // the source ended, perhaps inside a form
constexpr i32 kUtf8Invalid = -2;  // the form's last byte does not belong there

// Reads one character. next_byte answers the source's next byte or a negative number at its end.
template <typename NextByte>
i32 decode_utf8(NextByte&& next_byte, Utf8Form* form) {
  const int lead = next_byte();
  if (lead < 0) return kUtf8End;
  *form = {1, {static_cast<u8>(lead)}};
  if (lead < 0x80) return lead;
  if (lead < 0xC0 || lead >= 0xF8) return kUtf8Invalid;
  const int length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  i32 character = lead & (0x7F >> length);
  while (form->count < length) {
    const int next = next_byte();
    if (next < 0) return kUtf8End;
    form->bytes[form->count++] = static_cast<u8>(next);
    if ((next & 0xC0) != 0x80) return kUtf8Invalid;
    character = character << 6 | (next & 0x3F);
  }
  return character < 0x110000 ? character : kUtf8Invalid;
}

constexpr bool is_high_surrogate(u32 unit) { return (unit & 0xFFFFFC00) == 0xD800; }
constexpr bool is_low_surrogate(u32 unit) { return (unit & 0xFFFFFC00) == 0xDC00; }
constexpr VEM_UC high_surrogate(i32 character) {
  return static_cast<VEM_UC>(0xD800 + ((character - 0x10000) >> 10));
}
constexpr VEM_UC low_surrogate(i32 character) {
  return static_cast<VEM_UC>(0xDC00 + (character & 0x3FF));
}

// ---- Whole texts -----------------------------------------------------------------------------
constexpr std::size_t kZeroTerminated = static_cast<std::size_t>(-1);

// Converts a zero-terminated text into at most n units. Answers the units before the terminator; n
// when the output is full and lacks it; -1 with errno 42 for invalid input. Without output it only
// counts.
int Utf8ToU16Len(VEM_UC* output, const char* text, std::size_t n);

// Converts `length` bytes (kZeroTerminated: up to the terminator, which is converted and counted)
// and answers the units produced; 0 with errno 34 when n units are too few. Invalid forms give 0
// with errno 42, or, when `replaced` is given, the unit `replacement` each, counted there.
std::size_t Utf8ToU16Repl(VEM_UC* output, std::size_t n, const char* input, std::size_t length,
                          std::size_t* replaced, VEM_UC replacement);

// A new copy in 16-bit text, which lives as long as the process; when it cannot be made, a constant
// text that tells so.
const VEM_UC* ConvertSCCSID_w(const char* text);

// Converts a zero-terminated text into at most n bytes, whole forms only. Answers the bytes before
// the terminator; n when the output is exactly full and lacks it. Without output: the bytes needed.
std::size_t U16ToUtf8Len(char* output, const VEM_UC* text, std::size_t n);

// Converts n units without a terminator and answers the bytes written; -1 without output.
i64 U16ToUtf8N(char* output, const VEM_UC* text, std::size_t n);

// Converts `length` units (kZeroTerminated as above) and answers the bytes written; 0 with errno 34
// when `size` bytes are too few. Without output or with size 0: the bytes needed.
std::size_t U16ToUtf8Ex(char* output, std::size_t size, const VEM_UC* input, std::size_t length);

// The bytes that n units need; -1 without text.
i64 utf8LenOfU16(const VEM_UC* text, std::size_t n);
