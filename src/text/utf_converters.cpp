#include "text/utf_converters.h"

#include <algorithm>

#include "text/utf8_units.h"
#include "text/utf_blocks.h"

namespace {

// The form of the side that is not UTF-8; the width of its units is that of their type.
enum Form { kNative = 0, kSwapped = 1, kUcs2 = 2, kUcs2Swapped = kUcs2 | kSwapped };

// Between a unit as it is stored and its value, either way.
template <Form form>
constexpr VEM_UC ordered(VEM_UC unit) {
  return form & kSwapped ? __builtin_bswap16(unit) : unit;
}
template <Form form>
constexpr u32 ordered(u32 unit) {
  return form & kSwapped ? __builtin_bswap32(unit) : unit;
}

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

template <Rule rule, Form form>
Character read(const VEM_UC* in, const VEM_UC* end) {
  constexpr bool has_pairs = !(form & kUcs2);
  const u32 unit = ordered<form>(*in);
  if (has_pairs && is_high_surrogate(unit)) {
    if (end - in < 2) return {0, 0, CONV_SOURCE_INCOMPLETE};
    const u32 low = ordered<form>(in[1]);
    if (is_low_surrogate(low)) {
      return {((unit - 0xD800) << 10) + (low - 0xDC00) + 0x10000, 2, CONV_OK};
    }
  }
  const bool lone_surrogate = has_pairs && (is_high_surrogate(unit) || is_low_surrogate(unit));
  if ((lone_surrogate && rule != Rule::kLenient) ||
      (rule == Rule::kPrintable && is_control(unit))) {
    return {0, 0, CONV_NOT_CONVERTIBLE};
  }
  return {unit, 1, CONV_OK};
}

template <Rule rule, Form form>
Character read(const u32* in, const u32*) {
  const u32 unit = ordered<form>(*in);
  if (unit > kHighestUtf8) {
    const bool replaces = rule == Rule::kLenient || (rule == Rule::kPrintable && form == kSwapped);
    if (replaces) return {kReplacement, 1, CONV_OK};
    return {0, 0, CONV_NOT_CONVERTIBLE};
  }
  if (rule == Rule::kPrintable && is_control(unit)) return {0, 0, CONV_NOT_CONVERTIBLE};
  return {unit, 1, CONV_OK};
}

template <Rule rule>
constexpr bool stands_alone(u32 unit) {
  if (rule == Rule::kPrintable && is_control(unit)) return false;
  return unit < 0xD800 || (unit > 0xDFFF && unit <= 0xFFFF);
}

template <Rule rule, Form form = kNative, typename Unit>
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
      if constexpr (sizeof(Unit) == 2 && form == kNative) {
        const auto reached =
            convert_utf16_blocks({in, out}, source_end, target_end, rule == Rule::kPrintable);
        in = reached.source;
        out = reached.target;
      }
      near = in + std::min<std::ptrdiff_t>(source_end - in, kUnitsInBlock);
    }
    // Nearly all text consists of units that stand alone. The general way below gives the same.
    while (in < near && target_end - out >= kLongestUnitForm &&
           stands_alone<rule>(ordered<form>(*in))) {
      out = encode_unit(static_cast<VEM_UC>(ordered<form>(*in++)), out);
    }
    if (in >= near) continue;

    const Character character = read<rule, form>(in, source_end);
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

template <Form form, typename Unit>
constexpr Unit stored(u32 value) {
  return ordered<form>(static_cast<Unit>(value));
}

// There is room for one unit at least.
template <Form form, typename Unit>
bool write(u32 value, Unit** out, const Unit* end) {
  if (sizeof(Unit) == 4 || value <= 0xFFFF) {
    *(*out)++ = stored<form, Unit>(value);
    return true;
  }
  if (end - *out < 2) return false;
  *(*out)++ = stored<form, Unit>(high_surrogate(static_cast<i32>(value)));
  *(*out)++ = stored<form, Unit>(low_surrogate(static_cast<i32>(value)));
  return true;
}

template <Form form, typename Unit>
constexpr u32 kHighest = form& kUcs2         ? 0xFFFF
                         : sizeof(Unit) == 2 ? kHighestUtf16
                                             : kHighestUtf8;

// Nearly all text consists of valid forms of up to four bytes. Converts such up to `near`; the
// general way in from_utf8 would give the same.
template <Form form, typename Unit>
Positions<u8, Unit> convert_usual_forms(Positions<u8, Unit> start, const u8* near,
                                        const u8* source_end, Unit* target_end) {
  auto [in, out] = start;
  while (in < near && out < target_end) {
    const u32 lead = *in;
    const auto left = source_end - in;
    if (lead < 0x80) {
      *out++ = stored<form, Unit>(lead);
      in++;
    } else if ((lead & 0xE0) == 0xC0 && left > 1 && follows(in[1])) {
      *out++ = stored<form, Unit>((lead & 0x1F) << 6 | (in[1] & 0x3F));
      in += 2;
    } else if ((lead & 0xF0) == 0xE0 && left > 2 && follows(in[1]) && follows(in[2])) {
      *out++ = stored<form, Unit>((lead & 0x0F) << 12 | (in[1] & 0x3F) << 6 | (in[2] & 0x3F));
      in += 3;
    } else if ((lead & 0xF8) == 0xF0 && left > 3 && follows(in[1]) && follows(in[2]) &&
               follows(in[3])) {
      const u32 value = form_value(in, 4);
      if (value > kHighest<form, Unit> || !write<form>(value, &out, target_end)) break;
      in += 4;
    } else {
      break;
    }
  }
  return {in, out};
}

enum class Following { kChecked, kAsItComes };

template <Following following, Form form = kNative, typename Unit>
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
      if constexpr (sizeof(Unit) == 2 && form == kNative) {
        reached = convert_utf8_blocks(reached, source_end, target_end);
      }
      near = reached.source + std::min<std::ptrdiff_t>(source_end - reached.source, kBytesInBlock);
    }
    reached = convert_usual_forms<form>(reached, near, source_end, target_end);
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
    if (whole && value <= kHighest<form, Unit>) {
      if (!write<form>(value, &out, target_end)) return stop(CONV_TARGET_FULL);
      in += length;
    } else {
      if (replacement == nullptr) return stop(CONV_NOT_CONVERTIBLE);
      *out++ = ordered<form>(*replacement);
      if (replaced != nullptr) (*replaced)++;
      in += whole ? length : 1;
    }
  }
  return stop(CONV_OK);
}

template <Form form, typename Unit>
i32 from_utf8_leniently(const u8** source, const u8* source_end, Unit** target, Unit* target_end) {
  const Unit replacement = kReplacement;
  return from_utf8<Following::kAsItComes, form>(source, source_end, target, target_end,
                                                &replacement, nullptr);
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
  return from_utf8_leniently<kNative>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUtf32Lax(const u8** source, const u8* source_end, u32** target, u32* target_end) {
  return from_utf8_leniently<kNative>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUtf16SwRaw(const u8** source, const u8* source_end, VEM_UC** target,
                         VEM_UC* target_end) {
  return from_utf8_leniently<kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUtf32SwRaw(const u8** source, const u8* source_end, u32** target, u32* target_end) {
  return from_utf8_leniently<kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUcs2Raw(const u8** source, const u8* source_end, VEM_UC** target,
                      VEM_UC* target_end) {
  return from_utf8_leniently<kUcs2>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUcs2SwRaw(const u8** source, const u8* source_end, VEM_UC** target,
                        VEM_UC* target_end) {
  return from_utf8_leniently<kUcs2Swapped>(source, source_end, target, target_end);
}

i32 rscpUtf8ToUtf16Sw(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                      const VEM_UC* replacement, u32* replaced) {
  return from_utf8<Following::kChecked, kSwapped>(source, source_end, target, target_end,
                                                  replacement, replaced);
}

i32 rscpUtf8ToUtf32Sw(const u8** source, const u8* source_end, u32** target, u32* target_end,
                      const u32* replacement, u32* replaced) {
  return from_utf8<Following::kChecked, kSwapped>(source, source_end, target, target_end,
                                                  replacement, replaced);
}

i32 rscpUtf8ToUcs2(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                   const VEM_UC* replacement, u32* replaced) {
  return from_utf8<Following::kChecked, kUcs2>(source, source_end, target, target_end, replacement,
                                               replaced);
}

i32 rscpUtf8ToUcs2Sw(const u8** source, const u8* source_end, VEM_UC** target, VEM_UC* target_end,
                     const VEM_UC* replacement, u32* replaced) {
  return from_utf8<Following::kChecked, kUcs2Swapped>(source, source_end, target, target_end,
                                                      replacement, replaced);
}

i32 rscpUtf16SwToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                      u8* target_end) {
  return to_utf8<Rule::kStrict, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf16SwToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                         u8* target_end) {
  return to_utf8<Rule::kPrintable, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf16SwToUtf8Lax(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                         u8* target_end) {
  return to_utf8<Rule::kLenient, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf32SwToUtf8(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kStrict, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf32SwToUtf8Prn(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kPrintable, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUtf32SwToUtf8Lax(const u32** source, const u32* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kLenient, kSwapped>(source, source_end, target, target_end);
}

i32 rscpUcs2ToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kStrict, kUcs2>(source, source_end, target, target_end);
}

i32 rscpUcs2ToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                      u8* target_end) {
  return to_utf8<Rule::kPrintable, kUcs2>(source, source_end, target, target_end);
}

i32 rscpUcs2SwToUtf8(const VEM_UC** source, const VEM_UC* source_end, u8** target, u8* target_end) {
  return to_utf8<Rule::kStrict, kUcs2Swapped>(source, source_end, target, target_end);
}

i32 rscpUcs2SwToUtf8Prn(const VEM_UC** source, const VEM_UC* source_end, u8** target,
                        u8* target_end) {
  return to_utf8<Rule::kPrintable, kUcs2Swapped>(source, source_end, target, target_end);
}
