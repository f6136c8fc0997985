#include "compression/compression_handles.h"

#include <atomic>
#include <cstdlib>
#include <utility>

#include "compression/work_area.h"
#include "platform/lock.h"

namespace {

constinit platform::Lock pool_lock = {};

struct Slot {
  // Written under the lock, and also read without it.
  std::atomic<CsWorkArea*> area;
  std::atomic<bool> in_use;
  u32 uses GUARDED_BY(pool_lock);
};

constinit Slot slots[CS_HANDLE_COUNT] = {};
constinit u32 total_uses GUARDED_BY(pool_lock) = 0;

bool is_handle(i32 handle) {
  return handle >= CS_FIRST_HANDLE && handle < CS_FIRST_HANDLE + CS_HANDLE_COUNT;
}

Slot* claim_lowest_slot() {
  const platform::LockGuard guard(pool_lock);
  for (Slot& slot : slots) {
    if (slot.in_use) continue;
    slot.in_use = true;
    return &slot;
  }
  return nullptr;
}

// Work areas gather in the lowest slots, which are handed out first.
bool keeps_area(i32 index) REQUIRES(pool_lock) {
  if (index < 2) return true;
  const u32 uses = slots[index].uses;
  return slots[index - 1].area != nullptr && uses >= 10 && uses >= total_uses / 128;
}

}  // namespace

CsWorkArea* CsRNewWorkArea() {
  return static_cast<CsWorkArea*>(std::calloc(1, sizeof(CsWorkArea)));
}

i32 CsRAllocHandle() {
  Slot* const slot = claim_lowest_slot();
  if (slot == nullptr) return CS_NO_HANDLE;
  if (slot->area == nullptr) slot->area = CsRNewWorkArea();

  const platform::LockGuard guard(pool_lock);
  if (slot->area == nullptr) {
    slot->in_use = false;
    return CS_NO_HANDLE;
  }
  if (total_uses >= 1u << 31) CsRResetStatistics();
  slot->uses++;
  total_uses++;
  return CS_FIRST_HANDLE + i32(slot - slots);
}

i32 CsRGetHandle(i32* handle) {
  *handle = CsRAllocHandle();
  return *handle < 0 ? CS_NO_HANDLE : CS_OK;
}

void CsRFreeHandle(i32 handle) {
  if (!is_handle(handle)) return;
  if (CsWorkArea* area = CsRWorkArea(handle)) {
    area->job = CsWorkArea::kIdle;  // the next user cannot go on with this one's data
    CsRFreeHandle(std::exchange(area->test_handle, 0));
  }
  const i32 index = handle - CS_FIRST_HANDLE;
  CsWorkArea* unwanted = nullptr;
  {
    const platform::LockGuard guard(pool_lock);
    if (!keeps_area(index)) unwanted = slots[index].area.exchange(nullptr);
    slots[index].in_use = false;
  }
  std::free(unwanted);
}

void CsRReleaseSlot(i32 slot) {
  if (slot >= 0 && slot < CS_HANDLE_COUNT) CsRFreeHandle(CS_FIRST_HANDLE + slot);
}

void CsRFreeAll() {
  for (i32 slot = 0; slot < CS_HANDLE_COUNT; slot++) CsRReleaseSlot(slot);
}

CsWorkArea* CsRWorkArea(i32 handle) {
  if (!is_handle(handle)) return nullptr;
  const Slot& slot = slots[handle - CS_FIRST_HANDLE];
  return slot.in_use ? slot.area.load() : nullptr;
}

bool CsRHandleValid(i32 handle) { return CsRWorkArea(handle) != nullptr; }

void CsRResetStatistics() {
  const platform::LockGuard guard(pool_lock);
  total_uses = 0;
  for (Slot& slot : slots) slot.uses = 0;
}

void CsRFreeIdleWorkAreas() {
  const platform::LockGuard guard(pool_lock);
  for (Slot& slot : slots) {
    if (!slot.in_use) std::free(slot.area.exchange(nullptr));
  }
}
