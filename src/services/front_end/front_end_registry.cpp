#include "services/front_end/front_end_registry.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "platform/registry.h"
#include "text/c_runtime_text16.h"

namespace {

constexpr const VEM_UC* kReleaseKeys[] = {
    kNewestFrontEndKey,
    u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ZOP\\Dirodi\\8.4R",
    u"HKEY_LOCAL_MACHINE\\Software\\VEM\\ZOP\\Dirodi\\8.4N",
};
constexpr const VEM_UC* kOptionKeys[] = {
    u"HKEY_LOCAL_MACHINE\\Software\\VEM\\Dirodi",
    u"HKEY_CURRENT_USER\\Software\\VEM\\Dirodi",
};
constexpr VEM_UC kLogonProgramKey[] =
    u"HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\vemlogon.exe";

constexpr u32 kLogonIfAsked = 620;         // this one version
constexpr u32 kLogonUnlessDeclined = 640;  // and all later ones

std::optional<std::u16string> registered_path(const VEM_UC* key, const VEM_UC* name) {
  constexpr std::size_t kMostBytes = 256;
  const auto value = platform::registry_value(key, name);
  if (!value || value->data.size() > kMostBytes) return {};
  return platform::text_of(*value);
}

std::optional<u32> registered_number(const VEM_UC* key, const VEM_UC* name) {
  const auto value = platform::registry_value(key, name);
  u32 number;
  if (!value || value->data.size() != sizeof number) return {};
  std::memcpy(&number, value->data.data(), sizeof number);
  return number;
}

// A program's version record begins with a mark, and has the major version 10 bytes on.
std::optional<u32> major_version_in(std::FILE* file) {
  constexpr u32 kMark = 0xBD04EFFE;
  for (u32 last_bytes = 0; last_bytes != kMark;) {
    const int byte = std::getc(file);
    if (byte == EOF) return {};
    last_bytes = last_bytes << 8 | static_cast<u32>(byte);
  }
  u8 rest[8];
  if (std::fread(rest, sizeof rest, 1, file) != 1) return {};
  return rest[6] | rest[7] << 8;
}

}  // namespace

i32 zop_gui_path_from_key(const VEM_UC* key, std::u16string* path) {
  const auto registered = registered_path(key, u"Path");
  *path = registered.value_or(u"dirodi");
  return registered ? 0 : 1;
}

i32 zop_gui_find_path(std::u16string* path) {
  for (const VEM_UC* const key : kReleaseKeys) {
    if (zop_gui_path_from_key(key, path) == 0) return 0;
  }
  return 1;
}

void zop_gui_store_path(const VEM_UC* path) {
  platform::create_registry_key(kNewestFrontEndKey);
  platform::set_registry_value(kNewestFrontEndKey, u"Path", platform::registry_text(path));
}

i32 zop_gui_logon_version(u32* version) {
  const auto path = registered_path(kLogonProgramKey, u"");
  if (!path) return 1;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU(path->c_str(), u"rb"),
                                                             std::fclose);
  const auto major = file ? major_version_in(file.get()) : std::nullopt;
  if (!major) return 1;
  *version = *major / 10;
  return 0;
}

u32 zop_gui_launch_logon() {
  u32 version;
  if (zop_gui_logon_version(&version) != 0) return 0;
  const bool by_default = version >= kLogonUnlessDeclined;
  if (!by_default && version != kLogonIfAsked) return 0;
  for (const VEM_UC* const key : kOptionKeys) {
    const auto choice = registered_number(key, by_default ? u"StartVemlogon" : u"LaunchVemlogon");
    if (choice) return *choice;
  }
  return by_default;
}
