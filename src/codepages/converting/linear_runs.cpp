#include "codepages/converting/linear_runs.h"

#include <bit>
#include <cstring>
#include <optional>
#include <utility>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "codepages/converting/output_codes.h"

namespace {

constexpr bool is_big_endian_kind(u32 kind) { return kind == NLS_UCS_2h || kind == NLS_UTF_16h; }

// ---- Finding them ------------------------------------------------------------------------------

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

// ---- Using them --------------------------------------------------------------------------------

using Units [[gnu::vector_size(2 * kRunBlock)]] = u16;
using Bytes [[gnu::vector_size(kRunBlock)]] = u8;

bool is_swapped(u32 kind) {
  return is_big_endian_kind(kind) != (std::endian::native == std::endian::big);
}

// Codes that lie in neither run get a zero in `inside`.
template <typename Vector>
[[gnu::always_inline]] inline void translate(const LinearRun* runs, Vector& codes, Vector& inside) {
  const auto in_first = Vector(codes - runs[0].first < runs[0].count);
  const auto in_second = Vector(codes - runs[1].first < runs[1].count);
  codes += (in_first & runs[0].distance) | (in_second & runs[1].distance);
  inside = in_first | in_second;
}

bool translate_block(const LinearRun* runs, Units& codes) {
  Units inside;
  translate(runs, codes, inside);
  u64 halves[2];
  std::memcpy(halves, &inside, sizeof halves);
  return (halves[0] & halves[1]) == ~u64{0};
}

// The last block overlaps the one before it, so that a field needs no single steps.
template <typename Convert>
std::size_t in_blocks(std::size_t done, std::size_t count, Convert convert) {
  for (; done + kRunBlock < count; done += kRunBlock) {
    if (!convert(done)) return done;
  }
  return count >= kRunBlock && convert(count - kRunBlock) ? count : done;
}

#if defined(__x86_64__)
constexpr std::size_t kLongBlock = 32;
using WideUnits [[gnu::vector_size(kLongBlock)]] = u16;  // half a long block

// Long text in the host's byte order, on processors with wider registers.
template <bool widens>
[[gnu::target("avx2")]] std::size_t convert_long_blocks(const rscpCObj_t& obj, const u8* in,
                                                        u8* out, std::size_t count) {
  const LinearRun runs[] = {obj.runs[0], obj.runs[1]};
  std::size_t done = 0;
  for (; done + kLongBlock <= count; done += kLongBlock) {
    WideUnits low, high, low_inside, high_inside;
    if constexpr (widens) {
      const auto* const bytes = reinterpret_cast<const __m128i*>(in + done);
      low = WideUnits(_mm256_cvtepu8_epi16(_mm_loadu_si128(bytes)));
      high = WideUnits(_mm256_cvtepu8_epi16(_mm_loadu_si128(bytes + 1)));
    } else {
      const auto* const units = reinterpret_cast<const __m256i*>(in + 2 * done);
      low = WideUnits(_mm256_loadu_si256(units));
      high = WideUnits(_mm256_loadu_si256(units + 1));
    }
    translate(runs, low, low_inside);
    translate(runs, high, high_inside);
    if (_mm256_movemask_epi8(__m256i(low_inside & high_inside)) != -1) break;
    if constexpr (widens) {
      auto* const units = reinterpret_cast<__m256i*>(out + 2 * done);
      _mm256_storeu_si256(units, __m256i(low));
      _mm256_storeu_si256(units + 1, __m256i(high));
    } else {
      const __m256i interleaved = _mm256_packus_epi16(__m256i(low), __m256i(high));
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + done),
                          _mm256_permute4x64_epi64(interleaved, 0b11'01'10'00));
    }
  }
  return done;
}
#endif

template <bool widens>
std::size_t convert_by_runs(const rscpCObj_t& obj, const u8* in, u8* out, std::size_t count) {
  // Input is read again after output was written: by the last block, and by a caller that gives up.
  if (out < in + (widens ? count : 2 * count) && in < out + (widens ? 2 * count : count)) return 0;
  const LinearRun runs[] = {obj.runs[0], obj.runs[1]};
  const bool swapped = is_swapped(widens ? obj.out_major : obj.in_major);
  std::size_t done = 0;
#if defined(__x86_64__)
  if (count >= kLongBlock && !swapped && __builtin_cpu_supports("avx2")) {
    done = convert_long_blocks<widens>(obj, in, out, count);
  }
#endif
  const auto in_text_order = [&](Units units) { return swapped ? units << 8 | units >> 8 : units; };
  return in_blocks(done, count, [&](std::size_t at) {
    Bytes bytes;
    Units units;
    if constexpr (widens) {
      std::memcpy(&bytes, in + at, sizeof bytes);
      units = __builtin_convertvector(bytes, Units);
      if (!translate_block(runs, units)) return false;
      units = in_text_order(units);
      std::memcpy(out + 2 * at, &units, sizeof units);
    } else {
      std::memcpy(&units, in + 2 * at, sizeof units);
      units = in_text_order(units);
      if (!translate_block(runs, units)) return false;
      bytes = __builtin_convertvector(units, Bytes);
      std::memcpy(out + at, &bytes, sizeof bytes);
    }
    return true;
  });
}

}  // namespace

[[gnu::flatten]] std::size_t widen_by_runs(const rscpCObj_t& obj, const u8* in, u8* out,
                                           std::size_t count) {
  return convert_by_runs<true>(obj, in, out, count);
}

[[gnu::flatten]] std::size_t narrow_by_runs(const rscpCObj_t& obj, const u8* in, u8* out,
                                            std::size_t count) {
  return convert_by_runs<false>(obj, in, out, count);
}

void find_linear_runs(rscpCObj_t* obj, const CacheImage& image) {
  obj->runs[0] = obj->runs[1] = {};
  if (obj->method == VEMCCM_tab || obj->method == VEMCCM_l_tab) {
    find_two_longest(obj->runs, 256, [&](u32 byte) { return unit_of_byte(*obj, image, byte); });
  } else if (obj->method >= VEMCCM_nu16be_get_tab && obj->method <= VEMCCM_l_su16get_tab) {
    find_two_longest(obj->runs, kEndOfAlphabets,
                     [&](u32 unit) { return byte_of_unit(*obj, image, unit); });
  }
}
