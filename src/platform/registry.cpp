#include "platform/registry.h"

#include <algorithm>
#include <map>
#include <memory>
#include <utility>

#include "platform/diagnostics.h"
#include "platform/lock.h"

namespace platform {
namespace {

VEM_UC lower(VEM_UC unit) { return unit >= u'A' && unit <= u'Z' ? unit + (u'a' - u'A') : unit; }

struct IgnoreCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const {
    return std::ranges::lexicographical_compare(a, b, {}, lower, lower);
  }
};

template <typename Content>
using ByName = std::map<std::u16string, Content, IgnoreCase>;
using Values = ByName<RegistryValue>;

// Every key under its whole path, so that its subkeys follow it.
using Keys = ByName<Values>;

constinit Lock registry_lock = {};
constinit Keys* all_keys GUARDED_BY(registry_lock) = nullptr;

Values& add_key(Keys* keys, std::u16string_view key) {
  for (std::size_t end = key.find(u'\\'); end != key.npos; end = key.find(u'\\', end + 1)) {
    keys->try_emplace(std::u16string(key.substr(0, end)));
  }
  return (*keys)[std::u16string(key)];
}

Keys& keys() REQUIRES(registry_lock) {
  if (all_keys == nullptr) {
    auto first = std::make_unique<Keys>();
    const auto add_text = [&](const VEM_UC* key, const VEM_UC* name, const std::string& text) {
      if (text.empty()) return;
      add_key(first.get(), key)[name] = registry_text(std::u16string(text.begin(), text.end()));
    };
    add_text(kProcessorKey, u"Identifier", processor_type());
    add_text(kSystemKey, u"CurrentBuildNumber", system_build());
    all_keys = first.release();
  }
  return *all_keys;
}

}  // namespace

RegistryValue registry_text(std::u16string_view text) {
  const std::u16string terminated(text);
  const u8* const bytes = reinterpret_cast<const u8*>(terminated.c_str());
  return {REG_SZ, {bytes, bytes + (text.size() + 1) * sizeof(VEM_UC)}};
}

std::u16string text_of(const RegistryValue& value) {
  std::u16string text(value.data.size() / sizeof(VEM_UC), u'\0');
  std::copy_n(value.data.begin(), text.size() * sizeof(VEM_UC), reinterpret_cast<u8*>(text.data()));
  return text.substr(0, text.find(u'\0'));
}

void create_registry_key(std::u16string_view key) {
  LockGuard guard(registry_lock);
  add_key(&keys(), key);
}

bool registry_key_exists(std::u16string_view key) {
  LockGuard guard(registry_lock);
  return keys().contains(key);
}

std::vector<std::u16string> registry_subkeys(std::u16string_view key) {
  LockGuard guard(registry_lock);
  const std::u16string parent = std::u16string(key) + u'\\';
  std::vector<std::u16string> names;
  for (auto entry = keys().lower_bound(parent); entry != keys().end(); ++entry) {
    const std::u16string_view path = entry->first;
    if (!std::ranges::equal(path.substr(0, parent.size()), parent, {}, lower, lower)) break;
    const std::u16string_view name = path.substr(parent.size());
    if (name.find(u'\\') == name.npos) names.emplace_back(name);
  }
  return names;
}

std::optional<RegistryValue> registry_value(std::u16string_view key, std::u16string_view name) {
  LockGuard guard(registry_lock);
  const auto found = keys().find(key);
  if (found == keys().end()) return std::nullopt;
  const auto value = found->second.find(name);
  if (value == found->second.end()) return std::nullopt;
  return value->second;
}

bool set_registry_value(std::u16string_view key, std::u16string_view name, RegistryValue value) {
  LockGuard guard(registry_lock);
  const auto found = keys().find(key);
  if (found == keys().end()) return false;
  found->second.insert_or_assign(std::u16string(name), std::move(value));
  return true;
}

void free_registry() {
  LockGuard guard(registry_lock);
  delete std::exchange(all_keys, nullptr);
}

}  // namespace platform
