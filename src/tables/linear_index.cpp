#include "tables/linear_index.h"

#include <algorithm>
#include <numeric>

#include "tables/raise.h"
#include "tables/tagged_storage.h"

namespace {

// An index with n entries: the record and a unit to spare.
constexpr u32 kRecordWords = 7;
u64 bytes_for(u64 n) { return (kRecordWords + n) * sizeof(u32); }
static_assert(sizeof(TsvLinear) <= kRecordWords * sizeof(u32));

void point_to_entries(TsvLinear* index) { index->entries = reinterpret_cast<u32*>(index + 1); }

TsvLinear* make_scratch(void* memory, u32 capacity) {
  auto* index = new (memory) TsvLinear{kScratchIndexTag, 0, capacity, nullptr};
  point_to_entries(index);
  return index;
}

[[noreturn]] void raise_out_of_memory(const VEM_UC* function, u64 bytes) {
  OX_RAISE_AS(function, u"TSV_LIN_ALLOC_FAILED", bytes, kSessionMemory);
}

// Allocates an index, or resizes the old one. Its entries stay.
TsvLinear* allocate(TsvLinear* old, u32 capacity, const VEM_UC* function) {
  const u64 bytes = bytes_for(capacity);
  void* memory = allocate_tagged(bytes, kRstgUnfilled, old);
  if (memory == nullptr) raise_out_of_memory(function, bytes);
  auto* index = static_cast<TsvLinear*>(memory);
  index->capacity = capacity;
  point_to_entries(index);
  return index;
}

// Sets the entries from first up to last to their own numbers.
void number_entries(TsvLinear* index, u32 first, u32 last) {
  if (first < last) std::iota(index->entries + first, index->entries + last, first);
}

}  // namespace

TsvLinear* ox_LinearNew(u32 tag, u32 capacity) {
  TsvLinear* index = allocate(nullptr, capacity, u"ox_LinearNew");
  index->tag = tag;
  index->fill = 0;
  return index;
}

TsvLinear* ox_LinearFromPhysIndex(u32 tag, u32 fill, u32 capacity, u32 mode) {
  if (mode > 2) {
    OX_RAISE(u"RUNT_ILLEGAL_SWITCH", mode);
  }
  TsvLinear* index = ox_LinearNew(tag, capacity);
  index->fill = fill;
  if (mode != 0) number_entries(index, mode == 1 ? 0 : fill, capacity);
  return index;
}

TsvLinear* ox_LinearCopy(u32 tag, const TsvLinear* index) {
  TsvLinear* copy = ox_LinearNew(tag, index->capacity);
  copy->fill = index->fill;
  std::copy_n(index->entries, index->capacity, copy->entries);
  return copy;
}

TsvLinear* ox_LinearResize(TsvLinear* index, u32 capacity) {
  const u32 old_capacity = index->capacity;
  index = allocate(index, capacity, u"ox_LinearResize");
  number_entries(index, old_capacity, capacity);
  return index;
}

void ox_LinearFree(TsvLinear* index) { rstg_free_tagged(index); }

TsvLinear* ox_LinearNewTemp(u32 capacity) {
  const u64 bytes = bytes_for(capacity);
  void* memory = rstg_plain_alloc(bytes);
  if (memory == nullptr) raise_out_of_memory(u"ox_LinearNewTemp", bytes);
  return make_scratch(memory, capacity);
}

void ox_LinearFreeTemp(TsvLinear* index) { rstg_plain_free(index); }

TsvLinear* ox_LinearInit(u32 words, void* memory) {
  return make_scratch(memory, words - kRecordWords);
}

u32 ox_LinearInsert(TsvLinear* index, u32 position, u32 n) {
  u32* free_slots = index->entries + index->fill;
  const u32 first_slot = *free_slots;
  std::rotate(index->entries + position - 1, free_slots, free_slots + n);
  index->fill += n;
  return first_slot;
}

void ox_LinearDelete(TsvLinear* index, u32 position, u32 n) {
  n = std::min(n, index->fill - position + 1);
  u32* removed = index->entries + position - 1;
  std::rotate(removed, removed + n, index->entries + index->fill);
  index->fill -= n;
}

void ox_LinearMove(TsvLinear* index, u32 from, u32 to) {
  u32* moved = index->entries + from - 1;
  std::rotate(index->entries + to - 1, moved, moved + 1);
}

void ox_LinearSetIdentity(u32 fill, u32 n, TsvLinear* index) {
  index->fill = fill;
  number_entries(index, 0, n);
}

void ox_LinearStorInfo(const TsvLinear* index, u64* allocated, u64* used) {
  *allocated = bytes_for(index->capacity);
  *used = bytes_for(index->fill);
}
