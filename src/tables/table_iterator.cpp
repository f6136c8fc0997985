#include "tables/table_iterator.h"

#include "tables/btree_index.h"
#include "tables/hash_order.h"
#include "tables/linear_index.h"
#include "tables/table_change_log.h"
#include "tables/table_storage.h"

namespace {

constexpr u16 kMagic = 12345;
constexpr u32 kNone = kNoSlot;  // also in place of a line number

u32 next_slot(TableIterator* iterator, const TABH* table) {
  const u32 line = iterator->logical;
  if (table->index_kind == kHashOrder) return ox_hsNext(table, iterator->physical);
  if (line >= table->line_count) return kNone;
  switch (table->index_kind) {
    case kLinearIndex:
      return table->body->index.linear->entries[line];
    case kBtreeIndex:
      return ox_BtreeNext(&iterator->leaf, &iterator->leaf_index);
    default:
      return line;
  }
}

u32 previous_slot(TableIterator* iterator, const TABH* table) {
  const u32 line = iterator->logical;
  if (table->index_kind == kHashOrder) return ox_hsPrev(table, iterator->physical);
  if (line < 2) return kNone;
  switch (table->index_kind) {
    case kLinearIndex:
      return table->body->index.linear->entries[line - 2];
    case kBtreeIndex:
      return ox_BtreePrev(&iterator->leaf, &iterator->leaf_index);
    default:
      return line - 2;
  }
}

void* step(TableIterator* iterator, const TABH* table,
           u32 (*neighbour)(TableIterator*, const TABH*), i32 direction) {
  if (iterator->logical == kNone) return nullptr;  // never started
  ++iterator->steps;
  const u32 slot = neighbour(iterator, table);
  if (slot == kNone) return iterator->address = nullptr;
  iterator->logical += direction;
  iterator->physical = slot;
  return iterator->address = tsvLineAddr(table, slot);
}

void* log_line(const TableIterator* iterator, const TABH* table) {
  if (iterator->address != nullptr) {
    tables::log_change(table, kLineChanged, iterator->logical, iterator->physical + 1);
  }
  return iterator->address;
}

}  // namespace

void IterReset(TableIterator* iterator) {
  *iterator = {.address = nullptr,
               .leaf = nullptr,
               .leaf_index = kNone,
               .logical = kNone,
               .physical = kNone,
               .line_count = kNone,
               .steps = 0,
               .for_update = 0,
               .magic = kMagic};
}

void* IterCompInit(TableIterator* iterator, const TABH* table, u32 p) {
  switch (table->index_kind) {
    case kLinearIndex:
      iterator->physical = table->body->index.linear->entries[p - 1];
      break;
    case kBtreeIndex:
      iterator->physical =
          ox_BtreeLookup(table->body->index.btree, p, &iterator->leaf, &iterator->leaf_index);
      break;
    case kHashOrder:
      iterator->physical = ox_hsPhysOfPos(table, p - 1);
      break;
    default:
      iterator->physical = p - 1;
  }
  iterator->logical = p;
  iterator->line_count = table->line_count;
  iterator->steps = 1;
  return iterator->address = tsvLineAddr(table, iterator->physical);
}

void* ox_tIterInit_R(TableIterator* iterator, const TABH* table, u32 p) {
  IterReset(iterator);
  tables::begin_use(table);
  return has_line(table, p) ? IterCompInit(iterator, table, p) : nullptr;
}

void* ox_tIterInitUpd_R(TableIterator* iterator, TABH* table, u32 p) {
  ox_tIterInit_R(iterator, table, p);
  iterator->for_update = 1;
  return log_line(iterator, table);
}

void* ox_tIterNext_R(TableIterator* iterator, const TABH* table) {
  return step(iterator, table, next_slot, 1);
}

void* ox_tIterNextUpd_R(TableIterator* iterator, TABH* table) {
  ox_tIterNext_R(iterator, table);
  return log_line(iterator, table);
}

void* ox_tIterPrev_R(TableIterator* iterator, const TABH* table) {
  return step(iterator, table, previous_slot, -1);
}

void* ox_tIterPrevUpd_R(TableIterator* iterator, TABH* table) {
  ox_tIterPrev_R(iterator, table);
  return log_line(iterator, table);
}

void* ox_tgetIter(const TABH* table, u32 p) {
  TableIterator iterator;
  return ox_tIterInit_R(&iterator, table, p);
}
