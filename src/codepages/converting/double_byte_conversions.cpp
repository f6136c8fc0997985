// Between the Japanese, Chinese and Korean kinds. A double-byte character is copied or shifted by
// arithmetic where both kinds have its character set; all else goes through the tables.
#include <algorithm>
#include <string_view>

#include "codepages/converting/character_input.h"
#include "codepages/converting/character_lengths.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/device_escapes.h"
#include "codepages/converting/jis_forms.h"
#include "codepages/japanese_encodings.h"

namespace {

using PairTest = bool (*)(const u8*);

constexpr u32 kCopyMultibyte = 1;  // of the option mbc_copy
constexpr u8 kEucKatakanaLead = 0x8E;
constexpr u8 kLastLevel1JisRow = 0x5E;
constexpr u8 kLastLevel1EucRow = 0xD0;
constexpr std::size_t kLongestRun = 1 << 30;  // the arithmetic counts in 32 bits

// ---- What remains for a character that has no arithmetic ---------------------------------------

Verdict through_tables(Conversion& c, std::size_t broken_length) {
  u32 table = c.obj.in_no;
  if (c.obj.method == VEMCCM_mbconv_2022tab) table = table_of_shift_state(c, 253);
  if (table == 0) return Verdict::kFailed;
  return convert_character(c, read_character(c, table), broken_length);
}

Verdict through_tables(Conversion& c) { return through_tables(c, c.obj.in_space.length); }

bool may_copy(const Conversion& c) {
  return c.obj.use_1_copy || c.image->mbc_copy == kCopyMultibyte;
}

Verdict copy_or_tables(Conversion& c) {
  return may_copy(c) ? c.copy_unchanged(2) : through_tables(c, 2);
}

// The report is a remark: the conversion goes on.
Verdict not_implemented(Conversion& c, i32 location, const VEM_UC* text, const VEM_UC* kind) {
  report_fault(kConverterModule, kTolerateAll, {RSCPENOCONV, location, u"F2K", text, kind});
  return through_tables(c);
}

// ---- Arithmetic --------------------------------------------------------------------------------

// Converts exactly `length` bytes and answers the bytes written, or -1 when they do not fit.
i32 transform(auto convert, const u8* in, std::size_t length, u8* out, std::size_t room) {
  auto in_length = static_cast<i32>(length);
  auto out_length = static_cast<i32>(std::min(room, kLongestRun + 16));
  return convert(out, &out_length, in, &in_length) == 0 ? out_length : -1;
}

// Converts the character of `first` bytes at c.in and as many of the pairs behind it as belong to
// its run and fit, so that a run has one pair of shift sequences. The arithmetic does not tell how
// far it came; the first character alone shows what the sequences take.
Verdict transform_run(Conversion& c, auto convert, std::size_t first, PairTest in_run = nullptr) {
  u8 alone[24];
  const i32 needed = transform(convert, c.in, first, alone, sizeof alone);
  if (needed < 0) return through_tables(c);
  if (c.room() < static_cast<std::size_t>(needed)) {
    report_fault(kConverterModule, kTolerateAll,
                 {RSCPETOOLONG, 120, u"F42", u"char code too long"});
    return Verdict::kFull;
  }
  const std::size_t longest = std::min({c.rest(), first + c.room() - needed, kLongestRun});
  std::size_t length = first;
  while (in_run != nullptr && length + 2 <= longest && in_run(c.in + length)) length += 2;
  c.out += transform(convert, c.in, length, c.out, c.room());
  return c.consume(length);
}

// Behind the lead byte EF, Shift-JIS has characters that JIS and EUC lack.
bool is_jis_pair_in_shift_jis(const u8* pair) {
  return is_shift_jis_pair(pair) && pair[0] <= 0xEF && pair[1] <= 0xFC;
}

Verdict transform_run_to_jis(Conversion& c, decltype(rscpjsd__jis_sjis_dispatch)* dispatch,
                             PairTest in_run) {
  const auto convert = [&](auto... buffers) { return dispatch(buffers..., c.obj.outcode); };
  return transform_run(c, convert, 2, in_run);
}

// ---- From EUC ----------------------------------------------------------------------------------

bool is_euc_byte(u8 byte) { return byte >= 0xA1 && byte <= 0xFE; }
bool is_euc_pair(const u8* pair) { return is_euc_byte(pair[0]) && is_euc_byte(pair[1]); }

Verdict from_euc(Conversion& c) {
  const bool katakana = c.in[0] == kEucKatakanaLead;
  if (!katakana && !is_euc_byte(c.in[0])) return through_tables(c);
  if (c.rest() < 2) return Verdict::kPartial;
  if (!is_euc_byte(c.in[1])) return through_tables(c);

  const u32 to = c.obj.out_major;
  const PairTest in_run = katakana ? nullptr : is_euc_pair;
  if (to == NLS_EUC) return c.copy_unchanged(2);
  if (to == NLS_JIS) {
    // The arithmetic knows the escapes only; the tables know every page's own shift sequences.
    if (shifts_for_devices(c.obj.outcode)) return through_tables(c, 2);
    return transform_run(c, nlsjcnv_euc_to_jis_str, 2, in_run);
  }
  if (to == NLS_shiftJIS || to == NLS_VEM16) {
    return transform_run(c, nlsjcnv_euc_to_sjis_str, 2, in_run);
  }
  if (is_device_kind(to)) return write_script_escape(c, 'E');
  if (has_shift_jis_level_1(to) && !katakana && c.in[0] <= kLastLevel1EucRow) {
    u8 pair[] = {c.in[0], c.in[1]};
    nlsjcnv_euc_to_sjis_narrow(&pair[0], &pair[1]);
    return c.consume(2, c.write(pair, 2));
  }
  if (may_copy(c)) return c.copy_unchanged(2);
  return not_implemented(c, 128, u"from EUC to .. (not impl)", u"EUC ");
}

// ---- From JIS ----------------------------------------------------------------------------------

constexpr std::size_t kEscapeLength = 3;

bool is_escape(const u8* in, const u8* end, std::string_view escape) {
  return std::string_view(reinterpret_cast<const char*>(in), end - in).starts_with(escape);
}

bool is_shift_back(const u8* in, const u8* end) {
  return is_escape(in, end, "\x1B(J") || is_escape(in, end, "\x1B(B");
}

// The bytes from a shift to pairs up to the shift back, when all between are pairs; else 0.
std::size_t closed_run_length(const Conversion& c, u8 last_row) {
  if (!is_escape(c.in, c.in_end, "\x1B$B")) return 0;
  const u8* const end = c.in + std::min(c.rest(), kLongestRun);
  const u8* at = c.in + kEscapeLength;
  while (end - at >= 2 && at[0] > ' ' && at[0] <= last_row && at[1] > ' ' && at[1] <= '~') at += 2;
  return is_shift_back(at, end) ? at - c.in : 0;
}

// The arithmetic takes a shifted run only as a whole. One that is cut, does not fit or holds
// anything else is left to the tables, which keep the shift state and can stop anywhere.
Verdict from_jis(Conversion& c) {
  const u32 to = c.obj.out_major;
  const bool narrow = has_shift_jis_level_1(to) && to != NLS_AsianUni;
  JapaneseConverter* convert = nlsjcnv_jis_to_sjis_str;
  if (to == NLS_EUC) {
    convert = nlsjcnv_jis_to_euc_str;
  } else if (narrow) {
    convert = nlsjcnv_jis_to_sjis_narrow_str;
  } else if (to != NLS_shiftJIS && to != NLS_AsianUni) {
    return not_implemented(c, 127, u"from JIS to non SJIS (not impl)", u"JIS ");
  }

  if (is_shift_back(c.in, c.in_end)) {
    c.obj.iso2022.in_last_2022_used = 0;
    return c.consume(kEscapeLength);
  }
  if (c.obj.iso2022.in_last_2022_used != 0) return through_tables(c);
  // In the narrow kinds the bytes of the half-width katakana mean other letters.
  if (*c.in >= ' ' && (*c.in < 0x80 || !narrow)) return transform_run(c, convert, 1);

  const std::size_t length = closed_run_length(c, narrow ? kLastLevel1JisRow : '~');
  if (length <= kEscapeLength || length - kEscapeLength > c.room()) return through_tables(c);
  c.out += transform(convert, c.in, length, c.out, c.room());
  return c.consume(length);
}

// ---- From Shift-JIS, Chinese and Korean --------------------------------------------------------

Verdict from_shift_jis(Conversion& c) {
  if (!is_shift_jis_lead(*c.in)) return through_tables(c);
  if (c.rest() < 2) return Verdict::kPartial;
  if (!is_shift_jis_pair(c.in)) return through_tables(c);

  const u32 to = c.obj.out_major;
  if (to == NLS_EUC && is_jis_pair_in_shift_jis(c.in)) {
    return transform_run(c, nlsjcnv_sjis_to_euc_str, 2, is_jis_pair_in_shift_jis);
  }
  if (to == NLS_JIS && is_jis_pair_in_shift_jis(c.in)) {
    return transform_run_to_jis(c, rscpjsd__jis_sjis_dispatch, is_jis_pair_in_shift_jis);
  }
  if (to == NLS_shiftJIS || to == NLS_AsianUni) return c.copy_unchanged(2);
  if (has_shift_jis_level_1(to) && is_level_1_pair(c.in)) return c.copy_unchanged(2);
  return is_device_kind(to) ? write_script_escape(c, 'J') : copy_or_tables(c);
}

// The letter of a kind's script in the escapes of devices; 0 when it has none.
char script_letter(u32 kind) {
  if (kind == NLS_shiftJIS) return 'J';
  if (kind == NLS_tradiCh || kind == NLS_tradiCh_sJIS_L1) return 'M';
  if (kind == NLS_simplCh || kind == NLS_simplCh_sJIS_L1) return 'C';
  if (kind == NLS_corea || kind == NLS_corea_sJIS_L1) return 'K';
  return kind == NLS_HK_PUA_Ch || kind == NLS_HK_U31_Ch ? 'H' : 0;
}

// Whether the output kind has the input's Chinese or Korean characters under the same bytes.
bool shares_script(u32 from, u32 to, u8 lead) {
  const bool traditional = script_letter(to) == 'M';
  if (from == to || to == NLS_AsianUni) return true;
  if (from == NLS_AsianUni) {
    return script_letter(to) == 'C' || script_letter(to) == 'K' || (traditional && lead >= 0xA0);
  }
  if (script_letter(from) == 'H') return to == NLS_tradiCh_sJIS_L1;
  if (from == NLS_tradiCh_sJIS_L1 && script_letter(to) == 'H') return true;
  return script_letter(from) == script_letter(to);
}

Verdict convert_script_pair(Conversion& c, u32 from) {
  if (shares_script(from, c.obj.out_major, *c.in)) return c.copy_unchanged(2);
  const char letter = script_letter(from == NLS_AsianUni ? c.obj.langu_dep_in_major : from);
  if (is_device_kind(c.obj.out_major) && letter != 0) return write_script_escape(c, letter);
  return copy_or_tables(c);
}

Verdict from_chinese_or_korean(Conversion& c, u32 from) {
  if (*c.in < 0x81) return through_tables(c);
  if (c.rest() < 2) return Verdict::kPartial;
  return is_chinese_or_korean_pair(c.in) ? convert_script_pair(c, from) : through_tables(c);
}

Verdict convert_level_1_pair(Conversion& c) {
  const u32 to = c.obj.out_major;
  if (to == NLS_EUC) return transform_run(c, nlsjcnv_sjis_to_euc_dbcs, 2, is_level_1_pair);
  if (to == NLS_JIS) return transform_run_to_jis(c, rscpjsd2__jis_sjis_dispatch2, is_level_1_pair);
  if (to == NLS_shiftJIS || has_shift_jis_level_1(to)) return c.copy_unchanged(2);
  return is_device_kind(to) ? write_script_escape(c, 'J') : copy_or_tables(c);
}

Verdict from_mixed_kind(Conversion& c, u32 from) {
  const bool has_other_script = from != NLS_shiftJIS_L1;
  if (has_other_script ? *c.in < 0x81 : !is_level_1_lead(*c.in)) return through_tables(c);
  if (c.rest() < 2) return Verdict::kPartial;
  if (is_level_1_pair(c.in)) return convert_level_1_pair(c);
  if (!has_other_script || !is_chinese_or_korean_pair(c.in)) return through_tables(c);
  if (c.obj.out_major != NLS_shiftJIS) return convert_script_pair(c, from);

  const bool katakana = *c.in >= 0xA1 && *c.in <= 0xDF;
  if (katakana && c.obj.in_major != NLS_VEM16) return replace_piece(c, 1);
  return from == NLS_AsianUni && is_shift_jis_pair(c.in) ? c.copy_unchanged(2) : copy_or_tables(c);
}

Verdict from_device(Conversion& c, u32 from) {
  if (!starts_script_escape(*c.in, from)) return through_tables(c);
  if (c.rest() < kScriptEscapeLength) return Verdict::kPartial;
  if (c.obj.out_major == from) return c.copy_unchanged(kScriptEscapeLength);
  if (from == NLS_KWE_A) return not_implemented(c, 123, u"from KWE_A to .. (not impl)", u"KWEa");
  return not_implemented(c, 124, u"from KWE_E to .. (not impl)", u"KWEe");
}

Verdict convert_next(Conversion& c) {
  const bool numbered = c.obj.in_major == NLS_VEM16 && *c.in > 0x1F;
  const u32 from = numbered ? c.obj.active_major : c.obj.in_major;
  if (from == NLS_EUC) return from_euc(c);
  if (from == NLS_JIS) return from_jis(c);
  if (from == NLS_shiftJIS) return from_shift_jis(c);
  if (from >= NLS_tradiCh && from <= NLS_HK_U31_Ch) return from_chinese_or_korean(c, from);
  if (has_shift_jis_level_1(from)) return from_mixed_kind(c, from);
  return is_device_kind(from) ? from_device(c, from) : through_tables(c);
}

}  // namespace

Verdict convert_between_double_byte_kinds(Conversion& c) { return repeat_to_end(c, convert_next); }
