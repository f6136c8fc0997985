#include "codepages/converting/character_output.h"

#include <algorithm>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/converter_dump.h"
#include "codepages/converting/output_codes.h"

namespace {

template <typename Write>
u32 write_with_tables(rscpCObj_t* obj, u8** out, u8* out_end, Write write) {
  HeldTables tables;
  if (const u32 result = hold_output_tables(*obj, tables)) return result;
  Conversion c = {.obj = *obj, .out = *out, .out_end = out_end, .image = tables.image()};
  const u32 result = write(c);
  *out = c.out;
  return result;
}

template <typename Encode>
u32 encode_and_count(rscpCObj_t* obj, u8** out, u8* out_end, Encode encode) {
  const u8* const start = *out;
  const u32 result = write_with_tables(obj, out, out_end, encode);
  ConverterThreadRecord& thread = *rscptd_thread_data();
  thread.input_bytes++;  // a character counts as one byte of input
  thread.output_bytes += *out - start;
  return result;
}

bool ends_with_shift_back(const Conversion& c, const u8* out_start) {
  const u32 last = c.obj.iso2022.out_last_2022_used;
  if (last == 0) return false;
  const ShiftPair& pair = c.image->shift_pairs[last - 1];
  return c.out - out_start >= pair.back_length &&
         std::equal(c.out - pair.back_length, c.out, pair.back);
}

u32 append_shifted(rscpCObj_t* obj, const u8* out_start, u8** out, u8* out_end, u32 pair_number,
                   u32 code, u32 width) {
  return write_with_tables(obj, out, out_end, [&](Conversion& c) {
    if (pair_number >= kShiftPairs) return RSCPEINVAL;
    if (ends_with_shift_back(c, out_start)) c.after_shift_back = c.out;
    return write_shifted(c, pair_number, code, width) == Verdict::kDone ? 0 : RSCPETOOLONG;
  });
}

}  // namespace

u32 rscpCEncodeU4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character) {
  return encode_and_count(obj, out, out_end,
                          [&](Conversion& c) { return encode_character(c, character); });
}

u32 rscpCEncodeVEMchar(rscpCObj_t* obj, u8** out, u8* out_end, u16 vemchar) {
  if (obj == nullptr) return report_missing_parameter(31);
  if (cache_state() != kCacheInitialised) return report_cache_not_initialised(35);
  return encode_and_count(obj, out, out_end,
                          [&](Conversion& c) { return encode_internal_number(c, vemchar); });
}

u32 rscpCEncodeVEMcharL(u8* out, u32* length, u16 vemchar, rscpCObj_t* obj) {
  u8* cursor = out;
  const u32 result = rscpCEncodeVEMchar(obj, &cursor, out + *length, vemchar);
  *length = static_cast<u32>(cursor - out);
  return result;
}

u32 rscpCDecodeU4() {
  constexpr const VEM_UC* kName = u"rscpCDecodeU4";
  rscpnim__not_implemented(kName);
  rscpnim__not_implemented(kName);  // Callers rely on: it is said twice
  return report_fault(
      kConverterModule, kTolerateAll,
      {RSCPEINTERN, 109, u"F4C", FaultText(u"Not implemented: \"%s\"", kName), kName});
}

u32 rscppos__prepare_out_side(rscpCObj_t* obj) {
  HeldTables tables;
  return hold_output_tables(*obj, tables);
}

u32 rscpeu4__encode_u4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character) {
  return write_with_tables(obj, out, out_end,
                           [&](Conversion& c) { return encode_character(c, character); });
}

u32 rscpodp__out_drop(rscpCObj_t* obj, u8** out, u8* out_end, DropVerdict* verdict) {
  *verdict = kDropFailed;
  return write_with_tables(obj, out, out_end, [&](Conversion& c) -> u32 {
    bool missing = true;
    Verdict dropped = drop_character(c, 0, &missing);
    if (dropped == Verdict::kNotConvertible && missing && obj->use_c_subst) {
      dropped = write_substitute(c);
    }
    if (dropped == Verdict::kFailed) return c.failure;
    if (dropped == Verdict::kFull) {
      *verdict = kDropFull;
      return obj->on_drop <= DROP_BLANK ? RSCPETOOLONG : 0;
    }
    *verdict = dropped == Verdict::kDone ? kDropDone : kDropNotConvertible;
    return 0;
  });
}

u32 rscpo2d__out_2022_double(rscpCObj_t* obj, u32, const u8* out_start, u8** out, u8* out_end,
                             u32 rule, u16 code) {
  return append_shifted(obj, out_start, out, out_end, rule - kRuleShiftedDouble, code, 2);
}

u32 rscpo2s__out_2022_single(rscpCObj_t* obj, u32, const u8* out_start, u8** out, u8* out_end,
                             u32 rule, u8 code) {
  return append_shifted(obj, out_start, out, out_end, rule - kRuleShiftedSingle, code, 1);
}
