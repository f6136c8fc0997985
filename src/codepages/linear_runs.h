// linear_runs.h
// The quickest road between single bytes and UTF-16. Most pages keep ASCII and their alphabet in
// the order of Unicode, so that a code and its character differ by a constant. Activation finds the
// two longest such runs in the tables; text that stays inside them is converted eight characters at
// a time, without a table.
#pragma once

#include <bit>
#include <cstring>

#include "codepages/cache_image.h"
#include "codepages/converter_object.h"

// Fills obj->runs for its method and tables; they stay empty for a method that uses none.
void find_linear_runs(rscpCObj_t* obj, const CacheImage& image);

constexpr bool is_big_endian_kind(u32 kind) { return kind == NLS_UCS_2h || kind == NLS_UTF_16h; }

class LinearRuns {
 public:
  static constexpr std::size_t kBlock = 8;

  LinearRuns(const LinearRun (&runs)[2], bool big_endian_units)
      : runs_{runs[0], runs[1]},
        swapped_(big_endian_units != (std::endian::native == std::endian::big)) {}

  // Both convert a leading part of `count` characters and answer its length.
  std::size_t widen(const u8* in, u8* out, std::size_t count) const {
    return in_blocks(count, [&](std::size_t at) {
      Bytes bytes;
      std::memcpy(&bytes, in + at, sizeof bytes);
      Units units = __builtin_convertvector(bytes, Units);
      if (!translate(units)) return false;
      units = in_text_order(units);
      std::memcpy(out + 2 * at, &units, sizeof units);
      return true;
    });
  }

  std::size_t narrow(const u8* in, u8* out, std::size_t count) const {
    return in_blocks(count, [&](std::size_t at) {
      Units units;
      std::memcpy(&units, in + 2 * at, sizeof units);
      units = in_text_order(units);
      if (!translate(units)) return false;
      const Bytes bytes = __builtin_convertvector(units, Bytes);
      std::memcpy(out + at, &bytes, sizeof bytes);
      return true;
    });
  }

 private:
  using Units [[gnu::vector_size(2 * kBlock)]] = u16;
  using Bytes [[gnu::vector_size(kBlock)]] = u8;

  // The last block overlaps the one before it, so that a field needs no single steps.
  template <typename Convert>
  static std::size_t in_blocks(std::size_t count, Convert convert) {
    if (count < kBlock) return 0;
    std::size_t done = 0;
    for (; done + kBlock < count; done += kBlock) {
      if (!convert(done)) return done;
    }
    return convert(count - kBlock) ? count : done;
  }

  Units in_text_order(Units units) const { return swapped_ ? units << 8 | units >> 8 : units; }

  bool translate(Units& codes) const {
    const auto in_first = Units(codes - runs_[0].first < runs_[0].count);
    const auto in_second = Units(codes - runs_[1].first < runs_[1].count);
    codes += (in_first & runs_[0].distance) | (in_second & runs_[1].distance);
    const Units inside = in_first | in_second;
    u64 halves[2];
    std::memcpy(halves, &inside, sizeof halves);
    return (halves[0] & halves[1]) == ~u64{0};
  }

  LinearRun runs_[2];
  bool swapped_;
};
