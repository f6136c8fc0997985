#include "call/structure_types.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "core/trace_files.h"
#include "platform/lock.h"
#include "tables/fast_index.h"
#include "tables/raise.h"

namespace {

constexpr u32 kFirstCapacity = 32;

struct Directory {
  RuntimeDataId* ids;  // by handle, from kFirstInstalledType on
  u32 count;
  u32 capacity;
  u32 total_bytes;
  FastIndex* index;  // of the descriptors, by their content
};

constinit platform::Lock types_lock = {};
constinit Directory directory GUARDED_BY(types_lock) = {};

bool make_index() REQUIRES(types_lock) {
  return directory.index != nullptr ||
         FastIndexNew(nullptr, zop_type_desc_compare, zop_type_desc_hash2, zop_type_index_key,
                      &directory.index) == kFastIndexDone;
}

bool make_room() REQUIRES(types_lock) {
  if (directory.count < directory.capacity) return true;
  const u32 capacity = directory.capacity == 0 ? kFirstCapacity : 2 * directory.capacity;
  void* const ids = std::realloc(directory.ids, capacity * sizeof(RuntimeDataId));
  if (ids == nullptr) return false;
  directory.ids = static_cast<RuntimeDataId*>(ids);
  directory.capacity = capacity;
  return true;
}

// Null when memory is short.
StructureDescriptor* lasting_copy(const StructureDescriptor& candidate, RuntimeDataId* id) {
  *id = ox_RudiAlloc(candidate.size);
  if (*id == 0) return nullptr;
  auto* const copy = static_cast<StructureDescriptor*>(ox_RudiResolve(*id));
  std::memcpy(copy, &candidate, candidate.size);
  for (const Layout layout : kLayouts) {
    const auto offset = reinterpret_cast<const u8*>(copy->components(layout).data()) -
                        reinterpret_cast<const u8*>(copy);
    copy->heads[layout].component = ox_RudiAdd(*id, static_cast<u32>(offset));
  }
  return copy;
}

struct Installation {
  ZOP_TYPEHANDLE handle;  // 0: no memory
  bool is_new;
  const VEM_UC* fatal_step;  // where that is a runtime error, to be raised outside the lock
};

Installation install(const StructureDescriptor& candidate) {
  const platform::LockGuard guard(types_lock);
  if (!make_index()) return {.fatal_step = u"FastIndexNew"};
  const StructureDescriptor* equal;
  if (zop_type_index_find(&candidate, &equal) == kFastIndexDone) return {equal->handle};

  if (!make_room()) return {.fatal_step = u"RudiToTypeHandle"};
  RuntimeDataId id;
  StructureDescriptor* const installed = lasting_copy(candidate, &id);
  if (installed == nullptr) return {};
  if (zop_type_index_insert(installed) != kFastIndexDone) {
    ox_RudiFree(id);
    return {.fatal_step = u"zopInstallType"};
  }
  installed->handle = kFirstInstalledType + directory.count;
  directory.ids[directory.count++] = id;
  directory.total_bytes += installed->size;
  return {installed->handle, true};
}

}  // namespace

ZOP_RC zopInstallType(ZopTypeCandidate* candidate, bool* is_new, ZOP_TYPEHANDLE* handle) {
  const std::unique_ptr<ZopTypeCandidate, decltype(&zop_type_desc_free)> consumed(
      candidate, zop_type_desc_free);
  const Installation done = install(*candidate->address);
  if (done.fatal_step != nullptr) OX_RAISE_AS(done.fatal_step, u"ZOPTYPE_NO_MEMORY");
  if (done.handle == 0) {
    zop_error_printf(0, u"*> ZopInstallUnicodeStructure : no memory (%d)\n", candidate->size);
    return ZOP_MEMORY_INSUFFICIENT;
  }
  *is_new = done.is_new;
  *handle = done.handle;
  return ZOP_OK;
}

RuntimeDataId TypeHandleToRudi(ZOP_TYPEHANDLE handle) {
  u32 count;
  {
    const platform::LockGuard guard(types_lock);
    count = directory.count;
    if (handle - kFirstInstalledType < count) return directory.ids[handle - kFirstInstalledType];
  }
  OX_RAISE(u"ZOPTYPE_UNKNOWN_HANDLE", handle, kFirstInstalledType, kFirstInstalledType + count);
}

u32 zop_type_of_rudi(RuntimeDataId descriptor) {
  // The descriptors of some runtime types are placeholders that don't tell their own number.
  if (runtime_data_kind(descriptor) == kElementaryTypeId &&
      runtime_data_offset(descriptor) < kBasicTypes) {
    return zop_type_from_runtime(runtime_data_offset(descriptor));
  }
  return zop_type_from_runtime(
      static_cast<const TypeDescriptor*>(ox_RudiResolve(descriptor))->type);
}

TypeLengthsResult zop_type_lengths(Layout, RuntimeDataId descriptor, u32* length,
                                   u32* used_length) {
  if (length == nullptr || used_length == nullptr) return kLengthsMissingArgument;
  *length = *used_length = 0;
  if (zop_settings.no_add_field) return kLengthsSwitchedOff;
  if (descriptor == 0) return kLengthsNoId;
  if (find_runtime_data(descriptor) == nullptr) return kLengthsUnknownId;
  const StructureDescriptor* const structure = zop_structure_of(descriptor);
  if (structure == nullptr) return kLengthsNoStructure;
  const TypeDescriptor& head = structure->heads[kOwnLayout];
  if (find_runtime_data(head.component) == nullptr) return kLengthsUnknownFields;
  if (head.components <= 1) return head.components == 1 ? kLengthsOneField : kLengthsNoFields;
  *length = head.length;
  *used_length = structure->used_length(kOwnLayout);
  return kLengthsKnown;
}

void zop_types_free_all() {
  const platform::LockGuard guard(types_lock);
  if (zop_traces_all()) {
    zop_trace_printf(u"Number of known structure: %d\n", directory.count);
    zop_trace_printf(u"Total size needed by the structure directory: %d\n", directory.total_bytes);
  }
  while (directory.count > 0) ox_RudiFree(directory.ids[--directory.count]);
  std::free(directory.ids);
  zop_type_index_free();
  directory = {};
}

int zop_type_index_insert(const StructureDescriptor* descriptor) {
  const platform::LockGuard guard(types_lock);
  if (!make_index()) return kFastIndexNoMemory;
  return FastIndexInsert(directory.index, const_cast<StructureDescriptor*>(descriptor));
}

int zop_type_index_find(const StructureDescriptor* like, const StructureDescriptor** found) {
  const platform::LockGuard guard(types_lock);
  void* entry;
  if (directory.index == nullptr || FastIndexFind(directory.index, like, &entry) != 0) {
    return kFastIndexAbsent;
  }
  *found = static_cast<const StructureDescriptor*>(entry);
  return kFastIndexDone;
}

void zop_type_index_free() {
  const platform::LockGuard guard(types_lock);
  FastIndexFree(std::exchange(directory.index, nullptr));
}

const void* zop_type_index_key(void*, const void* descriptor) { return descriptor; }

void zop_type_index_stats(u32* installed, double* lookups, double* hits, double* collisions,
                          double* probes, double* grows, double* rehashes) {
  static constexpr FastIndex kUnused = {};
  const platform::LockGuard guard(types_lock);
  *installed = directory.count;
  FastIndexStatistics(directory.index != nullptr ? directory.index : &kUnused, lookups, hits,
                      collisions, probes, grows, rehashes);
}
