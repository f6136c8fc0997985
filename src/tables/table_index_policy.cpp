#include "tables/table_index_policy.h"

#include "tables/attempt.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"

namespace {

constexpr u32 kMostLinearLines = 4096;
constexpr u32 kMostLinearLinesOfEarlyTree = 192;
constexpr u32 kMostLinearLinesAppended = 0x80000;

// Gives a table without index the one for a table of so many lines.
void create_index(TABH* table, u32 lines) {
  TableBody* body = table->body;
  const u32 count = table->line_count;
  const bool is_early = table->kind == kEarlyTreeTable;
  if (lines > (is_early ? kMostLinearLinesOfEarlyTree : kMostLinearLines)) {
    body->index.btree = ox_BtreeFromPhysIndex(0, count);
    table->index_kind = kBtreeIndex;
  } else {
    body->index.linear = ox_LinearFromPhysIndex(0, count, body->capacity, 1);
    table->index_kind = kLinearIndex;
  }
}

// A linear index knows every slot that the table can address.
void widen_linear_index(TableBody* body) {
  TsvLinear*& index = body->index.linear;
  if (index->capacity < body->capacity) index = ox_LinearResize(index, body->capacity);
}

void change_to_btree(TABH* table) {
  TableBody* body = table->body;
  widen_linear_index(body);
  TsvLinear* linear = body->index.linear;
  const u32 free_slots = body->allocated_lines - table->line_count;
  TsvBtree* btree = nullptr;
  ox_BtreeFromLinear(&btree, linear, table->line_count, free_slots);
  body->index.btree = btree;
  table->index_kind = kBtreeIndex;
  ox_LinearFree(linear);
}

// Changes the table's B-tree. A tree that runs out of memory forgets its lines and raises a runtime
// error: then the table is emptied, too.
template <class Change>
auto change_btree(TABH* table, Change change) {
  try {
    return change(table->body->index.btree);
  } catch (...) {
    ox_tclear(table);
    throw;
  }
}

// Where lines must be kept (attempt.h), memory has to run out before such a change begins.
void prepare_btree(TABH* table) {
  if (table->index_kind == kBtreeIndex && tables::keeping_lines) {
    reserve_btree_nodes(table->body->index.btree);
  }
}

}  // namespace

void tsvInsertIndex(TABH* table, u32 p, u32 n, TablePosition* position) {
  TableBody* body = table->body;
  const u32 lines = table->line_count + n;
  const bool is_append = p == table->line_count + 1;

  if (table->index_kind == kNoIndex && !is_append) create_index(table, lines);
  const u32 most_linear_lines = is_append ? kMostLinearLinesAppended : kMostLinearLines;
  if (table->index_kind == kLinearIndex && lines > most_linear_lines) change_to_btree(table);

  u32 slot = table->line_count;
  switch (table->index_kind) {
    case kNoIndex:
      break;
    case kLinearIndex:
      widen_linear_index(body);
      slot = ox_LinearInsert(body->index.linear, p, n);
      break;
    case kBtreeIndex:
      prepare_btree(table);
      slot = change_btree(table, [=](TsvBtree* tree) { return ox_BtreeInsertN(tree, p, n); });
      break;
    default:
      tables::raise_illegal_kind(u"tsvInsertIndex", table->index_kind);
  }
  table->line_count = lines;
  *position = {tsvLineAddr(table, slot), p, slot};
}

void tables::prepare_removal(TABH* table, u32 p, u32 n) {
  const bool is_end = p + n - 1 == table->line_count;
  if (table->index_kind == kNoIndex && !is_end) create_index(table, table->line_count);
  if (table->index_kind == kLinearIndex && table->line_count > kMostLinearLines) {
    change_to_btree(table);
  }
  prepare_btree(table);
}

void tables::remove_from_index(TABH* table, u32 p, u32 n) {
  switch (table->index_kind) {
    case kNoIndex:
      break;
    case kLinearIndex:
      ox_LinearDelete(table->body->index.linear, p, n);
      break;
    case kBtreeIndex:
      change_btree(table, [=](TsvBtree* tree) { ox_BtreeDeleteN(tree, p, n); });
      break;
    default:
      raise_illegal_kind(u"ox_tdel", table->index_kind);
  }
  table->line_count -= n;
}
