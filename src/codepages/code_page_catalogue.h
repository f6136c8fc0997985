// code_page_catalogue.h
// What the library knows about code pages, as constant data: the catalogue with a record for each
// page, the library's own character numbers, and the segments from which a page's tables are built.
//
// A page's record names its top segment. A page that is only named has a blank there; a page whose
// content is not known names a segment that the directory lacks, so that a page file can supply it.
#pragma once

#include <span>
#include <string_view>

#include "codepages/table_entries.h"
#include "platform/types.h"

// ---- The catalogue -----------------------------------------------------------------------------

// A record is text of fixed width without terminators; numbers are decimal digits.
template <typename Char>
struct CatalogueFields {
  Char codepage[4];
  Char vendor[3];
  Char family[2];    // 01 EBCDIC, 04 ASCII with 8 bits, 05 with 7 bits, 06 Unicode, 00 and 03 other
  Char unitkind[2];  // 02 UCS-2, 06 UTF-16, 05 units of 32 bits, 00 none, else bytes
  Char field4[2];
  Char vendorcp[5];
  Char descr[50];
  Char field7[5];
  Char relcp1[4];
  Char relcp2[4];
  Char major[2];  // the NLS kind
  Char minor[2];
  Char source_of_code_page;  // '4' with a top segment, '1' without
  Char cpref[4][4];
  Char xflag;  // 'X': the page may get direct tables
  Char flags[4];
  Char ambiguous;
  Char segid[5];
};
using CatalogueRecord = CatalogueFields<char>;
using WideCatalogueRecord = CatalogueFields<VEM_UC>;

constexpr int kCatalogueFieldCount = 24;
constexpr int kCatalogueRecordLength = 113;
static_assert(sizeof(CatalogueRecord) == kCatalogueRecordLength);

// All records, in ascending order of the code page.
std::span<const CatalogueRecord> catalogue_records();

// Each byte of the record becomes a unit.
void rscpf5wr__widen_record(WideCatalogueRecord* target, const CatalogueRecord* record);

// The record of a page (four units); null unless the directory has its top segment. The wide one
// belongs to the calling thread and lasts until its next call, like all wide results below.
const CatalogueRecord* rscpf5cr__codepage_record(const VEM_UC* code_page);
const WideCatalogueRecord* rscpf5cw__codepage_row(const VEM_UC* code_page);

// A walk over the pages (four units each), with one cursor for each thread. "first" does not step
// on: the next call answers the first page again. Null at the end.
const VEM_UC* rscpf5cf__codepage_first();
const VEM_UC* rscpf5cn__codepage_next();

// ---- The library's own character numbers -------------------------------------------------------

// They stand in page files and in the pages 2010, 4000, 4010 and 4011, so none may ever change.
struct NumberedCharacter {
  u16 number;  // 0 ends the list
  u32 value;
};
constexpr u16 TCP01_last_vemcode_max = 65278;  // the highest number that is reserved

// The start of the list, which ascends by number.
const NumberedCharacter* numbered_characters();

// Fills the row with blanks. False at the end of the list; else the row gets the number (five
// digits from unit 0) and the value (six hexadecimal digits from unit 35), and the cursor steps on.
constexpr int kCharacterRowLength = 41;
bool rscpf5tn__tcp01_next(VEM_UC* row, const NumberedCharacter** cursor);

// ---- Segments ----------------------------------------------------------------------------------

constexpr int kSegmentNameLength = 5;

// Characters with consecutive codes: the last byte of the code grows by one for each.
struct MappingRun {
  std::string_view first_code;
  std::u32string_view characters;
};

// Bytes beyond the length are 0 up to the fourth.
struct MappingPoint {
  u32 character;
  u8 length;
  u8 code[kLongestCode];
};

// Hands out the points of a mapping. Where a character has several codes or a code several
// characters, the preferred point comes first.
class MappingCursor {
 public:
  explicit MappingCursor(std::span<const MappingRun> runs) : runs_(runs) {}
  bool next(MappingPoint* point);  // false at the end

 private:
  std::span<const MappingRun> runs_;
  std::size_t position_ = 0;  // within the first of the runs
};

// A whole repertoire, described by a rule number and two texts of at most 20 characters.
struct SegmentRule {
  u8 kind;
  std::string_view attr1;
  std::string_view attr2;
};

struct BuildEntry {
  std::string_view name;  // of a segment, without trailing blanks
  u8 order;               // entries apply in ascending order
  bool control_codes;     // an inner list's entries don't inherit this
  bool replaces_output;   // else the first entry for a character stays
  bool replaces_input;
};

enum class SegmentKind : u8 { kIllegal = 0, kMapping = 1, kRule = 2, kBuildList = 3 };

// Of the three bodies only the one of the segment's kind is filled.
struct Segment {
  std::string_view name;  // without trailing blanks
  SegmentKind kind;
  std::span<const MappingRun> mapping;
  SegmentRule rule;
  std::span<const BuildEntry> build_list;
};

// The segment of that name, which may be padded with blanks; null when there is none.
const Segment* rscpf5gs__get_segment(std::string_view name);

// For a name of five units: a row of blanks with the name and, behind it, the kind as M, R or S.
constexpr int kSegmentRowLength = 72;
const VEM_UC* rscpf5sr__segment_row(const VEM_UC* name);

// A walk over the names of the segments (five units each), like that over the pages.
const VEM_UC* rscpf5sf__segment_first();
const VEM_UC* rscpf5sn__segment_next();

// The word that closes the segment data.
constexpr u32 rscpf5tv__table_word() { return 255; }
