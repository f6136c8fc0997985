// The method that sends only single bytes through the input tables. A longer character is taken
// for what its bytes say: an internal number, a Unicode value or a device's escape.
#include "codepages/converting/character_input.h"
#include "codepages/converting/character_lengths.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/device_escapes.h"
#include "codepages/converting/output_codes.h"
#include "codepages/icon_characters.h"
#include "text/utf8_units.h"

namespace {

Verdict convert_pair(Conversion& c, bool (*is_pair)(const u8*)) {
  if (!is_pair(c.in)) return c.not_convertible(2);
  const auto number = static_cast<u16>(read_unit(c.in, true));
  return c.consume(2, verdict_of(c, encode_internal_number(c, number)));
}

Verdict convert_utf16(Conversion& c, std::size_t length) {
  const auto unit_at = [&](std::size_t index) { return read_unit(c.in + 2 * index, true); };
  const auto encode = [&](u32 character, std::size_t bytes) {
    return c.consume(bytes, verdict_of(c, encode_character(c, character)));
  };
  const u32 unit = unit_at(0);
  if (is_high_surrogate(unit) && is_low_surrogate(unit_at(1))) {
    return encode(joined_surrogates(unit, unit_at(1)), 4);
  }
  if (unit == icon_intro() && length == 6) {
    const u32 icon = icon_of(unit_at(1), unit_at(2));
    return icon != 0 ? encode(icon, 6) : encode(unit, 2);
  }
  return is_private_use(unit) ? convert_through_tables(c) : encode(unit, 2);
}

Verdict convert_one(Conversion& c) {
  const std::size_t length = rscpcln__char_len_by_kind(c.in, c.rest(), c.obj.in_major);
  if (length > c.rest()) return Verdict::kPartial;
  if (length == 0) return c.fail(report_broken_input(c));
  if (length == 1) return convert_through_tables(c);

  switch (const u32 kind = c.obj.langu_dep_in_major) {
    case NLS_shiftJIS:
      return convert_pair(c, is_shift_jis_pair);
    case NLS_shiftJIS_L1:
      return convert_pair(c, is_level_1_pair);
    case NLS_tradiCh_sJIS_L1:
      return convert_pair(c, is_mixed_chinese_pair);
    case NLS_tradiCh:
    case NLS_simplCh:
    case NLS_corea:
    case NLS_HK_PUA_Ch:
    case NLS_simplCh_sJIS_L1:
    case NLS_corea_sJIS_L1:
      return convert_pair(c, is_chinese_or_korean_pair);
    case NLS_UTF_16h:
      return convert_utf16(c, length);
    case NLS_KWE_A:
    case NLS_KWE_E:
      return convert_device_escape(c, kind);
    default:
      return impossible_kind(c);
  }
}

}  // namespace

Verdict convert_multibyte_as_numbers(Conversion& c) { return repeat_to_end(c, convert_one); }
