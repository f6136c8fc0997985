// hash_order.h
// No program's call leads here yet, except to free_order.
// The order in which the lines of a hashed table were inserted, and the choice of their slots.
// Until a line is deleted, its slot is its place in the order. The first deletion makes an order
// list, which also hands the slots of deleted lines out again.
//
// Slots and positions count from 0. "None" is kNoSlot.
#pragma once

#include "tables/hash_index.h"
#include "tables/linear_index.h"

constexpr u32 kBeforeFirstSlot = 0xFFFFFFFE;  // ox_hsNext leads from here to the first line

// A freed slot is linked to the next free one; its prev keeps the line before it
// (kBeforeFirstSlot: none), so that a walk that stands on it can go on.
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

// ---- Reading the order --------------------------------------------------------------------------
u32 ox_hsPhysOfPos(const TABH* table, u32 position);
u32 ox_hsPosOfPhys(const TABH* table, u32 slot);
u32 ox_hsFirst(const TABH* table);
u32 ox_hsLast(const TABH* table);
u32 ox_hsNext(const TABH* table, u32 slot);
u32 ox_hsPrev(const TABH* table, u32 slot);

// ---- Changing it --------------------------------------------------------------------------------
// Chooses the slot of a new last line and raises the table's line count.
u32 take_slot(TABH* table);
void ox_hsOrderUnlink(TABH* table, u32 slot);
void ox_hsOrderFromLinear(TsvHash* index, const TsvLinear* linear);  // of at least two lines

// ---- The list itself, as part of an index -------------------------------------------------------
TsvHashOrder* ox_hsOrderNew(TsvHash* index);  // the caller sets first, last and the links
void copy_order(TsvHash* index, const TsvHashOrder* order);
void free_order(TsvHash* index);
