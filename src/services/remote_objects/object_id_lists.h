// object_id_lists.h
// No program's call leads here yet, except to zop_oarray_count and zop_oarray_at.
// Lists of object ids, 16 bytes each, as a connection keeps the one that its partner has sent. The
// operations replace what a list holds; the source of a copy is another list.
#pragma once

#include "core/control_block.h"

inline u32 zop_oarray_count(const OwnedBytes& list) { return list.length / sizeof(Uuid); }
Uuid zop_oarray_at(const OwnedBytes& list, u32 index);

// So many ids of zeros: 0, or -1 and an empty list.
i32 zop_oarray_alloc(OwnedBytes* list, u32 count);
void zop_oarray_clear(OwnedBytes* list);
void zop_oarray_new(OwnedBytes* list);  // one new id

// Without memory for the copy, each makes one new id; the second also for an empty source.
void zop_oarray_copy(OwnedBytes* list, const OwnedBytes& source);
void zop_oarray_copy_nonempty(OwnedBytes* list, const OwnedBytes& source);
void zop_oarray_copy_prefixed(OwnedBytes* list, const OwnedBytes& source);  // behind a new id
