#include "tables/table_delete_list.h"

#include <cstring>

#include "tables/raise.h"
#include "tables/table_change_log.h"
#include "tables/table_index_policy.h"
#include "tables/table_operations.h"

namespace {

// Number i of a list of lines to delete.
u32 listed_line(const TABH* list, u32 i) {
  u32 line;
  std::memcpy(&line, ox_tget(list, i), sizeof line);
  return line;
}

void check_listed_line(const TABH* table, const TABH* list, u32 i) {
  const u32 line = listed_line(list, i);
  if (has_line(table, line)) return;
  OX_RAISE_AS(u"ox_tdellist", u"ITAB_DELETE_LIST_BAD_INDEX", i, line);
}

void check_list(const TABH* table, const TABH* list) {
  for (u32 i = 2; i <= list->line_count; ++i) {
    check_listed_line(table, list, i);
    const u32 line = listed_line(list, i);
    const u32 before = listed_line(list, i - 1);
    if (line > before) continue;
    OX_RAISE_AS(u"ox_tdellist", u"ITAB_DELETE_LIST_BAD_ORDER", i, line, before);
  }
}

}  // namespace

void ox_tdellist(TABH* table, const TABH* list, i32 trusted) {
  if (table == nullptr || list == nullptr) return;
  tables::begin_use(table);
  if (table->kind == kHashedTable) OX_RAISE(u"TABLE_INVALID_OPERATION");
  if (list->line_width != sizeof(u32)) {
    OX_RAISE(u"ITAB_DELETE_LIST_BAD_LIST", list->line_width, sizeof(u32));
  }
  const u32 n = list->line_count;
  if (table->line_count == 0 || n == 0) return;

  check_listed_line(table, list, 1);
  check_listed_line(table, list, n);
  const u32 first = listed_line(list, 1);
  const bool is_one_run = listed_line(list, n) - first == n - 1;
  if (!is_one_run || !trusted) check_list(table, list);
  if (is_one_run) {
    ox_tdel(table, first, n);
    return;
  }

  // Run by run from the end, so that the numbers of the lines still to delete stay as they are.
  tables::log_change(table, kLinesChangeSoon);
  tables::prepare_removal(table, first, 1);  // before any change, as it may fail
  tables::log_change(table, kTableRebuilt);
  for (u32 last = n; last > 0;) {
    u32 start = last;
    while (start > 1 && listed_line(list, start - 1) + 1 == listed_line(list, start)) --start;
    tables::remove_from_index(table, listed_line(list, start), last - start + 1);
    last = start - 1;
  }
}
