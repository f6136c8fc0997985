// linear_index.h
// The small index of a table: an array that maps its lines, numbered from 1, to storage slots,
// numbered from 0. The free slots stand behind the mapped ones, the next one to use first; all
// entries together are each slot once.
//
// Positions and capacities are not checked: the table sees to them.
#pragma once

#include "platform/types.h"

struct TsvLinear {
  u32 tag;       // 0 in a table's own index
  u32 fill;      // mapped lines
  u32 capacity;  // entries
  u32* entries;  // behind this record in the same block; line p has slot entries[p - 1]
};

constexpr u32 kScratchIndexTag = 0x7FFFFF;

// ---- Making and freeing -------------------------------------------------------------------------
// A new index belongs to the caller, who frees it with ox_LinearFree. Exhausted memory raises
// TSV_LIN_ALLOC_FAILED.
TsvLinear* ox_LinearNew(u32 tag, u32 capacity);  // entries not set, fill 0
// Mode 0 sets no entries, mode 1 all entries to their own number, mode 2 only those behind fill.
TsvLinear* ox_LinearFromPhysIndex(u32 tag, u32 fill, u32 capacity, u32 mode);
TsvLinear* ox_LinearCopy(u32 tag, const TsvLinear* index);
// Answers the index at its new place; added entries are free slots with their own number.
TsvLinear* ox_LinearResize(TsvLinear* index, u32 capacity);
void ox_LinearFree(TsvLinear* index);

// No program's call leads here yet.
// Scratch lists: on the plain heap (free with ox_LinearFreeTemp), or in the caller's memory.
TsvLinear* ox_LinearNewTemp(u32 capacity);
void ox_LinearFreeTemp(TsvLinear* index);
TsvLinear* ox_LinearInit(u32 words, void* memory);  // memory of that many u32, aligned to 8 bytes

// ---- Changing -----------------------------------------------------------------------------------
// Makes room for n lines from the position on and answers the slot of the first. The further ones
// are found through the index: slots freed before come first, so they need not follow each other.
u32 ox_LinearInsert(TsvLinear* index, u32 position, u32 n);
// Removes up to n lines from the position on. Their slots are the next to be used.
void ox_LinearDelete(TsvLinear* index, u32 position, u32 n);
// Moves a line to an earlier position.
void ox_LinearMove(TsvLinear* index, u32 from, u32 to);
// Maps the first n lines to their own slots and sets the fill.
void ox_LinearSetIdentity(u32 fill, u32 n, TsvLinear* index);

// Bytes allocated and used.
void ox_LinearStorInfo(const TsvLinear* index, u64* allocated, u64* used);
