// fast_index.h
// A hash table of pointers to records that stay the caller's, found by a key that the caller's
// functions extract, hash and compare. It has no lock: its user takes turns.
#pragma once

#include "platform/types.h"

using FastIndexEquals = int (*)(const void* key, const void* other_key);  // not 0: equal
using FastIndexHash = u32 (*)(const void* key);
using FastIndexKeyOf = const void* (*)(void* context, const void* entry);

enum FastIndexCode : int {
  kFastIndexDone = 0,
  kFastIndexAbsent = 1,
  kFastIndexNoMemory = 2,
  kFastIndexDuplicate = 3,
};

struct FastIndex {
  FastIndexEquals equals;
  FastIndexHash hash;
  FastIndexKeyOf key_of;
  void* context;
  bool full;  // a search found no free slot
  u32 shift;  // size is 1 << shift, from 256 on; 0 before the first insert
  u32 mask;
  u32 size;
  u32 used;  // slots that are not empty, deletion marks included
  u32 deleted;
  void** slots;
  double lookups, collisions, probes, hits, grows, rehashes;
};

FastIndexCode FastIndexNew(void* context, FastIndexEquals equals, FastIndexHash hash,
                           FastIndexKeyOf key_of, FastIndex** index);
void FastIndexFree(FastIndex* index);  // null is allowed

// Nothing is stored after a failure. The addresses 0 and 1 cannot be entries.
FastIndexCode FastIndexInsert(FastIndex* index, void* entry);
inline constexpr auto& FastIndexInsertKey = FastIndexInsert;
FastIndexCode FastIndexFind(FastIndex* index, const void* key, void** entry);
FastIndexCode FastIndexDelete(FastIndex* index, const void* key);

// Since the index was made: searches, also those of inserts; those that found their key in its home
// slot; those that the home slot did not decide; further slots looked at; doublings; rebuilds at
// the same size.
FastIndexCode FastIndexStatistics(const FastIndex* index, double* lookups, double* hits,
                                  double* collisions, double* probes, double* grows,
                                  double* rehashes);

// Walks the entries in the order of their slots. The index must not change meanwhile.
struct FastIndexIterator {
  const FastIndex* index;
  u32 position;
  bool done;
};
FastIndexCode FastIndexIterBegin(const FastIndex* index, FastIndexIterator* iterator);
// The next entries, which may be none; kFastIndexAbsent once the walk has reached the end.
FastIndexCode FastIndexIterNext(FastIndexIterator* iterator, u32 max_count, void** entries,
                                u32* count);

// ---- Steps of the above -------------------------------------------------------------------------
// The slot of the key's entry, or null; *free_slot is then where it would go, or null when full.
void** FastIndexProbe(FastIndex* index, const void* key, u32* hash, void*** free_slot);
// Doubles the slots, or only drops the deletion marks when they take more than a quarter.
FastIndexCode FastIndexResize(FastIndex* index);
