#include "codepages/translation_tables.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "codepages/code_page_catalogue.h"
#include "platform/lock.h"

namespace {

constexpr std::size_t kPageLength = 4;
constexpr std::size_t kMostTables = 71;

constexpr std::u16string_view kNamePattern = u"t_...._to_.... ZOP 20040916 000000 ";
constexpr std::size_t kFromInName = 2;
constexpr std::size_t kToInName = 10;
static_assert(kNamePattern.size() < std::size(TranslationTable{}.name));

platform::Lock tables_lock;
TranslationTable tables[kMostTables] GUARDED_BY(tables_lock);
std::size_t table_count GUARDED_BY(tables_lock);

// By byte; 0 for the byte 0 and for those that stand for nothing.
using Characters = std::array<u32, 256>;

void collect(std::string_view segment_name, Characters* characters) {
  const Segment* segment = rscpf5gs__get_segment(segment_name);
  for (const BuildEntry& entry : segment->build_list) collect(entry.name, characters);
  MappingCursor cursor(segment->mapping);
  for (MappingPoint point; cursor.next(&point);) (*characters)[point.code[0]] = point.character;
}

bool read_page(const VEM_UC* page, Characters* characters) {
  const CatalogueRecord* record = rscpf5cr__codepage_record(page);
  if (record != nullptr) collect({record->segid, kSegmentNameLength}, characters);
  return record != nullptr;
}

bool fill(TranslationTable* table, const VEM_UC* from, const VEM_UC* to) {
  Characters source{};
  Characters target{};
  if (!read_page(from, &source) || !read_page(to, &target)) return false;
  for (int byte = 0; byte < 256; byte++) {
    const auto place = std::ranges::find(target, source[byte]) - target.begin();
    table->bytes[byte] = static_cast<u8>(place == 0 || place == 256 ? byte : place);
  }
  // Callers rely on: this table leaves the tab and the line feed at their ASCII bytes.
  if (std::u16string_view(table->name).starts_with(u"t_1100_to_0120")) {
    table->bytes['\t'] = '\t';
    table->bytes['\n'] = '\n';
  }
  return true;
}

}  // namespace

const TranslationTable* translation_table(const VEM_UC* from, const VEM_UC* to) {
  TranslationTable wanted{};
  kNamePattern.copy(wanted.name, kNamePattern.size());
  std::copy_n(from, kPageLength, wanted.name + kFromInName);
  std::copy_n(to, kPageLength, wanted.name + kToInName);

  const platform::LockGuard guard(tables_lock);
  for (const TranslationTable& table : std::span(tables, table_count)) {
    if (std::ranges::equal(table.name, wanted.name)) return &table;
  }
  if (table_count == kMostTables || !fill(&wanted, from, to)) return nullptr;
  tables[table_count] = wanted;
  return &tables[table_count++];
}
