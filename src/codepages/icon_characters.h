// icon_characters.h
// Icons are small pictures, named by two digits or letters. In Unicode text an icon is U+F8FD and
// its two characters; inside the engine it is one value above the Unicode range.
#pragma once

#include "codepages/private_use_characters.h"
#include "platform/types.h"

constexpr u32 kFirstIcon = 0x110100;
constexpr u32 kIconCount = 62 * 62;

// The icon's value; 0 when a character is neither an ASCII digit nor a letter.
u32 rscpicon_id_to_char(u8 first, u8 second);

// The icon in UTF-16, high bytes first: F8 FD 00 first 00 second. Of the value the low 24 bits
// count; one that is no icon gives the icon "00".
struct IconForm {
  u8 bytes[6];
  u32 length;  // 6
};
IconForm rscpicon_char_to_id(u32 value);

// ---- Walks over all icons, from "00" to "zz" ---------------------------------------------------
// "init" answers its record. "next" delivers an icon and steps on, or answers false at the end.

constexpr i32 kIconWalkFinished = 9;
struct IconWalk {
  i32 state;  // callers start with 0
  u32 count;  // of icons delivered
  u8 id[2];
};

// With the two characters as units.
IconWalk* rscpiei__icon_enum_init(IconWalk* walk, i32 state);
bool rscpien__icon_enum_next(IconWalk* walk, u32* value, VEM_UC* id);

// With the five bytes of the icon in UTF-8.
IconWalk* rscpi2i__icon2_enum_init(IconWalk* walk, i32 state);
bool rscpi2n__icon2_enum_next(IconWalk* walk, u32* value, u8* intro0, u8* intro1, u8* intro2,
                              u8* first, u8* second);

// With a sequence of bytes: a prefix, the two characters in one of these forms, a suffix. Any other
// form leaves the characters out.
enum IconIdForm : u16 { kIconA = 40, kIconE = 41, kIcon2h = 42, kIcon2l = 43 };
struct IconSequenceWalk {
  IconWalk icons;
  u16 form;
  u8 prefix[10];
  u8 suffix[12];
  u32 prefix_length;
  u32 suffix_length;
};
// Prefix and suffix are hexadecimal digits; other units, and bytes beyond the room, are skipped.
IconSequenceWalk* rscpisi__icon_seq_init(IconSequenceWalk* walk, i32 state, u16 form,
                                         const VEM_UC* prefix, i32 prefix_length,
                                         const VEM_UC* suffix, i32 suffix_length);
// Also false when the room is too small; the length is told in any case.
bool rscpisn__icon_seq_next(IconSequenceWalk* walk, u32* value, u8* output, i32 room, i32* length);

// Ends the process, for a caller that finds its icons in disorder.
[[noreturn]] void icon_abort();

// ---- Values as texts of six hexadecimal digits -------------------------------------------------

// An icon's value, zero-terminated; that of the first icon for characters that name none.
struct IconValueText {
  VEM_UC digits[7];
};
IconValueText icon_value_text(u8 first, u8 second);

// No program's call leads here yet.
constexpr const VEM_UC* first_icon_text() { return u"110100"; }
constexpr const VEM_UC* first_own_character_text() { return u"110000"; }
constexpr const VEM_UC* symbol_intro_text() { return u"10FF02"; }
constexpr const VEM_UC* last_private_use_text() { return u"00F8FF"; }

// No program's call leads here yet.
// Symbols: U+10FF02 and a key character stand for a private-use character of their own.
struct IconSymbol {
  VEM_UC value_text[7];
  u8 intro[4];  // in UTF-16, high bytes first, like the key
  u8 key[2];
  u32 text_length;  // 6
};
// Null when no symbol has that key.
const IconSymbol* icon_symbol_of_unit(VEM_UC key);
const IconSymbol* icon_symbol_of_byte(u8 key);
const u8* icon_symbol_intro(VEM_UC key);
