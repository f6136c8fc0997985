// table_storage.h
// Memory of internal tables: a first block for a few lines, a block of twice its size, then pages
// of at least 8192 bytes behind a directory. Lines never move, and new memory is not cleared. All
// of it comes from tagged storage; shortage is a runtime error, which may find the table emptied.
#pragma once

#include "tables/table_records.h"

// Makes *table an empty table; expected_lines may be 0. Returns the lines of its first block. A
// line_width of 0 is a runtime error.
u32 ox_tInitFlat(TABH* table, u32 line_width, u32 expected_lines);

// The parts that a header gets when they are first needed. They belong to the table.
TableBody* ox_tabhStoreInit(TABH* table);
TableExtension* ox_tabhExt1Init(TABH* table);
TableExtension2* ox_tabhExt2Init(TABH* table);
void ox_tabhExtFree(TABH* table);

// Makes room for n lines behind the present ones. The line count is raised by whoever places them.
void tsvAppendBody(TABH* table, u32 n);

// Releases the body with all lines and the index. The header's other fields stay as they are.
void ox_tsvSharedPartFree(TABH* table);

// Bytes that the table has and uses, and those of its index alone. 0 and 0 without a table.
void ox_tStorInfo(const TABH* table, u64* allocated, u64* used);
void ox_tStorIndexInfo(const TABH* table, u64* allocated, u64* used);

namespace tables {

// Gives back the pages of a table that is being emptied for reuse. The first block stays; a table
// made without an expected line count also keeps the double block and one page.
void release_pages(TABH* table);

// The blocks of lines in the order of their slots, numbered from 0; null and 0 behind the last.
void storage_block(const TABH* table, u32 number, void** address, u64* bytes);

u32 page_shift(const TABH* table);                             // log2 of the lines of a page
u32 first_block_lines(const TABH* table, u32 expected_lines);  // as ox_tInitFlat reckons them
void set_first_block_lines(TABH* table, u32 expected_lines);   // until the first line is stored
const VEM_UC* table_name(const TABH* table);  // "IT_" and its number; good until the thread's next

[[noreturn]] void raise_missing_line(u32 line);

// A table or index kind that the function does not handle.
[[noreturn]] void raise_illegal_kind(const VEM_UC* function, u32 kind);

}  // namespace tables

// The address of a slot that has memory.
inline u8* tsvLineAddr(const TABH* table, u32 slot) {
  const u64 width = table->line_width;
  PageDirectory* directory = table->body->directory;
  if (directory != nullptr && slot >= directory->first_paged_slot) [[likely]] {
    const u32 rest = slot - directory->first_paged_slot;
    const u32 page = directory->has_double_block + (rest >> directory->page_shift);
    return directory->pages()[page] + (rest & u32{directory->page_mask}) * width;
  }
  const u32 first = table->first_block_lines;
  if (slot < first) return table->body->first_block + slot * width;
  if (directory == nullptr) tables::raise_missing_line(slot + 1);
  return directory->pages()[0] + (slot - first) * width;
}
