// address_space.h
// No program's call leads here yet.
// The regions of the process's address space, what lies in them, and room between them.
#pragma once

#include <vector>

#include "platform/types.h"

// ---- Regions ---------------------------------------------------------------------------------
enum MemoryState : u32 { MEM_COMMITTED = 0x1000, MEM_RESERVED = 0x2000, MEM_FREE = 0x10000 };
enum MemoryType : u32 { MEM_PRIVATE = 0x20000, MEM_MAPPED = 0x40000, MEM_IMAGE = 0x1000000 };
enum MemoryAccess : u32 {
  MEM_NO_ACCESS = 1,
  MEM_READ = 2,
  MEM_WRITE = 4,  // and read
  MEM_EXECUTE = 0x10,
  MEM_EXECUTE_READ = 0x20,
  MEM_EXECUTE_WRITE = 0x40,  // and read
};

const VEM_UC* NTMemStateText(u32 state);
const VEM_UC* NTMemProtectText(u32 protection);
const VEM_UC* NTMemTypeText(u32 type);

struct AddressRegion {
  u64 address;
  u64 size;
  u32 state;
  u32 protection;  // this and the type are 0 when the region is free
  u32 type;
};
constexpr u64 kLowestAddress = 0x10000;
constexpr u64 kHighestAddress = 0x7FFFFFFFF000;
// All between the two, free ones too; none when they cannot be had.
std::vector<AddressRegion> address_regions();

// An address for `size` bytes: the lowest from start on (mode 0), or the highest below start (mode
// 1; start 0 is the end). 0: there is no room. Places are multiples of the granularity.
u64 NTFindFreeRange(u64 start, u64 size, i32 mode);
u64 NTFindFreeRangeGran(u64 start, u64 size, i32 mode, u64 granularity);

// Up (direction 1) or down. Callers rely on: the start of a page goes up to the next one, too.
u64 NTPageRound(u64 address, i32 direction);

// ---- What lies in them -----------------------------------------------------------------------
// The loaders read the process anew. Describe writes the label of what holds an address, cut to
// kMemoryLabel units, and answers 1, or 0 when nothing does. Nothing is locked.
constexpr std::size_t kMemoryLabel = 160;

i32 NTHeapRegionsLoad();                                            // 1
i32 NTHeapRegionsFree();                                            // 0
bool NTHeapRegionAdd(u64 address, u64 size, u32 heap, u32 region);  // false without memory
i32 NTHeapRegionDescribe(u64 address, VEM_UC* label);

i32 NTModulesLoad();  // 1, or 0 without memory
void NTModulesFree();
i32 NTModuleDescribe(u64 address, VEM_UC* label);

// Regions of the system itself: none here.
inline i32 NTSystemRegionsLoad() { return 1; }
inline i32 NTSystemRegionDescribe(u64 /*address*/, VEM_UC* /*label*/) { return 0; }

// ---- Foreign records -------------------------------------------------------------------------
// The optional header of a Windows program in memory; null when its signature is missing.
const u8* NTPeOptionalHeader(const u8* image);

struct HeapEntry {
  u64 address;
  u64 data_size;
  bool is_region;  // then the next two count
  u64 committed;
  u64 uncommitted;
};
u64 NTHeapEntryEnd(const HeapEntry& entry);  // the page behind it
