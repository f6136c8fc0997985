#include "text/utf_converters.h"

#include <algorithm>

#include "text/utf8_units.h"
#include "text/utf_blocks.h"

namespace {

// ---- To UTF-8 ----------------------------------------------------------------------------------

enum class Rule { kStrict, kPrintable, kLenient };

constexpr u32 kReplacement = 0xFFFD;
constexpr u32 kHighestUtf16 = 0x10FFFF;
constexpr u32 kHighestUtf8 = 0x7FFFFFFF;

// What a form of each length adds to its first byte.
constexpr u8 kLeadMark[] = {0, 0x00, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC};

constexpr bool is_control(u32 value) { return value < 0x20 || (value >= 0x7F && value <= 0x9F); }

constexpr int utf8_length(u32 value) {
  if (value < 0x80) return 1;
  if (value < 0x800) return 2;
  if (value < 0x10000) return 3;
  if (value < 0x200000) return 4;
  return value < 0x4000000 ? 5 : 6;
}

void write_form(u32 value, int length, u8* out) {
  for (int i = length - 1; i > 0; i--) {
    out[i] = static_cast<u8>(0x80 | (value & 0x3F));
    value >>= 6;
  }
  out[0] = static_cast<u8>(kLeadMark[length] | value);
}

// The next character of the source: its value and the elements it takes, or why there is none.
struct Character {
  u32 value;
  int length;
  i32 problem;
};

template <Rule rule>
Character read(const VEM_UC* in, const VEM_UC* end) {
  const u32 unit = *in;
  if (is_high_surrogate(unit)) {
    if (end - in < 2) return {0, 0, CONV_SOURCE_INCOMPLETE};
    if (is_low_surrogate(in[1])) {
      return {((unit - 0xD800) << 10) + (in[1] - 0xDC00u) + 0x10000, 2, CONV_OK};
    }
  }
  const bool lone_surrogate = is_high_surrogate(unit) || is_low_surrogate(unit);
  if ((lone_surrogate && rule != Rule::kLenient) ||
      (rule == Rule::kPrintable && is_control(unit))) {
    return {0, 0, CONV_NOT_CONVERTIBLE};
  }
  return {unit, 1, CONV_OK};
}

template <Rule rule>
Character read(const u32* in, const u32*) {
  if (*in > kHighestUtf8) {
    if (rule == Rule::kLenient) return {kReplacement, 1, CONV_OK};
    return {0, 0, CONV_NOT_CONVERTIBLE};
  }
  if (rule == Rule::kPrintable && is_control(*in)) return {0, 0, CONV_NOT_CONVERTIBLE};
  return {*in, 1, CONV_OK};
}

template <Rule rule>
constexpr bool stands_alone(u32 unit) {
  if (rule == Rule::kPrintable && is_control(unit)) return false;
  return unit < 0xD800 || (unit > 0xDFFF && unit <= 0xFFFF);
}

template <Rule rule, typename Unit>
i32 to_utf8(const Unit** source, const Unit* source_end, u8** target, u8* target_end) {
  const Unit* in = *source;
  u8* out = *target;
  const auto stop = [&](i32 result) {
    *source = in;
    *target = out;
    return result;
  };
  const Unit* near = in;  // up to here the text is looked at closely before blocks are tried again
  while (in < source_end) {
    if (in >= near) {
      if constexpr (sizeof(Unit) == 2) {
        const auto reached =
            convert_utf16_blocks({in, out}, source_end, target_end, rule == Rule::kPrintable);
        in = reached.source;
        out = reached.target;
      }
      near = in + std::min<std::ptrdiff_t>(source_end - in, kUnitsInBlock);
    }
    // Nearly all text consists of units that stand alone. The general way below gives the same.
    while (in < near && target_end - out >= kLongestUnitForm && stands_alone<rule>(*in)) {
      out = encode_unit(static_cast<VEM_UC>(*in++), out);
    }
    if (in >= near) continue;

    const Character character = read<rule>(in, source_end);
    if (character.problem != CONV_OK) return stop(character.problem);
    const int length = utf8_length(character.value);
    if (target_end - out < length) return stop(CONV_TARGET_FULL);
    write_form(character.value, length, out);
    in += character.length;
    out += length;
  }
  return stop(CONV_OK);
}

// ---- From UTF-8 --------------------------------------------------------------------------------

// Number of bytes of the form that the byte leads; 0 for a following byte.
constexpr int form_length(u8 lead) {
  if (lead < 0x80) return 1;
  if (lead < 0xC0) return 0;
  if (lead < 0xE0) return 2;
  if (lead < 0xF0) return 3;
  if (lead < 0xF8) return 4;
  return lead < 0xFC ? 5 : 6;
}

// The marks of a form's bytes, added up as the bytes themselves are.
constexpr u32 kMarkSum[] = {0, 0, 0x3080, 0xE2080, 0x3C82080, 0xFA082080, 0x82082080};

u32 form_value(const u8* form, int length) {
  u32 value = 0;
  for (int i = 0; i < length; i++) value = (value << 6) + form[i];
  return value - kMarkSum[length];
}

bool follows(u8 byte) { return (byte & 0xC0) == 0x80; }

bool write(u32 value, VEM_UC** out, const VEM_UC* end) {
  if (value <= 0xFFFF) {
    *(*out)++ = static_cast<VEM_UC>(value);
    return true;
  }
  if (end - *out < 2) return false;
  *(*out)++ = high_surrogate(static_cast<i32>(value));
  *(*out)++ = low_surrogate(static_cast<i32>(value));
  return true;
}

bool write(u32 value, u32** out, const u32*) {
  *(*out)++ = value;
  return true;
}

template <typename Unit>
constexpr u32 kHighest = sizeof(Unit) == 2 ? kHighestUtf16 : kHighestUtf8;

// Nearly all text consists of valid forms of up to four bytes. Converts such up to `near`; the
// general way in from_utf8 would give the same.
template <typename Unit>
Positions<u8, Unit> convert_usual_forms(Positions<u8, Unit> start, const u8* near,
                                        const u8* source_end, Unit* target_end) {
  auto [in, out] = start;
  while (in < near && out < target_end) {
    const u32 lead = *in;
    const auto left = source_end - in;
    if (lead < 0x80) {
      *out++ = static_cast<Unit>(lead);
      in++;
    } else if ((lead & 0xE0) == 0xC0 && left > 1 && follows(in[1])) {
      *out++ = static_cast<Unit>((lead & 0x1F) << 6 | (in[1] & 0x3F));
      in += 2;
    } else if ((lead & 0xF0) == 0xE0 && left > 2 && follows(in[1]) && follows(in[2])) {
      *out++ = static_cast<Unit>((lead & 0x0F) << 12 | (in[1] & 0x3F) << 6 | (in[2] & 0x3F));
      in += 3;
    } else if ((lead & 0xF8) == 0xF0 && left > 3 && follows(in[1]) && follows(in[2]) &&
               follows(in[3])) {
      const u32 value = form_value(in, 4);
      if (value > kHighest<Unit> || !write(value, &out, target_end)) break;
      in += 4;
    } else {
      break;
    }
  }
  return {in, out};
}

enum class Following { kChecked, kAsItComes };

template <Following following, typename Unit>
i32 from_utf8(const u8** source, const u8* source_end, Unit** target, Unit* target_end,
              const Unit* replacement, u32* replaced) {
  const u8* in = *source;
  Unit* out = *target;
  const auto stop = [&](i32 result) {
    *source = in;
    *target = out;
    return result;
  };
  const u8* near = in;  // as in to_utf8
  while (in < source_end) {
    Positions<u8, Unit> reached = {in, out};
    if (in >= near) {
      if constexpr (sizeof(Unit) == 2) {
        reached = convert_utf8_blocks(reached, source_end, target_end);
      }
      near = reached.source + std::min<std::ptrdiff_t>(source_end - reached.source, kBytesInBlock);
    }
    reached = convert_usual_forms(reached, near, source_end, target_end);
    in = reached.source;
    out = reached.target;
    if (in >= near) continue;
    if (out == target_end) return stop(CONV_TARGET_FULL);

    int length = form_length(*in);
    if (length > source_end - in) return stop(CONV_SOURCE_INCOMPLETE);
    bool whole = length > 0 && std::all_of(in + 1, in + length, follows);
    if (following == Following::kAsItComes) {
      length = std::max(length, 1);
      whole = true;
    }
    const u32 value = form_value(in, length);
    if (whole && value <= kHighest<Unit>) {
      if (!write(value, &out, target_end)) return stop(CONV_TARGET_FULL);
      in += length;
    } else {
      if (replacement == nullptr) return stop(CONV_NOT_CONVERTIBLE);
      *out++ = *replacement;
      if (replaced != nullptr) (*replaced)++;
      in += whole ? length : 1;
    }
  }
  return stop(CONV_OK);
}

}  // namespace

i32 rscpUtf16ToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kStrict>(source, source_end, target, target_end);
}

i32 rscpUtf16ToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                       u8* target_end) {
  return to_utf8<Rule::kPrintable>(source, source_end, target, target_end);
}

i32 rscpUtf16ToUtf8Lax(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                       u8* target_end) {
  return to_utf8<Rule::kLenient>(source, source_end, target, target_end);
}

i32 rscpUtf32ToUtf8(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kStrict>(source, source_end, target, target_end);
}

i32 rscpUtf32ToUtf8Prn(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kPrintable>(source, source_end, target, target_end);
}

i32 rscpUtf32ToUtf8Lax(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kLenient>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUtf16(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                    const VEM_UC* replacement, u32* replaced) {
  return from_utf8<Following::kChecked>(source, source_end, target, target_end, replacement,
                                        replaced);
}

i32 rscpUtf8ToUtf32(const u8** source, const u8* source_end, u32** target, u32* target_end,
                    const u32* replacement, u32* replaced) {
  return from_utf8<Following::kChecked>(source, source_end, target, target_end, replacement,
                                        replaced);
}

i32 rscpUtf8ToUtf16Lax(const u8** source, const u8* source_end, VEM_UC** target,
                       VEM_UC* target_end) {
  const VEM_UC replacement = kReplacement;
  return from_utf8<Following::kAsItComes>(source, source_end, target, target_end, &replacement,
                                          nullptr);
}

i32 rscpUtf8ToUtf32Lax(const u8** source, const u8* source_end, u32** target, u32* target_end) {
  const u32 replacement = kReplacement;
  return from_utf8<Following::kAsItComes>(source, source_end, target, target_end, &replacement,
                                          nullptr);
}
