#include "text/utf_blocks.h"

#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>

// For functions that need a processor with AVX2 and are only called on one.
#define AVX2 [[gnu::target("avx2,popcnt")]]

namespace {

// 16 lanes, on which the usual operators work side by side.
using Units = u16 __attribute__((vector_size(32)));
using Conditions = i16 __attribute__((vector_size(32)));  // what a comparison gives: 0 or -1

// What a block came to. Nothing taken: it needs the closer look.
struct Progress {
  std::size_t taken;
  std::size_t written;
};

constexpr u64 lowest_bits(std::size_t n) { return (u64{1} << n) - 1; }

// ---- Packing -----------------------------------------------------------------------------------
// Characters are computed side by side, each with room for the longest form, and then moved
// together. A mask of eight bits says what remains of 16 bytes.

struct Packing {
  alignas(16) u8 order[256][16];  // as the shuffle instruction takes it
  u8 length[256];

  constexpr void add(int mask, int byte) { order[mask][length[mask]++] = static_cast<u8>(byte); }
};

constexpr bool has(int mask, int place) { return (mask >> place & 1) != 0; }

// Eight units, each kept or dropped.
constexpr Packing kKeptUnits = [] {
  Packing packing{};
  for (int mask = 0; mask < 256; mask++) {
    for (int unit = 0; unit < 8; unit++) {
      if (!has(mask, unit)) continue;
      packing.add(mask, 2 * unit);
      packing.add(mask, 2 * unit + 1);
    }
  }
  return packing;
}();

// Eight forms of up to two bytes: a bit for each second byte.
constexpr Packing kShortForms = [] {
  Packing packing{};
  for (int mask = 0; mask < 256; mask++) {
    for (int form = 0; form < 8; form++) {
      packing.add(mask, 2 * form);
      if (has(mask, form)) packing.add(mask, 2 * form + 1);
    }
  }
  return packing;
}();

// Four characters in four bytes each: a form of three bytes, then the first byte of a shorter form.
// The lower bits say that there is a second byte, the upper ones that there is a third. A third
// byte without a second one is the rest of a longer form.
constexpr Packing kLongForms = [] {
  Packing packing{};
  for (int mask = 0; mask < 256; mask++) {
    for (int i = 0; i < 4; i++) {
      const bool second = has(mask, i);
      const bool third = has(mask, i + 4);
      if (second && third) {
        packing.add(mask, 4 * i);
        packing.add(mask, 4 * i + 1);
      } else if (!third) {
        packing.add(mask, 4 * i + 3);
      }
      if (second || third) packing.add(mask, 4 * i + 2);
    }
  }
  return packing;
}();

__m128i load(const void* place) { return _mm_loadu_si128(static_cast<const __m128i*>(place)); }

void store(void* place, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(place), value); }

AVX2 __m128i first_half(Units lanes) { return _mm256_castsi256_si128(__m256i(lanes)); }
AVX2 __m128i second_half(Units lanes) { return _mm256_extracti128_si256(__m256i(lanes), 1); }

// The lower eight bits of the mask count. Answers where the packed bytes end; 16 are written, so
// rubbish follows.
AVX2 u8* write_packed(u8* out, __m128i bytes, const Packing& packing, u64 mask) {
  mask &= 0xFF;
  store(out, _mm_shuffle_epi8(bytes, load(packing.order[mask])));
  return out + packing.length[mask];
}

// Puts back what stood behind a block's text before the rubbish.
class KeepBehind {
 public:
  explicit KeepBehind(void* place) : place_(place), behind_(load(place)) {}
  ~KeepBehind() { store(place_, behind_); }
  KeepBehind(const KeepBehind&) = delete;
  KeepBehind& operator=(const KeepBehind&) = delete;

 private:
  void* place_;
  __m128i behind_;
};

// ---- UTF-8 to UTF-16 ---------------------------------------------------------------------------

// A block of 64 bytes, and masks with a bit for each of them.
struct Bytes {
  __m256i first, second;

  AVX2 explicit Bytes(const u8* in)
      : first(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(in))),
        second(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + 32))) {}

  AVX2 u64 from(u8 least) const { return from(least, first) | from(least, second) << 32; }

  AVX2 static u64 from(u8 least, __m256i bytes) {
    const __m256i bound = _mm256_set1_epi8(static_cast<char>(least));
    return static_cast<u32>(
        _mm256_movemask_epi8(_mm256_cmpeq_epi8(_mm256_max_epu8(bytes, bound), bytes)));
  }
};

AVX2 Units widened(const u8* bytes) { return Units(_mm256_cvtepu8_epi16(load(bytes))); }

// Reads a form at each of 16 places, whether one begins there or not. Of a form of four bytes, the
// first place gives the high surrogate and the third one the low.
AVX2 Units units_at(const u8* in, bool has_pairs) {
  const Units first = widened(in);
  const Units second = widened(in + 1) & 0x3F;
  const Units third = widened(in + 2) & 0x3F;
  Units units = first;
  units = first >= 0xC0 ? (first & 0x1F) << 6 | second : units;
  units = first >= 0xE0 ? first << 12 | second << 6 | third : units;
  if (has_pairs) {
    const Units high = 0xD7C0 + ((first & 0x07) << 8 | second << 2 | third >> 4);
    const Units low = 0xDC00 | (first & 0x0F) << 6 | second;
    units = first >= 0xF0 ? high : units;
    units = (first & 0xC0) == 0x80 ? low : units;
  }
  return units;
}

// 66 bytes can be read and 72 units written.
AVX2 Progress convert_block(const u8* in, VEM_UC* out) {
  const Bytes bytes(in);
  const u64 beyond_ascii = bytes.from(0x80);
  if (beyond_ascii == 0) {
    for (int i = 0; i < 64; i += 16) {
      const Units units = widened(in + i);
      std::memcpy(out + i, &units, sizeof units);
    }
    return {64, 64};
  }

  const u64 leads_two = bytes.from(0xC0);
  const u64 leads_three = bytes.from(0xE0);
  const u64 leads_four = bytes.from(0xF0);
  const u64 follows = beyond_ascii & ~leads_two;
  if (follows != (leads_two << 1 | leads_three << 2 | leads_four << 3)) return {0, 0};

  // The last character may go on behind the block and is left to the next one.
  const auto taken = static_cast<std::size_t>(63 - std::countl_zero(~follows));
  if (leads_four != 0) {
    // Values below U+10000 or above U+FFFFF, and longer forms.
    const u64 usual = bytes.from(0xF1) | bytes.from(0x90) >> 1;
    const u64 unusual = bytes.from(0xF4) | (leads_four & ~usual);
    if ((unusual & lowest_bits(taken)) != 0) return {0, 0};
  }

  const u64 kept = (~follows | leads_four << 2) & lowest_bits(taken);
  const auto written = static_cast<std::size_t>(std::popcount(kept));
  const KeepBehind keep(out + written);
  u8* place = reinterpret_cast<u8*>(out);
  for (int i = 0; i < 64; i += 16) {
    const Units units = units_at(in + i, leads_four != 0);
    place = write_packed(place, first_half(units), kKeptUnits, kept >> i);
    place = write_packed(place, second_half(units), kKeptUnits, kept >> (i + 8));
  }
  return {taken, written};
}

// ---- UTF-16 to UTF-8 ---------------------------------------------------------------------------

AVX2 Units load_units(const VEM_UC* in) {
  return Units(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(in)));
}

AVX2 bool any(Conditions conditions) {
  return _mm256_testz_si256(__m256i(conditions), __m256i(conditions)) == 0;
}

// A mask with a bit for each lane.
AVX2 u32 mask_of(Conditions conditions) {
  const Units lanes = Units(conditions);
  return static_cast<u32>(
      _mm_movemask_epi8(_mm_packs_epi16(first_half(lanes), second_half(lanes))));
}

AVX2 Progress convert_short_forms(Units units, u8* out) {
  const u32 second = mask_of(units >= 0x80);
  const std::size_t written = 16 + static_cast<std::size_t>(std::popcount(second));
  const KeepBehind keep(out + written);
  const Units forms = units < 0x80 ? units : 0x80C0 | units >> 6 | (units & 0x3F) << 8;
  out = write_packed(out, first_half(forms), kShortForms, second);
  write_packed(out, second_half(forms), kShortForms, second >> 8);
  return {16, written};
}

// The high surrogate of a pair gives three bytes, the low one the last.
AVX2 Progress convert_long_forms(const VEM_UC* in, u8* out) {
  const Units units = load_units(in);
  u32 second = mask_of(units >= 0x80);
  const u32 third = mask_of(units >= 0x800);
  std::size_t taken = 16;
  Units value = units;
  Units lead = {};
  lead += 0x80E0;
  if (any((units & 0xF800) == 0xD800)) {
    const Conditions high = (units & 0xFC00) == 0xD800;
    const u32 lows = mask_of((units & 0xFC00) == 0xDC00);
    if (((mask_of(high) << 1 ^ lows) & 0xFFFF) != 0) return {0, 0};
    taken -= (in[15] & 0xFC00) == 0xD800;  // a pair whose second half is behind the block
    value = high ? ((units & 0x3FF) + 0x40) << 4 | (load_units(in + 1) >> 6 & 0x0F) : units;
    lead += Units(high & 0x10);
    second &= ~lows;
  }

  const u64 counted = lowest_bits(taken);
  const std::size_t written =
      taken + static_cast<std::size_t>(std::popcount(second & counted) +
                                       std::popcount(second & third & counted));
  const KeepBehind keep(out + written);
  const Units start = lead | value >> 12 | (value << 2 & 0x3F00);
  const Units short_start = units < 0x80 ? units << 8 : 0xC000 | (units << 2 & 0x1F00);
  const Units end = short_start | 0x80 | (value & 0x3F);
  // Of each half, the first four characters and the last four.
  const Units first_four = Units(_mm256_unpacklo_epi16(__m256i(start), __m256i(end)));
  const Units last_four = Units(_mm256_unpackhi_epi16(__m256i(start), __m256i(end)));
  const auto kinds = [&](int i) { return (second >> i & 0x0F) | (third >> i & 0x0F) << 4; };
  out = write_packed(out, first_half(first_four), kLongForms, kinds(0));
  out = write_packed(out, first_half(last_four), kLongForms, kinds(4));
  out = write_packed(out, second_half(first_four), kLongForms, kinds(8));
  write_packed(out, second_half(last_four), kLongForms, kinds(12));
  return {taken, written};
}

// 17 units can be read and 64 bytes written.
AVX2 Progress convert_block(const VEM_UC* in, u8* out, bool printable_only) {
  const Units units = load_units(in);
  if (printable_only && any((units < 0x20) | ((units >= 0x7F) & (units < 0xA0)))) return {0, 0};
  if (any(units >= 0x800)) return convert_long_forms(in, out);
  if (any(units >= 0x80)) return convert_short_forms(units, out);
  store(out, _mm_packus_epi16(first_half(units), second_half(units)));
  return {16, 16};
}

// ---- Blocks one after the other ----------------------------------------------------------------

// What a function above needs: elements read in the source and room in the target.
struct BlockSize {
  std::ptrdiff_t read, room;
};

template <BlockSize kSize, typename From, typename To, typename... More>
AVX2 Positions<From, To> convert_blocks(Positions<From, To> at, const From* source_end,
                                        const To* target_end, More... more) {
  while (source_end - at.source >= kSize.read && target_end - at.target >= kSize.room) {
    const Progress progress = convert_block(at.source, at.target, more...);
    if (progress.taken == 0) break;
    at.source += progress.taken;
    at.target += progress.written;
  }
  return at;
}

}  // namespace

Positions<u8, VEM_UC> convert_utf8_blocks(Positions<u8, VEM_UC> start, const u8* source_end,
                                          const VEM_UC* target_end) {
  if (!__builtin_cpu_supports("avx2")) return start;
  return convert_blocks<BlockSize{66, 72}>(start, source_end, target_end);
}

Positions<VEM_UC, u8> convert_utf16_blocks(Positions<VEM_UC, u8> start, const VEM_UC* source_end,
                                           const u8* target_end, bool printable_only) {
  if (!__builtin_cpu_supports("avx2")) return start;
  return convert_blocks<BlockSize{17, 64}>(start, source_end, target_end, printable_only);
}
#else
Positions<u8, VEM_UC> convert_utf8_blocks(Positions<u8, VEM_UC> start, const u8*, const VEM_UC*) {
  return start;
}
Positions<VEM_UC, u8> convert_utf16_blocks(Positions<VEM_UC, u8> start, const VEM_UC*, const u8*,
                                           bool) {
  return start;
}
#endif
