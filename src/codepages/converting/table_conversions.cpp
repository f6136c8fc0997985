// The methods that find every input character by walking the input tables. They differ in what
// they do with bytes that form none.
#include <algorithm>
#include <bit>
#include <cstring>

#include "codepages/converting/character_input.h"
#include "codepages/converting/character_lengths.h"
#include "codepages/converting/conversion_methods.h"
#include "codepages/converting/linear_runs.h"
#include "codepages/converting/output_codes.h"

namespace {

constexpr T2Entry kNativeUnits =
    T2Entry::by_rule(std::endian::native == std::endian::big ? kRuleU2h : kRuleU2l, 0);

// Whether the entry is of the kind and holds 16 bits for a character of as many bytes as were read.
constexpr bool is_plain(T1Entry entry, T1Entry::Kind kind) {
  return entry.bits >> 16 == T1Entry::make(kind, 0, 0).bits >> 16;
}

// Nearly all text consists of characters of one or two bytes that become one or two bytes. Converts
// such up to `stop`, for which there is room; false when another kind comes first. The general
// step would give the same.
bool convert_usual_characters(Conversion& c, const u8* stop) {
  const CacheImage& image = *c.image;
  const T1Entry* const first_table = image.t1(c.obj.in_no);
  const T2Entry* const output = image.t2(c.obj.out_no);
  const u8* const last = c.in_end - 1;
  const u8* in = c.in;
  u8* out = c.out;
  while (in < stop) {
    T1Entry entry = first_table[*in];
    const u8* next = in + 1;
    if (entry.kind() == T1Entry::kLink) {
      if (in == last) break;
      entry = image.t1(entry.table())[*next++];
    }
    const auto unit = static_cast<u16>(entry.bits);
    if (is_plain(entry, T1Entry::kCode)) [[likely]] {
      if (output[unit / kT3Characters].bits == kNativeUnits.bits) [[likely]] {
        std::memcpy(out, &unit, sizeof unit);
        out += sizeof unit;
      } else {
        const u32 written = write_short_code(output_entry(image, output, unit), unit, out);
        if (written == 0) break;
        out += written;
      }
    } else if (is_plain(entry, T1Entry::kTwoBytes)) {
      *out++ = entry.first_of_two();
      *out++ = entry.last_byte();
    } else if (is_plain(entry, T1Entry::kOneByte)) {
      *out++ = entry.last_byte();
    } else {
      break;
    }
    in = next;
  }
  c.in = in;
  c.out = out;
  return in >= stop;
}

void convert_quickly(Conversion& c) {
  const auto sure_to_fit = [&] { return std::min(c.rest(), c.room() / 2); };
  while (sure_to_fit() != 0) {
    if (c.rest() >= kRunBlock && bytes_start_in_runs(c.obj, c.in)) {
      const std::size_t widened = widen_by_runs(c.obj, c.in, c.out, sure_to_fit());
      c.in += widened;
      c.out += 2 * widened;
    }
    if (!convert_usual_characters(c, c.in + std::min(sure_to_fit(), kBytesBetweenRuns))) return;
  }
}

bool takes_shorter_at_end(const rscpCObj_t& obj) {
  return obj.broken == BROKEN_LIKE_MISS && obj.method != VEMCCM_mbcopy_tab;
}

Verdict convert_from(Conversion& c, u32 table) {
  return convert_character(c, read_character(c, table, takes_shorter_at_end(c.obj)),
                           c.obj.in_space.length);
}

// Where a shift state has only pairs, an unassigned pair is one broken piece: skipping half of it
// would read the rest of the run shifted.
Verdict convert_in_state(Conversion& c, u32 table) {
  constexpr u8 kLeadOfEveryKind = 0x41;
  const InputCharacter character = read_character(c, table, takes_shorter_at_end(c.obj));
  const auto is_graphic = [](u8 byte) { return byte > 0x20 && byte != 0x7F; };
  if (character.kind == InputCharacter::kBroken && is_graphic(c.in[0]) &&
      c.image->t1(table)[kLeadOfEveryKind].kind() == T1Entry::kLink) {
    if (c.rest() == 1 && c.obj.broken == BROKEN_RESTARTABLE) return Verdict::kPartial;
    if (c.rest() >= 2 && is_graphic(c.in[1])) return convert_character(c, character, 2);
  }
  return convert_character(c, character, c.obj.in_space.length);
}

// Whether the last byte of a piece could start a pair with the first one of the next piece.
bool waits_for_next_piece(const Conversion& c) {
  constexpr u8 kTrailOfEveryKind = 0xA1;
  const u8 pair[] = {*c.in, kTrailOfEveryKind};
  return c.obj.broken == BROKEN_RESTARTABLE && c.rest() == 1 &&
         rscpcln__char_len_by_kind(pair, sizeof pair, c.obj.in_major) >= 2;
}

// For the methods that measure unknown bytes by the structure of the input's kind.
template <typename Broken>
Verdict convert_with(Conversion& c, Broken convert_broken) {
  return repeat_to_end(c, [&](Conversion&) {
    const InputCharacter character = read_character(c, c.obj.in_no);
    if (character.kind != InputCharacter::kBroken) return convert_character(c, character, 1);
    return waits_for_next_piece(c) ? Verdict::kPartial : convert_broken();
  });
}

}  // namespace

Verdict convert_by_tables(Conversion& c) {
  // In the Unicode forms every character is one for the general step.
  const bool has_usual = c.obj.in_major < NLS_UCS_2h || c.obj.in_major > NLS_UTF_16l;
  return repeat_to_end(c, [&](Conversion&) {
    if (has_usual) convert_quickly(c);
    return c.in == c.in_end ? Verdict::kDone : convert_from(c, c.obj.in_no);
  });
}

Verdict convert_with_shift_states(Conversion& c) {
  for (i32 location = 250;; location = 251) {
    const u32 table = table_of_shift_state(c, location);
    if (table == 0) return Verdict::kFailed;
    if (c.in == c.in_end) return Verdict::kDone;
    const Verdict verdict = convert_in_state(c, table);
    if (verdict != Verdict::kDone) return verdict;
  }
}

Verdict convert_tunnelling_multibyte(Conversion& c) {
  return convert_with(c, [&] {
    // Measured in the input alone: a character that does not fit must not pass as single bytes.
    std::size_t length = rscpcln__char_len_by_kind(c.in, c.rest(), c.obj.in_major);
    if (length > c.rest() && c.obj.broken == BROKEN_RESTARTABLE) return Verdict::kPartial;
    if (length < 1 || length > c.rest()) length = 1;
    if (c.obj.use_c_subst && length >= 2) return c.counted(c.copy_unchanged(length));
    return replace_piece(c, length);
  });
}

Verdict convert_copying_multibyte(Conversion& c) {
  return convert_with(c, [&] {
    const std::size_t length = rscpcln__char_len_by_kind(c.in, c.rest(), c.obj.in_major);
    if (length > c.rest()) return Verdict::kPartial;
    if (length >= 2) return c.copy_unchanged(length);
    if (!c.obj.use_c_subst && c.obj.use_1_copy) return c.copy_unchanged(1);
    return replace_piece(c, 1);
  });
}
