// tagged_storage.h
// The heap of the runtime. Every block stands in one list and is framed by marks, so that an
// overrun is noticed when the block is resized or freed, or when the whole heap is checked.
//
// Exhausted memory gives null; a damaged block or an oversized request raises a runtime error. Any
// thread may call every operation. Data is aligned to 8 bytes.
#pragma once

#include <memory>

#include "platform/types.h"

constexpr u32 kRstgLibraryArea = 4;       // the area of all blocks of this library
constexpr u32 kRstgLibraryTag = 248;      // and their tag
constexpr u32 kRstgOneBlock = 254;        // as the tag of a free: the block given
constexpr u32 kRstgEveryTag = 255;        // as the tag of a free by tag: all blocks of the areas
constexpr u64 kRstgMaxSize = 0xFFFFFFD6;  // a block with its frame must fit in 32 bits

// Callers rely on: this fill byte is never written; it leaves new bytes as they come.
constexpr u8 kRstgUnfilled = 222;

// ---- The library's own calls ------------------------------------------------------------------
// Allocates (old is null) or resizes a block; a resized block may move. New bytes are set to the
// fill byte. The reserved values and the name of the calling module are not read. The caller frees
// the block with rstg_free_tagged.
void* rstg_alloc_tagged(void* old, u32 reserved1, u32 reserved2, const VEM_UC* source, u64 size,
                        u8 fill);
int rstg_free_tagged(void* data, u32 tag = kRstgOneBlock);
u32 rstg_std_tag();

// rstg_alloc_tagged without the arguments that nobody reads.
inline void* allocate_tagged(u64 size, u8 fill, void* old = nullptr) {
  return rstg_alloc_tagged(old, 0, 0, nullptr, size, fill);
}

// A block that is freed at the end of its scope, also when a runtime error unwinds the stack.
struct FreeTagged {
  void operator()(void* data) const { rstg_free_tagged(data); }
};
template <class T>
using OwnedBlock = std::unique_ptr<T, FreeTagged>;

// Allocates or resizes without fill, then sets the bytes from old_size on to the fill byte.
void* rstg_realloc_fill(u32 reserved, void* old, u64 old_size, u64 new_size, u8 fill,
                        const VEM_UC* source);

// ---- The same with area and tag -----------------------------------------------------------------
void* rstg_get(u32 area, u32 tag, const VEM_UC* source, u64 size, u8 fill);  // size 0 gives null
void* rstg_realloc(u32 area, void* data, const VEM_UC* source, u64 size, u8 fill);
// Tag kRstgOneBlock frees the one block (null is no block); any other tag frees by tag.
int rstg_free(u32 area_mask, void* data, u32 tag);
// Frees every block that has the tag and an area of the mask.
int delst(u32 area_mask, u32 tag);

// ---- Inspection ---------------------------------------------------------------------------------
// 0 when every block is intact, else -1. Callers rely on: it looks at all areas, whatever the mask.
int rstg_check(u32 area_mask);
// Blocks and bytes in use, and the most there have been. Any of the four may be null.
int rstg_stat(u32* blocks, u32* bytes, u32* highest_blocks, u32* highest_bytes);

// ---- An allocator of the application ------------------------------------------------------------
// Called as (null, size) to allocate, (block, size) to resize and (block, 0) to free. It must not
// wait for a thread that uses the storage. Each block stays with the allocator that made it, so the
// hook may change at any time. Setting a new one without any memory left is a runtime error.
using RstgAllocator = void* (*)(void* block, u32 size);
void rstg_set_allocator(RstgAllocator allocator);
RstgAllocator rstg_get_allocator();  // null: the C runtime serves
void rstg_reset_allocator();

// ---- Start and end ------------------------------------------------------------------------------
void rstg_init();  // not needed before the first use
void rstg_exit();

// Plain memory of the C runtime, for short-lived buffers.
void* rstg_plain_alloc(u64 size);
void rstg_plain_free(void* memory);
