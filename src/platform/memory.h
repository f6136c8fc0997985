// memory.h
// No program's call leads here yet, except to the shared memory.
// Memory outside the heap: whole pages whose access can be changed, alone or shared by processes
// under a name.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

u64 page_size();

enum class PageAccess { kNone, kRead, kReadWrite };
void* reserve_memory(u64 size);  // without any access at first; null: there is none
bool release_memory(void* address, u64 size);
bool set_page_access(void* address, u64 size, PageAccess access);

// Memory that processes of the same user share, under a name that begins with its only '/'. It
// lives as long as one of them keeps it open.
// 0 and a handle, SYS_ALREADY_EXISTS or SYS_FILE_NOT_FOUND; SYS_ACCESS_DENIED for everything else,
// such as memory of another user or less than asked for. New memory is cleared.
//
// With the descriptor of a file that is open for reading and writing, the memory is that file's
// content, lengthened as needed. Others can open it while the file stays at its place or its
// creator keeps the descriptor.
constexpr i32 kNoFile = -1;
i32 create_shared_memory(const char* name, u64 size, i32 file, i32* memory);
i32 open_shared_memory(const char* name, u64 size, i32* memory);
// Makes it visible, for release_memory. Null: there is no room.
void* map_shared_memory(i32 memory, u64 size);
void close_shared_memory(const char* name, i32 memory, i32 file);  // and the file

// ---- What there is ---------------------------------------------------------------------------
// A list is whole, or empty when it cannot be read. All of these throw std::bad_alloc.
struct MemoryRegion {
  u64 begin;
  u64 end;
  bool readable;
  bool writable;
  bool executable;
  bool shared;
  std::string source;  // the file behind it, or a name like "[heap]"
};
std::vector<MemoryRegion> memory_regions();  // of this process, in ascending order
bool has_free_range(u64 size);               // between two of them

struct ModuleSection {
  std::string name;
  u64 address;  // from the module's base
  u64 size;
};
struct LoadedModule {
  std::string path;
  u64 base;
  u64 size;
};
std::vector<LoadedModule> loaded_modules();  // the program first
std::vector<ModuleSection> module_sections(const std::string& path);

}  // namespace platform
