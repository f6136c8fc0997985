// table_iterator.h
// No program's call leads here yet.
// Walks the lines of an internal table in logical order, faster than by number when the table has a
// B-tree. The table must not gain or lose lines on the way.
#pragma once

#include "tables/table_records.h"

struct TsvBtrLeaf;  // btree_index.h

struct TableIterator {
  void* address;     // of the current line; null at the end
  TsvBtrLeaf* leaf;  // where the walk stands in a B-tree
  u32 leaf_index;
  u32 logical;     // number of the current line
  u32 physical;    // its slot
  u32 line_count;  // when the walk began
  u32 steps;
  u8 for_update;
  u16 magic;
};

void IterReset(TableIterator* iterator);

// Starts at line p; steps to the neighbouring line. Each returns the line's address, or null when
// there is none. The Upd forms log that the line reached changes.
void* IterCompInit(TableIterator* iterator, const TABH* table, u32 p);  // p must exist
void* ox_tIterInit_R(TableIterator* iterator, const TABH* table, u32 p);
void* ox_tIterInitUpd_R(TableIterator* iterator, TABH* table, u32 p);
void* ox_tIterNext_R(TableIterator* iterator, const TABH* table);
void* ox_tIterNextUpd_R(TableIterator* iterator, TABH* table);
void* ox_tIterPrev_R(TableIterator* iterator, const TABH* table);
void* ox_tIterPrevUpd_R(TableIterator* iterator, TABH* table);

void* ox_tgetIter(const TABH* table, u32 p);  // line p by way of an iterator
