#include "tables/fast_index.h"

#include <span>

#include "tables/tagged_storage.h"

namespace {

constexpr u32 kFirstShift = 8;

void* deletion_mark() { return reinterpret_cast<void*>(1); }
bool is_entry(const void* slot) { return slot != nullptr && slot != deletion_mark(); }

bool holds(const FastIndex& index, const void* slot, const void* key) {
  return is_entry(slot) && index.equals(index.key_of(index.context, slot), key) != 0;
}

bool needs_resize(const FastIndex& index) {
  return index.slots == nullptr || index.full || u64{index.used} * 4 > u64{index.size} * 3;
}

void** find_slot(FastIndex* index, const void* key) {
  u32 hash;
  void** free_slot;
  return FastIndexProbe(index, key, &hash, &free_slot);
}

}  // namespace

FastIndexCode FastIndexNew(void* context, FastIndexEquals equals, FastIndexHash hash,
                           FastIndexKeyOf key_of, FastIndex** index) {
  *index = static_cast<FastIndex*>(allocate_tagged(sizeof(FastIndex), 0));
  if (*index == nullptr) return kFastIndexNoMemory;
  **index = {equals, hash, key_of, context};
  return kFastIndexDone;
}

void FastIndexFree(FastIndex* index) {
  if (index == nullptr) return;
  rstg_free_tagged(index->slots);
  rstg_free_tagged(index);
}

void** FastIndexProbe(FastIndex* index, const void* key, u32* hash, void*** free_slot) {
  *free_slot = nullptr;
  if (index->slots != nullptr) {
    ++index->lookups;
    *hash = index->hash(key);
    // The fold brings the high bits of a weak hash under the mask.
    const u32 home = (*hash >> index->shift ^ *hash) & index->mask;
    u32 position = home;
    do {
      void** const slot = &index->slots[position];
      if (*slot == nullptr) {
        *free_slot = slot;
        return nullptr;
      }
      if (holds(*index, *slot, key)) {
        if (position == home) ++index->hits;
        return slot;
      }
      if (position == home) ++index->collisions;
      ++index->probes;
      position = (position - 1) & index->mask;
    } while (position != home);
  }
  index->full = true;
  return nullptr;
}

FastIndexCode FastIndexResize(FastIndex* index) {
  const bool first = index->slots == nullptr;
  const bool grows = !first && index->deleted <= index->size / 4;
  const u32 shift = first ? kFirstShift : index->shift + grows;
  const u64 bytes = u64{sizeof(void*)} << shift;
  void* const slots = bytes <= kRstgMaxSize ? allocate_tagged(bytes, 0) : nullptr;
  if (slots == nullptr) return kFastIndexNoMemory;

  const OwnedBlock<void*> old_slots(index->slots);
  const u32 old_size = index->size;
  if (!first) ++(grows ? index->grows : index->rehashes);
  index->slots = static_cast<void**>(slots);
  index->shift = shift;
  index->size = 1u << shift;
  index->mask = index->size - 1;
  index->used = index->deleted = 0;
  index->full = false;
  for (void* entry : std::span(old_slots.get(), old_size)) {
    if (is_entry(entry)) FastIndexInsert(index, entry);
  }
  return kFastIndexDone;
}

FastIndexCode FastIndexInsert(FastIndex* index, void* entry) {
  void** free_slot = nullptr;
  while (free_slot == nullptr) {
    if (needs_resize(*index) && FastIndexResize(index) != kFastIndexDone) return kFastIndexNoMemory;
    u32 hash;
    if (FastIndexProbe(index, index->key_of(index->context, entry), &hash, &free_slot) != nullptr) {
      return kFastIndexDuplicate;
    }
  }
  *free_slot = entry;
  ++index->used;
  return kFastIndexDone;
}

FastIndexCode FastIndexFind(FastIndex* index, const void* key, void** entry) {
  void** const slot = find_slot(index, key);
  if (slot == nullptr) return kFastIndexAbsent;
  *entry = *slot;
  return kFastIndexDone;
}

FastIndexCode FastIndexDelete(FastIndex* index, const void* key) {
  void** const slot = find_slot(index, key);
  if (slot == nullptr) return kFastIndexAbsent;
  *slot = deletion_mark();
  ++index->deleted;
  return kFastIndexDone;
}

FastIndexCode FastIndexStatistics(const FastIndex* index, double* lookups, double* hits,
                                  double* collisions, double* probes, double* grows,
                                  double* rehashes) {
  *lookups = index->lookups;
  *hits = index->hits;
  *collisions = index->collisions;
  *probes = index->probes;
  *grows = index->grows;
  *rehashes = index->rehashes;
  return kFastIndexDone;
}

FastIndexCode FastIndexIterBegin(const FastIndex* index, FastIndexIterator* iterator) {
  *iterator = {index, 0, false};
  return kFastIndexDone;
}

FastIndexCode FastIndexIterNext(FastIndexIterator* iterator, u32 max_count, void** entries,
                                u32* count) {
  const FastIndex& index = *iterator->index;
  *count = 0;
  if (iterator->done || index.slots == nullptr) return kFastIndexAbsent;
  while (*count < max_count && iterator->position < index.size) {
    void* const slot = index.slots[iterator->position++];
    if (is_entry(slot)) entries[(*count)++] = slot;
  }
  iterator->done = iterator->position == index.size;
  return kFastIndexDone;
}
