#include "host/registry_access.h"

#include <algorithm>
#include <memory>
#include <new>
#include <string>

#include "platform/registry.h"
#include "text/text16.h"

namespace {

std::u16string path_of(const VEM_UC* key, const VEM_UC* subkey) {
  const bool is_key_itself = subkey == nullptr || *subkey == 0;
  return is_key_itself ? key : std::u16string(key) + u'\\' + subkey;
}

}  // namespace

i32 NTRegReadValue(const VEM_UC* key, const VEM_UC* subkey, const VEM_UC* name, VEM_UC* buffer,
                   u32 size) try {
  const auto value = platform::registry_value(path_of(key, subkey), name);
  if (!value || value->data.size() > size) return 0;
  std::ranges::copy(value->data, reinterpret_cast<u8*>(buffer));
  const std::size_t units = value->data.size() / sizeof(VEM_UC);
  if (units > 0) buffer[units - 1] = 0;
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}

i32 NTRegWriteValue(const VEM_UC* key, const VEM_UC* subkey, const VEM_UC* name, const void* data,
                    u32 type, u32 size) try {
  const u8* const bytes = static_cast<const u8*>(data);
  return platform::set_registry_value(path_of(key, subkey), name, {type, {bytes, bytes + size}});
} catch (const std::bad_alloc&) {
  return 0;
}

VEM_UC** NTRegEnumSubKeys(const VEM_UC* key, const VEM_UC* subkey) try {
  const std::u16string path = path_of(key, subkey);
  if (!platform::registry_key_exists(path)) return nullptr;
  const std::vector<std::u16string> subkeys = platform::registry_subkeys(path);
  std::unique_ptr<VEM_UC*[], decltype(&NTRegFreeSubKeys)> names(new VEM_UC*[subkeys.size() + 1](),
                                                                NTRegFreeSubKeys);
  for (std::size_t i = 0; i < subkeys.size(); ++i) {
    const std::size_t size = subkeys[i].size() + 1;
    names[i] = memcpyU16(new VEM_UC[size], subkeys[i].c_str(), size);
  }
  return names.release();
} catch (const std::bad_alloc&) {
  return nullptr;
}

void NTRegFreeSubKeys(VEM_UC** names) {
  if (names == nullptr) return;
  for (VEM_UC** name = names; *name != nullptr; ++name) delete[] * name;
  delete[] names;
}
