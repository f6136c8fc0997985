#include "services/remote_objects/object_id_lists.h"

#include "core/connection_memory.h"
#include "core/uuids.h"
#include "services/remote_objects/object_table.h"

namespace {

bool copy_behind_new_id(OwnedBytes* list, const OwnedBytes& source) {
  if (zop_oarray_alloc(list, zop_oarray_count(source) + 1) != 0) return false;
  Uuid id;
  zop_uuid_create_obj(&id);
  std::copy_n(source.data, source.length, std::ranges::copy(id, list->data).out);
  return true;
}

}  // namespace

Uuid zop_oarray_at(const OwnedBytes& list, u32 index) {
  return object_id_at(list.data + index * sizeof(Uuid));
}

i32 zop_oarray_alloc(OwnedBytes* list, u32 count) {
  zop_oarray_clear(list);
  const u64 size = u64{count} * sizeof(Uuid);
  if (size == 0) return 0;
  list->data = size <= INT32_MAX ? static_cast<u8*>(zop_resize(nullptr, size)) : nullptr;
  if (list->data == nullptr) return -1;
  list->length = static_cast<u32>(size);
  return 0;
}

void zop_oarray_clear(OwnedBytes* list) { zop_release(*list); }

void zop_oarray_new(OwnedBytes* list) { copy_behind_new_id(list, {}); }

void zop_oarray_copy(OwnedBytes* list, const OwnedBytes& source) {
  if (zop_oarray_alloc(list, zop_oarray_count(source)) != 0) return zop_oarray_new(list);
  std::copy_n(source.data, list->length, list->data);
}

void zop_oarray_copy_nonempty(OwnedBytes* list, const OwnedBytes& source) {
  source.length == 0 ? zop_oarray_new(list) : zop_oarray_copy(list, source);
}

void zop_oarray_copy_prefixed(OwnedBytes* list, const OwnedBytes& source) {
  if (!copy_behind_new_id(list, source)) zop_oarray_new(list);
}
