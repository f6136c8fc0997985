#include "call/served_tables.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "call/field_plan.h"
#include "call/receive_reply.h"
#include "call/table_deltas.h"
#include "call/table_reader.h"
#include "core/error_file.h"
#include "tables/attempt.h"
#include "tables/table_operations.h"

namespace {

template <class Entry>
std::span<Entry> entries(Entry* tables) {
  std::size_t count = 0;
  while (tables != nullptr && tables[count].name != nullptr) ++count;
  return {tables, count};
}

void append_lines(ITAB_H target, ITAB_H source) {
  for (u32 number = 1; const void* const line = ItGetLineU(source, number); ++number) {
    std::memcpy(ItAppLineU(target), line, ItLengU(source));
  }
}

// A caller may name one shared table twice. The entry that has made it is its owner, or else the
// first.
bool is_second_name(std::span<const ZOP_TABLE> all, const ZOP_TABLE& entry) {
  if (entry.ithandle == nullptr || entry.newitab != kProgramsTable) return false;
  return std::ranges::any_of(all, [&](const ZOP_TABLE& other) {
    if (other.ithandle != entry.ithandle || other.newitab == kSharedByValue) return false;
    return other.newitab != kProgramsTable || &other < &entry;
  });
}

}  // namespace

void zop_expect_tables(ZOP_TABLE* tables) {
  for (ZOP_TABLE& entry : entries(tables)) {
    entry.ithandle = nullptr;
    entry.newitab = kProgramsTable;
  }
}

bool zop_settle_tables(ZOP_TABLE* tables) {
  for (ZOP_TABLE& entry : entries(tables)) {
    if (entry.newitab != kSharedByValue && !is_second_name(entries(tables), entry)) continue;
    if (copy_tab(&entry) != 0) return false;
    if (entry.itmode == ZOP_ITMODE_KEEPALIVE) entry.newitab = kMadeToKeep;
  }
  return true;
}

void zop_free_empty_tables(const ZOP_TABLE* tables) {
  for (const ZOP_TABLE& entry : entries(tables)) {
    // Logged as a change, it would win over those of the table's other partners.
    if (entry.ithandle != nullptr && is_empty(entry.ithandle)) ox_tFreeBodyNoLog(entry.ithandle);
  }
}

void zop_hand_tables_on(ZOP_HANDLE handle, const ZOP_TABLE* tables) {
  for (const ZOP_TABLE& entry : entries(tables)) {
    if (entry.newitab == kMadeByReference) delta_hand_on(entry.ithandle);
  }
  delta_end_parameters(handle);
}

void zop_abandon_tables(ZOP_TABLE* tables) {
  for (ZOP_TABLE& entry : entries(tables)) {
    if (entry.newitab != kSharedByValue && !is_second_name(entries(tables), entry)) continue;
    entry.ithandle = nullptr;
    entry.newitab = kProgramsTable;
  }
  zop_delete_made_tables(tables);
}

void zop_delete_made_tables(ZOP_TABLE* tables) {
  for (ZOP_TABLE& entry : entries(tables)) {
    if (entry.newitab != kMadeByReference && entry.newitab != kMadeByValue) continue;
    ItDeleteU(entry.ithandle);
    entry.ithandle = nullptr;
    entry.newitab = kProgramsTable;
  }
}

u32 copy_tab(ZOP_TABLE* entry) {
  const ITAB_H original = entry->ithandle;
  if (original == nullptr) return 0;
  OwnedTable copy(ItCreateU(u"copy_tab", ItLengU(original), 0, 0));
  if (!copy) {
    zop_error_printf(0, u"ZOP: ERROR> %s ItCreate failed", u"copy_tab");
    return RCV_NO_MEMORY;
  }
  if (!tables::attempt([&] { append_lines(copy.get(), original); })) {
    zop_error_printf(0, u"ZOP: ERROR> %s ItAppLine failed", u"copy_tab");
    return RCV_NO_MEMORY;
  }
  const u32 type_width = FieldPlan(entry->type, entry->leng).length(kOwnLayout);
  copy->record_width = record_width(copy.get(), std::max(entry->leng, type_width));
  copy->received_length = original->received_length;
  copy->holds_received = original->holds_received;
  entry->ithandle = copy.release();
  entry->newitab = kMadeByValue;
  return 0;
}
