// served_tables.h
// The tables that the library makes for a server, from its receive to its answer. Each array may be
// null.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// Values of ZOP_TABLE::newitab.
enum TableOrigin : u32 {
  kProgramsTable = 0,
  kMadeByReference = 1,  // the answer hands it on to the delta manager, and deletes it
  kMadeToKeep = 2,
  kMadeByValue = 3,    // the answer deletes it
  kSharedByValue = 4,  // still the delta manager's, though the server is to have its own
};

// Before the receive: none has come yet.
void zop_expect_tables(ZOP_TABLE* tables);
// After it: copies those of kSharedByValue and those that another entry holds too. False without
// memory.
bool zop_settle_tables(ZOP_TABLE* tables);
// Their memory. Only after zop_expect_tables: else an entry that has not come may hold anything.
void zop_free_empty_tables(const ZOP_TABLE* tables);

// When it has failed: leaves only the tables that the program is to free, each in one entry.
void zop_abandon_tables(ZOP_TABLE* tables);
// Before the answer's log of changes is written. Also those that it doesn't name.
void zop_hand_tables_on(ZOP_HANDLE handle, const ZOP_TABLE* tables);
// Deletes those that are the library's, and clears their entries.
void zop_delete_made_tables(ZOP_TABLE* tables);

// Puts a copy in the place of the entry's table, as kMadeByValue. 0, or 8 without memory: the entry
// then stays as it is.
u32 copy_tab(ZOP_TABLE* entry);
