#include "call/parameter_spaces.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "core/value_types.h"

namespace {

// Zeros; null when memory is short.
template <class T>
std::unique_ptr<T[]> make_array(std::size_t count) {
  return std::unique_ptr<T[]>(new (std::nothrow) T[count]());
}

// What the space has made for one entry. The entry's own pointers may be the program's.
struct Owned {
  std::unique_ptr<VEM_UC[]> name;
  std::unique_ptr<u8[]> value;

  // Callers rely on: an empty name stays null, and so ends the array.
  bool copy_name(const VEM_UC* text, u32 units) {
    if (text == nullptr || units == 0 || text[0] == 0) return true;
    name = make_array<VEM_UC>(std::size_t{units} + 1);
    if (name) std::copy_n(text, units, name.get());
    return name != nullptr;
  }
  bool make_value(u32 bytes) { return (value = make_array<u8>(bytes)) != nullptr; }
};

template <class Entry>
class Entries {
 public:
  explicit Entries(u32 count)
      : count_(count),
        entries_(make_array<Entry>(std::size_t{count} + 1)),
        owned_(make_array<Owned>(count)) {}

  bool exist() const { return entries_ && owned_; }
  bool has(u32 index) const { return index < count_; }
  Entry* data() const { return entries_.get(); }

  // The entry gets a copy of its name; a failure leaves the place as it was.
  ZOP_RC store(u32 index, Entry entry, Owned owned = {}) {
    if (!owned.copy_name(entry.name, entry.nlen)) return ZOP_MEMORY_INSUFFICIENT;
    entry.name = owned.name.get();
    entries_[index] = entry;
    owned_[index] = std::move(owned);
    return ZOP_OK;
  }
  void free_value(u32 index) { owned_[index].value.reset(); }

 private:
  u32 count_;
  std::unique_ptr<Entry[]> entries_;
  std::unique_ptr<Owned[]> owned_;
};

struct Space : ZOP_PARAM_SPACE {
  Space(u32 export_count, u32 import_count, u32 table_count)
      : sent(export_count), received(import_count), table_entries(table_count) {
    static_cast<ZOP_PARAM_SPACE&>(*this) = {export_count,    sent.data(), import_count,
                                            received.data(), table_count, table_entries.data()};
  }

  Entries<ZOP_PARAMETER> sent;
  Entries<ZOP_PARAMETER> received;
  Entries<ZOP_TABLE> table_entries;
};

// Null unless the space has that entry.
template <class Entry>
Entries<Entry>* array_with(ZOP_PARAM_SPACE* space, Entries<Entry> Space::*which, u32 index) {
  if (space == nullptr) return nullptr;
  Entries<Entry>& array = static_cast<Space*>(space)->*which;
  return array.has(index) ? &array : nullptr;
}

// An entry's length need not be that of its variable where the value lies outside.
u32 variable_size(const ZOP_PARAMETER& entry) {
  const u32 length = value_type(entry.type).length;
  return holds_address(entry.type) && length != 0 ? length : entry.leng;
}

// With a place of the space's own, which holds the content if there is one.
ZOP_RC store_with_value(Entries<ZOP_PARAMETER>& array, u32 index, ZOP_PARAMETER entry,
                        const void* content) {
  Owned owned;
  if (!owned.make_value(variable_size(entry))) return ZOP_MEMORY_INSUFFICIENT;
  entry.addr = owned.value.get();
  if (content != nullptr) std::memcpy(entry.addr, content, variable_size(entry));
  return array.store(index, entry, std::move(owned));
}

}  // namespace

ZOP_PARAM_SPACE* ZopAllocParamSpaceU(uint32_t exports, uint32_t imports, uint32_t tables) {
  std::unique_ptr<Space> space(new (std::nothrow) Space(exports, imports, tables));
  const bool whole =
      space && space->sent.exist() && space->received.exist() && space->table_entries.exist();
  return whole ? space.release() : nullptr;
}

ZOP_RC ZopFreeParamSpaceU(ZOP_PARAM_SPACE* space) {
  if (space == nullptr) return ZOP_FAILURE;
  delete static_cast<Space*>(space);
  return ZOP_OK;
}

ZOP_RC zop_add_export_param(ZOP_PARAM_SPACE* space, u32 index, const ZOP_PARAMETER& parameter,
                            bool copy_value) {
  auto* const array = array_with(space, &Space::sent, index);
  if (array == nullptr) return ZOP_FAILURE;
  return copy_value ? store_with_value(*array, index, parameter, parameter.addr)
                    : array->store(index, parameter);
}

ZOP_RC ZopAddExportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                          uint32_t name_units, ZOP_TYPEHANDLE type, uint32_t value_bytes,
                          const void* value) {
  const ZOP_PARAMETER parameter = {name, name_units, type, value_bytes, const_cast<void*>(value)};
  return zop_add_export_param(space, index, parameter, true);
}

ZOP_RC ZopAddImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                          uint32_t name_units, ZOP_TYPEHANDLE type, uint32_t value_bytes,
                          void* target) {
  auto* const array = array_with(space, &Space::received, index);
  if (array == nullptr) return ZOP_FAILURE;
  return array->store(index, {name, name_units, type, value_bytes, target});
}

ZOP_RC ZopDefineImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name,
                             uint32_t name_units, ZOP_TYPEHANDLE type, uint32_t value_bytes) {
  auto* const array = array_with(space, &Space::received, index);
  if (array == nullptr || value_bytes == 0) return ZOP_FAILURE;
  if (type == ZOPTYPE_XMLDATA) value_bytes = 0;  // the space keeps a pointer, but no block
  constexpr ZOP_BLOB kEmptyBlob = ZOP_BLOB_INIT;
  return store_with_value(*array, index, {name, name_units, type, value_bytes},
                          type == ZOPTYPE_BLOB ? &kEmptyBlob : nullptr);
}

ZOP_RC ZopAddTableU(ZOP_PARAM_SPACE* space, uint32_t index, const VEM_UC* name, uint32_t name_units,
                    ZOP_TYPEHANDLE line_type, uint32_t line_bytes, ITAB_H table) {
  auto* const array = array_with(space, &Space::table_entries, index);
  if (array == nullptr) return ZOP_FAILURE;
  return array->store(index, {name, name_units, line_type, line_bytes, table});
}

ZOP_RC ZopGetImportParamU(ZOP_PARAM_SPACE* space, uint32_t index, void* target) {
  auto* const array = array_with(space, &Space::received, index);
  if (array == nullptr || target == nullptr) return ZOP_FAILURE;
  ZOP_PARAMETER& entry = array->data()[index];
  if (entry.addr == nullptr) return ZOP_FAILURE;
  std::memmove(target, entry.addr, variable_size(entry));
  entry.addr = nullptr;
  array->free_value(index);
  return ZOP_OK;
}

ITAB_H ZopGetTableHandleU(const ZOP_PARAM_SPACE* space, uint32_t index) {
  return space != nullptr && index < space->tables ? space->table_params[index].ithandle : nullptr;
}
