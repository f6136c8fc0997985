#include "tables/tagged_storage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <span>

#include "platform/lock.h"
#include "tables/raise.h"

namespace {

constexpr char kLive[] = "LIXO";
constexpr char kFreed[] = "LOXO";
constexpr u8 kTrailer = 255;

// Stands before the data; the trailer byte stands behind it.
struct Block {
  char mark[4];
  u32 area;
  u32 tag;
  u32 allocator;  // its number in allocators
  u8* trailer;
  Block* next;  // the one allocated before this one
  Block* previous;

  u8* data() { return reinterpret_cast<u8*>(this + 1); }
  u64 size() { return static_cast<u64>(trailer - data()); }
};
static_assert(sizeof(Block) == 40);
constexpr u64 kFrame = sizeof(Block) + 1;
static_assert(kRstgMaxSize + kFrame == 0xFFFFFFFF);

Block* block_of(void* data) { return static_cast<Block*>(data) - 1; }

constinit platform::Lock storage_lock = {};

Block* newest GUARDED_BY(storage_lock) = nullptr;

struct Counter {
  u64 now;
  u64 highest;

  void add(u64 change) {  // a decrease wraps around
    now += change;
    highest = std::max(highest, now);
  }
};
Counter blocks GUARDED_BY(storage_lock);
Counter bytes GUARDED_BY(storage_lock);

void* runtime_allocator(void* block, u32 size) {
  if (size > 0) return std::realloc(block, size);
  std::free(block);
  return nullptr;
}

// Every allocator there has been, since each frees its own blocks. The list is never freed.
RstgAllocator first_allocators[] = {runtime_allocator};
constinit std::span<RstgAllocator> allocators GUARDED_BY(storage_lock) = first_allocators;
u32 current_allocator GUARDED_BY(storage_lock) = 0;

// false: it is a new one, and there is no memory to note it.
bool choose_allocator(RstgAllocator allocator) {
  const platform::LockGuard guard(storage_lock);
  const std::size_t number = std::ranges::find(allocators, allocator) - allocators.begin();
  if (number == allocators.size()) {
    auto* const longer = new (std::nothrow) RstgAllocator[number + 1];
    if (longer == nullptr) return false;
    *std::ranges::copy(allocators, longer).out = allocator;
    if (allocators.data() != first_allocators) delete[] allocators.data();
    allocators = {longer, number + 1};
  }
  current_allocator = static_cast<u32>(number);
  return true;
}

bool is_live(const Block* block) { return std::memcmp(block->mark, kLive, 4) == 0; }
bool is_intact(const Block* block) { return is_live(block) && *block->trailer == kTrailer; }

// As is_intact, and describes a damaged block for the runtime error that follows.
bool check(const Block* block) {
  if (is_intact(block)) return true;
  u32 mark;
  std::memcpy(&mark, block->mark, sizeof mark);
  ox_zenukPar(1, u"%p", block);
  ox_zenukPar(2, u"%u", mark);
  ox_zenukPar(3, u"%u", is_live(block) ? u32{*block->trailer} : 65535);
  return false;
}

void check_size(u64 size, const VEM_UC* function) {
  if (size <= kRstgMaxSize) return;
  OX_RAISE_AS(function, u"RSTG_GET_TOO_MUCH", size);
}

void set_size(Block* block, u64 size) {
  block->trailer = block->data() + size;
  *block->trailer = kTrailer;
}

void fill_from(Block* block, u64 from, u8 fill) {
  const u64 size = block->size();
  if (fill != kRstgUnfilled && from < size) std::memset(block->data() + from, fill, size - from);
}

// Makes the neighbours point to another block, or to each other for a block that leaves the list.
void set_neighbours(const Block* block, Block* as_next, Block* as_previous) REQUIRES(storage_lock) {
  if (block->next != nullptr) block->next->previous = as_previous;
  (block->previous != nullptr ? block->previous->next : newest) = as_next;
}

// Answers what frees its memory.
RstgAllocator take_out(Block* block) REQUIRES(storage_lock) {
  set_neighbours(block, block->next, block->previous);
  blocks.add(-u64{1});
  bytes.add(-block->size());
  std::memcpy(block->mark, kFreed, 4);
  return allocators[block->allocator];
}

}  // namespace

// The lock needs no set-up, and holds as long as anyone can call.
void rstg_init() {}
void rstg_exit() {}

void rstg_set_allocator(RstgAllocator allocator) {
  if (allocator == nullptr) allocator = runtime_allocator;
  if (!choose_allocator(allocator)) OX_RAISE(u"SYSTEM_NO_ROLL", sizeof allocator);
}

RstgAllocator rstg_get_allocator() {
  const platform::LockGuard guard(storage_lock);
  return current_allocator == 0 ? nullptr : allocators[current_allocator];
}

void rstg_reset_allocator() { rstg_set_allocator(nullptr); }

void* rstg_get(u32 area, u32 tag, const VEM_UC*, u64 size, u8 fill) {
  check_size(size, u"rstg_get");
  if (size == 0) return nullptr;

  Block header = {};
  RstgAllocator allocate;
  {
    const platform::LockGuard guard(storage_lock);
    header.allocator = current_allocator;
    allocate = allocators[current_allocator];
  }
  void* memory = allocate(nullptr, static_cast<u32>(size + kFrame));
  if (memory == nullptr) return nullptr;

  std::memcpy(header.mark, kLive, 4);
  header.area = area;
  header.tag = tag;
  Block* block = new (memory) Block(header);
  set_size(block, size);
  fill_from(block, 0, fill);

  const platform::LockGuard guard(storage_lock);
  block->next = newest;
  if (newest != nullptr) newest->previous = block;
  newest = block;
  blocks.add(1);
  bytes.add(size);
  return block->data();
}

void* rstg_realloc(u32, void* data, const VEM_UC*, u64 size, u8 fill) {
  check_size(size, u"rstg_realloc");
  {
    const platform::LockGuard guard(storage_lock);
    Block* block = block_of(data);
    if (check(block)) {
      const u64 old_size = block->size();
      const RstgAllocator reallocate = allocators[block->allocator];
      void* memory = reallocate(block, static_cast<u32>(size + kFrame));
      if (memory == nullptr) return nullptr;

      block = static_cast<Block*>(memory);
      set_neighbours(block, block, block);
      set_size(block, size);
      fill_from(block, old_size, fill);
      bytes.add(size - old_size);
      return block->data();
    }
  }
  OX_RAISE(u"RSTG_REALLOC_ILLEGAL_ADDRESS");
}

int rstg_free(u32 area_mask, void* data, u32 tag) {
  if (tag != kRstgOneBlock) return delst(area_mask, tag);
  if (data == nullptr) return 0;
  Block* const block = block_of(data);
  RstgAllocator free = nullptr;
  {
    const platform::LockGuard guard(storage_lock);
    if (check(block)) free = take_out(block);
  }
  if (free == nullptr) OX_RAISE(u"RSTG_FREE_ILLEGAL_ADDRESS");
  free(block, 0);  // hundreds of megabytes take long, and nobody else need wait for that
  return 0;
}

int delst(u32 area_mask, u32 tag) {
  {
    const platform::LockGuard guard(storage_lock);
    Block* block = newest;
    while (block != nullptr && check(block)) {
      Block* next = block->next;
      const bool has_tag = tag == kRstgEveryTag || tag == block->tag;
      if (has_tag && (block->area & area_mask) != 0) take_out(block)(block, 0);
      block = next;
    }
    if (block == nullptr) return 0;
  }
  OX_RAISE(u"RSTG_FREE_DESTROYED");
}

void* rstg_alloc_tagged(void* old, u32, u32, const VEM_UC* source, u64 size, u8 fill) {
  return old == nullptr ? rstg_get(kRstgLibraryArea, kRstgLibraryTag, source, size, fill)
                        : rstg_realloc(kRstgLibraryArea, old, source, size, fill);
}

int rstg_free_tagged(void* data, u32 tag) { return rstg_free(kRstgLibraryArea, data, tag); }

u32 rstg_std_tag() { return kRstgLibraryTag; }

void* rstg_realloc_fill(u32, void* old, u64 old_size, u64 new_size, u8 fill, const VEM_UC* source) {
  void* data = rstg_alloc_tagged(old, 0, 0, source, new_size, kRstgUnfilled);
  if (data != nullptr && new_size > old_size) {
    std::memset(static_cast<u8*>(data) + old_size, fill, new_size - old_size);
  }
  return data;
}

int rstg_check(u32) {
  const platform::LockGuard guard(storage_lock);
  for (const Block* block = newest; block != nullptr; block = block->next) {
    if (!is_intact(block)) return -1;
  }
  return 0;
}

int rstg_stat(u32* block_count, u32* byte_count, u32* highest_blocks, u32* highest_bytes) {
  const platform::LockGuard guard(storage_lock);
  if (block_count != nullptr) *block_count = static_cast<u32>(blocks.now);
  if (byte_count != nullptr) *byte_count = static_cast<u32>(bytes.now);
  if (highest_blocks != nullptr) *highest_blocks = static_cast<u32>(blocks.highest);
  if (highest_bytes != nullptr) *highest_bytes = static_cast<u32>(bytes.highest);
  return 0;
}

void* rstg_plain_alloc(u64 size) { return std::malloc(size); }
void rstg_plain_free(void* memory) { std::free(memory); }
