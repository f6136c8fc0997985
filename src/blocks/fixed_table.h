// fixed_table.h
// A named array of equal entries in a block of the caller's memory. Each entry is on the chain of
// free ones or on the chain of used ones.
#pragma once

#include "blocks/block_tables.h"

// The start of the block.
struct FixedTable {
  VEM_UC name[kBlockNameLength];  // padded with blanks
  u32 entry_count;
  u32 stride;  // from one entry to the next
  u32 first_used;
  u32 first_free;
  u32 reserved;
  u32 first_data;  // where the data of entry 0 begins
};

// Before the data of each entry.
struct FixedTableEntry {
  u32 previous;  // of a used entry
  u32 next;
};

// The bytes that a table of n entries needs.
u64 FtCalcSize(i32 ignored, i32 n, u32 entry_size);

// Lays out a table with all entries free, in ascending order. The memory is the caller's, aligned
// to 4 bytes and cleared. *table is set whenever n is valid.
// BT_OK, BT_BAD_ARGUMENT (n below 1 or offsets beyond 32 bits) or BT_ALREADY_THERE.
i32 FtInit(void* block, const VEM_UC* name, i32 ignored, i32 n, u32 entry_size, FixedTable** table);

// Takes the name away, so that the block can be laid out anew; BT_OK.
i32 FtClearName(FixedTable* table);

// Moves the first free entry to the head of the used chain; its index, or -1 when all are in use.
i32 take_entry(FixedTable* table);
// Moves a used entry to the head of the free chain: it is the next one taken.
void give_back_entry(FixedTable* table, i32 index);
