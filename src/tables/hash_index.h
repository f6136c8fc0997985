// hash_index.h
// The index of a hashed table, which finds its lines by key. A line keeps its storage slot, counted
// from 0. Once a line has been deleted, an order list remembers the order of insertion and hands
// the free slots out again; until then a line's slot is its place in the order.
//
// Slots and positions count from 0. "None" is kNoSlot. Exhausted memory raises SYSTEM_NO_ROLL.
#pragma once

#include "platform/types.h"
#include "tables/linear_index.h"

struct TABH;  // tables/table_records.h

constexpr u32 kNoSlot = 0xFFFFFFFF;
constexpr u32 kBeforeFirstSlot = 0xFFFFFFFE;  // ox_hsNext leads from here to the first line

struct TsvHashEntry {
  u32 hash;
  u32 link;  // the next entry of the same bucket
};

// The order of insertion. A freed slot is linked to the next free one; its prev keeps the line
// before it (kBeforeFirstSlot: none), so that a walk that stands on it can go on.
struct TsvHashOrder {
  struct Links {
    u32 prev;
    u32 next;
  };
  u32 first;
  u32 last;
  u32 freeHead;  // the slot freed last
  Links* links;  // one for each slot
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
// Adds n lines whose memory exists, raises the line count, and leaves the hashing to ox_hsUpdate,
// which takes n lines from the slot on.
void ox_hsAddNoHashUpd(TABH* table, u32 n);
void ox_hsUpdate(TABH* table, const TsvKeyComponent* keys, u32 count, u32 slot, u32 n);
// Takes slot line count - 1 out of the order. The caller lowers the line count.
void ox_hsDeleteLast(TABH* table);

// ---- In order -----------------------------------------------------------------------------------
u32 ox_hsPhysOfPos(const TABH* table, u32 position);
u32 ox_hsPosOfPhys(const TABH* table, u32 slot);
u32 ox_hsFirst(const TABH* table);
u32 ox_hsLast(const TABH* table);
u32 ox_hsNext(const TABH* table, u32 slot);
u32 ox_hsPrev(const TABH* table, u32 slot);

TsvHashOrder* ox_hsOrderNew(TsvHash* index);  // the caller sets first, last and the links
void ox_hsOrderUnlink(TABH* table, u32 slot);
void ox_hsOrderFromLinear(TsvHash* index, const TsvLinear* linear);  // of at least two lines

// ---- Making, growing and freeing ----------------------------------------------------------------
TsvHash* ox_hsNew(u32 tag, u32 expected_lines);
u32 ox_hsSizeFor(u32 expected_lines);
void ox_hsRehash(TABH* table, u32 extra_lines);  // makes room for more lines
int ox_hsGrow(TsvHash* index, u32 doublings);    // 0 when 32 bits do not hold the size, else 1
void ox_hsReset(TABH* table);                    // empty, at its first size
TsvHash* ox_hsCopy(u32 tag, const TsvHash* index);
void ox_hsFree(TsvHash* index);
void ox_hsFreeForTable(TABH* table);

// Bytes allocated and used; 0 without an index.
void ox_hsStorInfo(const TABH* table, u64* allocated, u64* used);
