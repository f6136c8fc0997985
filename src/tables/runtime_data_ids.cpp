#include "tables/runtime_data_ids.h"

#include <algorithm>
#include <utility>

#include "platform/lock.h"
#include "tables/elementary_types.h"
#include "tables/raise.h"
#include "tables/tagged_storage.h"

namespace {

constexpr u32 kSlots = 16384;
constexpr u32 kFirstIndex = 24;  // index of slot 0; lower ones have never named a block

// Held to hand out a slot or to take it back. Who has an id reads its slot without it.
constinit platform::Lock table_lock = {};
void* blocks[kSlots];  // null: free
// This slot and those behind it have never been handed out.
u32 fresh_slot GUARDED_BY(table_lock);
// Once there are no fresh slots: no free one lies below this.
u32 free_hint GUARDED_BY(table_lock);

// Hands out a slot; false when all are taken.
bool reserve_slot(u32* slot) REQUIRES(table_lock) {
  if (fresh_slot < kSlots) {
    *slot = fresh_slot++;
    return true;
  }
  while (free_hint < kSlots && blocks[free_hint] != nullptr) free_hint++;
  if (free_hint == kSlots) return false;
  *slot = free_hint++;
  return true;
}

void release_slot(u32 slot) {
  if (slot == 0) return;  // its block stays until the end
  void* block;
  {
    const platform::LockGuard guard(table_lock);
    block = std::exchange(blocks[slot], nullptr);
    free_hint = std::min(free_hint, slot);
    if (slot + 1 == fresh_slot) fresh_slot = slot;
  }
  rstg_free_tagged(block);  // raises a runtime error when the block is damaged
}

// The slot that an id names, or null.
void** slot_of(RuntimeDataId id) {
  const u32 index = runtime_data_index(id);
  if (runtime_data_kind(id) != kDataBlockId) return nullptr;
  if (index < kFirstIndex || index >= kFirstIndex + kSlots) return nullptr;
  return &blocks[index - kFirstIndex];
}

[[noreturn]] void raise_invalid(const VEM_UC* function, RuntimeDataId id) {
  ox_zenukPar(1, u"%02lX.%06lX.%08lX", runtime_data_kind(id), runtime_data_index(id),
              runtime_data_offset(id));
  OX_RAISE_AS(function, u"SYSTEM_RUDI_INVALID");
}

}  // namespace

RuntimeDataId ox_RudiSet(u32 kind, u32 index, u32 offset) {
  if (kind < 2 || kind > 12 || kind == 5) {
    OX_RAISE(u"SYSTEM_RUDI_ILLEGAL_MODE", kind, index, offset);
  }
  if (kind == kElementaryTypeId) return make_runtime_data_id(kind, 0, offset);
  if (index > 0xFFFFFF) OX_RAISE(u"SYSTEM_RUDI_OVERFLOW", kind, index, offset);
  return make_runtime_data_id(kind, index, offset);
}

RuntimeDataId ox_RudiOfType(u32 type, u32 length, u32 decimals) {
  return make_runtime_data_id(kElementaryTypeId, 0, ox_XtypElementIndex(type, length, decimals));
}

RuntimeDataId ox_RudiAdd(RuntimeDataId id, u32 delta) {
  const u32 kind = runtime_data_kind(id);
  if (kind != 2 && kind != kDataBlockId && kind != 4 && kind != kElementaryTypeId) {
    raise_invalid(u"ox_RudiAdd", id);
  }
  return make_runtime_data_id(kind, runtime_data_index(id), runtime_data_offset(id) + delta);
}

void* find_runtime_data(RuntimeDataId id) {
  const u32 offset = runtime_data_offset(id);
  if (runtime_data_kind(id) == kElementaryTypeId && offset < kElementaryTypes) {
    return const_cast<TypeDescriptor*>(ox_XtypInit(offset));
  }
  void** slot = slot_of(id);
  if (slot == nullptr || *slot == nullptr) return nullptr;
  return static_cast<u8*>(*slot) + offset;
}

void* ox_RudiResolve(RuntimeDataId id) {
  void* const data = find_runtime_data(id);
  if (data == nullptr) invalid_rudi(id);
  return data;
}

void invalid_rudi(RuntimeDataId id) { raise_invalid(u"invalid_rudi", id); }

void ox_RudiInit() {}  // the table and its lock need no set-up

RuntimeDataId ox_RudiAlloc(u32 size) {
  void* block = allocate_tagged(size, 0);
  if (block == nullptr) return 0;
  const platform::LockGuard guard(table_lock);
  u32 slot;
  if (!reserve_slot(&slot)) {
    rstg_free_tagged(block);
    return 0;
  }
  blocks[slot] = block;
  return make_runtime_data_id(kDataBlockId, slot + kFirstIndex, 0);
}

void ox_RudiFree(RuntimeDataId id) {
  void** slot = slot_of(id);
  if (slot != nullptr && runtime_data_offset(id) == 0) {
    release_slot(static_cast<u32>(slot - blocks));
  }
}

void ox_RudiExit() {
  for (void*& slot : blocks) {
    void* block;
    {
      const platform::LockGuard guard(table_lock);
      block = std::exchange(slot, nullptr);
    }
    rstg_free_tagged(block);  // raises a runtime error when the block is damaged
  }
  const platform::LockGuard guard(table_lock);
  fresh_slot = free_hint = 0;
}
