#include "codepages/icon_characters.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string_view>

#include "text/ascii_and_ebcdic.h"

namespace {

constexpr std::string_view kAlphabet =
    "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

// The icons whose second character is a small letter are numbered behind all others.
constexpr u32 kDigitsAndCapitals = 36;
constexpr u32 kSmallLetters = 26;
constexpr u32 kFirstWithSmallLetter = kAlphabet.size() * kDigitsAndCapitals;

constexpr u32 kNoPlace = ~0u;

constexpr u32 place_in_alphabet(u32 character) {
  if (character >= '0' && character <= '9') return character - '0';
  if (character >= 'A' && character <= 'Z') return character - 'A' + 10;
  if (character >= 'a' && character <= 'z') return character - 'a' + kDigitsAndCapitals;
  return kNoPlace;
}

// False when the character was the last one and starts again.
bool advance(u8* character) {
  const u32 next = place_in_alphabet(*character) + 1;
  *character = kAlphabet[next % kAlphabet.size()];
  return next < kAlphabet.size();
}

bool next_icon(IconWalk* walk, u32* value, u8* first, u8* second) {
  if (walk->state >= kIconWalkFinished) return false;
  *first = walk->id[0];
  *second = walk->id[1];
  *value = rscpicon_id_to_char(*first, *second);
  walk->count++;
  if (!advance(&walk->id[1]) && !advance(&walk->id[0])) walk->state = kIconWalkFinished;
  return true;
}

// Reads bytes from hexadecimal digits; an odd digit waits for the next text.
class HexReader {
 public:
  template <std::size_t room>
  u32 read(const VEM_UC* text, i32 length, u8 (&bytes)[room]) {
    u32 count = 0;
    for (i32 i = 0; i < length; i++) {
      const u32 digit =
          place_in_alphabet(text[i] >= 'a' && text[i] <= 'f' ? text[i] - 'a' + 'A' : text[i]);
      if (digit >= 16) continue;
      byte_ = static_cast<u8>(byte_ << 4 | digit);
      if (++digits_ % 2 == 0 && count < room) bytes[count++] = byte_;
    }
    return count;
  }

 private:
  u8 byte_ = 0;
  u32 digits_ = 0;
};

int id_length(u16 form) {
  if (form == kIconA || form == kIconE) return 2;
  return form == kIcon2h || form == kIcon2l ? 4 : 0;
}

u8* write_id_character(u8* out, u16 form, u8 character) {
  if (id_length(form) == 0) return out;
  if (form == kIcon2h) *out++ = 0;
  *out++ = form == kIconE ? rscpc4_u16_to_byte(character) : character;
  if (form == kIcon2l) *out++ = 0;
  return out;
}

constexpr void write_value_text(VEM_UC* text, u32 value) {
  for (int i = 5; i >= 0; i--, value /= 16) text[i] = kAlphabet[value % 16];
}

constexpr auto kSymbols = [] {
  constexpr std::string_view kKeys = " /012345678ABCDFGHIKLOQPRSTUVW";
  std::array<IconSymbol, kKeys.size()> symbols{};
  for (u32 i = 0; i < kKeys.size(); i++) {
    symbols[i] = {{}, {0xDB, 0xFF, 0xDF, 0x02}, {0, static_cast<u8>(kKeys[i])}, 6};
    // Callers rely on: 'W' has no character of its own.
    write_value_text(symbols[i].value_text, kKeys[i] == 'W' ? 0x10FF10 : 0x10FF03 + i);
  }
  return symbols;
}();

}  // namespace

u32 rscpicon_id_to_char(u8 first, u8 second) {
  const u32 high = place_in_alphabet(first);
  const u32 low = place_in_alphabet(second);
  if (high == kNoPlace || low == kNoPlace) return 0;
  if (low < kDigitsAndCapitals) return kFirstIcon + high * kDigitsAndCapitals + low;
  return kFirstIcon + kFirstWithSmallLetter + high * kSmallLetters + (low - kDigitsAndCapitals);
}

IconForm rscpicon_char_to_id(u32 value) {
  const u32 index = (value & 0xFFFFFF) - kFirstIcon;
  u32 high = 0;
  u32 low = 0;
  if (index < kFirstWithSmallLetter) {
    high = index / kDigitsAndCapitals;
    low = index % kDigitsAndCapitals;
  } else if (index < kIconCount) {
    high = (index - kFirstWithSmallLetter) / kSmallLetters;
    low = (index - kFirstWithSmallLetter) % kSmallLetters + kDigitsAndCapitals;
  }
  return {{static_cast<u8>(icon_intro() >> 8), static_cast<u8>(icon_intro()), 0,
           static_cast<u8>(kAlphabet[high]), 0, static_cast<u8>(kAlphabet[low])},
          6};
}

IconWalk* rscpiei__icon_enum_init(IconWalk* walk, i32 state) {
  *walk = {state, 0, {'0', '0'}};
  return walk;
}

bool rscpien__icon_enum_next(IconWalk* walk, u32* value, VEM_UC* id) {
  u8 characters[2];
  if (!next_icon(walk, value, &characters[0], &characters[1])) return false;
  std::ranges::copy(characters, id);
  return true;
}

IconWalk* rscpi2i__icon2_enum_init(IconWalk* walk, i32 state) {
  return rscpiei__icon_enum_init(walk, state);
}

bool rscpi2n__icon2_enum_next(IconWalk* walk, u32* value, u8* intro0, u8* intro1, u8* intro2,
                              u8* first, u8* second) {
  if (!next_icon(walk, value, first, second)) return false;
  *intro0 = private_use_characters.icon2intro_utf8[0];
  *intro1 = private_use_characters.icon2intro_utf8[1];
  *intro2 = private_use_characters.icon2intro_utf8[2];
  return true;
}

IconSequenceWalk* rscpisi__icon_seq_init(IconSequenceWalk* walk, i32 state, u16 form,
                                         const VEM_UC* prefix, i32 prefix_length,
                                         const VEM_UC* suffix, i32 suffix_length) {
  rscpiei__icon_enum_init(&walk->icons, state);
  walk->form = form;
  HexReader reader;
  walk->prefix_length = reader.read(prefix, prefix_length, walk->prefix);
  walk->suffix_length = reader.read(suffix, suffix_length, walk->suffix);
  return walk;
}

bool rscpisn__icon_seq_next(IconSequenceWalk* walk, u32* value, u8* output, i32 room, i32* length) {
  *length = static_cast<i32>(walk->prefix_length + walk->suffix_length) + id_length(walk->form);
  u8 id[2];
  if (*length > room || !next_icon(&walk->icons, value, &id[0], &id[1])) return false;
  output = std::copy_n(walk->prefix, walk->prefix_length, output);
  for (const u8 character : id) output = write_id_character(output, walk->form, character);
  std::copy_n(walk->suffix, walk->suffix_length, output);
  return true;
}

void icon_abort() { std::abort(); }

IconValueText icon_value_text(u8 first, u8 second) {
  IconValueText text{};
  write_value_text(text.digits, std::max(rscpicon_id_to_char(first, second), kFirstIcon));
  return text;
}

const IconSymbol* icon_symbol_of_unit(VEM_UC key) {
  for (const IconSymbol& symbol : kSymbols) {
    if (symbol.key[1] == key) return &symbol;
  }
  return nullptr;
}

const IconSymbol* icon_symbol_of_byte(u8 key) { return icon_symbol_of_unit(key); }

const u8* icon_symbol_intro(VEM_UC key) {
  const IconSymbol* symbol = icon_symbol_of_unit(key);
  return symbol != nullptr ? symbol->intro : nullptr;
}
