// linear_runs.h
// The quickest road between single bytes and UTF-16. Most pages keep ASCII and their alphabet in
// the order of Unicode, so that a code and its character differ by a constant. Activation finds the
// two longest such runs in the tables; text that stays inside them is converted many characters at
// a time, without a table.
#pragma once

#include <cstddef>

#include "codepages/cache/cache_image.h"
#include "codepages/converting/conversion_methods.h"

// Fills obj->runs for its method and tables; they stay empty for a method that uses none.
void find_linear_runs(rscpCObj_t* obj, const CacheImage& image);

// So many input bytes are taken singly before the runs are tried again.
constexpr std::size_t kBytesBetweenRuns = 128;

// Runs take no fewer characters than these.
constexpr std::size_t kRunBlock = 8;

inline bool is_in_runs(const rscpCObj_t& obj, u32 code) {
  return (code - obj.runs[0].first < obj.runs[0].count) |
         (code - obj.runs[1].first < obj.runs[1].count);
}

// Whether a block is worth a try, judged by its ends: text in another script rarely passes.
inline bool bytes_start_in_runs(const rscpCObj_t& obj, const u8* in) {
  return is_in_runs(obj, in[0]) && is_in_runs(obj, in[kRunBlock - 1]);
}
inline bool units_start_in_runs(const rscpCObj_t& obj, const u8* in, bool big_endian) {
  return is_in_runs(obj, read_unit(in, big_endian)) &&
         is_in_runs(obj, read_unit(in + 2 * (kRunBlock - 1), big_endian));
}

// Convert a leading part of `count` characters, and answer its length; none when the areas overlap.
std::size_t widen_by_runs(const rscpCObj_t& obj, const u8* in, u8* out, std::size_t count);
std::size_t narrow_by_runs(const rscpCObj_t& obj, const u8* in, u8* out, std::size_t count);
