#include "codepages/loading/character_walks.h"

#include <algorithm>

#include "text/utf8_units.h"

namespace {

constexpr u32 kBlank = 0x20;
constexpr u32 kFirstSupplementary = 0x10000;
constexpr u32 kLastOfBasicPlane = 0xFFFD;
constexpr u32 kLastCharacter = 0x10FFFF;

constexpr u32 past_controls(u32 value) { return value == 0x7F ? 0xA0 : value; }

constexpr u32 past_all_gaps(u32 value) {
  switch (value) {
    case 0xD800:
      return 0xE000;
    case 0xFDD0:
      return 0xFDF0;
    case 0xFFFE:
      return kFirstSupplementary;
    default:
      return past_controls(value);
  }
}

template <u32 last, u32 (*skip)(u32) = past_all_gaps>
bool step(u32* cursor, u32* character) {
  if (*cursor > last) return false;
  *character = *cursor;
  *cursor = skip(*cursor + 1);
  return true;
}

template <u32 last>
bool step_with_unit_form(u32* cursor, u32* character, u8* bytes) {
  if (!step<last>(cursor, character)) return false;
  encode_unit(static_cast<VEM_UC>(*character), bytes);
  return true;
}

}  // namespace

u32 rscpi2f__iter_u2_first() { return kBlank; }
bool rscpi2n__iter_u2_next(u32* cursor, u32* character) {
  return step<kLastOfBasicPlane, past_controls>(cursor, character);
}

u32 rscpi6i__iter_u6_init() { return kBlank; }
bool rscpi6n__iter_u6_next(u32* cursor, u32* character) {
  return step<kLastOfBasicPlane>(cursor, character);
}

u32 rscpi4i__iter_u4_init() { return kBlank; }
bool rscpi4n__iter_u4_next(u32* cursor, u32* character) {
  return step<kLastCharacter>(cursor, character);
}

u32 rscpisf__iter_supp_first() { return kFirstSupplementary; }
bool rscpisn__iter_supp_next(u32* cursor, u32* character, u8* bytes) {
  if (!step<kLastCharacter>(cursor, character)) return false;
  const VEM_UC high = high_surrogate(static_cast<i32>(*character));
  const VEM_UC low = low_surrogate(static_cast<i32>(*character));
  bytes[0] = static_cast<u8>(high >> 8);
  bytes[1] = static_cast<u8>(high);
  bytes[2] = static_cast<u8>(low >> 8);
  bytes[3] = static_cast<u8>(low);
  return true;
}

u32 rscpi1i__iter_ascii_init() { return kBlank; }
bool rscpi1n__iter_ascii_next(u32* cursor, u32* character, u8* bytes) {
  return step_with_unit_form<0x7E>(cursor, character, bytes);
}

u32 rscpi82i__iter_u8_2_init() { return 0xA0; }
bool rscpi82n__iter_u8_2_next(u32* cursor, u32* character, u8* bytes) {
  return step_with_unit_form<0x7FF>(cursor, character, bytes);
}

u32 rscpi83i__iter_u8_3_init() { return 0x800; }
bool rscpi83n__iter_u8_3_next(u32* cursor, u32* character, u8* bytes) {
  return step_with_unit_form<kLastOfBasicPlane>(cursor, character, bytes);
}

u32 rscpi84i__iter_u8_4_init() { return kFirstSupplementary; }
bool rscpi84n__iter_u8_4_next(u32* cursor, u32* character, u8* bytes) {
  if (!step<kLastCharacter>(cursor, character)) return false;
  bytes[0] = static_cast<u8>(0xF0 | *character >> 18);
  for (int i = 1; i < 4; i++) bytes[i] = static_cast<u8>(0x80 | (*character >> 6 * (3 - i) & 0x3F));
  return true;
}

MultiByteWalk rscpimi__iter_mb_init(u32 first, u32 last, int length, const u8* start,
                                    const u8* minimum, const u8* maximum) {
  MultiByteWalk walk = {first, last, length};
  std::copy_n(minimum, length, walk.minimum);
  std::copy_n(maximum, length, walk.maximum);
  std::copy_n(start, length, walk.code);
  return walk;
}

bool rscpimn__iter_mb_next(MultiByteWalk* walk, u32* character, u8* bytes) {
  if (walk->next > walk->last) return false;
  *character = walk->next++;
  for (int i = 0; i < walk->length; i++) bytes[i] = walk->code[i];
  for (int i = walk->length - 1; i >= 0; i--) {
    if (walk->code[i] < walk->maximum[i]) {
      walk->code[i]++;
      break;
    }
    walk->code[i] = walk->minimum[i];
  }
  return true;
}
