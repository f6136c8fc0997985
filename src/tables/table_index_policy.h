// table_index_policy.h
// Which index maps a table's logical lines to its slots. None while lines come and go at the end
// alone; a linear index for small tables; a B-tree for large ones, until the table is emptied.
#pragma once

#include "tables/btree_index.h"
#include "tables/linear_index.h"
#include "tables/table_records.h"

// The slot of logical line p, which must exist.
inline u32 ox_tGetPhysLineNr(const TABH* table, u32 p) {
  switch (table->index_kind) {
    case kNoIndex:
      // Callers rely on: a hashed table answers the number as it is.
      return table->kind == kHashedTable ? p : p - 1;
    case kLinearIndex:
      return table->body->index.linear->entries[p - 1];
    case kBtreeIndex:
      return ox_BtreeGetPhys(table->body->index.btree, p);
    default:
      return p;
  }
}

// Places n new lines before logical line p, after tsvAppendBody made room for them, and raises the
// line count. The slots of further lines are found through the index.
void tsvInsertIndex(TABH* table, u32 p, u32 n, TablePosition* position);

namespace tables {

// Gives a table the index that deleting the existing lines p to p + n - 1 needs.
void prepare_removal(TABH* table, u32 p, u32 n);

// Takes these lines out of the index and lowers the line count. Their slots are used again.
void remove_from_index(TABH* table, u32 p, u32 n);

}  // namespace tables
