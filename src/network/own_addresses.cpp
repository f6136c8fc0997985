#include "network/own_addresses.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <string_view>
#include <utility>
#include <vector>

#include "network/address_texts.h"
#include "network/system_lookups.h"
#include "platform/lock.h"

using platform::LockGuard;

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxlh";

platform::Lock lock = {};

constexpr u32 kNameUnits = 65;  // the system's longest name, and the terminator
VEM_UC host_name[kNameUnits] GUARDED_BY(lock);

// Null when there is no list. Not destroyed at the end of the process: threads may still ask.
std::vector<u32>* addresses GUARDED_BY(lock);

}  // namespace

i32 NILOCALHOST::init() try {
  constexpr VEM_UC kOperation[] = u"nilh-init";
  VEM_UC name[kNameUnits] = {};
  if (const i32 code = NiPMyHostName(name, kNameUnits); code != 0) {
    TRACE_ERROR(u"%s: NiPMyHostName failed (rc=%d)", kOperation, code);
    return NI_FAILURE(code, u"");
  }
  {
    const LockGuard guard(lock);
    std::ranges::copy(name, host_name);
    if (addresses != nullptr) return NI_ALREADY;
  }

  // Asked again when the host has more addresses than there was room for.
  std::vector<u32> found(10);
  for (u32 count = 0;;) {
    const u32 capacity = static_cast<u32>(found.size());
    if (const i32 code = NiPGetHostAddrList(found.data(), capacity, &count); code != 0) {
      TRACE_ERROR(u"%s: NiPGetHostAddrList failed (rc=%d)", kOperation, code);
      return NIEINTERN;
    }
    found.resize(count);
    if (count <= capacity) break;
  }
  found.push_back(kLoopbackAddress);
  const LockGuard guard(lock);
  delete std::exchange(addresses, new std::vector<u32>(std::move(found)));
  return 0;
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"nilh-init");
}

i32 NILOCALHOST::exit() {
  const LockGuard guard(lock);
  delete std::exchange(addresses, nullptr);
  return 0;
}

i32 NILOCALHOST::getMyHostName(VEM_UC* buffer, u32 length) {
  const LockGuard guard(lock);
  const std::u16string_view name = host_name;
  if (length != 0) {
    const std::size_t copied = std::min<std::size_t>(name.size(), length - 1);
    *std::copy_n(name.begin(), copied, buffer) = 0;
  }
  return length > name.size() ? 0 : NI_FAILURE(NIETOO_SMALL, u"");
}

u32 NILOCALHOST::getMyAddress() {
  const LockGuard guard(lock);
  return addresses != nullptr ? addresses->front() : kLoopbackAddress;
}

bool NILOCALHOST::localCheck(u32 address, bool quiet) {
  constexpr VEM_UC kOperation[] = u"nilh-localCheck";
  const LockGuard guard(lock);
  if (addresses == nullptr) {
    if (!quiet) TRACE(2, u"%s: NILOCALHOST class not initialized\n", kOperation);
    return false;
  }
  TRACE(2, u"%s: using local address list\n", kOperation);
  if (std::ranges::find(*addresses, address) == addresses->end()) return false;
  TRACE(3, u"%s: matched local address: %s\n", kOperation, network::AddressText(address).text);
  return true;
}
