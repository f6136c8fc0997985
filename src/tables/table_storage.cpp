#include "tables/table_storage.h"

#include <algorithm>
#include <charconv>

#include "tables/attempt.h"
#include "tables/btree_index.h"
#include "tables/hash_index.h"
#include "tables/linear_index.h"
#include "tables/raise.h"
#include "tables/table_operations.h"
#include "tables/tagged_storage.h"

namespace {

constexpr u32 kMaxLines = 0x7FFFFFFF;
constexpr u32 kPageBytes = 8192;          // a page has at least these, a first block fewer
constexpr u32 kCapacityToDouble = 16384;  // from this capacity on the directory grows evenly

// A record that a header gets when it is first needed.
template <class Record>
Record* make_record(const VEM_UC* function) {
  void* memory = allocate_tagged(sizeof(Record), 0);
  if (memory == nullptr) {
    OX_RAISE_AS(function, u"SYSTEM_NO_ROLL", sizeof(Record));
  }
  return static_cast<Record*>(memory);
}

u32 shift_for_width(u32 width) {
  if (width >= kPageBytes) return 0;
  u32 shift = 1;
  while (width << shift < kPageBytes) ++shift;
  return shift;
}

u64 directory_bytes(u32 slots) { return sizeof(PageDirectory) + u64{slots} * sizeof(u8*); }

// The report of the error needs memory too.
void make_room_for_error(TABH* table) {
  if (!tables::keeping_lines) ox_tclear(table);
}

[[noreturn]] void raise_no_memory(TABH* table, const VEM_UC* function, const VEM_UC* error_id,
                                  u64 bytes) {
  make_room_for_error(table);
  OX_RAISE_AS(function, error_id, tables::table_name(table), bytes, kSessionMemory);
}

void allocate_first_block(TABH* table) {
  TableBody* body = ox_tabhStoreInit(table);
  const u32 lines = table->first_block_lines;
  const u64 bytes = u64{lines} * table->line_width;
  body->first_block = static_cast<u8*>(allocate_tagged(bytes, kRstgUnfilled));
  if (body->first_block == nullptr) {
    raise_no_memory(table, u"tsvAllocOccursArea", u"TSV_TNEW_OCCURS_NO_ROLL_MEMORY", bytes);
  }
  body->capacity = body->allocated_lines = lines;
}

// Makes or widens the directory, so that the table can address the lines needed.
void grow_directory(TABH* table, u32 lines_needed) {
  TableBody* body = table->body;
  const PageDirectory* old = body->directory;
  const u32 shift = tables::page_shift(table);

  PageDirectory grown;
  u32 capacity = body->capacity;
  u32 new_pages = 0;
  if (old != nullptr) {
    grown = *old;
    new_pages =
        capacity < kCapacityToDouble ? ((capacity - 1) >> shift) + 1 : kCapacityToDouble >> shift;
  } else {
    const u32 double_block = 2 * table->first_block_lines;
    const bool has_double_block = u64{double_block} * table->line_width < kPageBytes;
    grown = {.slots = has_double_block,
             .used = 0,
             .has_double_block = has_double_block,
             .page_shift = static_cast<u16>(shift),
             .page_mask = static_cast<u16>((1 << shift) - 1),
             .first_paged_slot = static_cast<u16>(table->first_block_lines +
                                                  (has_double_block ? double_block : 0))};
    if (has_double_block) capacity += double_block;
  }
  capacity += new_pages << shift;
  if (capacity < lines_needed) {
    const u32 missing_pages = ((lines_needed - capacity - 1) >> shift) + 1;
    new_pages += missing_pages;
    capacity += missing_pages << shift;
  }
  grown.slots += new_pages;

  const u64 bytes = directory_bytes(grown.slots);
  void* memory = allocate_tagged(bytes, 0, body->directory);
  if (memory == nullptr) {
    raise_no_memory(table, u"tsvPageAdminResize", u"TSV_TNEW_BLOCKS_NO_ROLL_MEMORY", bytes);
  }
  body->directory = static_cast<PageDirectory*>(memory);
  *body->directory = grown;
  body->capacity = capacity;
}

// Puts a block of so many lines into the next free slot of the directory.
bool add_block(TABH* table, u32 lines) {
  void* block = allocate_tagged(u64{lines} * table->line_width, kRstgUnfilled);
  if (block == nullptr) return false;
  PageDirectory* directory = table->body->directory;
  directory->pages()[directory->used++] = static_cast<u8*>(block);
  table->body->allocated_lines += lines;
  return true;
}

// line_count, allocated: the lines that there were, and that had memory, before the attempt.
[[noreturn]] void raise_missing_pages(const TABH* table, u32 line_count, u32 allocated, u32 pages,
                                      u32 lines) {
  OX_RAISE_AS(u"tsvAllocPages", u"TSV_TNEW_PAGE_ALLOC_FAILED", tables::table_name(table),
              table->line_width, line_count, allocated, lines, pages, kSessionMemory);
}

// Gives memory to slots of the directory, until the lines needed have it.
void allocate_pages(TABH* table, u32 lines_needed) {
  const TableBody* body = table->body;
  const u32 line_count = table->line_count;

  const u32 double_block = 2 * table->first_block_lines;
  if (body->directory->used == 0 && body->directory->has_double_block &&
      !add_block(table, double_block)) {
    raise_missing_pages(table, line_count, body->allocated_lines, 1, double_block);
  }
  const u32 allocated = body->allocated_lines;
  if (allocated >= lines_needed) return;

  const u32 shift = body->directory->page_shift;
  const u32 pages = ((lines_needed - allocated - 1) >> shift) + 1;
  for (u32 i = 0; i < pages; ++i) {
    if (add_block(table, 1 << shift)) continue;
    make_room_for_error(table);
    raise_missing_pages(table, line_count, allocated, pages, pages << shift);
  }
}

void free_index(TABH* table) {
  TableBody* body = table->body;
  if (table->kind == kHashedTable) {
    if (body->index.hash != nullptr) ox_hsFreeForTable(table);
    return;
  }
  switch (table->index_kind) {
    case kNoIndex:
      return;
    case kLinearIndex:
      return ox_LinearFree(body->index.linear);
    case kBtreeIndex:
      return ox_BtreeFree(body->index.btree);
    default:
      tables::raise_illegal_kind(u"ox_tsvSharedPartFree", table->index_kind);
  }
}

}  // namespace

u32 ox_tInitFlat(TABH* table, u32 line_width, u32 expected_lines) {
  *table = {};
  if (line_width == 0) {
    OX_RAISE(u"TSV_TNEW_ENTRY_ZERO_LENGTH");
  }
  table->kind = kStandardTable;
  table->no_expected_lines = expected_lines == 0;
  table->line_width = table->record_width = line_width;
  tables::set_first_block_lines(table, expected_lines);
  return table->first_block_lines;
}

TableBody* ox_tabhStoreInit(TABH* table) {
  if (table->body == nullptr) {
    table->body = make_record<TableBody>(u"ox_tabhStoreInit");
    table->body->reference_count = 1;
  }
  return table->body;
}

TableExtension* ox_tabhExt1Init(TABH* table) {
  if (table->extension == nullptr) {
    table->extension = make_record<TableExtension>(u"ox_tabhExt1Init");
  }
  return table->extension;
}

TableExtension2* ox_tabhExt2Init(TABH* table) {
  TableExtension* first = ox_tabhExt1Init(table);
  if (first->second == nullptr) {
    first->second = make_record<TableExtension2>(u"ox_tabhExt2Init");
    first->second->table = table;
  }
  return first->second;
}

void ox_tabhExtFree(TABH* table) {
  if (table->extension == nullptr) return;
  if (table->extension->second != nullptr) rstg_free_tagged(table->extension->second);
  rstg_free_tagged(table->extension);
  table->extension = nullptr;
}

void tsvAppendBody(TABH* table, u32 n) {
  if (u64{table->line_count} + n > kMaxLines) {
    OX_RAISE(u"ITAB_TOO_MANY_LINES", table->line_count, n, kMaxLines, kSessionMemory);
  }
  const u32 lines = table->line_count + n;
  if (table->body == nullptr || table->body->capacity == 0) allocate_first_block(table);
  if (lines > table->body->capacity) grow_directory(table, lines);
  if (lines > table->body->allocated_lines) allocate_pages(table, lines);
}

void ox_tsvSharedPartFree(TABH* table) {
  TableBody* body = table->body;
  if (body == nullptr) return;
  free_index(table);
  if (body->first_block != nullptr) rstg_free_tagged(body->first_block);
  if (PageDirectory* directory = body->directory) {
    std::for_each_n(directory->pages(), directory->used, [](u8* page) { rstg_free_tagged(page); });
    rstg_free_tagged(directory);
  }
  rstg_free_tagged(body);
  table->body = nullptr;
}

void ox_tStorInfo(const TABH* table, u64* allocated, u64* used) {
  ox_tStorIndexInfo(table, allocated, used);
  if (table == nullptr) return;
  u64 records = sizeof(TABH);
  if (const TableExtension* extension = table->extension) {
    records += sizeof(TableExtension);
    if (extension->second != nullptr) records += sizeof(TableExtension2);
  }
  if (const TableBody* body = table->body) {
    records += sizeof(TableBody);
    if (body->directory != nullptr) records += directory_bytes(body->directory->slots);
    *allocated += u64{table->line_width} * body->allocated_lines;
  }
  *allocated += records;
  *used += records + u64{table->line_width} * table->line_count;
}

void ox_tStorIndexInfo(const TABH* table, u64* allocated, u64* used) {
  *allocated = *used = 0;
  if (table == nullptr || table->body == nullptr) return;
  if (table->kind == kHashedTable) {
    ox_hsStorInfo(table, allocated, used);
  } else if (table->index_kind == kLinearIndex) {
    ox_LinearStorInfo(table->body->index.linear, allocated, used);
  } else if (table->index_kind == kBtreeIndex) {
    ox_BtreeStorInfo(table->body->index.btree, allocated, used);
  }
}

namespace tables {

void release_pages(TABH* table) {
  TableBody* body = table->body;
  if (body == nullptr || body->directory == nullptr) return;
  PageDirectory* directory = body->directory;
  const bool keeps_some = table->no_expected_lines && directory->has_double_block;
  const u32 kept = keeps_some ? 2 : 0;
  while (directory->used > kept) {
    rstg_free_tagged(directory->pages()[--directory->used]);
    body->allocated_lines -= 1 << directory->page_shift;
  }
  if (keeps_some) return;
  rstg_free_tagged(directory);
  body->directory = nullptr;
  body->capacity = body->allocated_lines = table->first_block_lines;
}

void storage_block(const TABH* table, u32 number, void** address, u64* bytes) {
  *address = nullptr;
  *bytes = 0;
  const TableBody* body = table->body;
  if (body == nullptr || body->first_block == nullptr) return;
  u32 lines = table->first_block_lines;
  if (number == 0) {
    *address = body->first_block;
  } else {
    PageDirectory* directory = body->directory;
    if (directory == nullptr || number > directory->used) return;
    *address = directory->pages()[number - 1];
    const bool is_double = number == 1 && directory->has_double_block;
    lines = is_double ? 2 * lines : 1 << directory->page_shift;
  }
  *bytes = u64{lines} * table->line_width;
}

u32 page_shift(const TABH* table) {
  const TableBody* body = table->body;
  if (body != nullptr && body->directory != nullptr) return body->directory->page_shift;
  return shift_for_width(table->line_width);
}

u32 first_block_lines(const TABH* table, u32 expected_lines) {
  const u32 width = table->line_width;
  if (width > kPageBytes) return 1;
  const u32 lines = expected_lines != 0 ? expected_lines : std::max(100 / width, 16u);
  return u64{lines} * width < kPageBytes ? lines : 1 << page_shift(table);
}

void set_first_block_lines(TABH* table, u32 expected_lines) {
  if (table->body != nullptr && table->body->capacity != 0) return;
  table->first_block_lines = static_cast<u16>(first_block_lines(table, expected_lines));
}

const VEM_UC* table_name(const TABH* table) {
  static thread_local VEM_UC name[16];
  char text[16] = "IT_";  // without the formatter, which a lack of memory may keep from loading
  std::to_chars(text + 3, std::end(text), table->number);
  std::ranges::copy(text, name);
  return name;
}

void raise_missing_line(u32 line) { OX_RAISE_AS(u"tsvLineAddr", u"TABLE_LINE_NOT_EXISTING", line); }

void raise_illegal_kind(const VEM_UC* function, u32 kind) {
  OX_RAISE_AS(function, u"RUNT_ILLEGAL_SWITCH", kind);
}

}  // namespace tables
