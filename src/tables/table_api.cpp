#include "tables/table_api.h"

#include <atomic>
#include <cstring>

#include "tables/table_change_log.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"
#include "tables/tagged_storage.h"
#include "text/checked_format.h"

namespace {

std::atomic<TableTraceHook> trace_hook;

template <class... Values>
void trace(Format<Values...> format, Values... values) {
  if (const TableTraceHook hook = trace_hook) hook(format, values...);
}

}  // namespace

void ox_tSetTraceHook(TableTraceHook hook) { trace_hook = hook; }

ITAB_H ItCreateU(const VEM_UC* name, u32 width, u32 expected, u32 memo) {
  trace(u"\n >> ItCreate\n");
  trace(u"    name    = %s\n", name != nullptr ? name : u"");
  trace(u"    leng    = %u\n", width);
  // Callers rely on: this spelling.
  trace(u"    occured = %u\n", expected);
  trace(u"    memo    = %u\n", memo);
  TABH header;
  ox_tInitFlat(&header, width, expected);
  void* memory = allocate_tagged(sizeof(TABH), 0);
  if (memory == nullptr) {
    trace(u" ERROR: memory insufficient");
    return nullptr;
  }
  ITAB_H table = new (memory) TABH(header);
  trace(u"    TABH    = %p\n << ItCreate\n", table);
  return table;
}

i32 ItDeleteU(ITAB_H table) {
  trace(u"\n >> ItDelete\n    TABH     = %p\n", table);
  if (table != nullptr) {
    ox_tDeleteContents(table);
    std::memset(static_cast<void*>(table), 0xFF, sizeof *table);
    rstg_free_tagged(table);
  }
  trace(u" << ItDelete\n");
  return 0;
}

i32 ItFreeU(ITAB_H table) {
  trace(u"\n >> ItFree    TABH = %p\n", table);
  ox_tclear(table);
  trace(u" << ItFree    TABH = %p\n", table);
  return 0;
}

void* ItGetLineU(ITAB_H table, u32 line) { return ox_tget(table, line); }

i32 ItCpyLineU(ITAB_H table, u32 line, void* target) {
  const void* source = ox_tget(table, line);
  if (source == nullptr) return -1;
  if (source != target) std::memcpy(target, source, table->record_width);
  return 0;
}

i32 ItPutLineU(ITAB_H table, u32 line, const void* source) {
  return ox_tput(table, line, source) != 0 ? 0 : -1;
}

void* ItGupLineU(ITAB_H table, u32 line) { return ox_tgetForUpdate(table, line); }

void* ItInsLineU(ITAB_H table, u32 line) {
  TablePosition position;
  ox_tinsert(table, line, 1, &position);
  return position.address;
}

void* ItAppLineU(ITAB_H table) { return ox_tappend(table, nullptr); }

// Callers rely on: a missing line answers 1 here, and -1 in the calls above.
i32 ItDelLineU(ITAB_H table, u32 line) { return ox_tdel(table, line, 1) != 0 ? 0 : 1; }

u32 ItFillU(ITAB_H table) {
  tables::begin_use(table);
  return table != nullptr ? table->line_count : 0;
}

u32 ItLengU(ITAB_H table) { return table != nullptr ? table->line_width : 0; }

i32 ItRegTableU(ITAB_H table, const VEM_UC* name, void* user) {
  if (table == nullptr) return 0;
  TableExtension2* extension = ox_tabhExt2Init(table);
  extension->name = name;
  extension->user_data = user;
  return 0;
}

i32 ItUserDataU(ITAB_H table, void** user) {
  if (user == nullptr) return 0;
  const TableExtension* extension = table != nullptr ? table->extension : nullptr;
  const bool has_data = extension != nullptr && extension->second != nullptr;
  *user = has_data ? extension->second->user_data : nullptr;
  return 0;
}
