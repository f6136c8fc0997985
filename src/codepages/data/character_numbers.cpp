// character_numbers.cpp
// The library's own character numbers, and the segments of the pages that spell them.
#include <array>

#include "codepages/data/own_segments.h"

namespace {

struct Block {
  u16 first_number;
  char32_t first;
  char32_t last;
};

// A number is the Unicode value as far as it can be. The later blocks hold what single-byte pages
// need beyond that. Stored data depend on these numbers: add blocks at the end, never change one.
constexpr Block kBlocks[] = {
    {1, 0x0001, 0x0963},     //
    {2404, 0x0000, 0x0000},  // since the number 0 means none
    {2405, 0x0965, 0x0FFF},  //
    {4096, 0x2000, 0x206F},  // punctuation
    {4208, 0x20A0, 0x20BF},  // currencies
    {4240, 0x2100, 0x213F},  // letterlike symbols
    {4304, 0x2200, 0x22FF},  // mathematics
    {4560, 0x2500, 0x25FF},  // boxes and shapes
    {4816, 0xFF61, 0xFF9F},  // half-width katakana
    {4879, 0xFB00, 0xFB06},  // ligatures
    {4886, 0x0964, 0x0964},
};
constexpr u16 kHighestNumber = 4886;

constexpr auto kValues = [] {
  std::array<char32_t, kHighestNumber + 1> values{};
  for (const auto& [first_number, first, last] : kBlocks) {
    for (char32_t value = first; value <= last; value++)
      values[first_number + value - first] = value;
  }
  return values;
}();

constexpr auto kList = [] {
  std::array<NumberedCharacter, kHighestNumber + 1> list{};
  for (u16 number = 1; number <= kHighestNumber; number++)
    list[number - 1] = {number, kValues[number]};
  return list;
}();

// ---- Numbers as codes --------------------------------------------------------------------------

struct Code {
  char bytes[5];
  u8 length;  // 0: the segment lacks this number
};

constexpr bool is_control(u16 number) {
  const char32_t value = kValues[number];
  return value < 0x20 || (value >= 0x7F && value < 0xA0);
}

template <bool controls>
constexpr Code in_two_bytes(u16 number) {
  if (is_control(number) != controls) return {};
  return {{static_cast<char>(number >> 8), static_cast<char>(number)}, 2};
}

// Devices take ASCII as it is. Every other character, and the escapes themselves, are '#' and three
// digits or '@' and four.
template <char number_sign, char at_sign, char zero>
constexpr Code as_escape(u16 number) {
  const bool plain = number < 0x80 && number != '#' && number != '@' && number != '^';
  if (plain || is_control(number)) return {};
  Code code = number < 1000 ? Code{{number_sign}, 4} : Code{{at_sign}, 5};
  for (int i = code.length - 1; i > 0; i--, number /= 10) {
    code.bytes[i] = static_cast<char>(zero + number % 10);
  }
  return code;
}

// The mapping in which each number has the code that `spell` gives it; such a code starts anew
// with every multiple of `step`.
template <Code (*spell)(u16), int step>
class Spelled {
  struct Run {
    Code code;
    u16 first;
    u16 count;
  };

  static constexpr bool starts_run(u16 n) {
    return spell(n).length != 0 && (n == 1 || n % step == 0 || spell(n - 1).length == 0);
  }

  static constexpr std::size_t kCount = [] {
    std::size_t count = 0;
    for (u16 n = 1; n <= kHighestNumber; n++) count += starts_run(n);
    return count;
  }();

  static constexpr auto kRuns = [] {
    std::array<Run, kCount> runs{};
    std::size_t count = 0;
    for (u16 n = 1; n <= kHighestNumber; n++) {
      if (starts_run(n)) runs[count++] = {spell(n), n, 0};
      if (spell(n).length != 0) runs[count - 1].count++;
    }
    return runs;
  }();

 public:
  static constexpr auto kMapping = [] {
    std::array<MappingRun, kCount> mapping{};
    for (std::size_t i = 0; i < kCount; i++) {
      const Run& run = kRuns[i];
      mapping[i] = {{run.code.bytes, run.code.length}, {&kValues[run.first], run.count}};
    }
    return mapping;
  }();
};

constexpr Segment kSegments[] = {
    {"NUM", SegmentKind::kMapping, Spelled<in_two_bytes<false>, 256>::kMapping},
    {"CNUM", SegmentKind::kMapping, Spelled<in_two_bytes<true>, 256>::kMapping},
    {"ESCA", SegmentKind::kMapping, Spelled<as_escape<'#', '@', '0'>, 10>::kMapping},
    {"ESCE", SegmentKind::kMapping, Spelled<as_escape<'\x7B', '\xB5', '\xF0'>, 10>::kMapping},
};

}  // namespace

const NumberedCharacter* numbered_characters() { return kList.data(); }

std::span<const Segment> number_segments() { return kSegments; }
