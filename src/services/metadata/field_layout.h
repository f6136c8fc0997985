// field_layout.h
// Places the fields of a partner's structure for characters of one, two and four bytes: checks the
// places that it has given, or works out those that it does not know. ZopNormalizeTabOrFldNameU
// (zop/metadata.h) is here too.
#pragma once

#include <array>
#include <cstdio>
#include <string_view>
#include <vector>

#include "platform/types.h"
#include "text/checked_format.h"
#include "zop/metadata.h"

// ---- The three layouts -------------------------------------------------------------------------
constexpr u32 kLayoutCount = 3;
template <class T>
using PerLayout = std::array<T, kLayoutCount>;
constexpr PerLayout<i32> kCharSizes = {1, 2, 4};

// No field or parameter ends behind it.
constexpr i64 kLargestOffset = INT32_MAX;

struct Place {
  i32& offset;
  i32& length;
};
// Of a ZOP_FLDS_U or a ZOP_U_FUNINT.
template <class Row>
Place place_of(Row& row, i32 char_size) {
  if (char_size == 1) return {row.offset_b1, row.length_b1};
  return char_size == 2 ? Place{row.offset_b2, row.length_b2} : Place{row.offset_b4, row.length_b4};
}

constexpr i64 zop_meta_roundup(i64 value, i64 power_of_two) {
  return (value + power_of_two - 1) & -power_of_two;
}

// ---- Type letters ------------------------------------------------------------------------------
// The index of a letter in kBasicTypeTable. One that is not there counts as 'C', and is reported on
// standard output unless it is tolerated.
u32 zop_meta_type_index(VEM_UC letter, bool* missing = nullptr, bool tolerate = false);

// ---- Failures ----------------------------------------------------------------------------------
constexpr VEM_UC kErrorLine[] = u"#error ";

// The text, which may be a partner's, stays within its quotes and its line.
void write_error_line(std::FILE* header, std::u16string_view text);

namespace unchecked {
ZOP_RC zop_meta_report(std::FILE* header, ZOP_HANDLE handle, ZOP_RC code, const VEM_UC* structure,
                       const VEM_UC* format, ...);
}
// Writes into the error file, and as an #error line into the header, and tells the program when it
// would hear no other reason. Header, structure and format may be null. Answers the code, or
// ZOP_FAILURE in place of ZOP_OK.
template <class... A>
ZOP_RC zop_meta_report(std::FILE* header, ZOP_HANDLE handle, ZOP_RC code, const VEM_UC* structure,
                       Format<A...> format, A... arguments) {
  return unchecked::zop_meta_report(header, handle, code, structure, format, arguments...);
}

// ---- Placing -----------------------------------------------------------------------------------
// The gap in front of a field.
struct Filler {
  i32 bytes;
  bool is_padding;  // wider than the field's own alignment explains: a substructure's boundary
  i32 alignment;    // 2, 4 or 8 if that explains such a gap, else 0. Only for one byte a character
};

// What placing a field has found.
struct ZOP_FLDS_X {
  u32 type;  // the index of its letter
  PerLayout<Filler> fillers;
  VEM_UC name[64];          // as an identifier
  VEM_UC display_name[64];  // "Like_this"
};

// One layout so far.
struct LayoutState {
  i32 alignment = 1;
  i64 end = 0;  // of the last field
  i32 filler_bytes = 0;
  i32 padding_fields = 0;

  i64 length() const { return zop_meta_roundup(end, alignment); }
};

enum PlacingResult : i32 { kPlaced, kNoSuchCharSize, kBadPlace, kInsideAlignment };

// Places a field in one layout; unless its offset is given, that is written into the row.
PlacingResult Compute1Field(i32 char_size, std::FILE* header, bool offset_given,
                            const Filler& narrow_filler, Filler* filler, LayoutState* layout,
                            ZOP_FLDS_U* row, const ZOP_FLDS_X& field);

// Places the next field in all three; its offset for one byte a character is always given. Answers
// what it has appended to the fields, or null after a report.
const ZOP_FLDS_X* zop_meta_compute_fields(std::FILE* header, bool offsets_given, ZOP_FLDS_U* row,
                                          PerLayout<LayoutState>* layouts,
                                          std::vector<ZOP_FLDS_X>* fields);

// After the last field: 0, or 1 when a length is not the partner's. Without `compare` only the
// first is compared, and the others are stored; with it, the header gets its warnings.
i32 genh_final_checks(std::FILE* header, bool compare, const PerLayout<LayoutState>& layouts,
                      PerLayout<u32>* lengths);
