// table_change_log.h
// Changes of registered tables: told to the delta manager as they happen, and played back on the
// copy that a partner keeps.
#pragma once

#include <atomic>

#include "tables/table_records.h"

enum TableChange : u32 {
  kLineAppended = 4,
  kLineDeleted = 5,
  kLineInserted = 6,
  kLineChanged = 7,  // handed out for change
  kTableCleared = 8,
  kTableDeleted = 9,
  kTableRebuilt = 10,   // changed as a whole
  kLineCorrected = 11,  // only played back

  // No changes yet:
  kLinesChangeSoon = 0x100,  // before lines are added or their index changes
  kLinesGoSoon = 0x101,      // before all go: the hook may take them out of the table
  kTableUsed = 0x102,        // by another thread than its owner, which has not looked at it yet
};

// Called with the logical line and its slot + 1, or 0 where a change has none. Before the first
// change to a line that is there comes kLineChanged, kLinesChangeSoon or kLinesGoSoon. After
// kTableDeleted the registration is gone.
using TableChangeHook = i32 (*)(const DELTA_HEAD* registration, u32 change, u32 line, u32 value);

void ox_tSetChangeHook(TableChangeHook hook);  // null removes it
i32 ox_tCallChangeHook(const DELTA_HEAD* registration, u32 change, u32 line, u32 value);

// Gives each table the lines of the other, which have the same width. The second tells the hook.
void exchange_lines(TABH* table, TABH* other);
void ox_tSwapLines(TABH* table, TABH* other);

// Plays back one change and gives the address of the line concerned, or null; address may be null.
// Returns -1 when the line does not exist.
i32 ox_tOp(TABH* table, u32 change, u32 line, void** address);

// The line that a logged change names by its slot + 1. Returns -1 for 0, 1 when a changed line lies
// behind the storage.
i32 ox_tLineAccess(const TABH* table, u32 change, u32 slot_number, void** address);

namespace tables {

// Tells the hook of a change, if the table is registered.
inline void log_change(const TABH* table, u32 change, u32 line = 0, u32 value = 0) {
  if (table->registered) [[unlikely]] {
    ox_tCallChangeHook(&table->extension->second->registration, change, line, value);
  }
}

// A number that no other thread has ever had; not 0.
inline u64 this_thread() {
  static constinit std::atomic<u64> last_number = 0;
  static constinit thread_local u64 number = 0;
  if (number == 0) [[unlikely]]
    number = ++last_number;
  return number;
}

// Whether calls of another thread may be changing the table.
inline bool is_anothers(const TABH* table) {
  const u64 owner = std::atomic_ref(table->owner).load(std::memory_order_relaxed);
  return owner != 0 && owner != this_thread();
}

// Before anything else of the table is looked at: from here on they don't. It may be null.
inline void begin_use(const TABH* table) {
  if (table != nullptr && is_anothers(table)) [[unlikely]]
    log_change(table, kTableUsed);
}

}  // namespace tables
