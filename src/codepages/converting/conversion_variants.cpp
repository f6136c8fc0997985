#include "codepages/converting/conversion_variants.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "codepages/converter_errors.h"
#include "codepages/converting/character_output.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/converting/conversion.h"
#include "codepages/converting/held_tables.h"
#include "codepages/host_hooks.h"
#include "codepages/loading/internal_characters.h"

namespace {

u32 report(const ConverterFault& fault,
           std::source_location place = std::source_location::current()) {
  return report_fault(kConverterModule, kTolerateAll, fault, place);
}

// ---- Neutral byte order ------------------------------------------------------------------------

constexpr i32 kHostMemoryKind = 2;

struct HostFree {
  void operator()(u8* block) const { rscpHooks.free(kHostMemoryKind, block, kFreeMark, -1); }
};
using HostBuffer = std::unique_ptr<u8[], HostFree>;

u32 allocate(HostBuffer& buffer, std::size_t size, i32 location) {
  buffer.reset(static_cast<u8*>(rscpHooks.alloc(
      kHostMemoryKind, 0, u"RSCPCCC ", std::max<std::size_t>(size, 1), kAllocUnfilled, -1)));
  if (buffer) return 0;
  return report({RSCPEINTERN, location, u"F33", u"not enough memory",
                 FaultText(u"%ld&", static_cast<i32>(size))});
}

struct NeutralForm {
  const VEM_UC* name;
  bool for_fields;
  i32 first_location;   // overlap; then UTF-32 and odd length
  i32 memory_location;  // swapped input; then moved input and moved output
};

bool is_odd(const u8* address) { return reinterpret_cast<std::uintptr_t>(address) % 2 != 0; }
bool is_little_endian(u32 kind) { return kind == NLS_UTF_16l || kind == NLS_UCS_2l; }

void swap_pairs(u8* bytes, std::size_t length) {
  for (std::size_t at = 0; at + 1 < length; at += 2) std::swap(bytes[at], bytes[at + 1]);
}

u32 check_neutral(const NeutralForm& form, const rscpCObj_t& obj, const u8* out, const u8* in,
                  std::size_t length) {
  if (out == in) {
    return report({RSCPEINVAL, form.first_location, u"CP9", u"overlapping buffers",
                   FaultText(u"%s&%p&==&%p&", form.name, out, in)});
  }
  if (obj.in_space.length == 4 || obj.out_space.length == 4) {
    return report({RSCPENOCONV, form.first_location + 1, u"F2K",
                   FaultText(u"%s with UCS4 (not impl)", form.name), u"UCS4", u"... "});
  }
  if (obj.in_space.length == 2 && length % 2 != 0) {
    return report({RSCPEINVAL, form.first_location + 2, u"CP7", u"Unicode and odd bytes",
                   FaultText(u"%ld&", static_cast<i32>(length))});
  }
  return 0;
}

// Answers the new length of the output.
std::size_t pad_to_input_units(const rscpCObj_t& obj, u8* out, std::size_t produced,
                               std::size_t room, std::size_t consumed) {
  const rscpSpace_t& blank = obj.out_space;
  if (obj.in_space.length == 0 || blank.length == 0) return produced;
  const std::size_t expected = std::min(consumed * blank.length / obj.in_space.length, room);
  for (; produced + blank.length <= expected; produced += blank.length) {
    std::copy_n(blank.bytes, blank.length, out + produced);
  }
  return produced;
}

u32 convert_neutral(const NeutralForm& form, rscpCObj_t& obj, u8** out, u8* out_end, const u8** in,
                    const u8* in_end) {
  const auto length = static_cast<std::size_t>(in_end - *in);
  if (const u32 result = check_neutral(form, obj, *out, *in, length)) return result;
  if (length == 0) return 0;

  HostBuffer own_input;
  const bool swaps_input = is_little_endian(obj.in_major);
  if (obj.in_space.length == 2 && (swaps_input || is_odd(*in))) {
    const i32 location = form.memory_location + (swaps_input ? 0 : 1);
    if (const u32 result = allocate(own_input, length, location)) return result;
    std::copy_n(*in, length, own_input.get());
    if (swaps_input) swap_pairs(own_input.get(), length);
  }
  HostBuffer own_output;
  if (obj.out_space.length == 2 && is_odd(*out)) {
    if (form.for_fields) {
      if (*out == out_end) return RSCPETOOLONG;
      ++*out;
    } else if (const u32 result = allocate(own_output, out_end - *out, form.memory_location + 2)) {
      return result;
    }
  }

  const auto room = static_cast<std::size_t>(out_end - *out);
  const u8* const source = own_input ? own_input.get() : *in;
  u8* const target = own_output ? own_output.get() : *out;
  const u8* read = source;
  u8* written = target;
  const u32 result = rscpCConvert(&obj, &written, target + room, &read, source + length);
  std::size_t produced = written - target;
  if (form.for_fields) produced = pad_to_input_units(obj, target, produced, room, read - source);
  if (is_little_endian(obj.out_major)) swap_pairs(target, produced);
  if (own_output) std::copy_n(target, produced, *out);
  *out += produced;
  *in += read - source;
  return result;
}

// ---- A little at a time ------------------------------------------------------------------------

u32 find_basic_unit(rscpCObj_t& obj, i32 location) {
  if (obj.in_space.length != 0) return 0;
  if (const u32 result = HeldTables().hold(obj, HeldTables::kInput)) return result;
  if (obj.in_space.length != 0) return 0;
  return report({RSCPEUNIQ, location, u"F40", u"self->ccci_in_space.balg no set"});
}

// The end of a piece is not the end of the text: nothing is substituted for it, nothing filled.
u32 convert_piece(rscpCObj_t& obj, u8** out, u8* out_end, const u8** in, std::size_t length) {
  const u32 broken = obj.broken;
  if (broken == BROKEN_LIKE_MISS) obj.broken = BROKEN_STOP;
  const u32 fill = std::exchange(obj.fill_rest, FILL_NEVER);
  const u32 result = rscpCConvert(&obj, out, out_end, in, *in + length);
  obj.broken = broken;
  obj.fill_rest = fill;
  return result;
}

u32 fill_rest(rscpCObj_t& obj, u8** out, u8* out_end) {
  const u8 nothing[1] = {};
  const u8* in = nothing;
  return obj.fill_rest == FILL_NEVER ? 0 : rscpCConvert(&obj, out, out_end, &in, nothing);
}

}  // namespace

u32 rscpCConvertLen(u8* out, u32* out_length, const u8* in, u32* in_length, rscpCObj_t* obj) {
  u8* written = out;
  const u8* read = in;
  const u32 result = rscpCConvert(obj, &written, out + *out_length, &read, in + *in_length);
  *out_length = static_cast<u32>(written - out);
  *in_length = static_cast<u32>(read - in);
  return result;
}

u32 rscpCConvertNeutral(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end) {
  return convert_neutral({u"rscpCConvertNeutral", false, 164, 236}, *obj, out, out_end, in, in_end);
}

u32 rscpCConvertNeutralA(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end) {
  return convert_neutral({u"rscpCConvertNeutralA", true, 167, 239}, *obj, out, out_end, in, in_end);
}

u32 rscpCConvertByUnits(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end) {
  if (const u32 result = find_basic_unit(*obj, 173)) return result;
  const std::ptrdiff_t unit = obj->in_space.length;
  if (in_end - *in < unit) return report({RSCPEUNIQ, 174, u"F40", u"less than one char"});

  while (in_end - *in >= unit) {
    const u8* const next = *in + unit;
    u32 result = convert_piece(*obj, out, out_end, in, unit);
    if (result == RSCPETOOLONG && obj->fill_rest == FILL_BLANKS_AND_TRUNCATE) {
      return rscpCConvert(obj, out, out_end, in, in_end);  // which forgives blanks
    }
    if (result == RSCPEUNIQ || result == RSCPENOCONV) {
      result = rscpCEncodeVEMchar(obj, out, out_end, kInternalNumberSign);
    }
    if (result != 0) return result;
    *in = next;
  }
  if (*in != in_end) return report({RSCPEUNIQ, 170, u"F40", u"half of base character unit?"});
  return fill_rest(*obj, out, out_end);
}

u32 rscpCConvertFirstChar(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end) {
  if (const u32 result = find_basic_unit(*obj, 175)) return result;
  const std::ptrdiff_t unit = obj->in_space.length;
  const u8* const in_start = *in;
  u8* const out_start = *out;
  for (std::ptrdiff_t length = unit; length <= in_end - in_start; length += unit) {
    const u32 result = convert_piece(*obj, out, out_end, in, length);
    if (result == 0) return fill_rest(*obj, out, out_end);
    if (result != RSCPEUNIQ) return result;
    *in = in_start;
    *out = out_start;
  }
  return report({RSCPEUNIQ, 171, u"F40", u"Not enough bytes for a single char"});
}

u32 rscpCDummy() { return 0; }
