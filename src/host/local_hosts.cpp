#include "host/local_hosts.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "base/events_semaphores_rwlocks.h"
#include "platform/sockets.h"
#include "text/system_names.h"
#include "text/text16.h"

using platform::HostEntry;

namespace {

bool look_up_own_host(HostEntry* host) {
  std::string name;
  return platform::own_host_name(&name) &&
         platform::host_by_name(name.c_str(), SI_AF_INET, host) == 0;
}

}  // namespace

i32 NTGetLocalAddrs(u32* addresses, i32 maximum, i32* count) try {
  HostEntry host;
  if (!look_up_own_host(&host)) return -1;
  const std::size_t copied = std::min(host.addresses.size(), count_of(maximum));
  for (std::size_t i = 0; i < copied; ++i) {
    std::memcpy(&addresses[i], host.addresses[i].data(), sizeof *addresses);
  }
  *count = static_cast<i32>(copied);
  return 0;
} catch (const std::bad_alloc&) {
  return -1;
}

i32 NTIsLocalHost(const VEM_UC* host) try {
  HostEntry asked, own;  // a dotted address is looked up as its own name
  if (platform::host_by_name(system_name(host).c_str(), SI_AF_INET, &asked) != 0) return 0;
  if (!look_up_own_host(&own)) return 0;
  return std::ranges::find_first_of(asked.addresses, own.addresses) != asked.addresses.end();
} catch (const std::bad_alloc&) {
  return 0;
}

HostEntry* NTHostentCopy(const HostEntry& host) try {
  return new HostEntry(host);
} catch (const std::bad_alloc&) {
  return nullptr;
}

void NTHostentFree(HostEntry* host) { delete host; }

namespace {

// Belongs to the thread that looks up and to the one that waits for it.
struct HostLookup {
  HostLookup() { ThrEvtInit(&ended); }
  ~HostLookup() { ThrEvtDelete(&ended); }
  HostLookup(const HostLookup&) = delete;
  HostLookup& operator=(const HostLookup&) = delete;

  std::string name;
  ThrEvt ended = {};
  std::unique_ptr<HostEntry> host;  // the looking thread's until it has ended
};

std::unique_ptr<HostEntry> look_up(const std::string& name) try {
  auto host = std::make_unique<HostEntry>();
  if (platform::host_by_name(name.c_str(), SI_AF_INET, host.get()) != 0) return nullptr;
  return host;
} catch (const std::bad_alloc&) {
  return nullptr;
}

u32 NTHostLookupThread(void* argument) {
  const std::unique_ptr<std::shared_ptr<HostLookup>> own(
      static_cast<std::shared_ptr<HostLookup>*>(argument));
  HostLookup& lookup = **own;
  lookup.host = look_up(lookup.name);
  ThrEvtSet(&lookup.ended);
  return 0;
}

}  // namespace

HostEntry* NTGetHostByNameTimeout(const VEM_UC* name, u32 milliseconds) try {
  constexpr std::size_t kLongestName = 255;
  const auto lookup = std::make_shared<HostLookup>();
  lookup->name = system_name(name);
  if (lookup->name.empty() || lookup->name.size() > kLongestName) return nullptr;

  auto for_thread = std::make_unique<std::shared_ptr<HostLookup>>(lookup);
  if (platform::thread_start(NTHostLookupThread, for_thread.get(), 0) == nullptr) return nullptr;
  for_thread.release();  // the thread frees it
  return ThrEvtWait(&lookup->ended, milliseconds) == THR_ERR_OK ? lookup->host.release() : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

i32 NTGetShortHostName(VEM_UC* short_name, const VEM_UC* name) try {
  constexpr u32 kTimeLimit = 4000;
  const std::unique_ptr<HostEntry> host(NTGetHostByNameTimeout(name, kTimeLimit));
  if (host == nullptr || host->addresses.empty()) return 0;
  const std::string& address = host->addresses.front();
  HostEntry canonical;
  if (platform::host_by_address(address.data(), static_cast<i32>(address.size()), SI_AF_INET,
                                &canonical) != 0) {
    return 0;
  }
  std::u16string text = text_from_system(canonical.name.substr(0, canonical.name.find('.')));
  text.resize(std::min(text.size(), kShortHostName - 1));
  memcpyU16(short_name, text.c_str(), text.size() + 1);
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}
