#include "base/guarded_memory.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <type_traits>

#include "platform/error_numbers.h"
#include "platform/memory.h"
#include "text/text16.h"
#include "text/utf_converters.h"

using platform::PageAccess;

namespace {

PageAccess access_of(u32 protection) {
  return protection == MEM_READ_ONLY ? PageAccess::kRead : PageAccess::kReadWrite;
}

ShmCode why_not_mapped(u64 size) try {
  return platform::has_free_range(size) ? SHM_EXHAUSTED : SHM_NO_ROOM;
} catch (const std::bad_alloc&) {
  return SHM_EXHAUSTED;
}

// For both kinds of block.
template <typename Block>
i32 protect(Block* block, u32 protection) {
  if (protection > MEM_READ_ONLY || block->protection == protection) return 1;
  if (!platform::set_page_access(block->usable, block->usable_size, access_of(protection))) {
    return 0;
  }
  block->protection = protection;
  return 1;
}

}  // namespace

void NTVmSizes(u64 size, u32 no_guard, u64* pages, u64* usable_bytes, u64* total_pages,
               u64* total_bytes) {
  const u64 page = platform::page_size();
  if (no_guard != 0) {
    *pages = *total_pages = size / page;
    *usable_bytes = *total_bytes = size;
    return;
  }
  *pages = size / page + (size % page != 0);
  *total_pages = *pages + 2;
  *usable_bytes = *pages * page;
  *total_bytes = *total_pages * page;
}

// ---- Private blocks --------------------------------------------------------------------------

void* NTVmAlloc(NTVmBlock* block, u64 size, u32 protection, u32 no_guard) {
  *block = {};
  u64 pages, usable_size, total_pages, total_size;
  NTVmSizes(size, 0, &pages, &usable_size, &total_pages, &total_size);
  if (total_size < size) return nullptr;  // beyond 64 bits
  const u64 guard = no_guard != 0 ? 0 : platform::page_size();
  if (guard == 0) total_size = usable_size;

  u8* const base = static_cast<u8*>(platform::reserve_memory(total_size));
  if (base == nullptr) return nullptr;
  if (!platform::set_page_access(base + guard, usable_size, access_of(protection))) {
    platform::release_memory(base, total_size);
    return nullptr;
  }
  *block = {.base = base,
            .upper_guard = guard != 0 ? base + guard + usable_size : nullptr,
            .usable = base + guard,
            .total_size = total_size,
            .usable_size = usable_size,
            .requested_size = size,
            .protection = protection == MEM_READ_ONLY ? MEM_READ_ONLY : MEM_READ_WRITE,
            .no_guard = no_guard};
  return block->usable;
}

void NTVmFree(NTVmBlock* block) {
  if (block->base != nullptr) platform::release_memory(block->base, block->total_size);
  *block = {};
}

i32 NTVmProtect(NTVmBlock* block, u32 protection) { return protect(block, protection); }

void* NTVmResize(NTVmBlock* block, u64 size, u32 protection, u32 no_guard) {
  NTVmBlock resized;
  if (NTVmAlloc(&resized, size, MEM_READ_WRITE, no_guard) == nullptr) return nullptr;
  std::copy_n(block->usable, std::min(size, block->requested_size), resized.usable);
  NTVmProtect(&resized, protection);
  NTVmFree(block);
  *block = resized;
  return block->usable;
}

// ---- Shared blocks ---------------------------------------------------------------------------

i32 NTShmMapAtFree(i32 mapping, u64 total_size, u64 usable_size, u32 no_guard, u8** usable,
                   u8** lower_guard, u8** upper_guard) {
  void* const view = platform::map_shared_memory(mapping, total_size);
  if (view == nullptr) return why_not_mapped(total_size);
  const i32 result = NTShmSetGuards(static_cast<u8*>(view), usable_size, no_guard, usable,
                                    lower_guard, upper_guard);
  if (result != SHM_OK) platform::release_memory(view, total_size);
  return result;
}

i32 NTShmSetGuards(u8* view_start, u64 usable_size, u32 no_guard, u8** usable, u8** lower_guard,
                   u8** upper_guard) {
  *usable = *lower_guard = *upper_guard = view_start;
  if (no_guard != 0) return SHM_OK;
  const u64 page = platform::page_size();
  *usable = view_start + page;
  *upper_guard = *usable + usable_size;
  const bool guarded = platform::set_page_access(*lower_guard, page, PageAccess::kNone) &&
                       platform::set_page_access(*upper_guard, page, PageAccess::kNone);
  return guarded ? SHM_OK : SHM_FAILED;
}

namespace {

// A block's name as the system wants it. It needs no heap, so that leaving a block cannot fail.
class MappingName {
 public:
  explicit MappingName(const VEM_UC* name) {
    u8* const start = reinterpret_cast<u8*>(text_ + 1);
    u8* end = start;
    const auto code = rscpUtf16ToUtf8(&name, name + strlenU16(name), &end, start + kMostBytes);
    is_valid_ = code == CONV_OK && end != start;
    // Separators divide a name into folders elsewhere.
    std::replace_if(
        start, end, [](u8 byte) { return byte == '/' || byte == '\\'; }, '_');
  }
  bool is_valid() const { return is_valid_; }
  const char* get() const { return text_; }

 private:
  static constexpr std::size_t kMostBytes = 3 * std::extent_v<decltype(NTShmBlock::name)>;
  char text_[1 + kMostBytes + 1] = "/";
  bool is_valid_;
};

i32 shared_memory_code(i32 error) {
  switch (error) {
    case 0:
      return SHM_OK;
    case SYS_ALREADY_EXISTS:
      return SHM_EXISTS;
    case SYS_FILE_NOT_FOUND:
      return SHM_NOT_FOUND;
    default:
      return SHM_FAILED;
  }
}

// open: (name, size, out mapping), as the platform's two ways to a mapping.
template <typename OpenMapping>
i32 open_block(OpenMapping open, NTShmBlock* opened, const VEM_UC* name, u64 size, u32 protection,
               u32 no_guard) {
  *opened = {};
  NTShmBlock block = {.file = platform::kNoFile,
                      .requested_size = size,
                      .protection = MEM_PROTECTION_UNSET,
                      .no_guard = no_guard};
  if (name == nullptr || strlenU16(name) >= std::size(block.name)) return SHM_FAILED;
  const MappingName mapping(name);
  if (!mapping.is_valid()) return SHM_FAILED;
  memcpyU16(block.name, name, strlenU16(name) + 1);
  u64 pages, total_pages;
  NTVmSizes(size, no_guard, &pages, &block.usable_size, &total_pages, &block.total_size);
  if (size == 0 || block.total_size < size) return SHM_FAILED;

  i32 result = shared_memory_code(open(mapping.get(), block.total_size, &block.mapping));
  if (result != SHM_OK) return result;
  result = NTShmMapAtFree(block.mapping, block.total_size, block.usable_size, no_guard,
                          &block.usable, &block.view_start, &block.upper_guard);
  if (result != SHM_OK) {
    platform::close_shared_memory(mapping.get(), block.mapping, platform::kNoFile);
    return result;
  }
  NTShmProtect(&block, protection == MEM_READ_ONLY ? MEM_READ_ONLY : MEM_READ_WRITE);
  *opened = block;
  return SHM_OK;
}

}  // namespace

i32 NTShmCreate(NTShmBlock* block, const VEM_UC* name, u64 size, u32 protection, u32 no_guard,
                i32 file, const void* /*security*/) {
  const auto create = [file](const char* mapping_name, u64 total_size, i32* mapping) {
    return platform::create_shared_memory(mapping_name, total_size, file, mapping);
  };
  const i32 result = open_block(create, block, name, size, protection, no_guard);
  if (result == SHM_OK) block->file = file;
  return result;
}

i32 NTShmAttach(NTShmBlock* block, const VEM_UC* name, u64 size, u32 protection, u32 no_guard) {
  return open_block(platform::open_shared_memory, block, name, size, protection, no_guard);
}

i32 NTShmProtect(NTShmBlock* block, u32 protection) { return protect(block, protection); }

i32 NTShmDetach(NTShmBlock* block) {
  if (!platform::release_memory(block->view_start, block->total_size)) return SHM_NOT_UNMAPPED;
  platform::close_shared_memory(MappingName(block->name).get(), block->mapping, block->file);
  *block = {};
  return SHM_OK;
}
