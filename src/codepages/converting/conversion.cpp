#include "codepages/converting/conversion.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/character_input.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/held_tables.h"
#include "codepages/converting/linear_runs.h"
#include "codepages/converting/output_codes.h"
#include "codepages/engine_names.h"
#include "codepages/host_hooks.h"
#include "text/formatted_text.h"

namespace {

constexpr std::size_t kLongestInPlace = 512;
constexpr std::size_t kLongestField = 256;

// ---- The methods -------------------------------------------------------------------------------

struct Method {
  enum Reads : u8 { kNothing, kFilter, kTables };
  Verdict (*run)(Conversion&) = nullptr;
  Reads reads = kNothing;
  u8 no_tables_location = 0;  // of the reports that it cannot start
  u8 no_cache_location = 0;
  bool follows_language = false;
};

constexpr auto kMethods = [] {
  std::array<Method, kConversionMethods> methods;
  const auto plain = [&](u32 first, u32 last, Verdict (*run)(Conversion&)) {
    for (u32 number = first; number <= last; number++) methods[number] = {run};
  };
  const auto tables = [&](u32 number, Verdict (*run)(Conversion&), u8 no_tables, u8 no_cache) {
    methods[number] = {run, Method::kTables, no_tables, no_cache};
  };
  plain(VEMCCM_direct, VEMCCM_direct, copy_bytes);
  plain(VEMCCM_U2_to_U8, VEMCCM_U8_to_U6sw, convert_to_or_from_utf8);
  plain(VEMCCM_U2_swap, VEMCCM_U4_swap, swap_units);
  plain(VEMCCM_BRUTE_A_U2B, VEMCCM_BRUTE_A_U2L, widen_crudely);
  plain(VEMCCM_BRUTE_U2B_A, VEMCCM_BRUTE_U2L_A, narrow_crudely);
  methods[VEMCCM_1B_to_1B] = {convert_by_filter, Method::kFilter, 0, 34};
  tables(VEMCCM_tab, convert_by_tables, 67, 34);
  tables(VEMCCM_mbcopy_tab, convert_by_tables, 89, 84);
  tables(VEMCCM_tab_mbtunnel, convert_tunnelling_multibyte, 91, 86);
  tables(VEMCCM_tab_mbcopy, convert_copying_multibyte, 162, 163);
  tables(VEMCCM_2022_tab, convert_with_shift_states, 67, 34);
  tables(VEMCCM_mbconv_tab, convert_between_double_byte_kinds, 90, 85);
  tables(VEMCCM_mbconv_2022tab, convert_between_double_byte_kinds, 90, 85);
  tables(VEMCCM_mbget_tab, convert_multibyte_as_numbers, 93, 94);
  tables(VEMCCM_mbs16_tab, convert_internal_numbers, 93, 94);
  tables(VEMCCM_nu16be_get_tab, convert_utf16_big_endian, 93, 94);
  tables(VEMCCM_nu16le_get_tab, convert_utf16_little_endian, 93, 94);
  tables(VEMCCM_ncu16get_tab, convert_utf16_without_controls, 93, 94);
  tables(VEMCCM_su16get_tab, convert_utf16_with_own_characters, 93, 94);
  for (const u32 number : {VEMCCM_l_tab, VEMCCM_l_mbconv_tab, VEMCCM_l_mbget_tab,
                           VEMCCM_l_mbs16_tab, VEMCCM_l_nu16be_get_tab, VEMCCM_l_nu16le_get_tab,
                           VEMCCM_l_ncu16get_tab, VEMCCM_l_su16get_tab}) {
    methods[number] = methods[number - 1];
    methods[number].follows_language = true;
  }
  return methods;
}();

const Method& method_of(u32 number) {
  return kMethods[number < kConversionMethods ? number : VEMCCM_unknownMeth];
}

// ---- Before the first character ----------------------------------------------------------------

u32 report(const ConverterFault& fault,
           std::source_location place = std::source_location::current()) {
  return report_fault(kConverterModule, kTolerateAll, fault, place);
}

[[gnu::cold, gnu::noinline]] u32 report_unsupported(const rscpCObj_t& obj) {
  return report({RSCPENOCONV, 68, u"F38", u"unsupported table/NLS codepages pair",
                 rscpmn__method_name(obj.method),
                 FaultText(u"&%*.*s->%*.*s&", 4, 4, obj.incode, 4, 4, obj.outcode)});
}

[[gnu::cold, gnu::noinline]] u32 report_no_tables(const rscpCObj_t& obj, i32 location) {
  return report({RSCPENOCONV, location, u"F38", u"missing char code param",
                 FaultText(u"%ld", obj.in_no), FaultText(u"%ld", obj.out_no)});
}

void notice_new_language(rscpCObj_t& obj) {
  VEM_UC language = obj.ccci_langu;
  rscpHooks.logon_language(&language);
  if (language != obj.ccci_langu) obj.timestamp = 0;
}

[[gnu::always_inline]] inline u32 hold_tables(rscpCObj_t& obj, const Method& method,
                                              HeldTables& tables) {
  if (method.follows_language && !obj.ccci_explicit_langu) notice_new_language(obj);
  if (method.reads == Method::kTables && (obj.in_no == 0 || obj.out_no == 0)) {
    return report_no_tables(obj, method.no_tables_location);
  }
  if (cache_state() != kCacheInitialised) {
    return report_cache_not_initialised(method.no_cache_location);
  }
  return tables.hold(obj, HeldTables::kOfMethod);
}

// ---- After the last ----------------------------------------------------------------------------

bool is_comparable(const rscpSpace_t& space) {
  return space.length == 1 || space.length == 2 || space.length == 4;
}

bool only_blanks_are_left(const Conversion& c) {
  const rscpSpace_t& blank = c.obj.in_space;
  if (c.rest() % blank.length != 0) return false;
  for (const u8* at = c.in; at != c.in_end; at += blank.length) {
    if (!std::equal(at, at + blank.length, blank.bytes)) return false;
  }
  return true;
}

u32 end_with_full_output(Conversion& c, std::size_t out_length) {
  const bool truncates = c.obj.fill_rest == FILL_BLANKS_AND_TRUNCATE;
  if (truncates && is_comparable(c.obj.in_space) && only_blanks_are_left(c)) {
    c.in = c.in_end;
    return 0;
  }
  const FaultText lengths(u"inlen&%d&outlen&%d&", static_cast<int>(c.in_end - c.in_start),
                          static_cast<int>(out_length));
  if (truncates && !is_comparable(c.obj.in_space)) {
    report({RSCPETOOLONG, 232, u"F39", u"convert output buffer overflow and no space", lengths});
  }
  return report({RSCPETOOLONG, 20, u"F39", u"convert output buffer overflow", lengths});
}

[[gnu::noinline]] u32 end_early(Conversion& c, Verdict verdict, std::size_t out_length) {
  if (verdict == Verdict::kPartial) {
    if (c.obj.broken != BROKEN_LIKE_MISS) return report_broken_input(c);
    verdict = c.consume(c.rest(), write_substitute(c));
  }
  switch (verdict) {
    case Verdict::kDone:
      return 0;
    case Verdict::kFull:
      return end_with_full_output(c, out_length);
    case Verdict::kNotConvertible:
      return report({RSCPENOCONV, 21, u"F40", u"character not convertable",
                     hex_dump(c.in, c.offending),
                     FaultText(u"&%4.4s&%4.4s&", c.obj.incode, c.obj.outcode)});
    default:
      if (c.failure != RSCPEROLLBACK) return c.failure;
      return report({RSCPEROLLBACK, -__LINE__, u"F26", u"Tryed to ignore a rollback"});
  }
}

[[gnu::noinline]] u32 fill_rest(Conversion& c) {
  constexpr rscpSpace_t kZeroByte = {{0}, 1};
  const u32 policy = c.obj.fill_rest;
  const rscpSpace_t filler = policy == FILL_ZEROS ? kZeroByte : c.obj.out_space;
  if (policy > FILL_BLANKS_AND_TRUNCATE || !is_comparable(filler)) return 0;
  const std::size_t length = c.room();
  if (length % filler.length != 0) {
    return report({RSCPEUNIQ, filler.length == 2 ? 234 : 235, u"F39", u"spaces don't fit into rest",
                   FaultText(u"%d", static_cast<int>(length))});
  }
  u8* const out = c.out;
  for (std::size_t i = 0; i < length; i++) out[i] = filler.bytes[i & (filler.length - 1)];
  c.out = c.out_end;
  return 0;
}

// ---- The whole ---------------------------------------------------------------------------------

[[gnu::noinline]] u32 convert(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in,
                              const u8* in_end) {
  if (obj == nullptr) return report_missing_parameter(18);
  Conversion c = {*obj, *out, out_end, *in, in_end};
  HeldTables tables;
  if (const Method& method = method_of(obj->method); method.reads != Method::kNothing) {
    if (const u32 result = hold_tables(*obj, method, tables)) return result;
    c.image = tables.image();
  }
  // Asked only now: a new activation may have chosen another method.
  const auto run = method_of(obj->method).run;
  if (run == nullptr) return report_unsupported(*obj);

  const Verdict verdict = run(c);
  u32 result = verdict == Verdict::kDone ? 0 : end_early(c, verdict, out_end - *out);
  ConverterThreadRecord& thread = *rscptd_thread_data();
  thread.input_bytes += c.in - *in;
  thread.output_bytes += c.out - *out;
  if (verdict == Verdict::kDone && obj->fill_rest != FILL_NEVER) result = fill_rest(c);
  if (obj->iso2022.in_last_2022_used != 0 && obj->broken != BROKEN_RESTARTABLE) {
    obj->iso2022.in_last_2022_used = 0;
  }
  *in = c.in;
  *out = c.out;
  return result;
}

// Whether the text is a field whose first block of characters starts and ends in the runs.
bool is_field_for_runs(const rscpCObj_t& obj, const u8* in, std::size_t length) {
  if (length > kLongestField || obj.fill_rest != FILL_NEVER) return false;
  if (obj.method == VEMCCM_tab) return length >= kRunBlock && bytes_start_in_runs(obj, in);
  return obj.method == VEMCCM_nu16le_get_tab && length >= 2 * kRunBlock && length % 2 == 0 &&
         units_start_in_runs(obj, in, false);
}

// The runs stand in the object and hold in every image, so a field that lies in them whole is
// spared the holding of one, which would take longer than its conversion.
[[gnu::noinline]] u32 convert_field(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in,
                                    const u8* in_end) {
  const bool widens = obj->method == VEMCCM_tab;
  const auto length = static_cast<std::size_t>(in_end - *in);
  const std::size_t count = widens ? length : length / 2;
  const std::size_t produced = widens ? 2 * count : count;
  if (cache_state() != kCacheInitialised || produced > static_cast<std::size_t>(out_end - *out) ||
      (widens ? widen_by_runs : narrow_by_runs)(*obj, *in, *out, count) != count) {
    return convert(obj, out, out_end, in, in_end);
  }
  ConverterThreadRecord& thread = *rscptd_thread_data();
  thread.input_bytes += length;
  thread.output_bytes += produced;
  *in = in_end;
  *out += produced;
  return 0;
}

[[gnu::noinline]] u32 convert_in_place(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in,
                                       const u8* in_end) {
  const auto length = static_cast<std::size_t>(in_end - *in);
  if (length > kLongestInPlace) {
    return report({RSCPEINVAL, 140, u"CP9", u"overlapping buffers",
                   FaultText(u"rscpCConvert&%p&==&%p&", *out, *in)});
  }
  write_line(rscpgtw_get_text_writer(2), u"rscpc/140/(%d): overlapping buffers at %p .", __LINE__,
             *in);
  alignas(u32) u8 copy[kLongestInPlace];
  const u8* const copy_end = std::copy(*in, in_end, copy);
  const u8* cursor = copy;
  const u32 result = convert(obj, out, out_end, &cursor, copy_end);
  *in += cursor - copy;
  return result;
}

}  // namespace

u32 rscpCConvert(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end) {
  if (*out == *in) [[unlikely]]
    return convert_in_place(obj, out, out_end, in, in_end);
  if (obj != nullptr && is_field_for_runs(*obj, *in, in_end - *in))
    return convert_field(obj, out, out_end, in, in_end);
  return convert(obj, out, out_end, in, in_end);
}

bool method_reads_cache(u32 method) { return method_of(method).reads != Method::kNothing; }

u32 report_broken_input(const Conversion& c) {
  return report({RSCPEUNIQ, 65, u"F40", u"input character broken", hex_dump(c.in, c.rest()),
                 FaultText(u"&%d&%-*.*s&%-*.*s&", static_cast<int>(c.in - c.in_start), 4, 4,
                           c.obj.incode, 4, 4, c.obj.outcode)});
}

Verdict impossible_rule(Conversion& c, u32 rule) {
  return c.fail(report({RSCPEINTERN, 2754, u"F6S", FaultText(u"rule=%ld", rule)}));
}

Verdict impossible_kind(Conversion& c) {
  return c.fail(report({RSCPEINTERN, 2754, u"F6S", u"rscpc: multi-byte problem.",
                        FaultText(u"ccci_langu_dep_in_major = %d", c.obj.langu_dep_in_major)}));
}
