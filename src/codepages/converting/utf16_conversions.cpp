// The methods whose input is 16-bit units and whose output goes through the output tables.
#include <algorithm>

#include "codepages/converting/character_input.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/linear_runs.h"
#include "codepages/converting/output_codes.h"
#include "codepages/icon_characters.h"
#include "text/utf8_units.h"

namespace {

enum class Checks { kNone, kControls, kControlsAndOwnCharacters };

constexpr u32 kFirstPrivateHighSurrogate = 0xDB80;

template <Checks checks>
constexpr bool is_usual(u32 unit) {
  if (checks != Checks::kNone && is_control_code(unit)) return false;
  return checks != Checks::kControlsAndOwnCharacters || !is_private_use(unit);
}

// Nearly all text consists of units that stand alone and become one or two bytes. Converts such up
// to `stop`, for which there is room; false when another kind comes first. The general step would
// give the same.
template <bool big_endian, Checks checks>
bool convert_usual_units(Conversion& c, const u8* stop) {
  const CacheImage& image = *c.image;
  const T2Entry* const output = image.t2(c.obj.out_no);
  const u8* in = c.in;
  u8* out = c.out;
  for (; in != stop; in += 2) {
    const u32 unit = read_unit(in, big_endian);
    if (!is_usual<checks>(unit)) [[unlikely]]
      break;
    const T3Entry entry = output_entry(image, output, unit);
    // No page lists a code for half a pair; only a rule would take it.
    if (!is_short_code(entry) && is_high_surrogate(unit)) [[unlikely]]
      break;
    const u32 written = write_short_code(entry, unit, out);
    if (written == 0) [[unlikely]]
      break;
    out += written;
  }
  c.in = in;
  c.out = out;
  return in == stop;
}

template <bool big_endian, Checks checks>
void convert_quickly(Conversion& c) {
  const auto sure_to_fit = [&] { return std::min(c.rest(), c.room()) & ~std::size_t{1}; };
  while (sure_to_fit() != 0) {
    if (c.rest() >= 2 * kRunBlock && units_start_in_runs(c.obj, c.in, big_endian)) {
      const std::size_t narrowed =
          narrow_by_runs(c.obj, c.in, c.out, std::min(c.rest() / 2, c.room()));
      c.in += 2 * narrowed;
      c.out += narrowed;
    }
    const u8* const stop = c.in + std::min(sure_to_fit(), kBytesBetweenRuns);
    if (!convert_usual_units<big_endian, checks>(c, stop) || stop == c.in_end) return;
  }
}

Verdict encode(Conversion& c, u32 character, std::size_t length) {
  return c.consume(length, verdict_of(c, encode_character(c, character)));
}

[[gnu::noinline]] Verdict convert_one(Conversion& c, bool big_endian, Checks checks) {
  if (c.rest() < 2) return Verdict::kPartial;
  const auto unit_at = [&](std::size_t index) { return read_unit(c.in + 2 * index, big_endian); };
  const u32 unit = unit_at(0);
  const bool own_characters = checks == Checks::kControlsAndOwnCharacters;

  if (is_high_surrogate(unit)) {
    if (c.rest() < 4) return Verdict::kPartial;
    if (!is_low_surrogate(unit_at(1))) return encode(c, unit, 2);
    if (own_characters && unit >= kFirstPrivateHighSurrogate)
      return rscpmcl__mb_char_loop(c, c.obj.in_no, 2);
    return encode(c, joined_surrogates(unit, unit_at(1)), 4);
  }
  const bool refuses_controls =
      checks == Checks::kControls || (own_characters && c.obj.ctrlcodes == CONTROLS_ILLEGAL);
  if (refuses_controls && is_control_code(unit)) return replace_keeping_width(c, 2);
  if (!own_characters || !is_private_use(unit)) return encode(c, unit, 2);

  if (unit == icon_intro() && c.rest() >= 6 && unit_at(1) <= 0xFF && unit_at(2) <= 0xFF) {
    const u32 icon = icon_of(unit_at(1), unit_at(2));
    return icon != 0 ? encode(c, icon, 6) : encode(c, unit, 2);
  }
  return rscpmcl__mb_char_loop(c, c.obj.in_no, 2);
}

template <bool big_endian, Checks checks>
Verdict convert_utf16(Conversion& c) {
  return repeat_to_end(c, [&](Conversion&) {
    convert_quickly<big_endian, checks>(c);
    return c.in == c.in_end ? Verdict::kDone : convert_one(c, big_endian, checks);
  });
}

template <Checks checks>
Verdict convert_in_order_of_kind(Conversion& c) {
  if (c.obj.in_major == NLS_UTF_16h) return convert_utf16<true, checks>(c);
  if (c.obj.in_major == NLS_UTF_16l) return convert_utf16<false, checks>(c);
  return impossible_kind(c);
}

}  // namespace

Verdict convert_internal_numbers(Conversion& c) {
  return repeat_to_end(c, [&](Conversion&) {
    if (c.rest() < 2) return Verdict::kPartial;
    const auto number = static_cast<u16>(read_unit(c.in, true));
    return c.consume(2, verdict_of(c, encode_internal_number(c, number)));
  });
}

Verdict convert_utf16_big_endian(Conversion& c) { return convert_utf16<true, Checks::kNone>(c); }

Verdict convert_utf16_little_endian(Conversion& c) {
  return convert_utf16<false, Checks::kNone>(c);
}

Verdict convert_utf16_without_controls(Conversion& c) {
  return convert_in_order_of_kind<Checks::kControls>(c);
}

Verdict convert_utf16_with_own_characters(Conversion& c) {
  return convert_in_order_of_kind<Checks::kControlsAndOwnCharacters>(c);
}
