#include "codepages/linear_runs.h"

#include <optional>
#include <utility>

#include "codepages/output_codes.h"

namespace {

// The alphabets of all single-byte pages lie below it.
constexpr u32 kEndOfAlphabets = 0x0F00;

// counterpart answers the output for an input code, if it is of the kind that runs are made of.
template <typename Counterpart>
void find_two_longest(LinearRun (&longest)[2], u32 end, Counterpart counterpart) {
  LinearRun run = {};
  for (u32 code = 0; code <= end; code++) {
    const std::optional<u32> output = code < end ? counterpart(code) : std::nullopt;
    const auto distance = static_cast<u16>(output.value_or(0) - code);
    if (output && run.count != 0 && distance == run.distance) {
      run.count++;
      continue;
    }
    if (run.count > longest[1].count) longest[1] = run;
    if (longest[1].count > longest[0].count) std::swap(longest[0], longest[1]);
    run = {static_cast<u16>(code), output.has_value(), distance};
  }
}

std::optional<u32> unit_of_byte(const rscpCObj_t& obj, const CacheImage& image, u32 byte) {
  const T1Entry entry = image.t1(obj.in_no)[byte];
  if (entry.length() > 1) return {};
  u8 bytes[2] = {entry.first_of_two(), entry.last_byte()};
  if (entry.kind() != T1Entry::kTwoBytes) {
    const u32 character = entry.character();
    if (entry.kind() != T1Entry::kCode || character > image.max_enhanced_uchar) return {};
    const T3Entry code = output_entry(image, image.t2(obj.out_no), character);
    if (write_short_code(code, character, bytes) != 2) return {};
  }
  return read_unit(bytes, is_big_endian_kind(obj.out_major));
}

std::optional<u32> byte_of_unit(const rscpCObj_t& obj, const CacheImage& image, u32 unit) {
  if (obj.ctrlcodes == CONTROLS_ILLEGAL && is_control_code(unit)) return {};
  const T3Entry code = output_entry(image, image.t2(obj.out_no), unit);
  if (code.length() != 1) return {};
  return code.byte(0);
}

}  // namespace

void find_linear_runs(rscpCObj_t* obj, const CacheImage& image) {
  obj->runs[0] = obj->runs[1] = {};
  if (obj->method == VEMCCM_tab || obj->method == VEMCCM_l_tab) {
    find_two_longest(obj->runs, 256, [&](u32 byte) { return unit_of_byte(*obj, image, byte); });
  } else if (obj->method >= VEMCCM_nu16be_get_tab && obj->method <= VEMCCM_l_su16get_tab) {
    find_two_longest(obj->runs, kEndOfAlphabets,
                     [&](u32 unit) { return byte_of_unit(*obj, image, unit); });
  }
}
