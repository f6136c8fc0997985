#include "tables/table_change_log.h"

#include <atomic>
#include <utility>

#include "tables/table_operations.h"
#include "tables/table_storage.h"

namespace {

std::atomic<TableChangeHook> change_hook;

}  // namespace

void ox_tSetChangeHook(TableChangeHook hook) { change_hook = hook; }

i32 ox_tCallChangeHook(const DELTA_HEAD* registration, u32 change, u32 line, u32 value) {
  const TableChangeHook hook = change_hook;
  return hook != nullptr ? hook(registration, change, line, value) : 0;
}

void exchange_lines(TABH* table, TABH* other) {
  std::swap(table->body, other->body);
  std::swap(table->line_count, other->line_count);
  std::swap(table->first_block_lines, other->first_block_lines);
  std::swap(table->received_length, other->received_length);
  const u32 kind = table->index_kind, received = table->holds_received;
  table->index_kind = other->index_kind;
  table->holds_received = other->holds_received;
  other->index_kind = kind;
  other->holds_received = received;
}

void ox_tSwapLines(TABH* table, TABH* other) {
  for (const TABH* changed : {table, other}) {
    tables::log_change(changed, kLinesGoSoon);
    tables::log_change(changed, kTableRebuilt);
  }
  exchange_lines(table, other);
}

i32 ox_tOp(TABH* table, u32 change, u32 line, void** address) {
  void* result = nullptr;
  i32 code = 0;
  switch (change) {
    case kLineAppended:
      result = ox_tappend(table, nullptr);
      break;
    case kLineDeleted:
      if (ox_tdel(table, line, 1) == 0) code = -1;
      break;
    case kLineInserted: {
      TablePosition position;
      ox_tinsert(table, line, 1, &position);
      result = position.address;
      if (result == nullptr) code = -1;
      break;
    }
    case kLineChanged:
    case kLineCorrected:
      result = ox_tgetForUpdate(table, line);
      if (result == nullptr) code = -1;
      break;
    case kTableCleared:
      ox_tclear(table);
      break;
    default:
      break;
  }
  if (address != nullptr) *address = result;
  return code;
}

i32 ox_tLineAccess(const TABH* table, u32 change, u32 slot_number, void** address) {
  *address = nullptr;
  if (change != kLineAppended && change != kLineInserted && change != kLineChanged) return 0;
  if (slot_number == 0) return -1;
  const u32 allocated = table->body != nullptr ? table->body->allocated_lines : 0;
  if (slot_number > allocated) return change == kLineChanged ? 1 : 0;
  *address = tsvLineAddr(table, slot_number - 1);
  return 0;
}
