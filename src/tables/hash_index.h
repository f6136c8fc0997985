// hash_index.h
// The index of a hashed table, which finds its lines by key. A line keeps its storage slot. Slots
// count from 0; "none" is kNoSlot. Exhausted memory raises SYSTEM_NO_ROLL.
#pragma once

#include "platform/types.h"

struct TABH;          // tables/table_records.h
struct TsvHashOrder;  // tables/hash_order.h

constexpr u32 kNoSlot = 0xFFFFFFFF;

struct TsvHashEntry {
  u32 hash;
  u32 link;  // the next entry of the same bucket
};

struct TsvHash {
  u32 tag;   // 0 in a table's own index; another tag keeps reads from reordering the chains
  u32 size;  // buckets, and entries: a power of two, above the table's line count
  u32 mask;
  u32* buckets;         // the first entry of each chain
  TsvHashEntry* chain;  // entry i belongs to slot i
  TsvHashOrder* order;  // null until a line is deleted
};

// One part of a key: some bytes of a line. The key area given to a search is laid out like a line.
struct TsvKeyComponent {
  u32 unused1;
  u32 offset;
  u32 unused3;
  u32 unused4;
  u32 length;  // in the low 18 bits
};

// ---- By key -------------------------------------------------------------------------------------
// No program's call leads here yet.
// Adds a line with this key, unless there is one, and raises the table's line count. The table has
// room for it and an index.
void ox_hsInsert(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
                 int* inserted);
// Takes the line with this key out of the index. The caller lowers the line count.
void ox_hsDelete(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
                 int* found);
void ox_hsRead(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
               int* found);
// The first line with this hash for which compare(key, line) answers 1.
using TsvHashCompare = int (*)(const void* key, const void* line);
void ox_hsFindWithCompare(TABH* table, const void* key, u32 hash, TsvHashCompare compare, u32* slot,
                          int* found);
// The link that leads to the line with this key, or the one at the end of its chain.
u32* ox_hsFindLink(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32 hash);

u32 ox_hsKeyHash(const TsvKeyComponent* keys, u32 count, const void* line);
u32 ox_hsHash(const void* bytes, u32 length, u32 initial);

// ---- Without keys -------------------------------------------------------------------------------
// No program's call leads here yet.
// Adds n lines whose memory exists, raises the line count, and leaves the hashing to ox_hsUpdate,
// which takes n lines from the slot on.
void ox_hsAddNoHashUpd(TABH* table, u32 n);
void ox_hsUpdate(TABH* table, const TsvKeyComponent* keys, u32 count, u32 slot, u32 n);
// Takes the last line in order out of the index. The caller lowers the line count.
void ox_hsDeleteLast(TABH* table);

// ---- Making, growing and freeing ----------------------------------------------------------------
TsvHash* ox_hsNew(u32 tag, u32 expected_lines);
TsvHash* hash_index_of(TABH* table);  // the table's own, made when it is missing
u32 ox_hsSizeFor(u32 expected_lines);
void ox_hsRehash(TABH* table, u32 extra_lines);  // makes room for more lines
int ox_hsGrow(TsvHash* index, u32 doublings);    // 0 when 32 bits do not hold the size, else 1
void ox_hsReset(TABH* table);                    // empty, at its first size
TsvHash* ox_hsCopy(u32 tag, const TsvHash* index);
void ox_hsFree(TsvHash* index);
void ox_hsFreeForTable(TABH* table);

// Bytes allocated and used; 0 without an index.
void ox_hsStorInfo(const TABH* table, u64* allocated, u64* used);

// Allocates an array for an index, or resizes the old one. Added elements are zero.
void* HshMemGet(void* old, u64 count, u64 width);
template <class T>
T* HshMemGet(T* old, u64 count) {
  return static_cast<T*>(HshMemGet(old, count, sizeof(T)));
}
