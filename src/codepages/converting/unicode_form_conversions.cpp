// The methods that need no convert tables: copies, filters, byte swaps, and the transformations
// between UTF-8 and the wider Unicode forms.
#include <algorithm>
#include <cstdint>

#include "codepages/converter_errors.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/output_codes.h"
#include "text/utf_converters.h"

namespace {

// ---- To and from UTF-8 -------------------------------------------------------------------------

template <typename Unit>
using Writer = i32(const Unit**, const Unit*, u8**, u8*);
template <typename Unit>
using Reader = i32(const u8**, const u8*, Unit**, Unit*, const Unit*, u32*);

template <typename Unit, Writer<Unit> any, Writer<Unit> printable>
i32 to_utf8(Conversion& c) {
  const auto* in = reinterpret_cast<const Unit*>(c.in);
  Writer<Unit>* const write = c.obj.ctrlcodes == CONTROLS_ILLEGAL ? printable : any;
  const i32 result = write(&in, in + c.rest() / sizeof(Unit), &c.out, c.out_end);
  c.in = reinterpret_cast<const u8*>(in);
  return result;
}

template <typename Unit, Reader<Unit> read>
i32 from_utf8(Conversion& c) {
  auto* out = reinterpret_cast<Unit*>(c.out);
  const auto substitute = static_cast<Unit>(c.obj.subst_code_U4);
  // A substitute of two units is left to the encoder.
  const bool replaces = c.obj.use_c_subst && substitute == c.obj.subst_code_U4;
  const i32 result = read(&c.in, c.in_end, &out, out + c.room() / sizeof(Unit),
                          replaces ? &substitute : nullptr, &c.obj.noof_subst);
  c.out = reinterpret_cast<u8*>(out);
  return result;
}

struct Transformation {
  i32 (*run)(Conversion&);
  u8 input_unit;
  u8 output_unit;
};

// In the order of the methods, from U2_to_U8 on.
constexpr Transformation kTransformations[] = {
    {to_utf8<VEM_UC, rscpUcs2ToUtf8, rscpUcs2ToUtf8Prn>, 2, 1},
    {to_utf8<VEM_UC, rscpUcs2SwToUtf8, rscpUcs2SwToUtf8Prn>, 2, 1},
    {from_utf8<VEM_UC, rscpUtf8ToUcs2>, 1, 2},
    {from_utf8<VEM_UC, rscpUtf8ToUcs2Sw>, 1, 2},
    {to_utf8<u32, rscpUtf32ToUtf8, rscpUtf32ToUtf8Prn>, 4, 1},
    {to_utf8<u32, rscpUtf32SwToUtf8, rscpUtf32SwToUtf8Prn>, 4, 1},
    {from_utf8<u32, rscpUtf8ToUtf32>, 1, 4},
    {from_utf8<u32, rscpUtf8ToUtf32Sw>, 1, 4},
    {to_utf8<VEM_UC, rscpUtf16ToUtf8, rscpUtf16ToUtf8Prn>, 2, 1},
    {to_utf8<VEM_UC, rscpUtf16SwToUtf8, rscpUtf16SwToUtf8Prn>, 2, 1},
    {from_utf8<VEM_UC, rscpUtf8ToUtf16>, 1, 2},
    {from_utf8<VEM_UC, rscpUtf8ToUtf16Sw>, 1, 2},
};
static_assert(std::size(kTransformations) == VEMCCM_U2_swap - VEMCCM_U2_to_U8);

Verdict transform(Conversion& c, const Transformation& form) {
  return repeat_to_end(c, [&](Conversion&) {
    switch (form.run(c)) {
      case CONV_OK:
        return c.in == c.in_end ? Verdict::kDone : Verdict::kPartial;
      case CONV_SOURCE_INCOMPLETE:
        return Verdict::kPartial;
      case CONV_TARGET_FULL:
        return Verdict::kFull;
      default:
        if (!c.obj.use_c_subst) return c.not_convertible(form.input_unit);
        return c.consume(form.input_unit, write_substitute(c));
    }
  });
}

// The side of the wide units goes through an aligned area, piece by piece. A character that does
// not end within a piece comes again with the next.
[[gnu::noinline]] Verdict transform_unaligned(Conversion& c, const Transformation& form) {
  const bool input = form.input_unit > 1;
  alignas(u32) u8 area[1024];
  while (true) {
    const std::size_t left = input ? c.rest() : c.room();
    const std::size_t length = std::min(left, sizeof area);
    Conversion aligned = c;
    if (input) {
      std::copy_n(c.in, length, area);
      aligned.in = area;
      aligned.in_end = area + length;
    } else {
      aligned.out = area;
      aligned.out_end = area + length;
    }
    const Verdict verdict = transform(aligned, form);
    c.in = input ? c.in + (aligned.in - area) : aligned.in;
    c.out = input ? aligned.out : std::copy(area, aligned.out, c.out);
    c.offending = aligned.offending;
    c.failure = aligned.failure;
    const bool ends_piece = input ? verdict == Verdict::kDone || verdict == Verdict::kPartial
                                  : verdict == Verdict::kFull;
    if (!ends_piece || length == left) return verdict;
  }
}

template <std::size_t unit>
Verdict swap(Conversion& c, i32 odd_location) {
  const std::size_t length = std::min(c.rest(), c.room()) / unit * unit;
  const u8* const in = c.in;
  u8* const out = c.out;
  for (std::size_t at = 0; at < length; at += unit) {
    std::reverse_copy(in + at, in + at + unit, out + at);
  }
  c.in += length;
  c.out += length;
  if (c.rest() == 0) return Verdict::kDone;
  if (c.rest() >= unit) return Verdict::kFull;
  return c.fail(report_fault(kConverterModule, kTolerateAll,
                             {RSCPEUNIQ, odd_location, u"F40", u"Unicode and odd bytes"}));
}

}  // namespace

Verdict copy_bytes(Conversion& c) {
  const std::size_t length = std::min(c.rest(), c.room());
  if (length != 0) c.copy_unchanged(length);
  return c.rest() == 0 ? Verdict::kDone : Verdict::kFull;
}

Verdict convert_by_filter(Conversion& c) {
  const u8* const table = c.image->at(c.obj.ccci_f1_in_7);
  const std::size_t rest = c.rest();
  const std::size_t room = c.room();
  const u8* const end = c.in + std::min(rest, room);
  c.out = std::transform(c.in, end, c.out, [table](u8 byte) { return table[byte]; });
  c.in = end;
  if (rest == room) return Verdict::kDone;
  return c.fail(
      report_fault(kConverterModule, kTolerateAll,
                   {RSCPEINVAL, 180, u"CP7", u"F1 requires equal sizes",
                    FaultText(u"%ld <> %ld", static_cast<i32>(rest), static_cast<i32>(room)),
                    FaultText(u"&%p..%p", c.in_start, c.in_end)}));
}

Verdict convert_to_or_from_utf8(Conversion& c) {
  const Transformation& form = kTransformations[c.obj.method - VEMCCM_U2_to_U8];
  const std::uintptr_t misplaced =
      (reinterpret_cast<std::uintptr_t>(c.in) & (form.input_unit - 1)) |
      (reinterpret_cast<std::uintptr_t>(c.out) & (form.output_unit - 1));
  return misplaced == 0 ? transform(c, form) : transform_unaligned(c, form);
}

Verdict swap_units(Conversion& c) {
  return c.obj.method == VEMCCM_U2_swap ? swap<2>(c, 98) : swap<4>(c, 99);
}

// Callers rely on: the crude methods succeed also when the output fills up before the input ends.
Verdict widen_crudely(Conversion& c) {
  const bool big_endian = c.obj.method == VEMCCM_BRUTE_A_U2B;
  for (; c.rest() >= 1 && c.room() >= 2; c.in++, c.out += 2) {
    c.out[big_endian ? 1 : 0] = *c.in;
    c.out[big_endian ? 0 : 1] = 0;
  }
  return Verdict::kDone;
}

Verdict narrow_crudely(Conversion& c) {
  const bool big_endian = c.obj.method == VEMCCM_BRUTE_U2B_A;
  for (; c.rest() >= 2 && c.room() >= 1; c.in += 2) *c.out++ = c.in[big_endian ? 1 : 0];
  return Verdict::kDone;
}
