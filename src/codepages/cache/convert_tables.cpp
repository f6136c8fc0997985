#include "codepages/cache/convert_tables.h"

#include <algorithm>
#include <cstring>

#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "text/digits.h"
#include "text/formatted_text.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpml";
constexpr i32 kHighestGroup = 11;

CacheImage& image() REQUIRES(converter_cache_lock) { return *rscpgcb_get_ccc_buffer(); }

u32 report_bad_length(i32 location, const VEM_UC* text, const VEM_UC* table, u32 length,
                      std::u16string_view remark = {}) REQUIRES(converter_cache_lock) {
  return report_fault(kModule, kTolerateAll,
                      {RSCPEINTERN, location, u"F22", text,
                       FaultText(u"%s&%d&%s&", table, length, u"CPCODELEN"), remark});
}

// ---- Input ----

u32 report_bad_group(i32 location, const VEM_UC* table, i32 group) {
  return report_fault(kModule, kTolerateAll,
                      {RSCPEINTERN, location, u"CQ4", u"prefix ill.value [-1..11]",
                       FaultText(u"%s&%s&%s&%d&&", table, u"ISO-2022", u"group", group)});
}

u32 report_no_room_for_rule(i32 location) {
  return report_fault(kModule, kTolerateAll,
                      {RSCPETOOLONG, location, u"F1A", u"CCC overflow by rscpeir__enter_in_rule",
                       u"cachesize&?&?&"});
}

// Where the links end on the way of some bytes. Looking first spares the copy of every table that
// the entry would not change.
struct Found {
  T1Entry entry;
  u32 walked;
};

Found look_up(const T1Entry* table, i32 group, const u8* bytes, u32 length)
    REQUIRES(converter_cache_lock) {
  const CacheImage& cache = image();
  if (group >= 0) {
    if (table[group].kind() != T1Entry::kLink) return {{}, 1};
    table = cache.t1(table[group].table());
  }
  for (u32 walked = 1;; ++walked) {
    const T1Entry entry = table[bytes[walked - 1]];
    if (walked == length || entry.kind() != T1Entry::kLink) return {entry, walked};
    table = cache.t1(entry.table());
  }
}

T1Entry* table_behind(T1Entry* entry, CopyMode copy, u32 walked) REQUIRES(converter_cache_lock) {
  const u32 number = rscpn1__next_t1(entry, copy, walked);
  return number != 0 ? image().t1(number) : nullptr;
}

T1Entry* root_of_group(T1Entry* root, i32 group, CopyMode copy) REQUIRES(converter_cache_lock) {
  return group < 0 ? root : table_behind(&root[group], copy, 0);
}

// The entry of the last byte, in a table that may be changed; null when the image is full.
T1Entry* make_way(T1Entry* table, CopyMode copy, const u8* bytes, u32 length)
    REQUIRES(converter_cache_lock) {
  for (u32 walked = 1; walked < length && table != nullptr; ++walked)
    table = table_behind(&table[bytes[walked - 1]], copy, walked);
  return table != nullptr ? &table[bytes[length - 1]] : nullptr;
}

// Makes a code the answer for all continuations that have no longer one.
bool spread_below(T1Entry* link, T1Entry code, CopyMode copy) REQUIRES(converter_cache_lock) {
  T1Entry* const table = table_behind(link, copy, 0);
  if (table == nullptr) return false;
  for (T1Entry& entry : std::span(table, kT1EndOfInput + 1)) {
    const bool shorter =
        entry.kind() == T1Entry::kCode && entry.length() != 0 && entry.length() < code.length();
    if (entry.kind() == T1Entry::kEmpty || shorter) entry = code;
    if (entry.kind() == T1Entry::kLink && !spread_below(&entry, code, copy)) return false;
  }
  return true;
}

bool code_takes_place_of(T1Entry entry, u32 length, EntryMode mode) {
  if (entry.kind() == T1Entry::kEmpty) return true;
  if (mode != kReplace) return false;
  return entry.kind() == T1Entry::kCode ||
         (entry.kind() == T1Entry::kRule && entry.length() <= length);
}

// How many of its bytes lead to the entry that a rule gets; 0 when it gets none.
u32 depth_for_rule(Found found, T1Entry rule, u32 length, EntryMode mode, bool at_prefix) {
  const T1Entry other = found.entry;
  switch (other.kind()) {
    case T1Entry::kCode:
    case T1Entry::kLink:
      return 0;
    case T1Entry::kRule:
      if (mode != kReplace) return 0;
      if (other.rule() == rule.rule() && other.attribute() == rule.attribute()) return 0;
      // The other rule keeps all its characters but the one that these bytes begin with.
      return std::clamp(other.length(), found.walked, length);
    default:
      return at_prefix ? found.walked : length;
  }
}

// ---- Output ----

T2Entry& block_of(T2Entry* root, u32 character) { return root[character / kT3Characters]; }

bool has_output(T2Entry block, u32 character) REQUIRES(converter_cache_lock) {
  if (!block.is_table()) return block.is_rule();
  return image().t3(block.table())[character % kT3Characters].bits != 0;
}

u32 store_long_code(u32 length, const u8* bytes, T3Entry* entry) REQUIRES(converter_cache_lock) {
  const u32 offset = take_long_code_room(length, 1, kModule, length == 4 ? 101 : 74);
  if (offset == 0) {
    image().was_overflow = 1;
    return RSCPETOOLONG;
  }
  std::memcpy(image().at(offset), bytes, length);
  *entry = T3Entry::code_at(length, offset);
  return 0;
}

u32 enter_out_code(T2Entry* root, u32 character, u32 length, const u8* bytes, EntryMode mode,
                   CopyMode copy) REQUIRES(converter_cache_lock) {
  if (character >= image().max_enhanced_uchar) return RSCPENOOBJ;
  T2Entry& block = block_of(root, character);
  if (mode != kReplace && has_output(block, character)) return 0;
  const u32 number = rscpn3__next_t3(&block, copy);
  if (number == 0) return RSCPETOOLONG;
  T3Entry& entry = image().t3(number)[character % kT3Characters];
  if (length > T3Entry::kLongestInline) return store_long_code(length, bytes, &entry);
  entry = T3Entry::code(length, bytes);
  return 0;
}

// A T3 that says the same for all its characters is given back; its T2 entry can say that too.
void compact(T2Entry& block) REQUIRES(converter_cache_lock) {
  CacheImage& cache = image();
  T3Entry* const table = cache.t3(block.table());
  const T3Entry first = table[0];
  if (cache.free_t3 != 0 || !first.is_rule() || first.attribute() > T2Entry::kHighestAttribute ||
      std::count(table, table + kT3Characters, first) != kT3Characters) {
    return;
  }
  std::memset(table, 0, kT3Size);
  cache.free_t3 = block.table();
  --cache.noof_t3;
  block = T2Entry::by_rule(first.rule(), first.attribute());
}

u32 upper_hex_digit(VEM_UC unit) { return unit >= u'a' ? 0 : std::max(hex_digit_value(unit), 0); }

}  // namespace

u32 rscpeic__enter_in_code(T1Entry* root, const VEM_UC* table, u32 character, CopyMode copy,
                           u32 length, const u8* bytes, EntryMode mode, i32 group) {
  if (group > kHighestGroup) return report_bad_group(78, table, group);
  if (length < 1 || length > kLongestCode)
    return report_bad_length(70, u"field CPCODELEN ill.value [1..126]", table, length);

  const Found found = look_up(root, group, bytes, length);
  const bool is_free = found.entry.kind() == T1Entry::kEmpty;
  const bool is_prefix = found.entry.kind() == T1Entry::kLink;
  // Of two codes that begin alike the shorter one states its length, in five bits.
  if (!is_free && found.walked > T1Entry::kLongestStated && (is_prefix || found.walked < length))
    return RSCPEUNIQ;
  if (copy == kCopyOnWrite && !is_prefix && !code_takes_place_of(found.entry, length, mode))
    return 0;

  T1Entry* const entry = make_way(root_of_group(root, group, copy), copy, bytes, length);
  if (entry == nullptr) return report_image_full(kModule, 71);
  if (is_prefix) {
    if (!spread_below(entry, T1Entry::code(character, length), copy))
      return report_image_full(kModule, 71);
  } else if (code_takes_place_of(*entry, length, mode)) {
    *entry = T1Entry::code(character);
  }
  return 0;
}

u32 rscpeir__enter_in_rule(T1Entry* root, const VEM_UC* table, CopyMode copy, u32 rule,
                           u32 attribute, u32 length, const u8* bytes, EntryMode mode,
                           bool at_prefix, i32 group) {
  if (length < 1 || length > kLongestCode) {
    return report_fault(kModule, kTolerateAll,
                        {RSCPEINVAL, 72, u"F1A", u"rscpeir__enter_in_rule(..p_codelen..)",
                         FaultText(u"%d&", length)});
  }
  if (group > kHighestGroup) return report_bad_group(79, table, group);

  const T1Entry value = T1Entry::by_rule(rule, attribute, length);
  const Found found = look_up(root, group, bytes, length);
  const u32 depth = depth_for_rule(found, value, length, mode, at_prefix);
  if (depth == 0) return 0;

  root = root_of_group(root, group, copy);
  if (root == nullptr) return report_no_room_for_rule(80);
  T1Entry* const entry = make_way(root, copy, bytes, depth);
  if (entry == nullptr) {
    return found.entry.kind() == T1Entry::kRule ? report_no_room_for_rule(77)
                                                : report_image_full(kModule, 81);
  }
  *entry = value;
  return 0;
}

u32 rscpeo1__enter_out_1code(T2Entry* root, const VEM_UC*, u32 character, u8 byte, EntryMode mode,
                             CopyMode copy) {
  return enter_out_code(root, character, 1, &byte, mode, copy);
}

u32 rscpeo4__enter_out_4code(T2Entry* root, const VEM_UC* table, u32 character, u32 length, u8 b0,
                             u8 b1, u8 b2, u8 b3, EntryMode mode, CopyMode copy) {
  if (length < 1 || length > 4)
    return report_bad_length(6, u"field CPCODELEN ill.value [1..4]", table, length);
  const u8 bytes[] = {b0, b1, b2, b3};
  return enter_out_code(root, character, length, bytes, mode, copy);
}

u32 rscpeo126__enter_out_126code(T2Entry* root, const VEM_UC* table, u32 character, u32 length,
                                 const u8* bytes, EntryMode mode, CopyMode copy) {
  if (length > 4 && length <= kLongestCode)
    return enter_out_code(root, character, length, bytes, mode, copy);

  constexpr const VEM_UC* kIgnore = u"rscp/ignore_error/tcp07_cpcodelen";
  if (!switch_parameter(kIgnore))
    return report_bad_length(75, u"field CPCODELEN ill.value [5..126]", table, length);
  u8 shown[4] = {};
  std::copy_n(bytes, std::min(length, 4u), shown);
  fprintfU16(stderr, u"T=%s C=%05ld : len=%03d bytes=%02lx %02lx %02lx %02lx..\n", table, character,
             length, shown[0], shown[1], shown[2], shown[3]);
  report_bad_length(76, u"(W) field CPCODELEN ill.value [5..126]", table, length, kIgnore);
  return RSCPENOOBJ;
}

u32 rscpeor__enter_out_rule(T2Entry* root, const VEM_UC*, u32 character, u32 rule, u32 attribute,
                            EntryMode, CopyMode copy) {
  if (character >= image().max_enhanced_uchar) return RSCPENOOBJ;
  T2Entry& block = block_of(root, character);
  if (block.is_rule() && block.rule() == rule && block.attribute() == attribute) return 0;
  if (has_output(block, character)) return RSCPEUNIQ;
  const u32 number = rscpn3__next_t3(&block, copy);
  if (number == 0) return RSCPETOOLONG;
  image().t3(number)[character % kT3Characters] = T3Entry::by_rule(rule, attribute);
  if (character % kT3Characters == kT3Characters - 1) compact(block);
  return 0;
}

u8 rscphxb__hex_byte(const VEM_UC* digits) {
  return static_cast<u8>(upper_hex_digit(digits[0]) << 4 | upper_hex_digit(digits[1]));
}
