// table_index_policy.h
// Which index maps a table's logical lines to its slots. None while lines come and go at the end
// alone; a linear index for small tables; a B-tree for large ones, until the table is emptied.
#pragma once

#include "tables/table_records.h"

// The slot of logical line p, which must exist.
u32 ox_tGetPhysLineNr(const TABH* table, u32 p);

// Gives a table without index the one for its size.
void tsvCreateIndex(TABH* table);

// Places n new lines before logical line p, after tsvAppendBody made room for them, and raises the
// line count. The slots of further lines are found through the index.
void tsvInsertIndex(TABH* table, u32 p, u32 n, TablePosition* position);

namespace tables {

// Moves a table from its linear index to a B-tree.
void change_to_btree(TABH* table);

}  // namespace tables
