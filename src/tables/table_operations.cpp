#include "tables/table_operations.h"

#include <algorithm>
#include <cstring>

#include "tables/hash_index.h"
#include "tables/hash_order.h"
#include "tables/raise.h"
#include "tables/table_change_log.h"
#include "tables/table_index_policy.h"
#include "tables/table_storage.h"

namespace {

constexpr u32 kNone = 0xFFFFFFFF;

// Positions mean nothing in a hashed table.
void refuse_hashed(const TABH* table, const VEM_UC* function) {
  if (table != nullptr && table->kind == kHashedTable) [[unlikely]] {
    OX_RAISE_AS(function, u"TABLE_INVALID_OPERATION");
  }
}

[[gnu::noinline]] void* line_by_index(const TABH* table, u32 p) {
  tables::begin_use(table);
  refuse_hashed(table, u"ox_tget");
  return has_line(table, p) ? tsvLineAddr(table, ox_tGetPhysLineNr(table, p)) : nullptr;
}

void* clear_line(const TABH* table, u32 slot) {
  return std::memset(tsvLineAddr(table, slot), 0, table->line_width);
}

void log_line(const TABH* table, u32 change, const TablePosition& position) {
  tables::log_change(table, change, position.logical, position.physical + 1);
}

void* add_hashed_lines(TABH* table, u32 n) {
  void* first = nullptr;
  tsvAppendBody(table, n);
  for (u32 i = 0; i < n; ++i) {
    ox_hsAddNoHashUpd(table, 1);
    void* line = clear_line(table, ox_hsLast(table));
    if (i == 0) first = line;
  }
  return first;
}

}  // namespace

// ---- Lines -----------------------------------------------------------------------------------

// Reads at random wait for memory, and the processor overlaps only as many of them as fit into its
// window of instructions. So a table that was only appended to takes the shortest road there is.
void* ox_tget(const TABH* table, u32 p) {
  if (table != nullptr && !tables::is_anothers(table) && has_line(table, p) &&
      table->kind == kStandardTable && table->index_kind == kNoIndex) [[likely]] {
    return tsvLineAddr(table, p - 1);
  }
  return line_by_index(table, p);
}

void* ox_tgetLine(const TABH* table, u32 p) { return ox_tget(table, p); }

void* ox_tgetForUpdate(TABH* table, u32 p) {
  tables::begin_use(table);
  refuse_hashed(table, u"ox_tgetForUpdate");
  if (!has_line(table, p)) return nullptr;
  const u32 slot = ox_tGetPhysLineNr(table, p);
  tables::log_change(table, kLineChanged, p, slot + 1);
  return tsvLineAddr(table, slot);
}

u32 ox_tupd(TABH* table, u32 p) {
  refuse_hashed(table, u"ox_tupd");
  if (table == nullptr) return 0;
  return !table->registered || ox_tgetForUpdate(table, p) != nullptr ? p : 0;
}

u32 ox_tput(TABH* table, u32 p, const void* source) {
  void* line = ox_tgetForUpdate(table, p);
  if (line == nullptr) return 0;
  if (line != source) std::memcpy(line, source, table->record_width);
  return p;
}

void* ox_tgetLastNoShareCheck(const TABH* table) {
  tables::begin_use(table);
  if (is_empty(table)) return nullptr;
  const u32 slot =
      table->kind == kHashedTable ? ox_hsLast(table) : ox_tGetPhysLineNr(table, table->line_count);
  return tsvLineAddr(table, slot);
}

void* ox_tPhysLineAddr(const TABH* table, u32 slot) { return tsvLineAddr(table, slot); }
void* ox_tPhysLineAddrMark(const TABH* table, u32 slot) { return tsvLineAddr(table, slot); }

// ---- New lines -------------------------------------------------------------------------------

void ox_tinsertNoLog(TABH* table, u32 p, u32 n, TablePosition* position) {
  tables::begin_use(table);
  refuse_hashed(table, u"ox_tinsertNoLog");
  *position = {nullptr, p, kNone};
  if (table == nullptr || n == 0 || p - 1 > table->line_count) return;
  tables::log_change(table, kLinesChangeSoon);
  tsvAppendBody(table, n);
  tsvInsertIndex(table, p, n, position);
  clear_line(table, position->physical);
  for (u32 i = 1; i < n; ++i) clear_line(table, ox_tGetPhysLineNr(table, p + i));
}

void ox_tinsert(TABH* table, u32 p, u32 n, TablePosition* position) {
  ox_tinsertNoLog(table, p, n, position);
  if (position->address == nullptr) return;
  if (n == 1) {
    log_line(table, kLineInserted, *position);
  } else {
    tables::log_change(table, kTableRebuilt);
  }
}

void* ox_tinsertCopy(TABH* table, u32 p, const void* source) {
  TablePosition position;
  ox_tinsert(table, p, 1, &position);
  if (position.address != nullptr) std::memcpy(position.address, source, table->line_width);
  return position.address;
}

void* ox_tappend(TABH* table, u32* line) {
  TablePosition position;
  ox_tappendPos(table, &position);
  if (line != nullptr) *line = position.logical;
  return position.address;
}

void ox_tappendPos(TABH* table, TablePosition* position) {
  tables::begin_use(table);
  ox_tinsertNoLog(table, table != nullptr ? table->line_count + 1 : 0, 1, position);
  if (position->address != nullptr) log_line(table, kLineAppended, *position);
}

void* ox_tnewNoIdxUpd(TABH* table, u32 n) {
  tables::begin_use(table);
  if (table == nullptr || n == 0) return nullptr;
  void* first = nullptr;
  switch (table->kind) {
    case kStandardTable:
    case kEarlyTreeTable: {
      TablePosition position;
      ox_tinsertNoLog(table, table->line_count + 1, n, &position);
      first = position.address;
      break;
    }
    case kHashedTable:
      first = add_hashed_lines(table, n);
      break;
    default:
      tables::raise_illegal_kind(u"ox_tnewNoIdxUpd", table->kind);
  }
  tables::log_change(table, kTableRebuilt);
  return first;
}

void* ox_tnewNoIdxUpdNoShareCheck(TABH* table, u32 n) { return ox_tnewNoIdxUpd(table, n); }

void ox_tinsertKey(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key_line,
                   TablePosition* position) {
  *position = {nullptr, kNone, kNone};
  if (table == nullptr) return;
  tsvAppendBody(table, 1);
  hash_index_of(table);
  ox_hsRehash(table, 1);
  u32 slot = 0;
  int inserted = 0;
  ox_hsInsert(table, keys, count, key_line, &slot, &inserted);
  if (inserted) *position = {clear_line(table, slot), kNone, slot};
}

// ---- Deleting lines --------------------------------------------------------------------------

u32 ox_tdel(TABH* table, u32 p, u32 n) {
  tables::begin_use(table);
  refuse_hashed(table, u"ox_tdel");
  if (!has_line(table, p) || n == 0) return 0;
  const u32 removed = std::min(n, table->line_count - p + 1);
  tables::log_change(table, kLinesChangeSoon);
  tables::prepare_removal(table, p, removed);  // first, as it may fail: then nothing is logged
  if (n == 1 && table->line_count > 1) {
    tables::log_change(table, kLineDeleted, p);
  } else {
    tables::log_change(table, kTableRebuilt);
  }
  tables::remove_from_index(table, p, removed);
  return p;
}

void ox_tdelLastNoIdxUpd(TABH* table) {
  tables::begin_use(table);
  if (table == nullptr) return;
  switch (table->kind) {
    case kStandardTable:
    case kEarlyTreeTable:
      ox_tdel(table, table->line_count, 1);
      break;
    case kHashedTable:
      if (table->line_count == 0) break;
      ox_hsDeleteLast(table);
      --table->line_count;
      break;
    default:
      tables::raise_illegal_kind(u"ox_tdelLastNoIdxUpd", table->kind);
  }
}

i32 ox_tdelKey(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key_line,
               u32* slot) {
  if (is_empty(table)) return 0;
  int found = 0;
  ox_hsDelete(table, keys, count, key_line, slot, &found);
  if (found) --table->line_count;
  return found;
}

// ---- Emptying a table ------------------------------------------------------------------------

void ox_tFreeBodyNoLog(TABH* table) {
  ox_tsvSharedPartFree(table);
  table->index_kind = kNoIndex;
  table->line_count = 0;
}

void ox_tclear(TABH* table) {
  if (table == nullptr) return;
  tables::log_change(table, kLinesGoSoon);
  tables::log_change(table, kTableCleared);
  tables::log_change(table, kTableRebuilt);
  ox_tFreeBodyNoLog(table);
  table->holds_received = 0;
  if (!table->registered) ox_tabhExtFree(table);
}

void ox_tFreeBody(TABH* table) {
  if (table == nullptr) return;
  tables::log_change(table, kLinesGoSoon);
  tables::log_change(table, kTableRebuilt);
  ox_tFreeBodyNoLog(table);
}

void ox_tDeleteContents(TABH* table) {
  if (table == nullptr) return;
  tables::log_change(table, kTableDeleted);
  table->registered = 0;
  table->owner = 0;
  ox_tclear(table);
}

void ox_tRefreshFlat(TABH* table) {
  if (table == nullptr) return;
  tables::log_change(table, kLinesGoSoon);
  tables::log_change(table, kTableRebuilt);
  TableBody* body = table->body;
  if (body == nullptr) return;
  table->line_count = 0;
  if (table->kind == kHashedTable) {
    table->index_kind = kNoIndex;
    if (body->index.hash != nullptr) ox_hsReset(table);
  } else if (table->index_kind == kLinearIndex) {
    ox_LinearFree(body->index.linear);
    body->index.linear = nullptr;
    table->index_kind = kNoIndex;
  } else if (table->index_kind == kBtreeIndex) {
    ox_BtreeClear(body->index.btree);
  } else if (table->index_kind == kHashOrder) {
    tables::raise_illegal_kind(u"ox_tRefreshFlatNoCheck", table->index_kind);
  }
  tables::release_pages(table);
}

void ox_tRefreshFlatNoCheck(TABH* table) { ox_tRefreshFlat(table); }

i32 ox_tInUse(const TABH*) { return 0; }
void ox_tDetachHook(TABH*, u32) {}
