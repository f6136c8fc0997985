#include "network/system_lookups.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <new>
#include <vector>

#include "network/address_texts.h"
#include "network/network_calls.h"
#include "platform/platform.h"
#include "platform/sockets.h"
#include "text/c_runtime_text16.h"
#include "trace/error_record.h"

using network::AddressText;
using network::PortText;

namespace {

constexpr VEM_UC kTraceModule[] = u"ninti";

struct Question {
  i32 code;
  i32 plain_answer;  // the lookup's number for "there is none", which is no failure of the call
  const VEM_UC* detail;
};
constexpr Question kHostName = {NIEHOST_UNKNOWN, WSAHOST_NOT_FOUND, u"%s: hostname '%s' not found"};
constexpr Question kHostAddress = {NIEHOST_UNKNOWN, WSANO_DATA, u"%s: address %s not found"};
constexpr Question kServiceName = {NIESERV_UNKNOWN, WSANO_DATA, u"%s: service '%s' not found"};
constexpr Question kServicePort = {NIESERV_UNKNOWN, 0, u"%s: port %s not found"};

i32 not_found(const Question& question, const VEM_UC* primitive, const VEM_UC* call, i32 error,
              const VEM_UC* asked) {
  if (error == ERANGE) return NIETOO_SMALL;
  const i32 recorded = error == question.plain_answer ? 0 : error;
  // Short of descriptors or memory the system says nothing about the name.
  const bool was_asked = error != WSAEMFILE && error != WSAENOBUFS;
  const i32 code = was_asked ? question.code : i32{NIEINTERN};
  network::record_failure(kTraceModule, __LINE__, code, {call, recorded, 1}, question.detail,
                          primitive, asked);
  ErrReplace(ERR_FLD_ERROR, NiTxt(code), asked);
  const bool is_definite = error != WSATRY_AGAIN && error != WSANO_RECOVERY;
  return is_definite ? code : i32{NI_NO_ANSWER};
}

bool find_own_addresses(std::vector<u32>* found) try {
  std::string name;
  if (!platform::own_host_name(&name)) return false;
  platform::HostEntry host;
  const i32 error = platform::host_by_name(name.c_str(), SI_AF_INET, &host);
  if (error != 0) host.addresses.clear();
  for (const std::string& address : host.addresses) {
    std::memcpy(&found->emplace_back(), address.data(), std::min(address.size(), sizeof(u32)));
  }
  // The own name often leads to a loopback address here, or in a container nowhere.
  std::vector<u32> interfaces;
  if (error == WSAENOBUFS || platform::interface_addresses(&interfaces) == WSAENOBUFS) return false;
  for (const u32 address : interfaces) {
    if (std::ranges::find(*found, address) == found->end()) found->push_back(address);
  }
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace

i32 NiPGetHostByName(const VEM_UC* name, hostentU** entry) {
  *entry = gethostbynameU(name);
  if (*entry != nullptr) return 0;
  return not_found(kHostName, u"NiPGetHostByName", u"gethostbyname", lookup_error(), name);
}

i32 NiPGetHostByName2(const VEM_UC* name, hostentU* entry, void* buffer, i32 length) {
  u32 error = 0;
  if (gethostbyname_rU(name, entry, buffer, length, &error) != nullptr) return 0;
  return not_found(kHostName, u"NiPGetHostByName2", u"gethostbyname_r", static_cast<i32>(error),
                   name);
}

i32 NiPGetHostByAddr(const u32* address, hostentU** entry) {
  *entry = gethostbyaddrU(address, sizeof *address, SI_AF_INET);
  if (*entry != nullptr) return 0;
  return not_found(kHostAddress, u"NiPGetHostByAddr", u"gethostbyaddr", lookup_error(),
                   AddressText(*address).text);
}

i32 NiPGetHostByAddr2(const u32* address, hostentU* entry, void* buffer, i32 length) {
  u32 error = 0;
  if (gethostbyaddr_rU(address, sizeof *address, SI_AF_INET, entry, buffer, length, &error)) {
    return 0;
  }
  return not_found(kHostAddress, u"NiPGetHostByAddr2", u"gethostbyaddr_r", static_cast<i32>(error),
                   AddressText(*address).text);
}

i32 NiPGetServByName(const VEM_UC* name, serventU** entry) {
  *entry = getservbynameU(name, u"tcp");
  if (*entry != nullptr) return 0;
  return not_found(kServiceName, u"NiPGetServByName", u"getservbyname", lookup_error(), name);
}

i32 NiPGetServByName2(const VEM_UC* name, serventU* entry, void* buffer, i32 length) {
  u32 error = 0;
  if (getservbyname_rU(name, u"tcp", entry, buffer, length, &error) != nullptr) return 0;
  return not_found(kServiceName, u"NiPGetServByName2", u"getservbyname_r", static_cast<i32>(error),
                   name);
}

i32 NiPGetServByPort(u16 port, serventU** entry) {
  *entry = getservbyportU(port, u"tcp");
  if (*entry != nullptr) return 0;
  return not_found(kServicePort, u"NiPGetServByPort", u"getservbyport", lookup_error(),
                   PortText(port).text);
}

i32 NiPGetServByPort2(u16 port, serventU* entry, void* buffer, i32 length) {
  u32 error = 0;
  if (getservbyport_rU(port, u"tcp", entry, buffer, length, &error) != nullptr) return 0;
  return not_found(kServicePort, u"NiPGetServByPort2", u"getservbyport_r", static_cast<i32>(error),
                   PortText(port).text);
}

i32 NiPMyHostName(VEM_UC* buffer, i32 length) {
  if (gethostnameU(buffer, length) == 0) return 0;
  return NI_CALL_FAILURE(NIEMYHOSTNAME, u"gethostname", errno, u"NiPMyHostName");
}

i32 NiPGetHostAddrList(u32* addresses, u32 capacity, u32* count) {
  *count = 0;
  std::vector<u32> found;
  if (!find_own_addresses(&found)) return NIEINTERN;
  *count = static_cast<u32>(found.size());
  std::copy_n(found.begin(), std::min(*count, capacity), addresses);
  TRACE(3, u"NiPGetHostAddrList: got %d interface(s) from operating system\n", *count);
  for (u32 i = 0; i < std::min(*count, capacity); i++) {
    TRACE(3, u"\t\t[%d] %s\n", i, AddressText(addresses[i]).text);
  }
  return 0;
}
