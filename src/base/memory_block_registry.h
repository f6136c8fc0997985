// memory_block_registry.h
// No program's call leads here yet.
// A list of memory blocks outside the heap, for reports. Nothing is locked.
#pragma once

#include <cstdio>

#include "platform/types.h"

enum MemoryBlockKind : u32 { MEM_BLOCK_SHARED = 1, MEM_BLOCK_EXTENDED = 2 };

enum MemoryBlockCode : i32 {
  MEM_BLOCK_OK = 0,
  MEM_BLOCK_UNKNOWN = 10,
  MEM_BLOCK_NONE = 11,       // the list is empty
  MEM_BLOCK_NOT_ADDED = 12,  // the address is there already, or memory is short
};

i32 NTMemBlockAdd(u64 address, u64 size, u32 kind, u32 key);  // one for an address
i32 NTMemBlockRemove(u64 address);
i32 NTMemBlockFind(u64 address, u64* size, u32* kind, u32* key);
i32 NTMemBlocksClear();

// Writes a label of at most 40 units for the block that an address lies in: 1, or 0 for none.
i32 NTMemBlockDescribe(u64 address, VEM_UC* label);
i32 NTMemBlockDump(std::FILE* stream);  // MEM_BLOCK_OK or MEM_BLOCK_NONE
