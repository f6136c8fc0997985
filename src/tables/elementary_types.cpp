#include "tables/elementary_types.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <string_view>

#include "tables/checksums_and_digest.h"
#include "tables/raise.h"
#include "tables/runtime_data_ids.h"

const BasicType kBasicTypeTable[kBasicTypes] = {
    {'C', 0, 2, 0, 1, true},    // 0 text
    {'D', 16, 2, 0, 1, true},   // 1 date
    {'P', 0, 1, 0, 4, false},   // 2 packed number
    {'T', 12, 2, 0, 1, true},   // 3 time
    {'X', 0, 1, 0, 4, false},   // 4 bytes
    {'h', 8, 8, 0, 0, false},   // 5 table
    {'N', 0, 2, 0, 1, true},    // 6 digits
    {'F', 8, 8, 24, 0, false},  // 7 floating point
    {'I', 4, 4, 11, 0, false},  // 8 integer
    {'s', 2, 2, 6, 0, false},   // 9
    {'b', 1, 1, 4, 0, false},   // 10
    {'W', 0, 2, 0, 2, false},   // 11
    {'1', 12, 2, 0, 1, false},  // 12
    {'2', 12, 2, 0, 1, false},  // 13
    {'u', 0, 31, 0, 1, false},  // 14 flat structure
    {'v', 0, 8, 0, 0, false},   // 15 deep structure
    {'r', 8, 4, 0, 0, true},    // 16
    {'o', 0, 31, 0, 0, false},  // 17
    {'q', 0, 8, 0, 0, false},   // 18
    {'g', 8, 4, 0, 0, false},   // 19 string
    {'y', 8, 4, 0, 0, false},   // 20 byte string
    {'l', 8, 4, 0, 0, false},   // 21
    {'m', 8, 4, 0, 0, true},    // 22
    {'z', 0, 1, 0, 0, false},   // 23
};

namespace {

// ---- The table of descriptors ------------------------------------------------------------------

// The first descriptors, one for each type number.
struct Basic {
  u8 type, length, variant;
  i16 check;  // byte behind the check values
  u8 flags = 0;
};
constexpr i16 kEmpty = -1;  // a type number without a layout
constexpr Basic kBasics[] = {
    {0, 2, 7, 0},          // 0
    {1, 16, 9, 1},         // 1
    {2, 8, 7, 2},          // 2
    {3, 12, 9, 3},         // 3
    {4, 1, 7, 4},          // 4
    {0, 0, 0, kEmpty, 2},  // 5
    {6, 2, 7, 6},          // 6
    {7, 8, 9, 7},          // 7
    {8, 4, 9, 8},          // 8
    {9, 2, 9, 9},          // 9
    {10, 1, 9, 10},        // 10
    {11, 0, 9, 11},        // 11
    {12, 0, 9, 12},        // 12
    {13, 0, 9, 13},        // 13
    {0, 0, 0, kEmpty},     // 14
    {0, 0, 0, kEmpty},     // 15
    {0, 0, 0, kEmpty, 1},  // 16
    {17, 0, 9, 17},        // 17
    {18, 0, 9, 18},        // 18
    {19, 8, 9, 19, 4},     // 19
    {20, 8, 9, 20, 4},     // 20
    {21, 8, 9, 21, 1},     // 21
    {22, 0, 9, 22},        // 22
    {0, 2, 0, 0},          // 23
    {0, 2, 0, 0},          // 24
    {0, 2, 1, 25},         // 25
    {0, 2, 2, 26},         // 26
    {0, 2, 3, 27},         // 27
    {0, 2, 4, 28},         // 28
    {4, 1, 5, 29},         // 29
    {2, 8, 6, 30},         // 30
};

// The others, one for each usual length (and number of decimals) of four types.
constexpr u32 kPackedEntries = 31;  // index of the first
constexpr u32 kMaxPackedLength = 16;
constexpr u32 kMaxDecimals = 14;
constexpr u32 packed_index(u32 length, u32 decimals) {
  return kPackedEntries + (kMaxDecimals + 1) * length + decimals;
}

struct LengthGroup {
  u32 type;
  u32 unit;   // bytes: lengths are 1 to 100 units
  u32 first;  // index of the entry for one unit
};
constexpr u32 kGroupEntries = 100;
constexpr LengthGroup kLengthGroups[] = {{0, 2, 286}, {6, 2, 386}, {4, 1, 486}};

TypeDescriptor empty_descriptor() {
  TypeDescriptor result{};
  result.link = 0xFFFFFFFF;
  return result;
}

TypeDescriptor make_descriptor(u32 type, u32 length, u32 decimals, u32 variant, u8 check) {
  TypeDescriptor result = empty_descriptor();
  result.alignment = kBasicTypeTable[type].alignment;
  result.type = type;
  result.decimals = decimals;
  result.length = length;
  result.is_text = kBasicTypeTable[type].is_text;
  result.output_length = output_length(type, length, decimals);
  result.variant = variant;
  ox_XtypCheckValues(check, 0, static_cast<u8>(decimals), &result.check_a, &result.check_b);
  return result;
}

TypeDescriptor basic_descriptor(const Basic& basic) {
  TypeDescriptor result = basic.check == kEmpty
                              ? empty_descriptor()
                              : make_descriptor(basic.type, basic.length, 0, basic.variant,
                                                static_cast<u8>(basic.check));
  result.flags = basic.flags;
  return result;
}

TypeDescriptor generated_descriptor(u32 type, u32 length, u32 decimals) {
  TypeDescriptor result = make_descriptor(type, length, decimals, 9, static_cast<u8>(type));
  result.is_generated = 1;
  return result;
}

using DescriptorTable = std::array<TypeDescriptor, kElementaryTypes>;

DescriptorTable build_descriptors() {
  DescriptorTable table;
  std::transform(std::begin(kBasics), std::end(kBasics), table.begin(), basic_descriptor);
  table[21].component = make_runtime_data_id(kElementaryTypeId, 0, 25);

  for (u32 length = 0; length <= kMaxPackedLength; length++) {
    for (u32 decimals = 0; decimals <= kMaxDecimals; decimals++) {
      table[packed_index(length, decimals)] = generated_descriptor(kPackedType, length, decimals);
    }
  }
  for (const LengthGroup& group : kLengthGroups) {
    for (u32 i = 0; i < kGroupEntries; i++) {
      table[group.first + i] = generated_descriptor(group.type, group.unit * (i + 1), 0);
    }
  }
  return table;
}

std::optional<u32> find_index(u32 type, u32 length, u32 decimals) {
  if (type == kPackedType && (length != 0 || decimals != 0)) {
    if (length > kMaxPackedLength || decimals > kMaxDecimals) return {};
    return packed_index(length, decimals);
  }
  if (length == 0) {
    if (type >= std::size(kBasics) || kBasics[type].check == kEmpty) return {};
    return type;
  }
  for (const LengthGroup& group : kLengthGroups) {
    if (type != group.type) continue;
    const u32 units = length / group.unit;
    if (units < 1 || units > kGroupEntries) return {};
    return group.first + units - 1;
  }
  switch (type) {
    case 1:
    case 3:
    case 7:
    case 8:
    case 9:
    case 10:
      if (length != kBasicTypeTable[type].length) return {};
      return type;
    case 11:
    case 22:
    case 23:
      return {};
    default:
      if (type > 25 || length > 100) return {};
      return type;
  }
}

// ---- Names of the data dictionary --------------------------------------------------------------

struct DictionaryType {
  std::u16string_view name;
  u8 type;
};
constexpr DictionaryType kDictionaryTypes[] = {
    {u"NUM", 6},   {u"PACK", 2},  {u"BIT", 4},   {u"BIN", 4},   {u"CURR", 2},  {u"DAT1", 12},
    {u"DAT2", 13}, {u"TIME", 3},  {u"SLM", 4},   {u"CHAR", 0},  {u"DATE", 1},  {u"BUP1", 0},
    {u"BUP2", 0},  {u"BUPE", 0},  {u"HEX", 4},   {u"CUKY", 0},  {u"UNIT", 0},  {u"QUAN", 2},
    {u"SHKZ", 0},  {u"LANG", 0},  {u"CURC", 0},  {u"QUAC", 0},  {u"RECL", 4},  {u"SGID", 0},
    {u"DAT8", 4},  {u"TEXT", 11}, {u"BUP8", 4},  {u"BUP9", 4},  {u"DEBI", 2},  {u"CRED", 2},
    {u"DBCR", 2},  {u"MAND", 4},  {u"VARC", 0},  {u"FLTP", 7},  {u"DATI", 0},  {u"FLDL", 9},
    {u"ACCP", 6},  {u"CLNT", 0},  {u"DATS", 1},  {u"DEC", 2},   {u"INT1", 10}, {u"INT2", 9},
    {u"INT4", 8},  {u"NUMC", 6},  {u"PREC", 9},  {u"RAW", 4},   {u"TIMS", 3},  {u"TMST", 0},
    {u"LCHR", 0},  {u"LRAW", 4},  {u"STR1", 14}, {u"STR2", 15}, {u"TTAB", 5},  {u"OREF", 16},
    {u"DREF", 21}, {u"IREF", 22}, {u"STRG", 19}, {u"RSTR", 20}, {u"SSTR", 19}, {u"SRST", 20},
};

}  // namespace

u32 output_length(u32 type, u32 length, u32 decimals) {
  const BasicType& basic = kBasicTypeTable[type];
  const u64 units = basic.output_length + u64{basic.output_halves} * length / 2 +
                    (type == kPackedType && decimals != 0 ? 1 : 0);
  return static_cast<u32>(std::min<u64>(units, 255));
}

const TypeDescriptor* ox_XtypInit(u32 index) {
  static const DescriptorTable table = build_descriptors();
  return &table[index];
}

u32 ox_XtypElementIndex(u32 type, u32 length, u32 decimals) {
  const std::optional<u32> index = find_index(type, length, decimals);
  if (!index) {
    OX_RAISE(u"SYSTEM_TYPE_NOT_ELEMENTARY", type, decimals);
  }
  return *index;
}

int ox_XtypOfDictType(const VEM_UC* name, u8* type) {
  for (const DictionaryType& entry : kDictionaryTypes) {
    if (entry.name != name) continue;
    *type = entry.type;
    return 0;
  }
  return 4;
}

void ox_XtypCheckValues(u8 first, u32, u8 second, u32* value_a, u32* value_b) {
  const u8 bytes[] = {first, second};
  ox_Crc32Dual(bytes, 2, value_a, value_b);
}
