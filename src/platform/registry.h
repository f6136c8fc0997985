// registry.h
// The settings that Windows keeps in its registry. Here they are a tree in the process's memory. At
// the start it names the processor and the system's build, and nothing else: programs and tests
// fill in what the library shall find. Keys are paths like
// u"HKEY_LOCAL_MACHINE\\Software\\VEM"; letter case makes no difference in them and in names.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace platform {

enum RegistryType : u32 {
  REG_SZ = 1,
  REG_EXPAND_SZ = 2,  // holds names of environment variables like %PATH%
  REG_BINARY = 3,
  REG_DWORD = 4,
  REG_MULTI_SZ = 7,
};

struct RegistryValue {
  u32 type = REG_SZ;
  std::vector<u8> data;  // texts as 16-bit units with their terminators
};
RegistryValue registry_text(std::u16string_view text);
std::u16string text_of(const RegistryValue& value);

// With the text u"Identifier", and with u"CurrentBuildNumber".
constexpr VEM_UC kProcessorKey[] =
    u"HKEY_LOCAL_MACHINE\\HARDWARE\\DESCRIPTION\\System\\CentralProcessor\\0";
constexpr VEM_UC kSystemKey[] =
    u"HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";

// Adds a key and all above it that are missing.
void create_registry_key(std::u16string_view key);
bool registry_key_exists(std::u16string_view key);
std::vector<std::u16string> registry_subkeys(std::u16string_view key);

// Nothing when the key or the value is missing; the empty name is the key's default value.
std::optional<RegistryValue> registry_value(std::u16string_view key, std::u16string_view name);
// false: there is no such key.
bool set_registry_value(std::u16string_view key, std::u16string_view name, RegistryValue value);

// For the unloading. The next use finds the registry as at the start.
void free_registry();

}  // namespace platform
