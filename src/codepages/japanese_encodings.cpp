#include "codepages/japanese_encodings.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace {

// ---- Pairs -------------------------------------------------------------------------------------

enum Width : bool { kNarrow, kFull };

struct Pair {
  u8 first;
  u8 second;
};

constexpr u8 kSingleShift = 0x8E;  // EUC: a half-width katakana follows

constexpr bool within(u8 byte, u8 low, u8 high) { return byte >= low && byte <= high; }
constexpr bool is_katakana(u8 byte) { return within(byte, 0xA1, 0xDF); }
constexpr bool is_euc_half(u8 byte) { return within(byte, 0xA1, 0xFE); }

// A Shift-JIS lead holds two JIS rows: the odd one in the trails below 9F, which leave out 7F.
constexpr u8 trail_offset(u8 trail) { return trail < 0x80 ? 0x1F : trail < 0x9F ? 0x20 : 0x7E; }

constexpr Pair sjis_to_jis(Pair sjis, Width width) {
  const int base = width == kNarrow || sjis.first < 0xA0 ? 0x70 : 0xB0;
  return {static_cast<u8>(2 * (sjis.first - base) - (sjis.second < 0x9F ? 1 : 0)),
          static_cast<u8>(sjis.second - trail_offset(sjis.second))};
}

constexpr Pair jis_to_sjis(Pair jis, Width width) {
  const int base = width == kNarrow || jis.first < 0x5F ? 0x70 : 0xB0;
  const int offset = jis.first % 2 == 0 ? 0x7E : jis.second < 0x60 ? 0x1F : 0x20;
  return {static_cast<u8>((jis.first + 1) / 2 + base), static_cast<u8>(jis.second + offset)};
}

// JIS to EUC and back.
constexpr Pair flipped(Pair pair) {
  return {static_cast<u8>(pair.first ^ 0x80), static_cast<u8>(pair.second ^ 0x80)};
}

u8 store(Pair pair, u8* first, u8* second) {
  *first = pair.first;
  *second = pair.second;
  return pair.first;
}

// ---- Texts -------------------------------------------------------------------------------------
// A converter is a reader of one encoding and a writer of another; between them a pair is JIS.

struct Character {
  enum Kind { kByte, kKatakana, kPair, kNothing, kIllegal } kind;
  Pair code;   // of a single byte: `first`
  int length;  // in the input
};

using Text = std::string_view;

constexpr Pair pair_at(Text text) { return {static_cast<u8>(text[0]), static_cast<u8>(text[1])}; }

constexpr Character single_at(Text text) {
  const u8 byte = text[0];
  return {is_katakana(byte) ? Character::kKatakana : Character::kByte, {byte}, 1};
}

template <Width width>
Character read_sjis(Text text) {
  if (text.size() < 2) return single_at(text);
  const Pair pair = pair_at(text);
  const bool leads =
      within(pair.first, 0x81, 0x9F) || (width == kFull && within(pair.first, 0xE0, 0xEF));
  if (!leads || !within(pair.second, 0x40, 0xFC) || pair.second == 0x7F) return single_at(text);
  return {Character::kPair, sjis_to_jis(pair, width), 2};
}

Character read_narrow_pair(Text text) {
  const Character character = read_sjis<kNarrow>(text);
  return character.kind == Character::kPair ? character : Character{Character::kIllegal};
}

// Every high byte but a katakana leads, whatever follows.
Character read_sjis_unchecked(Text text) {
  const u8 lead = text[0];
  if (text.size() < 2 || lead < 0x80 || is_katakana(lead)) return single_at(text);
  return {Character::kPair, sjis_to_jis(pair_at(text), kFull), 2};
}

Character read_euc(Text text) {
  if (text.size() >= 2 && is_euc_half(text[1])) {
    const Pair pair = pair_at(text);
    if (pair.first == kSingleShift) return {Character::kKatakana, {pair.second}, 2};
    if (is_euc_half(pair.first)) return {Character::kPair, flipped(pair), 2};
  }
  return {Character::kByte, {static_cast<u8>(text[0])}, 1};
}

struct Shifts {
  Text to_pairs;
  Text to_singles;
  bool announces_singles;  // at the start of a text
};
constexpr Shifts kEscapes = {"\x1B$B", "\x1B(J", true};
constexpr Shifts kFs = {"\x1C&", "\x1C.", false};
constexpr Shifts kGs = {
    "\x1D"
    "1;1smM",
    "\x1D"
    "0;1smM",
    false};

class JisReader {
 public:
  Character operator()(Text text) {
    const bool to_pairs = text.starts_with(kEscapes.to_pairs);
    if (to_pairs || text.starts_with(kEscapes.to_singles) || text.starts_with("\x1B(B")) {
      in_pairs_ = to_pairs;
      return {Character::kNothing, {}, 3};
    }
    if (!in_pairs_ || text.size() < 2 || static_cast<u8>(text[0]) < ' ') return single_at(text);
    return {Character::kPair, pair_at(text), 2};
  }

 private:
  bool in_pairs_ = false;
};

// The "put" operations write all or nothing.
class Output {
 public:
  Output(u8* start, i32 room) : start_(start), room_(std::max(room, 0)) {}

  bool has_room(std::size_t n) const { return n <= static_cast<std::size_t>(room_ - length_); }
  bool put(const auto& bytes) {
    if (!has_room(bytes.size())) return false;
    for (const u8 byte : bytes) start_[length_++] = byte;
    return true;
  }
  bool put(u8 byte) { return put(std::initializer_list<u8>{byte}); }
  bool put(Pair pair) { return put(std::initializer_list<u8>{pair.first, pair.second}); }
  i32 length() const { return length_; }

 private:
  u8* start_;
  i32 room_;
  i32 length_ = 0;
};

template <Width width>
bool write_sjis(Output* out, Character c) {
  return c.kind == Character::kPair ? out->put(jis_to_sjis(c.code, width)) : out->put(c.code.first);
}

// The bytes of the katakana belong to another script there.
bool write_sjis_without_katakana(Output* out, Character c) {
  return c.kind == Character::kKatakana ? out->put(u8{'#'}) : write_sjis<kNarrow>(out, c);
}

bool write_euc(Output* out, Character c) {
  if (c.kind == Character::kKatakana) return out->put(Pair{kSingleShift, c.code.first});
  return c.kind == Character::kPair ? out->put(flipped(c.code)) : out->put(c.code.first);
}

bool write_padded(Output* out, Character c) {
  return out->put(c.kind == Character::kPair ? c.code : Pair{0, c.code.first});
}

// A pair is written only where the shift back fits behind it.
class JisWriter {
 public:
  explicit JisWriter(const Shifts& shifts)
      : shifts_(shifts), state_(shifts.announces_singles ? kUntold : kSingles) {}

  bool operator()(Output* out, Character c) {
    const State state = c.kind == Character::kPair ? kPairs : kSingles;
    const Text shift = state == state_   ? ""
                       : state == kPairs ? shifts_.to_pairs
                                         : shifts_.to_singles;
    const std::size_t rest = state == kPairs ? 2 + shifts_.to_singles.size() : 1;
    if (!out->has_room(shift.size() + rest)) return false;
    out->put(shift);
    state_ = state;
    return state == kPairs ? out->put(c.code) : out->put(c.code.first);
  }

  void close(Output* out) const {
    if (state_ == kPairs) out->put(shifts_.to_singles);
  }

 private:
  enum State { kUntold, kSingles, kPairs };
  const Shifts& shifts_;
  State state_;
};

template <typename Reader, typename Writer>
i32 convert(Reader read, Writer write, u8* output, i32* output_length, const u8* input,
            i32 input_length) {
  Text text(reinterpret_cast<const char*>(input), std::max(input_length, 0));
  Output out(output, *output_length);
  i32 result = CONV_OK;
  while (!text.empty() && result == CONV_OK) {
    const Character character = read(text);
    if (character.kind == Character::kIllegal) {
      result = CONV_NOT_CONVERTIBLE;
    } else if (character.kind != Character::kNothing && !write(&out, character)) {
      result = CONV_TARGET_FULL;
    }
    text.remove_prefix(character.length);
  }
  if constexpr (requires { write.close(&out); }) write.close(&out);
  *output_length = out.length();
  return result;
}

}  // namespace

void nlsjcnv_sjis_to_jis(u8* first, u8* second) {
  store(sjis_to_jis({*first, *second}, kFull), first, second);
}

u8 nlsjcnv_sjis_to_jis_narrow(u8* first, u8* second) {
  const u8 taken = trail_offset(*second);
  store(sjis_to_jis({*first, *second}, kNarrow), first, second);
  return taken;
}

u8 nlsjcnv_sjis_to_euc(u8* first, u8* second) {
  const Pair jis = sjis_to_jis({*first, *second}, kFull);
  store(flipped(jis), first, second);
  return jis.first;
}

u8 nlsjcnv_sjis_to_euc_narrow(u8* first, u8* second) {
  const u8 taken = nlsjcnv_sjis_to_jis_narrow(first, second);
  nlsjcnv_jis_to_euc(first, second);
  return taken;
}

u8 nlsjcnv_jis_to_sjis(u8* first, u8* second) {
  return store(jis_to_sjis({*first, *second}, kFull), first, second);
}

u8 nlsjcnv_jis_to_sjis_narrow(u8* first, u8* second) {
  return store(jis_to_sjis({*first, *second}, kNarrow), first, second);
}

u8 nlsjcnv_euc_to_sjis(u8* first, u8* second) {
  nlsjcnv_euc_to_jis(first, second);
  return nlsjcnv_jis_to_sjis(first, second);
}

void nlsjcnv_euc_to_sjis_narrow(u8* first, u8* second) {
  nlsjcnv_euc_to_jis(first, second);
  nlsjcnv_jis_to_sjis_narrow(first, second);
}

void nlsjcnv_jis_to_euc(u8* first, u8* second) { store(flipped({*first, *second}), first, second); }
void nlsjcnv_euc_to_jis(u8* first, u8* second) { nlsjcnv_jis_to_euc(first, second); }

i32 nlsjcnv_sjis_to_euc_str(u8* output, i32* output_length, const u8* input, i32* input_length) {
  u8 aside[256];
  if (output == input && *input_length > 0) {
    *input_length = std::min<i32>(*input_length, sizeof aside);
    std::copy_n(input, *input_length, aside);
    input = aside;
  }
  if (*input_length == 2 && is_katakana(input[0])) *input_length = 1;
  return convert(read_sjis<kFull>, write_euc, output, output_length, input, *input_length);
}

i32 nlsjcnv_sjis_to_euc_dbcs(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_narrow_pair, write_euc, out, out_length, in, *in_length);
}

i32 nlsjcnv_euc_to_sjis_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_euc, write_sjis<kFull>, out, out_length, in, *in_length);
}

i32 nlsjcnv_euc_to_sjis_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_euc, write_sjis_without_katakana, out, out_length, in, *in_length);
}

i32 nlsjcnv_jis_to_sjis_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(JisReader(), write_sjis<kFull>, out, out_length, in, *in_length);
}

i32 nlsjcnv_jis_to_sjis_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(JisReader(), write_sjis<kNarrow>, out, out_length, in, *in_length);
}

i32 nlsjcnv_jis_to_euc_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(JisReader(), write_euc, out, out_length, in, *in_length);
}

i32 nlsjcnv_euc_to_jis_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_euc, JisWriter(kEscapes), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_esc_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kFull>, JisWriter(kEscapes), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_esc_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kNarrow>, JisWriter(kEscapes), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_fs_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kFull>, JisWriter(kFs), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_fs_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kNarrow>, JisWriter(kFs), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_gs_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kFull>, JisWriter(kGs), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_gs_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kNarrow>, JisWriter(kGs), out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_pad_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis_unchecked, write_padded, out, out_length, in, *in_length);
}

i32 nlsjcnv_sjis_to_jis_pad_narrow_str(u8* out, i32* out_length, const u8* in, i32* in_length) {
  return convert(read_sjis<kNarrow>, write_padded, out, out_length, in, *in_length);
}

i32 nlsjcnv_euc_char_len(const u8* text, i32 n) {
  if (n < 1) return 0;
  if (text[0] < 0xA1 && text[0] != kSingleShift) return 1;
  if (n < 2) return 0;
  return is_euc_half(text[1]) ? 2 : 1;
}

i32 nlsjcnv_jis_seq_len(const u8* text, i32 n) {
  const auto shift_at = [&](i32 i, u8 a, u8 b) {
    return n - i >= 3 && text[i] < ' ' && text[i + 1] == a && text[i + 2] == b;
  };
  if (n < 1) return 0;
  if (text[0] >= ' ') return 1;
  if (shift_at(0, '(', 'J')) return 3;
  if (!shift_at(0, '$', 'B')) return 0;
  for (i32 i = 3; i < n - 1;) {
    if (shift_at(i, '(', 'J')) return i + 3;
    const bool other_shift = text[i] < ' ' && (text[i + 1] == '$' || text[i + 1] == '(');
    i += other_shift ? 3 : 2;
  }
  return n;
}
