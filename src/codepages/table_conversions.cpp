// The methods that find every input character by walking the input tables. They differ in what
// they do with bytes that form none.
#include <algorithm>

#include "codepages/character_input.h"
#include "codepages/character_lengths.h"
#include "codepages/conversion_methods.h"
#include "codepages/linear_runs.h"
#include "codepages/output_codes.h"

namespace {

// So many bytes are taken singly before the runs are tried again.
constexpr std::size_t kSingleSteps = 32;

// Nearly all text consists of characters of one or two bytes that become one or two bytes. Converts
// such while they last; the general step would give the same.
void convert_usual_characters(Conversion& c) {
  const CacheImage& image = *c.image;
  const T1Entry* const first_table = image.t1(c.obj.in_no);
  const T2Entry* const output = image.t2(c.obj.out_no);
  const LinearRuns runs(c.obj.runs, is_big_endian_kind(c.obj.out_major));
  const u8* in = c.in;
  u8* out = c.out;
  const u8* const in_end = c.in_end;
  const auto sure_to_fit = [&] {
    return std::min<std::size_t>(in_end - in, (c.out_end - out) / 2);
  };

  const auto convert_one = [&] {
    T1Entry entry = first_table[*in];
    std::size_t length = 1;
    if (entry.kind() == T1Entry::kLink) {
      if (in + 1 == in_end) return false;
      entry = image.t1(entry.table())[in[length++]];
    }
    if (entry.bits >> 16 == T1Entry::code(0).bits >> 16) {
      const u32 character = entry.character();
      const u32 written = write_short_code(output_entry(image, output, character), character, out);
      if (written == 0) return false;
      out += written;
    } else if (entry.bits >> 16 == T1Entry::two_bytes(0, 0, 0).bits >> 16) {
      *out++ = entry.first_of_two();
      *out++ = entry.last_byte();
    } else if (entry.bits >> 16 == T1Entry::one_byte(0, 0).bits >> 16) {
      *out++ = entry.last_byte();
    } else {
      return false;
    }
    in += length;
    return true;
  };

  for (;;) {
    const std::size_t widened = runs.widen(in, out, sure_to_fit());
    in += widened;
    out += 2 * widened;
    const u8* const stop = in + std::min(sure_to_fit(), kSingleSteps);
    if (in == stop) break;
    while (in < stop && convert_one()) {
    }
    if (in < stop) break;
  }
  c.in = in;
  c.out = out;
}

bool takes_shorter_at_end(const rscpCObj_t& obj) {
  return obj.broken == BROKEN_LIKE_MISS && obj.method != VEMCCM_mbcopy_tab;
}

Verdict convert_from(Conversion& c, u32 table) {
  return convert_character(c, read_character(c, table, takes_shorter_at_end(c.obj)),
                           c.obj.in_space.length);
}

// For the methods that measure unknown bytes by the structure of the input's kind.
template <typename Broken>
Verdict convert_with(Conversion& c, Broken convert_broken) {
  return repeat_to_end(c, [&](Conversion&) {
    const InputCharacter character = read_character(c, c.obj.in_no);
    if (character.kind == InputCharacter::kBroken) return convert_broken();
    return convert_character(c, character, 1);
  });
}

}  // namespace

Verdict convert_by_tables(Conversion& c) {
  // In the Unicode forms every character is one for the general step.
  const bool has_usual = c.obj.in_major < NLS_UCS_2h || c.obj.in_major > NLS_UTF_16l;
  return repeat_to_end(c, [&](Conversion&) {
    if (has_usual) convert_usual_characters(c);
    return c.in == c.in_end ? Verdict::kDone : convert_from(c, c.obj.in_no);
  });
}

Verdict convert_with_shift_states(Conversion& c) {
  for (i32 location = 250;; location = 251) {
    const u32 table = table_of_shift_state(c, location);
    if (table == 0) return Verdict::kFailed;
    if (c.in == c.in_end) return Verdict::kDone;
    if (const Verdict verdict = convert_from(c, table); verdict != Verdict::kDone) return verdict;
  }
}

Verdict convert_tunnelling_multibyte(Conversion& c) {
  return convert_with(c, [&] {
    // Measured in the input alone: a character that does not fit must not pass as single bytes.
    std::size_t length = rscpcln__char_len_by_kind(c.in, c.rest(), c.obj.in_major);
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
