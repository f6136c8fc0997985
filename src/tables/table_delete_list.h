// table_delete_list.h
// No program's call leads here yet.
// Deletes many lines of an internal table at once.
#pragma once

#include "tables/table_records.h"

// Deletes the lines whose numbers stand in list, another table: u32 in ascending order. A list that
// is out of order or range is a runtime error and deletes nothing. trusted spares a list without
// gaps the check.
void ox_tdellist(TABH* table, const TABH* list, i32 trusted);
