#include "codepages/converting/character_lengths.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "codepages/cache/converter_cache.h"
#include "codepages/converting/character_input.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/device_escapes.h"
#include "codepages/converting/held_tables.h"
#include "codepages/icon_characters.h"
#include "codepages/japanese_encodings.h"
#include "text/utf8_units.h"

namespace {

i32 utf8_length(u8 lead) {
  const int ones = std::countl_one(lead);
  if (ones == 0) return 1;
  return ones >= 2 && ones <= 6 ? ones : 0;
}

i32 utf16_length(const u8* in, std::size_t available, bool big_endian) {
  const std::size_t high = big_endian ? 0 : 1;  // the place of a unit's high byte
  if (available <= high) return 2;
  if (is_high_surrogate(in[high] << 8)) return 4;
  if (is_low_surrogate(in[high] << 8)) return 0;
  if (available < 4) return 2;
  const u32 unit = read_unit(in, big_endian);
  if (unit == icon_intro() && available >= 6 && in[2 + high] == 0 && in[4 + high] == 0) return 6;
  // The frame intro stands before a box-drawing character or a symbol.
  return unit == private_use_characters.frame1intro &&
                 (in[2 + high] == 0x25 || in[2 + high] == 0x26)
             ? 4
             : 2;
}

i32 gb18030_length(const u8* in, std::size_t available) {
  const auto is_digit = [](u8 byte) { return byte >= '0' && byte <= '9'; };
  if (in[0] < 0x81) return 1;
  if (available == 1) return 2;
  if (in[0] < 0xFF && is_digit(in[1])) {
    if (available < 4 || (in[2] >= 0x81 && in[2] <= 0xFE && is_digit(in[3]))) return 4;
  }
  return in[1] < 0x40 ? 1 : 2;
}

// None when the chain needs more bytes than there are; 0 when the tables do not tell.
std::optional<i32> length_by_tables(const CacheImage& image, u32 table, const u8* in, i32 length) {
  for (i32 walked = 1; walked <= length; walked++) {
    const T1Entry entry = image.t1(table)[in[walked - 1]];
    switch (entry.kind()) {
      case T1Entry::kLink:
        table = entry.table();
        break;
      case T1Entry::kCode:
      case T1Entry::kOneByte:
      case T1Entry::kTwoBytes:
        return entry.length() != 0 ? static_cast<i32>(entry.length()) : walked;
      default:
        return 0;
    }
  }
  return {};
}

bool has_length_tables(u32 kind) {
  return kind <= NLS_HK_PUA_Ch || kind == NLS_18030_Ch || has_shift_jis_level_1(kind);
}

}  // namespace

u32 rscpCLengthOfChar(const u8* input, i32 length, rscpCObj_t* obj, i32* character_length,
                      u32 errmask) {
  const auto available = static_cast<std::size_t>(std::max(length, 0));
  const auto refuse = [&](u32 code, i32 location, const VEM_UC* text) {
    return report_fault(kConverterModule, errmask,
                        {code, location, u"F40", text, hex_dump(input, available)});
  };
  *character_length = 0;
  if (obj == nullptr) return report_missing_parameter(141, errmask);
  if (cache_state() != kCacheInitialised) return report_cache_not_initialised(142, errmask);
  HeldTables tables;
  if (const u32 result = tables.hold(*obj, HeldTables::kInput)) return result;

  i32 found = 0;
  if (has_length_tables(obj->in_major) && length > 0) {
    if (obj->in_no == 0) return report_missing_parameter(143, errmask);
    const std::optional<i32> told = length_by_tables(*tables.image(), obj->in_no, input, length);
    if (!told) return refuse(RSCPEUNIQ, 144, u"input character broken");
    found = *told;
    rscptd_thread_data()->input_bytes += found;
  }
  if (found == 0) found = rscpcln__char_len_by_kind(input, available, obj->in_major);
  if (found < 1) return refuse(RSCPENOCONV, 146, u"character unknown");
  if (found > length) return refuse(RSCPEUNIQ, 145, u"input character broken");
  *character_length = found;
  return 0;
}

i32 rscpcln__char_len_by_kind(const u8* in, std::size_t available, u32 kind) {
  if (available == 0) return 0;
  const auto n = static_cast<i32>(std::min<std::size_t>(available, INT32_MAX));
  const auto one_or_two = [&](bool leads_alone, bool (*is_pair)(const u8*)) {
    return (n == 1 ? leads_alone : is_pair(in)) ? 2 : 1;
  };
  switch (kind) {
    case NLS_EUC:
      return nlsjcnv_euc_char_len(in, n);
    case NLS_JIS:
      return nlsjcnv_jis_seq_len(in, n);
    case NLS_shiftJIS:
      return one_or_two(is_shift_jis_lead(*in), is_shift_jis_pair);
    case NLS_shiftJIS_L1:
      return one_or_two(is_level_1_lead(*in), is_level_1_pair);
    case NLS_tradiCh:
    case NLS_simplCh:
    case NLS_HK_PUA_Ch:
    case NLS_simplCh_sJIS_L1:
    case NLS_corea_sJIS_L1:
    case NLS_AsianUni:
      return one_or_two(*in >= 0x81, is_chinese_or_korean_pair);
    case NLS_corea:
      return one_or_two(*in >= 0xA0, is_chinese_or_korean_pair);
    case NLS_tradiCh_sJIS_L1:
      return one_or_two(*in >= 0x81, is_mixed_chinese_pair);
    case NLS_18030_Ch:
      return gb18030_length(in, available);
    case NLS_UCS_2h:
    case NLS_UCS_2l:
    case NLS_VEM16:
      return 2;
    case NLS_UCS_4h:
    case NLS_UCS_4l:
      return 4;
    case NLS_UTF_8:
      return utf8_length(*in);
    case NLS_UTF_16h:
    case NLS_UTF_16l:
      return utf16_length(in, available, kind == NLS_UTF_16h);
    case NLS_KWE_A:
    case NLS_KWE_E:
      return device_character_length(*in, kind);
    default:
      return 0;
  }
}
