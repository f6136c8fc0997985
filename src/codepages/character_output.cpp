#include "codepages/character_output.h"

#include "codepages/code_page_queries.h"
#include "codepages/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "codepages/output_codes.h"
#include "text/formatted_text.h"

namespace {

u32 report_missing(i32 location) {
  return report_fault(kConverterModule, kTolerateAll,
                      {RSCPENOCONV, location, u"F38", u"missing char code param"});
}

template <typename Encode>
u32 encode_one(rscpCObj_t* obj, u8** out, u8* out_end, Encode encode) {
  HeldTables tables;
  if (const u32 result = rscppos__prepare_out_side(obj, tables)) return result;
  Conversion c = {.obj = *obj, .out = *out, .out_end = out_end, .image = tables.image()};
  const u32 result = encode(c);
  rscptd_thread_data()->output_bytes += c.out - *out;
  *out = c.out;
  return result;
}

}  // namespace

u32 rscppos__prepare_out_side(rscpCObj_t* obj, HeldTables& tables) {
  TracedCall trace(u"rscppos__prepare_out_side");
  const u32 result = tables.hold(*obj, HeldTables::kOutput);
  return trace.leave(result == 0 && obj->out_no == 0 ? report_missing(172) : result);
}

u32 rscpCEncodeU4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character) {
  return encode_one(obj, out, out_end,
                    [&](Conversion& c) { return rscpeu4__encode_u4(c, character); });
}

u32 rscpCEncodeVEMchar(rscpCObj_t* obj, u8** out, u8* out_end, u16 vemchar) {
  if (obj == nullptr) return report_missing(31);
  if (cache_state() != kCacheInitialised) return report_cache_not_initialised(35);
  return encode_one(obj, out, out_end,
                    [&](Conversion& c) { return encode_internal_number(c, vemchar); });
}

u32 rscpCEncodeVEMcharL(u8* out, u32* length, u16 vemchar, rscpCObj_t* obj) {
  u8* cursor = out;
  const u32 result = rscpCEncodeVEMchar(obj, &cursor, out + *length, vemchar);
  *length = static_cast<u32>(cursor - out);
  return result;
}

u32 rscpCDecodeU4() {
  const FaultText text(u"Not implemented: \"%s\"", u"rscpCDecodeU4");
  fprintfU16(stderr, u"%s\n%s\n", text.c_str(), text.c_str());
  return report_fault(kConverterModule, kTolerateAll,
                      {RSCPEINTERN, 109, u"F4C", text, u"rscpCDecodeU4"});
}
