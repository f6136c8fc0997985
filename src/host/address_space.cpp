#include "host/address_space.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>

#include "platform/lasting.h"
#include "platform/memory.h"
#include "text/formatted_text.h"
#include "text/system_names.h"

namespace {

struct NamedValue {
  u32 value;
  const VEM_UC* text;
};

template <std::size_t kCount>
const VEM_UC* text_of(const NamedValue (&texts)[kCount], u32 value, const VEM_UC* unknown) {
  for (const NamedValue& known : texts) {
    if (known.value == value) return known.text;
  }
  return unknown;
}

constexpr NamedValue kStates[] = {
    {MEM_COMMITTED, u"Committed"}, {MEM_RESERVED, u"Reserved"}, {MEM_FREE, u"Free"}};
constexpr NamedValue kProtections[] = {
    {MEM_NO_ACCESS, u"N/A"},
    {MEM_READ, u"R"},
    {MEM_WRITE, u"R/W"},
    {8, u"W/C"},
    {MEM_EXECUTE, u"E"},
    {MEM_EXECUTE_READ, u"E/R"},
    {MEM_EXECUTE_WRITE, u"E/R/W"},
    {0x80, u"E/W/C"},
    {0x100, u"GUARD"},
    {0x200, u"N/C"},
};
constexpr NamedValue kTypes[] = {
    {MEM_PRIVATE, u"Private"}, {MEM_MAPPED, u"Mapped"}, {MEM_IMAGE, u"Image"}};

u32 protection_of(const platform::MemoryRegion& region) {
  if (region.executable) {
    return region.writable ? MEM_EXECUTE_WRITE : region.readable ? MEM_EXECUTE_READ : MEM_EXECUTE;
  }
  return region.writable ? MEM_WRITE : region.readable ? MEM_READ : MEM_NO_ACCESS;
}

template <typename Range>
const Range* holder_of(const std::vector<Range>& ranges, u64 address) {
  const auto found = std::ranges::find_if(
      ranges, [address](const Range& r) { return address >= r.base && address - r.base < r.size; });
  return found != ranges.end() ? &*found : nullptr;
}

}  // namespace

// ---- Regions ---------------------------------------------------------------------------------

const VEM_UC* NTMemStateText(u32 state) { return text_of(kStates, state, u"Unknown"); }
const VEM_UC* NTMemProtectText(u32 protection) { return text_of(kProtections, protection, u"**"); }
const VEM_UC* NTMemTypeText(u32 type) { return text_of(kTypes, type, u"**"); }

std::vector<AddressRegion> address_regions() try {
  const std::vector<platform::LoadedModule> modules = platform::loaded_modules();
  std::vector<AddressRegion> regions;
  u64 end = kLowestAddress;
  const auto add_free = [&regions, &end](u64 next) {
    if (next > end) regions.push_back({end, next - end, MEM_FREE, 0, 0});
  };
  for (const platform::MemoryRegion& region : platform::memory_regions()) {
    if (region.begin < end || region.end > kHighestAddress) continue;
    add_free(region.begin);
    const u32 protection = protection_of(region);
    const bool reserved = protection == MEM_NO_ACCESS && region.source.empty();
    const u32 type = holder_of(modules, region.begin) != nullptr       ? MEM_IMAGE
                     : region.shared || region.source.starts_with('/') ? MEM_MAPPED
                                                                       : MEM_PRIVATE;
    regions.push_back({region.begin, region.end - region.begin,
                       reserved ? MEM_RESERVED : MEM_COMMITTED, protection, type});
    end = region.end;
  }
  if (!regions.empty()) add_free(kHighestAddress);
  return regions;
} catch (const std::bad_alloc&) {
  return {};
}

u64 NTFindFreeRange(u64 start, u64 size, i32 mode) {
  return NTFindFreeRangeGran(start, size, mode, platform::page_size());
}

u64 NTFindFreeRangeGran(u64 start, u64 size, i32 mode, u64 granularity) {
  const auto round_up = [granularity](u64 n) {
    return (n + granularity - 1) / granularity * granularity;
  };
  if (size > kHighestAddress || start > kHighestAddress || mode < 0 || mode > 1) return 0;
  const bool lowest = mode == 0;
  const u64 need = round_up(size);
  const u64 first = lowest ? std::max(round_up(start), kLowestAddress) : kLowestAddress;
  const u64 limit = lowest || start == 0 ? kHighestAddress : round_up(start);
  u64 found = 0;
  for (const AddressRegion& region : address_regions()) {
    if (region.state != MEM_FREE) continue;
    const u64 begin = round_up(std::max(region.address, first));
    const u64 end = std::min(region.address + region.size, limit) / granularity * granularity;
    if (end < begin || end - begin < need) continue;
    if (lowest) return begin;
    found = end - need;
  }
  return found;
}

u64 NTPageRound(u64 address, i32 direction) {
  const u64 page = platform::page_size();
  return address - address % page + (direction == 1 ? page : 0);
}

// ---- What lies in them -----------------------------------------------------------------------

namespace {

struct HeapRegion {
  u64 base;
  u64 size;
  u32 heap;
  u32 region;
};

struct Section {
  u64 base;
  u64 size;
  std::u16string name;
};

struct Module {
  u64 base;
  u64 size;
  std::u16string name;
  std::vector<Section> sections;
};

constinit platform::Lasting<std::vector<HeapRegion>> heap_regions;
constinit platform::Lasting<std::vector<Module>> module_table;

}  // namespace

i32 NTHeapRegionsLoad() try {
  NTHeapRegionsFree();
  for (const platform::MemoryRegion& region : platform::memory_regions()) {
    if (region.source != "[heap]") continue;
    const u32 number = static_cast<u32>(heap_regions->size());
    NTHeapRegionAdd(region.begin, region.end - region.begin, 0, number);
  }
  return 1;
} catch (const std::bad_alloc&) {
  return 1;  // without labels for the heap
}

i32 NTHeapRegionsFree() {
  *heap_regions = std::vector<HeapRegion>();
  return 0;
}

bool NTHeapRegionAdd(u64 address, u64 size, u32 heap, u32 region) try {
  heap_regions->push_back({address, size, heap, region});
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

i32 NTHeapRegionDescribe(u64 address, VEM_UC* label) {
  const HeapRegion* const found = holder_of(*heap_regions, address);
  if (found == nullptr) return 0;
  snprintfTruncU16(label, kMemoryLabel, u"HEAP[ SEG:%d,REG:%d ]", found->heap, found->region);
  return 1;
}

i32 NTModulesLoad() try {
  NTModulesFree();
  for (const platform::LoadedModule& loaded : platform::loaded_modules()) {
    const std::string name = loaded.path.substr(loaded.path.rfind('/') + 1);
    Module& module =
        module_table->emplace_back(Module{loaded.base, loaded.size, text_from_system(name), {}});
    for (const platform::ModuleSection& section : platform::module_sections(loaded.path)) {
      module.sections.push_back(
          {loaded.base + section.address, section.size, text_from_system(section.name)});
    }
  }
  return 1;
} catch (const std::bad_alloc&) {
  NTModulesFree();
  return 0;
}

void NTModulesFree() { *module_table = std::vector<Module>(); }

i32 NTModuleDescribe(u64 address, VEM_UC* label) {
  const Module* const module = holder_of(*module_table, address);
  if (module == nullptr) return 0;
  const Section* const section = holder_of(module->sections, address);
  if (section == nullptr) {
    snprintfTruncU16(label, kMemoryLabel, u"IMAGE[ %s ]", module->name.c_str());
  } else {
    snprintfTruncU16(label, kMemoryLabel, u"IMAGE[ %s (%s) ]", module->name.c_str(),
                     section->name.c_str());
  }
  return 1;
}

// ---- Foreign records -------------------------------------------------------------------------

const u8* NTPeOptionalHeader(const u8* image) {
  constexpr std::size_t kFileHeader = 20;
  if (std::memcmp(image, "MZ", 2) != 0) return image + kFileHeader;
  u32 place;
  std::memcpy(&place, image + 60, sizeof place);
  const bool valid = std::memcmp(image + place, "PE\0\0", 4) == 0;
  return valid ? image + place + 4 + kFileHeader : nullptr;
}

u64 NTHeapEntryEnd(const HeapEntry& entry) {
  const u64 size = entry.is_region ? entry.committed + entry.uncommitted : entry.data_size;
  return NTPageRound(entry.address + size, 1);
}
