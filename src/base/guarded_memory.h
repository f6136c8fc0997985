// guarded_memory.h
// No program's call leads here yet.
// Memory outside the heap, for data that wild pointers must not reach: a page without access lies
// before and after it, and it can be made read-only while nobody updates it. It belongs to the
// process or is shared under a name by processes of one user. Callers do not use one block from two
// threads at once.
#pragma once

#include "platform/memory.h"
#include "platform/types.h"

enum MemoryProtection : u32 { MEM_READ_WRITE = 0, MEM_READ_ONLY = 1, MEM_PROTECTION_UNSET = 65535 };

// The sizes of a block. Without guard pages, pages are whole ones only and the bytes as asked for.
void NTVmSizes(u64 size, u32 no_guard, u64* pages, u64* usable_bytes, u64* total_pages,
               u64* total_bytes);

// ---- Private blocks --------------------------------------------------------------------------
struct NTVmBlock {
  u8* base;
  u8* upper_guard;  // null without guard pages
  u8* usable;
  u64 total_size;
  u64 usable_size;  // whole pages
  u64 requested_size;
  u32 protection;
  u32 no_guard;
};

void* NTVmAlloc(NTVmBlock* block, u64 size, u32 protection, u32 no_guard);  // usable, or null
void NTVmFree(NTVmBlock* block);
i32 NTVmProtect(NTVmBlock* block, u32 protection);  // not 0 on success

// Moves the content to a block of another size. Null: there is no memory, and the old one stays.
void* NTVmResize(NTVmBlock* block, u64 size, u32 protection, u32 no_guard);

// ---- Shared blocks ---------------------------------------------------------------------------
enum ShmCode : i32 {
  SHM_OK = 0,
  SHM_FAILED = 1,
  SHM_EXISTS = 2,
  SHM_NOT_FOUND = 3,
  SHM_NO_ROOM = 4,    // no free range of addresses is long enough
  SHM_EXHAUSTED = 5,  // there is one, but the process may have no more
  SHM_NOT_UNMAPPED = 6,
};

struct NTShmBlock {
  i32 file;     // the descriptor that its creator gave, else platform::kNoFile
  i32 mapping;  // the system's handle
  VEM_UC name[128];
  u8* view_start;
  u8* upper_guard;  // the start without guard pages
  u8* usable;
  u64 total_size;
  u64 usable_size;
  u64 requested_size;
  u32 protection;
  u32 no_guard;
};

// Both answer a ShmCode. The block lives until its last user has left it.
//
// With the descriptor of a file that is open for reading and writing, the block is that file's
// content, guard pages included, and stays in it. On success the descriptor belongs to the block.
// The security attributes are not read: only the same user has access.
i32 NTShmCreate(NTShmBlock* block, const VEM_UC* name, u64 size, u32 protection, u32 no_guard,
                i32 file = platform::kNoFile, const void* security = nullptr);
i32 NTShmAttach(NTShmBlock* block, const VEM_UC* name, u64 size, u32 protection, u32 no_guard);
i32 NTShmDetach(NTShmBlock* block);
i32 NTShmProtect(NTShmBlock* block, u32 protection);  // as NTVmProtect

// Makes an open mapping visible and takes the access away from its first and its last page; the
// second call does the latter alone.
i32 NTShmMapAtFree(i32 mapping, u64 total_size, u64 usable_size, u32 no_guard, u8** usable,
                   u8** lower_guard, u8** upper_guard);
i32 NTShmSetGuards(u8* view_start, u64 usable_size, u32 no_guard, u8** usable, u8** lower_guard,
                   u8** upper_guard);
