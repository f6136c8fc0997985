#include "base/memory_block_registry.h"

#include <map>
#include <new>

#include "text/formatted_text.h"

namespace {

struct Block {
  u64 size;
  u32 kind;
  u32 key;
};

using Blocks = std::map<u64, Block>;

Blocks& blocks() {
  // Never destroyed, and made without the heap.
  alignas(Blocks) static u8 room[sizeof(Blocks)];
  static Blocks* const blocks = new (room) Blocks;
  return *blocks;
}

}  // namespace

i32 NTMemBlockAdd(u64 address, u64 size, u32 kind, u32 key) try {
  return blocks().try_emplace(address, Block{size, kind, key}).second ? MEM_BLOCK_OK
                                                                      : MEM_BLOCK_NOT_ADDED;
} catch (const std::bad_alloc&) {
  return MEM_BLOCK_NOT_ADDED;
}

i32 NTMemBlockRemove(u64 address) {
  return blocks().erase(address) != 0 ? MEM_BLOCK_OK : MEM_BLOCK_UNKNOWN;
}

i32 NTMemBlockFind(u64 address, u64* size, u32* kind, u32* key) {
  if (blocks().empty()) return MEM_BLOCK_NONE;
  const auto found = blocks().find(address);
  if (found == blocks().end()) return MEM_BLOCK_UNKNOWN;
  *size = found->second.size;
  *kind = found->second.kind;
  *key = found->second.key;
  return MEM_BLOCK_OK;
}

i32 NTMemBlocksClear() {
  blocks().clear();
  return MEM_BLOCK_OK;
}

i32 NTMemBlockDescribe(u64 address, VEM_UC* label) {
  auto block = blocks().upper_bound(address);
  if (block == blocks().begin()) return 0;
  --block;
  if (address - block->first >= block->second.size) return 0;
  switch (block->second.kind) {
    case MEM_BLOCK_SHARED:
      sprintfU16(label, u"SHM[ %d ]", block->second.key);
      break;
    case MEM_BLOCK_EXTENDED:
      sprintfU16(label, u"EM");
      break;
    default:
      sprintfU16(label, u"Unknown");
  }
  return 1;
}

i32 NTMemBlockDump(std::FILE* stream) {
  if (blocks().empty()) return MEM_BLOCK_NONE;
  static constexpr VEM_UC kRule[] = u"--------------------------------------------------";
  static constexpr VEM_UC kColumns[] = u"|%-16.16s|%-18.18s|%-5.5s|%-5.5s|\n";
  fprintfU16(stream, u"\nVEM memory blocks\n-----------------------------\nCount : %d\n",
             static_cast<i32>(blocks().size()));
  fprintfU16(stream, u"-----------------------------\n\n");
  fprintfU16(stream, kColumns, u"Address", u"Size", u"Typ", u"Key");
  fprintfU16(stream, kColumns, kRule, kRule, kRule, kRule);
  for (const auto& [address, block] : blocks()) {
    fprintfU16(stream, u"|%016p|%16I64d K|%5d|%5d|\n", address, block.size / 1024, block.kind,
               block.key);
  }
  fprintfU16(stream, kColumns, kRule, kRule, kRule, kRule);
  fprintfU16(stream, u"\n");
  std::fflush(stream);
  return MEM_BLOCK_OK;
}
