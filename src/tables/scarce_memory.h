// scarce_memory.h
// For tests: tagged storage whose memory runs out.
#pragma once

#include <cstdlib>

#include "tables/tagged_storage.h"

// As long as it lives, so many blocks can be allocated or resized.
class ScarceMemory {
 public:
  explicit ScarceMemory(u32 blocks) {
    blocks_left = blocks;
    rstg_set_allocator(allocate);
  }
  ~ScarceMemory() {
    blocks_left = 0xFFFFFFFF;  // for blocks that live on, which stay with their allocator
    rstg_reset_allocator();
  }
  ScarceMemory(const ScarceMemory&) = delete;
  ScarceMemory& operator=(const ScarceMemory&) = delete;

 private:
  static void* allocate(void* block, u32 size) {
    if (size == 0) {
      std::free(block);
      return nullptr;
    }
    if (blocks_left == 0) return nullptr;
    --blocks_left;
    return std::realloc(block, size);
  }
  static inline u32 blocks_left = 0;
};

inline u32 blocks_in_use() {
  u32 blocks;
  rstg_stat(&blocks, nullptr, nullptr, nullptr);
  return blocks;
}
