// btree_index.h
// The large index of a table: a tree that maps its lines, numbered from 1, to storage slots,
// numbered from 0. Finding, inserting and deleting a line take a few steps at any size. The slots
// of deleted lines are handed out again, the one freed last first.
//
// Positions are not checked: the table sees to them. Exhausted memory empties the tree and raises
// TSV_BTR_PAGE_ALLOC_FAILED.
#pragma once

#include "platform/types.h"
#include "tables/linear_index.h"

struct TsvBtree;
struct TsvBtrLeaf;

// ---- Making and freeing -------------------------------------------------------------------------
// A new tree belongs to the caller, who frees it with ox_BtreeFree.
TsvBtree* ox_BtreeNew(u32 tag);
TsvBtree* ox_BtreeFromPhysIndex(u32 tag, u32 n);  // lines 1 to n in slots 0 to n - 1; n > 0
// Takes over the first fill entries of a linear index as lines and the next ones as free slots.
void ox_BtreeFromLinear(TsvBtree** tree, const TsvLinear* linear, u32 fill, u32 free_slots);
void ox_BtreeClear(TsvBtree* tree);  // back to an empty tree, also without free slots
void ox_BtreeFree(TsvBtree* tree);

// ---- Changing -----------------------------------------------------------------------------------
// Inserts one line, or n lines, before line p (one past the last appends) and answers the slot of
// the first. The slots of the further ones need not follow it: find them through the tree.
u32 ox_BtreeInsert(TsvBtree* tree, u32 p);
u32 ox_BtreeInsertN(TsvBtree* tree, u32 p, u32 n);
void ox_BtreeDelete(TsvBtree* tree, u32 p);
void ox_BtreeDeleteN(TsvBtree* tree, u32 p, u32 n);  // all n lines must exist
// Gets the memory beforehand that inserting or deleting one line may need. When there is none, the
// runtime error leaves the tree as it is.
void reserve_btree_nodes(TsvBtree* tree);

// ---- Reading ------------------------------------------------------------------------------------
u32 ox_BtreeGetPhys(const TsvBtree* tree, u32 p);
// The slot of line p and where it stands. From there the two below step to the neighbours' slots;
// the caller stops at the first and last line. A change of the tree ends the walk.
u32 ox_BtreeLookup(const TsvBtree* tree, u32 p, TsvBtrLeaf** leaf, u32* index);
u32 ox_BtreeNext(TsvBtrLeaf** leaf, u32* index);
u32 ox_BtreePrev(TsvBtrLeaf** leaf, u32* index);

// Bytes allocated and used.
void ox_BtreeStorInfo(const TsvBtree* tree, u64* allocated, u64* used);
