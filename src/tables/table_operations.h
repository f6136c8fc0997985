// table_operations.h
// Lines of internal tables by their logical numbers, counted from 1. A number out of range is no
// error: it gives null or 0. So does a null table, which counts as empty. Positions in a hashed
// table are a runtime error. Each change of a registered table is told to the change log.
//
// A line's address stays good until the line is deleted or the table is emptied. New lines are
// zero.
#pragma once

#include "tables/table_records.h"

struct TsvKeyComponent;  // hash_index.h

// ---- Lines -----------------------------------------------------------------------------------
void* ox_tget(const TABH* table, u32 p);
void* ox_tgetLine(const TABH* table, u32 p);          // the same
void* ox_tgetForUpdate(TABH* table, u32 p);           // logs that the line changes
u32 ox_tupd(TABH* table, u32 p);                      // only logs it; p, or 0
u32 ox_tput(TABH* table, u32 p, const void* source);  // copies a record in; p, or 0
void* ox_tgetLastNoShareCheck(const TABH* table);
void* ox_tPhysLineAddr(const TABH* table, u32 slot);
void* ox_tPhysLineAddrMark(const TABH* table, u32 slot);  // the same

// ---- New lines -------------------------------------------------------------------------------
// n lines before line p, which may be one behind the last.
void ox_tinsertNoLog(TABH* table, u32 p, u32 n, TablePosition* position);
void ox_tinsert(TABH* table, u32 p, u32 n, TablePosition* position);
void* ox_tinsertCopy(TABH* table, u32 p, const void* source);

// One line at the end; its number goes to *line unless that is null.
void* ox_tappend(TABH* table, u32* line);
void ox_tappendPos(TABH* table, TablePosition* position);

// n lines at the end; the address of the first. Lines of a hashed table still lack their hash.
void* ox_tnewNoIdxUpd(TABH* table, u32 n);
void* ox_tnewNoIdxUpdNoShareCheck(TABH* table, u32 n);  // the same

// Hashed tables: a line with this key, unless one exists (then the address is null). The caller
// writes the whole line, with its key.
void ox_tinsertKey(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key_line,
                   TablePosition* position);

// ---- Deleting lines --------------------------------------------------------------------------
// Callers rely on: deleting the only line is logged as kTableRebuilt, not as kLineDeleted.
u32 ox_tdel(TABH* table, u32 p, u32 n);  // n lines from p on, as far as there are; p, or 0
void ox_tdelLastNoIdxUpd(TABH* table);
i32 ox_tdelKey(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key_line,
               u32* slot);

// ---- Emptying a table ------------------------------------------------------------------------
void ox_tclear(TABH* table);               // releases all but the header and a registration
void ox_tFreeBody(TABH* table);            // keeps the extensions
void ox_tFreeBodyNoLog(TABH* table);       // the same, and none of the table's partners hears of it
void ox_tDeleteContents(TABH* table);      // releases all but the header
void ox_tRefreshFlat(TABH* table);         // keeps memory for new lines
void ox_tRefreshFlatNoCheck(TABH* table);  // the same

// Notices from the call layer that tables have no use for.
i32 ox_tInUse(const TABH* table);  // 0
void ox_tDetachHook(TABH* table, u32 connection);
