// character_input.h
// From input bytes to a character: the walk through the T1 chain, and the rules that compute a
// value from the bytes. Then on to the output, by the object's policies.
#pragma once

#include "codepages/converter_errors.h"
#include "codepages/converting/conversion_methods.h"

struct InputCharacter {
  enum Kind {
    kValue,
    kOneByte,  // a shortcut has given the output itself
    kTwoBytes,
    kNothing,     // a shift sequence, which has been obeyed
    kBroken,      // length: the bytes read up to the one that showed it
    kCut,         // by the end of the input
    kImpossible,  // value: a rule that no table holds
  };
  Kind kind;
  std::size_t length = 0;  // never more than the input has
  u32 value = 0;
};

// Reads the character at c.in, which is not the end, from the given table on; moves no cursor.
// With shorter_at_end, input that ends after a character which could have gone on yields it.
InputCharacter read_character(Conversion& c, u32 start_table, bool shorter_at_end = false);

// Writes what was read and moves the input over it. A broken piece has broken_length bytes, unless
// more had been read when it showed; then it ends before the last of them.
Verdict convert_character(Conversion& c, const InputCharacter& character,
                          std::size_t broken_length);

// Both steps, from the object's first table.
Verdict convert_through_tables(Conversion& c);

// ---- The same a byte at a time, for the private-use characters of UTF-16 -----------------------
// Here a substitute keeps the width of its broken piece.

struct TableWalk {
  u32 start_table;
  u32 table = start_table;  // for the next byte; the start table again between characters
  std::size_t walked = 0;   // bytes of the character at c.in
};
// Looks one more byte up. When that ends the character, it is converted and the cursors move.
Verdict rscpmcs__mb_char_step(Conversion& c, TableWalk& walk, std::size_t broken_length);
// Steps until a character is complete, if any input is left.
Verdict rscpmcl__mb_char_loop(Conversion& c, u32 start_table, std::size_t broken_length);

// ---- Pieces of the above -----------------------------------------------------------------------

// The miss policy for the next `length` bytes: the substitute, the bytes themselves, or a stop.
Verdict replace_piece(Conversion& c, std::size_t length);
// With blanks behind a substitute for the piece's further basic units, if the cache's option says
// so.
Verdict replace_keeping_width(Conversion& c, std::size_t length);

// The table of the present shift state; 0, with a failure in c, when the page has none for it.
u32 table_of_shift_state(Conversion& c, i32 location);

// The character of an icon's two identifier units; 0 when they name none.
u32 icon_of(u32 first, u32 second);

// 0 with the value; 1 for a byte outside its span or too little input; 3 below the first character,
// 4 above the last; 5 for a range without a valid length.
u32 rscpird__in_range(const RangeRule& range, u32* character, const u8* in, std::size_t available);

// "len=3,data=e241ac", of at most ten bytes; for a secret the length alone.
constexpr std::size_t kHexDumpRoom = 48;  // units
void rscphdx__hex_dump(VEM_UC* text, const u8* bytes, std::size_t length);
FaultText hex_dump(const u8* bytes, std::size_t length);
