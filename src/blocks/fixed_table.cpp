#include "blocks/fixed_table.h"

#include <limits>

static_assert(sizeof(FixedTable) == 56 && sizeof(FixedTableEntry) == 8);

namespace {

FixedTableEntry& entry_at(FixedTable* table, u32 offset) {
  return *at_offset<FixedTableEntry>(table, offset);
}

u32 offset_of(const FixedTable* table, i32 index) {
  return static_cast<u32>(sizeof(FixedTable)) + static_cast<u32>(index) * table->stride;
}

}  // namespace

u64 FtCalcSize(i32 /*ignored*/, i32 n, u32 entry_size) {
  return sizeof(FixedTable) + count_of(n) * align8(sizeof(FixedTableEntry) + u64{entry_size});
}

i32 FtInit(void* block, const VEM_UC* name, i32 ignored, i32 n, u32 entry_size,
           FixedTable** table) {
  if (n < 1 || FtCalcSize(ignored, n, entry_size) > std::numeric_limits<u32>::max()) {
    return BT_BAD_ARGUMENT;
  }
  FixedTable* const t = *table = static_cast<FixedTable*>(block);
  if (!name_block(t->name, name)) return BT_ALREADY_THERE;
  t->entry_count = static_cast<u32>(n);
  t->stride = static_cast<u32>(align8(sizeof(FixedTableEntry) + u64{entry_size}));
  t->first_used = 0;
  t->first_free = offset_of(t, 0);
  t->first_data = offset_of(t, 0) + static_cast<u32>(sizeof(FixedTableEntry));
  for (i32 i = 0; i < n; ++i) {
    entry_at(t, offset_of(t, i)).next = i + 1 < n ? offset_of(t, i + 1) : 0;
  }
  return BT_OK;
}

i32 FtClearName(FixedTable* table) {
  memsetU16(table->name, u' ', kBlockNameLength);
  return BT_OK;
}

i32 take_entry(FixedTable* table) {
  const u32 taken = table->first_free;
  if (taken == 0) return -1;
  FixedTableEntry& entry = entry_at(table, taken);
  table->first_free = entry.next;
  entry = {.previous = 0, .next = table->first_used};
  if (entry.next != 0) entry_at(table, entry.next).previous = taken;
  table->first_used = taken;
  return static_cast<i32>((taken - sizeof(FixedTable)) / table->stride);
}

void give_back_entry(FixedTable* table, i32 index) {
  const u32 returned = offset_of(table, index);
  FixedTableEntry& entry = entry_at(table, returned);
  (entry.previous != 0 ? entry_at(table, entry.previous).next : table->first_used) = entry.next;
  if (entry.next != 0) entry_at(table, entry.next).previous = entry.previous;
  entry.next = table->first_free;
  table->first_free = returned;
}
