// conversion_methods.h
// What the methods of rscpCConvert share: the record of a conversion in progress, and the verdicts
// with which a character, and then the method, ends. conversion.cpp is the frame around them.
#pragma once

#include <bit>
#include <cstddef>
#include <cstring>

#include "codepages/cache/cache_image.h"
#include "codepages/converting/converter_object.h"

enum class Verdict {
  kDone,
  kFull,            // the next character does not fit
  kPartial,         // the input ends inside it
  kFailed,          // Conversion::failure has the code, which is reported
  kNotConvertible,  // and no policy replaces it
};

// Both cursors move only over whole characters.
struct Conversion {
  rscpCObj_t& obj;
  u8* out;
  u8* out_end;
  const u8* in = nullptr;
  const u8* in_end = nullptr;
  const CacheImage* image = nullptr;  // held by the frame, if the method reads the cache
  const u8* in_start = in;
  const u8* after_shift_back = nullptr;  // where the last shifted character's output ends
  std::size_t offending = 0;             // the bytes that a verdict other than kDone is about
  u32 failure = 0;

  std::size_t rest() const { return static_cast<std::size_t>(in_end - in); }
  std::size_t room() const { return static_cast<std::size_t>(out_end - out); }

  Verdict fail(u32 code) {
    failure = code;
    return Verdict::kFailed;
  }
  Verdict not_convertible(std::size_t length) {
    offending = length;
    return Verdict::kNotConvertible;
  }
  // Moves the input over a character when its output has been written.
  Verdict consume(std::size_t length, Verdict written = Verdict::kDone) {
    if (written == Verdict::kDone) in += length;
    return written;
  }
  Verdict write(const u8* bytes, std::size_t length) {
    if (room() < length) {
      offending = length;
      return Verdict::kFull;
    }
    std::memmove(out, bytes, length);
    out += length;
    return Verdict::kDone;
  }
  Verdict copy_unchanged(std::size_t length) { return consume(length, write(in, length)); }
  // Counts what has been written as a substitution.
  Verdict counted(Verdict written) {
    if (written == Verdict::kDone) obj.noof_subst++;
    return written;
  }
};

// Calls a step for one or more characters until the input is used up or a step stops.
template <typename Step>
Verdict repeat_to_end(Conversion& c, Step step) {
  while (c.in != c.in_end) {
    if (const Verdict verdict = step(c); verdict != Verdict::kDone) return verdict;
  }
  return Verdict::kDone;
}

inline u32 read_unit(const u8* bytes, bool big_endian) {
  u16 unit;
  std::memcpy(&unit, bytes, sizeof unit);
  return big_endian == (std::endian::native == std::endian::big) ? unit : __builtin_bswap16(unit);
}
constexpr bool is_control_code(u32 character) {
  return character < 0x20 || (character >= 0x7F && character <= 0x9F);
}
constexpr bool is_private_use(u32 unit) { return unit >= 0xE000 && unit <= 0xF8FF; }
constexpr u32 joined_surrogates(u32 high, u32 low) {
  return 0x10000 + ((high & 0x3FF) << 10 | (low & 0x3FF));
}

// Whether an object with this method holds positions in the cache.
bool method_reads_cache(u32 method);

// Records that the input from c.in on is no whole character, and answers 512.
u32 report_broken_input(const Conversion& c);

// For what no valid table or activation can bring about. Both fail with RSCPEINTERN.
Verdict impossible_rule(Conversion& c, u32 rule);
Verdict impossible_kind(Conversion& c);

// ---- The methods: each converts until the input is used up or a character stops it -------------

// table_conversions.cpp
Verdict convert_by_tables(Conversion& c);
Verdict convert_with_shift_states(Conversion& c);
Verdict convert_tunnelling_multibyte(Conversion& c);
Verdict convert_copying_multibyte(Conversion& c);

// double_byte_conversions.cpp
Verdict convert_between_double_byte_kinds(Conversion& c);
// multibyte_numbers.cpp
Verdict convert_multibyte_as_numbers(Conversion& c);

// utf16_conversions.cpp
Verdict convert_internal_numbers(Conversion& c);
Verdict convert_utf16_big_endian(Conversion& c);
Verdict convert_utf16_little_endian(Conversion& c);
Verdict convert_utf16_without_controls(Conversion& c);
Verdict convert_utf16_with_own_characters(Conversion& c);

// unicode_form_conversions.cpp; which of a family, the object's method says.
Verdict copy_bytes(Conversion& c);
Verdict convert_by_filter(Conversion& c);
Verdict convert_to_or_from_utf8(Conversion& c);
Verdict swap_units(Conversion& c);
Verdict widen_crudely(Conversion& c);
Verdict narrow_crudely(Conversion& c);
