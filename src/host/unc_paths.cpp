#include "host/unc_paths.h"

#include <algorithm>
#include <new>
#include <string>
#include <string_view>

#include "host/local_hosts.h"
#include "platform/platform.h"
#include "platform/registry.h"
#include "text/system_names.h"
#include "text/text16.h"
#include "text/text_case.h"

namespace {

void copy(VEM_UC* target, std::u16string_view text) {
  memcpyU16(target, text.data(), text.size())[text.size()] = 0;
}

bool is_this_host(const std::u16string& host) {
  if (host == u".") return true;
  std::string own;
  if (!platform::own_host_name(&own)) return false;
  return strcasecmpU16(host.c_str(), text_from_system(own).c_str()) == 0 ||
         NTIsLocalHost(host.c_str()) != 0;
}

}  // namespace

void NTPathAppendTail(VEM_UC* path, const VEM_UC* tail) {
  std::size_t end = strlenU16(path);
  if (end > 0 && (path[end - 1] == u'\\' || path[end - 1] == u'/')) --end;
  copy(path + end, tail);
}

i32 NTSplitLocalUnc(const VEM_UC* path, VEM_UC* share, VEM_UC* rest) try {
  std::u16string_view text = path;
  if (!text.starts_with(u"\\\\")) return 0;
  text.remove_prefix(2);
  const std::size_t host_end = text.find(u'\\');
  if (host_end == text.npos) return 0;
  const std::size_t share_end = text.find(u'\\', host_end + 1);
  if (share_end == text.npos || share_end == host_end + 1) return 0;
  if (!is_this_host(std::u16string(text.substr(0, host_end)))) return 0;
  copy(share, text.substr(host_end + 1, share_end - host_end - 1));
  copy(rest, text.substr(share_end));
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}

i32 NTShareGetPathReg(const VEM_UC* share, VEM_UC* path, u32 capacity) try {
  constexpr VEM_UC kShares[] =
      u"HKEY_LOCAL_MACHINE\\System\\CurrentControlSet\\Services\\LanmanServer\\Shares";
  constexpr std::size_t kMostData = 1024;
  constexpr std::u16string_view kMark = u"path=";
  const auto value = platform::registry_value(kShares, share);
  if (!value || value->type != platform::REG_MULTI_SZ || value->data.size() > kMostData) return -1;
  std::u16string data(value->data.size() / sizeof(VEM_UC), u'\0');
  std::copy_n(value->data.begin(), data.size() * sizeof(VEM_UC),
              reinterpret_cast<u8*>(data.data()));
  for (std::u16string_view rest = data; !rest.empty();) {
    const std::size_t end = std::min(rest.find(u'\0'), rest.size());
    const std::u16string_view text = rest.substr(0, end);
    if (strncasecmpU16(text.data(), kMark.data(), kMark.size()) == 0) {
      if (capacity <= text.size() - kMark.size()) return -1;
      copy(path, text.substr(kMark.size()));
      return 0;
    }
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return -1;
} catch (const std::bad_alloc&) {
  return -1;
}

void NTUncToLocalPath(VEM_UC* path) try {
  const std::size_t length = strlenU16(path);
  std::u16string share(length + 1, u'\0');
  std::u16string rest(length + 1, u'\0');
  if (NTSplitLocalUnc(path, share.data(), rest.data()) == 0) return;
  VEM_UC local[256];
  if (NTShareGetPathReg(share.c_str(), local, 256) != 0) return;
  if (strlenU16(local) + strlenU16(rest.c_str()) + 1 >= length) return;
  copy(path, local);
  NTPathAppendTail(path, rest.c_str());
} catch (const std::bad_alloc&) {
  // The path stays as it is.
}
