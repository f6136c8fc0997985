// free_list.h
// No program's call leads here yet.
// A stack of the free elements of an array, in the caller's memory: one slot more than there are
// elements, then the elements. Slots hold offsets from a base address; the top is one past the last
// filled slot. The lowest slot holds 0, which ends the stack.
#pragma once

#include "blocks/block_tables.h"

// The bytes that slots and elements need.
constexpr u64 FlCalcSize(u64 element_size, u64 n) {
  return align8(align8(4 * n + 4) + n * element_size);
}

// Makes all elements free and calls `prepare`, unless it is null, with each. Returns the top.
u32* FlInit(u32* slots, void* base, u32 element_size, u32 n, void (*prepare)(void* element));

// The number of free elements, from the offsets of the slots and of the top.
constexpr u32 FlCount(u32 slots, u32 top) { return (top - slots) / 4 - 1; }

// Takes the free element that came back last, or of a new list the last one: its offset, 0 when
// there is none. The top is an offset as well.
inline u32 take_free(void* base, u32* top) {
  const u32 element = *at_offset<u32>(base, *top - 4);
  if (element != 0) *top -= 4;
  return element;
}
inline void give_back(void* base, u32* top, u32 element) {
  *at_offset<u32>(base, *top) = element;
  *top += 4;
}
