#include "codepages/code_page_catalogue.h"

#include <algorithm>
#include <cstring>

#include "codepages/data/imported_segments.h"
#include "codepages/data/own_segments.h"
#include "text/ascii_and_ebcdic.h"

namespace {

constexpr int kPageLength = sizeof CatalogueRecord::codepage;

// The directory is these lists, end to end.
constexpr std::span<const Segment> (*kDirectory[])() = {top_segments,
                                                        rule_segments,
                                                        number_segments,
                                                        control_segments,
                                                        single_byte_segments,
                                                        japanese_segments,
                                                        korean_segments,
                                                        traditional_chinese_segments,
                                                        simplified_chinese_segments};

const Segment* segment_at(std::size_t index) {
  for (const auto list : kDirectory) {
    if (index < list().size()) return &list()[index];
    index -= list().size();
  }
  return nullptr;
}

void widen(VEM_UC* field, int width, std::string_view text) {
  std::fill_n(field, width, u' ');
  rscpb7_bytes_to_u16(field, text.data(), static_cast<i32>(text.size()));
}

void write_digits(VEM_UC* field, int width, u32 value, u32 base) {
  for (int i = width - 1; i >= 0; i--, value /= base) field[i] = u"0123456789ABCDEF"[value % base];
}

const VEM_UC* page_name_at(std::size_t index) {
  thread_local VEM_UC name[kPageLength];
  if (index >= catalogue_records().size()) return nullptr;
  widen(name, kPageLength, {catalogue_records()[index].codepage, kPageLength});
  return name;
}

const VEM_UC* segment_name_at(std::size_t index) {
  thread_local VEM_UC name[kSegmentNameLength];
  const Segment* segment = segment_at(index);
  if (segment == nullptr) return nullptr;
  widen(name, kSegmentNameLength, segment->name);
  return name;
}

thread_local std::size_t page_cursor;
thread_local std::size_t segment_cursor;

}  // namespace

void rscpf5wr__widen_record(WideCatalogueRecord* target, const CatalogueRecord* record) {
  VEM_UC units[kCatalogueRecordLength];
  rscpb7_bytes_to_u16(units, record, kCatalogueRecordLength);
  std::memcpy(target, units, sizeof *target);
}

const CatalogueRecord* rscpf5cr__codepage_record(const VEM_UC* code_page) {
  for (const CatalogueRecord& record : catalogue_records()) {
    if (!std::equal(code_page, code_page + kPageLength, record.codepage)) continue;
    return rscpf5gs__get_segment({record.segid, kSegmentNameLength}) != nullptr ? &record : nullptr;
  }
  return nullptr;
}

const WideCatalogueRecord* rscpf5cw__codepage_row(const VEM_UC* code_page) {
  thread_local WideCatalogueRecord row;
  const CatalogueRecord* record = rscpf5cr__codepage_record(code_page);
  if (record == nullptr) return nullptr;
  rscpf5wr__widen_record(&row, record);
  return &row;
}

const VEM_UC* rscpf5cf__codepage_first() { return page_name_at(page_cursor = 0); }
const VEM_UC* rscpf5cn__codepage_next() { return page_name_at(page_cursor++); }

bool rscpf5tn__tcp01_next(VEM_UC* row, const NumberedCharacter** cursor) {
  std::fill_n(row, kCharacterRowLength, u' ');
  const auto [number, value] = **cursor;
  if (number == 0) return false;
  write_digits(row, 5, number, 10);
  write_digits(row + kCharacterRowLength - 6, 6, value, 16);
  ++*cursor;
  return true;
}

bool MappingCursor::next(MappingPoint* point) {
  while (!runs_.empty() && position_ == runs_.front().characters.size()) {
    runs_ = runs_.subspan(1);
    position_ = 0;
  }
  if (runs_.empty()) return false;
  const auto [first_code, characters] = runs_.front();
  point->character = characters[position_];
  point->length = static_cast<u8>(first_code.size());
  std::fill_n(point->code, 4, 0);
  std::ranges::copy(first_code, point->code);
  point->code[point->length - 1] += static_cast<u8>(position_++);
  return true;
}

const Segment* rscpf5gs__get_segment(std::string_view name) {
  name = name.substr(0, name.find_last_not_of(' ') + 1);
  for (const auto list : kDirectory) {
    for (const Segment& segment : list()) {
      if (segment.name == name) return &segment;
    }
  }
  return nullptr;
}

const VEM_UC* rscpf5sr__segment_row(const VEM_UC* name) {
  thread_local VEM_UC row[kSegmentRowLength];
  char narrow[kSegmentNameLength];
  rscpb7_u16_to_bytes(narrow, name, kSegmentNameLength);
  const Segment* segment = rscpf5gs__get_segment({narrow, kSegmentNameLength});
  if (segment == nullptr) return nullptr;
  widen(row, kSegmentRowLength, segment->name);
  row[kSegmentNameLength] = u" MRS"[static_cast<int>(segment->kind)];
  return row;
}

const VEM_UC* rscpf5sf__segment_first() { return segment_name_at(segment_cursor = 0); }
const VEM_UC* rscpf5sn__segment_next() { return segment_name_at(segment_cursor++); }
