// cache_image.h
// The converter cache is one buffer, the image, that holds all that the engine knows of code
// pages. Nothing in it is a pointer: its parts name each other by byte offsets from its start.
//
//   header | catalogue rows | number map | T1 and T3 -> free <- T2 | free <- long codes
//
// Writers hold the cache's lock and only ever add to an image. Readers take no lock, but an
// ImageGuard (image_guard.h). A full image is not cleared but replaced by a fresh one.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <span>
#include <string_view>

#include "codepages/table_entries.h"
#include "platform/lock.h"
#include "platform/types.h"

extern constinit platform::Lock converter_cache_lock;  // of whoever writes to an image

constexpr u32 kCacheMark = 77;
constexpr VEM_UC kCacheEyeCatcher[] = u">>RSCPCCC<<";

enum LayoutVersion : u32 {
  kLayoutHalfCooked = 10409084,          // the header is being built
  kLayoutThreeQuarterCooked = 20409084,  // the catalogue is in; also while languages are mapped
  kLayoutComplete = 200409084,
};

constexpr u32 kHighestUnicodeCharacter = 0x10FFFF;  // above it: the library's own characters
constexpr u32 kMaxEnhancedCharacter = 1'200'000;    // the highest value that tables provide for
constexpr u32 kLargestImage = 1 << 24;              // table entries hold offsets of 24 bits

// The tables whose records are counted as they are read.
enum CatalogueTable : u8 {
  kTCP00,
  kTCP01,
  kTCP02,
  kTCP03,
  kTCP07,
  kTCP0D,
  kTCPDB,
  kTCP0I,
  kTCPSEG,
  kTCPSBUILD,
  kTCPSRULE,
  kTCPSPTL,
  kTCPSPTS,
  kCatalogueTableCount
};

// The sequences that lead into one shifted state of a stateful code page and back out of it.
struct ShiftPair {
  static constexpr u32 kLongest = 10;
  u16 start_length;
  u16 back_length;
  u8 start[kLongest];
  u8 back[kLongest];
};

// Characters first..last, counted off in codes of seqLg bytes. A code b stands for
// uidFirst + the sum of (b[i] - minV[i]) * weight[i], in arithmetic modulo 2^32.
struct RangeRule {
  struct Position {
    u8 byteOf1;  // of the first character's code
    u8 minV;
    u8 maxV;
    u32 byteWidth;
    u32 weight;
  };
  VEM_UC kind[2];
  VEM_UC attr1[20];
  VEM_UC attr2[20];
  u8 attr1_length;
  u8 attr2_length;
  u32 first;
  u32 last;
  u32 seqLg;
  u32 uidFirst;
  Position positions[4];
};

struct LoadedFilter {
  u64 hash;   // of the filter's name
  u32 table;  // offset of its 256 bytes
};

struct LanguageMapEntry {
  u8 slot;    // 1 + index into mb_code_pages; 0: none
  u8 source;  // 1: known; 2: installed and working
};

enum ListState : u32 { kListNotBuilt = 0, kListNotPossible = 1, kListBuilt = 2 };

// One variant of one side of a code page.
struct TableSlot {
  u32 table;       // input: number of the first T1; output: offset of the T2; 0: not loaded
  u32 characters;  // entered
  u16 tables;      // T1s or T3s that its load added
  u16 unused[3];
};

// Which side and variant of a page's tables is meant: 5, 6, 9, 10 and 21, 22, 25, 26.
enum TableKindBit : u32 {
  kWithoutControlCodes = 1,
  kWithControlCodes = 2,
  kWithoutOwnCharacters = 4,
  kWithOwnCharacters = 8,
  kOutputSide = 16,
};
constexpr u32 table_kind(bool output, bool control_codes, bool own_characters) {
  return (output ? u32{kOutputSide} : 0) |
         (control_codes ? kWithControlCodes : kWithoutControlCodes) |
         (own_characters ? kWithOwnCharacters : kWithoutOwnCharacters);
}
// 0 plain, 1 with control codes, 2 with own characters, 3 with both.
constexpr u32 variant_of(u32 kind) {
  return (kind & kWithControlCodes ? 1 : 0) | (kind & kWithOwnCharacters ? 2 : 0);
}

// A code page. Its slots, blank, flags and shortcuts change when tables are loaded, so they are
// read under the cache's lock; the rest is constant.
struct CatalogueRow {
  static constexpr u32 kShiftPairFlags = 0x3FF;  // bit p: the page uses shift pair p
  static constexpr u32 kShortcutFlag = 0x400;    // it may take part in a T1 shortcut
  static constexpr u32 kUnusableFlag = 0x800;    // loading it has failed, and would again
  static constexpr u32 kMissingFlag = 0x1000;    // its page file was missing, and the log says so

  VEM_UC code_page[4];
  TableSlot input[4];  // by variant_of
  TableSlot output[4];
  u8 unit_bits;
  u16 major;  // the NLS kind
  u16 minor;
  u8 family;  // 4: based on ASCII; 1: on EBCDIC; 0: neither
  u8 ambiguous;
  VEM_UC source_of_code_page;
  u8 piled;
  VEM_UC references[4][4];
  VEM_UC reserved_code_page[4];
  u8 blank[4];
  u32 blank_length;
  VEM_UC source_of_TCP00;
  VEM_UC segid[5];
  u32 flags;
  u32 first_input_shortcut;  // offset of a ShortcutRecord
  u32 first_output_shortcut;
  u8 input_shortcuts;
  u8 output_shortcuts;

  TableSlot& slot(u32 kind) { return (kind & kOutputSide ? output : input)[variant_of(kind)]; }
  std::u16string_view name() const { return {code_page, 4}; }
};

// Input tables that give the output bytes of one pair of pages directly. In the long-code area.
struct ShortcutRecord {
  VEM_UC incode[4];
  VEM_UC outcode[4];
  u16 t1;
  u32 characters;
  u16 tables_copied;
  u16 unused[3];
  u32 next_of_input;  // offsets
  u32 next_of_output;
};

// The header, and through it the whole image. Atomic fields may be used without the lock; so may
// the catalogue, the number map, and whatever a loaded table leads to.
struct CacheImage {
  static constexpr u32 kFirstRow = 7156;
  static constexpr u32 kMaxRangeRules = 16;  // an input entry has four bits to name one

  u32 mark;
  u32 layout_version;
  VEM_UC eye_catcher[12];
  VEM_UC createdate[16];
  VEM_UC lastreorgdate[16];
  std::atomic<u32> reorg_version;  // raised by every invalidation
  std::atomic<u8> reorg_done;      // 0: invalidated, to be replaced at the next need
  VEM_UC reorg_reason[36];
  u32 noof_reorgs;
  u32 dd_reorg_version;
  u8 dd_reorg_done;
  u32 noof_dd_reorgs;
  u8 was_overflow;

  u32 length;
  u32 cache07_size;  // of the long-code area
  u32 first_t1;
  u32 end_t1;    // grows upward
  u32 first_t2;  // grows downward
  u32 end_t2;    // also the lower end of the long-code area
  u32 first_t7;  // grows downward
  u32 end_t7;
  u32 frag_t3;          // the unused half of the last block that was cut for T3s
  u32 free_t3;          // a T3 that a compact rule gave back
  u16 noof_char_codes;  // catalogue rows
  u16 noof_t1;
  u16 noof_t2;
  u16 noof_t3;

  u32 attaches;
  u32 lookups;
  u64 bytes_in;
  u64 bytes_out;
  std::atomic<u32> fill_space;
  std::atomic<u32> fill_bytes;
  std::atomic<u32> trunc_bytes;
  u32 max_vem_code;
  u32 max_enhanced_uchar;
  u32 unused_tcp00_entries;
  u32 records_read[kCatalogueTableCount];
  u32 unused;

  std::atomic<u8> mbc_in_sbcs;
  std::atomic<u32> mbc_copy;
  u32 intu;
  u32 next_intu;
  std::atomic<u32> verbose;            // trace level
  std::atomic<u32> err_trace;          // on-error level
  std::atomic<u32> trace_languages;    // option 9
  std::atomic<u32> trace_conversions;  // option 10

  VEM_UC def_country[3];
  VEM_UC def_language;
  u32 system_languages_state;  // ListState
  u32 system_languages_offset;
  u16 system_languages_length;
  u32 instance_languages_state;  // ListState
  u32 instance_languages_offset;
  u16 instance_languages_length;
  u16 TCPDB_count;
  u16 db_cp_count;
  VEM_UC db_code_pages[50][4];

  u32 tcp01_offset;    // the number map: three bytes a number, most significant first
  u16 tcp01_mappings;  // its highest number
  u32 lc_list_offset;
  u16 lc_list_size;  // bytes
  u32 legacy_callers_offset;
  u16 legacy_callers_length;  // units

  std::atomic<u16> noof_iso2022_pairs;
  ShiftPair shift_pairs[10];
  u64 addresses[5];
  u32 utf8gui_allow;
  u32 rtlinltr_allow;
  u32 bidi_ctrl_filter;
  u32 protection;

  LanguageMapEntry langMBCPMap[96];  // by language key - 32
  u32 mb_cp_state;                   // ListState
  u16 mb_cp_count;
  VEM_UC mb_code_pages[15][4];

  u32 loaded_f1_count;
  LoadedFilter filters[70];
  u16 ruleInfo_count;
  RangeRule range_rules[30];

  template <typename T = u8>
  T* at(u32 offset) {
    return reinterpret_cast<T*>(reinterpret_cast<u8*>(this) + offset);
  }
  template <typename T = u8>
  const T* at(u32 offset) const {
    return reinterpret_cast<const T*>(reinterpret_cast<const u8*>(this) + offset);
  }

  T1Entry* t1(u32 number) { return at<T1Entry>(number * kT1Size); }
  T2Entry* t2(u32 offset) { return at<T2Entry>(offset); }
  T3Entry* t3(u32 number) { return at<T3Entry>(number * kT3Size); }
  const T1Entry* t1(u32 number) const { return at<T1Entry>(number * kT1Size); }
  const T2Entry* t2(u32 offset) const { return at<T2Entry>(offset); }
  const T3Entry* t3(u32 number) const { return at<T3Entry>(number * kT3Size); }

  // Sorted by code page.
  std::span<CatalogueRow> rows() { return {at<CatalogueRow>(kFirstRow), noof_char_codes}; }
  std::span<const CatalogueRow> rows() const {
    return {at<CatalogueRow>(kFirstRow), noof_char_codes};
  }

  // The row of a code page of four units, or null.
  const CatalogueRow* find_row(const VEM_UC* code_page) const {
    const std::u16string_view name(code_page, 4);
    const auto all = rows();
    const auto row = std::ranges::lower_bound(all, name, {}, &CatalogueRow::name);
    return row != all.end() && row->name() == name ? &*row : nullptr;
  }
  CatalogueRow* find_row(const VEM_UC* code_page) {
    return const_cast<CatalogueRow*>(static_cast<const CacheImage*>(this)->find_row(code_page));
  }

  // The character that an internal number stands for; 0 when none, and for the number of U+0000.
  u32 character_of_number(u32 number) const {
    if (number > tcp01_mappings) return 0;
    const u8* const value = at(tcp01_offset + 3 * number);
    return value[0] << 16 | value[1] << 8 | value[2];
  }

  // Whether table numbers that were looked up at this reorg_version belong to this image. An
  // invalidated image already carries the version of its successor.
  bool serves(u32 timestamp) const { return reorg_version == timestamp && reorg_done != 0; }
};

static_assert(sizeof(CatalogueRow) == 224 && offsetof(CatalogueRow, flags) == 208);
static_assert(sizeof(ShortcutRecord) == 40 && sizeof(RangeRule) == 152);
static_assert(offsetof(CacheImage, bytes_in) == 256 && offsetof(CacheImage, def_country) == 384);
static_assert(offsetof(CacheImage, shift_pairs) == 844 && offsetof(CacheImage, filters) == 1472);
static_assert(offsetof(CacheImage, range_rules) + sizeof(CacheImage::range_rules) ==
              CacheImage::kFirstRow);
