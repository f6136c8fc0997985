#include "network/address_texts.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <new>
#include <string_view>

#include "base/big_endian.h"
#include "network/name_lookup_cache.h"
#include "network/network_calls.h"
#include "network/network_handles.h"
#include "network/own_addresses.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

using network::AddressText;
using network::PortText;
using std::u16string_view;

namespace {

constexpr VEM_UC kErrorText[] = u"*** ERROR ***";

// The calling thread's record, which holds the texts handed out.
NiThreadRecord* thread_texts(const VEM_UC* caller) {
  NiThreadRecord* thread = NiIGetThrGlob();
  if (thread == nullptr) TRACE(1, u"%s: NiIGetThrGlob failed\n", caller);
  return thread;
}

i32 copy_text(u16string_view text, VEM_UC* buffer, u32 capacity, u32 needed) {
  if (buffer == nullptr) return NIEINVAL;
  if (capacity < needed) return NIETOO_SMALL;
  *std::copy(text.begin(), text.end(), buffer) = 0;
  return 0;
}

}  // namespace

// ---- Addresses and ports ---------------------------------------------------------------------
AddressText::AddressText(u32 address) {
  const u32 value = NiNtohl(address);
  snprintfTruncU16(text, std::size(text), u"%d.%d.%d.%d", value >> 24, value >> 16 & 0xFF,
                   value >> 8 & 0xFF, value & 0xFF);
}

PortText::PortText(u16 port) {
  const u32 value = NiNtohs(port);
  snprintfTruncU16(text, std::size(text), u"%2.2X.%2.2X/%4.4u", value >> 8, value & 0xFF, value);
}

i32 NiAdrToStr2(const u32* address, VEM_UC* buffer, u32 capacity) {
  return copy_text(AddressText(address != nullptr ? *address : 0).text, buffer, capacity, 16);
}

i32 NiSrvToStr2(u16 port, VEM_UC* buffer, u32 capacity) {
  VEM_UC text[6];
  snprintfTruncU16(text, std::size(text), u"%u", u32{NiNtohs(port)});
  return copy_text(text, buffer, capacity, 6);
}

i32 NiSrvToStrL2(u16 port, VEM_UC* buffer, u32 capacity) {
  return copy_text(PortText(port).text, buffer, capacity, 12);
}

// The thread's adr_str holds an address in its first 16 units and a port in the others.
const VEM_UC* NiAdrToStr(const u32* address) {
  NiThreadRecord* thread = thread_texts(u"NiAdrToStr");
  if (thread == nullptr) return kErrorText;
  NiAdrToStr2(address, thread->adr_str, 16);
  return thread->adr_str;
}

const VEM_UC* NiSrvToStr(u16 port) {
  NiThreadRecord* thread = thread_texts(u"NiSrvToStr");
  if (thread == nullptr) return kErrorText;
  NiSrvToStr2(port, thread->adr_str + 16, 12);
  return thread->adr_str + 16;
}

const VEM_UC* NiSrvToStrL(u16 port) {
  NiThreadRecord* thread = thread_texts(u"NiSrvToStrL");
  if (thread == nullptr) return kErrorText;
  NiSrvToStrL2(port, thread->adr_str + 16, 12);
  return thread->adr_str + 16;
}

const VEM_UC* NiIAddrToHost(const u32* address, u8 fully_qualified, u8 cache_only) {
  NiThreadRecord* thread = thread_texts(u"NiIAddrToHost");
  if (thread == nullptr) return kErrorText;
  NiHsiGetHostName(address, thread->host_str, std::size(thread->host_str), fully_qualified != 0,
                   cache_only != 0 ? NI_LOOKUP_CACHE_ONLY : NI_LOOKUP);
  return thread->host_str;
}

const VEM_UC* NiINoToServ(u16 port, u8 cache_only) {
  NiThreadRecord* thread = thread_texts(u"NiINoToServ");
  if (thread == nullptr) return kErrorText;
  NiHsiGetServName(port, thread->serv_str, std::size(thread->serv_str),
                   cache_only != 0 ? NI_LOOKUP_CACHE_ONLY : NI_LOOKUP);
  return thread->serv_str;
}

i32 NiCpStrToU16(const char* text, VEM_UC* buffer, u32 capacity) {
  if (text == nullptr || buffer == nullptr) return NIEINVAL;
  const std::string_view bytes = text;
  if (bytes.size() >= capacity) return NIETOO_SMALL;
  *std::transform(bytes.begin(), bytes.end(), buffer,
                  [](char byte) { return static_cast<u8>(byte); }) = 0;
  return 0;
}

i32 NiLocalCheck(const u32* address) {
  if (address == nullptr) {
    TRACE(1, u"%s: parameter is NULL\n", u"NiLocalCheck");
    return 0;
  }
  if (const i32 code = network::ensure_started(); code != 0) return code;
  const bool is_local = NILOCALHOST::localCheck(*address, false);
  TRACE(2, u"%s: address %s is %slocal\n", u"NiLocalCheck", AddressText(*address).text,
        is_local ? u"" : u"not ");
  return is_local ? 1 : 0;
}

void NiTrcSockAddr(const platform::SocketAddress& address, const VEM_UC* label) {
  if (!trace::is_on(2)) return;
  static std::atomic_flag byte_order_reported;
  if (!byte_order_reported.test_and_set()) NiTrcByteOrder();

  VEM_UC host[40];
  if (address.family == SI_AF_INET6) {
    for (u32 i = 0; i < 8; ++i) {
      snprintfTruncU16(host + 5 * i, 6, i < 7 ? u"%4.4x:" : u"%4.4x", get16(&address.ipv6[2 * i]));
    }
  } else {
    NiAdrToStr2(&address.ipv4, host, std::size(host));
  }
  TRACE(2, u"%s host %s, port %s, fam %d (low adr..high adr)\n", label, host,
        PortText(address.port).text, address.family);
}

void network::name_partner_in_error(u32 address, u16 port) {
  ErrReplace(ERR_FLD_ERROR, NiTxt(NIECONN_REFUSED), NiIAddrToHost(&address, 0, 1),
             NiINoToServ(port, 1));
}

// ---- Routes without their passwords ----------------------------------------------------------
namespace {

// The first place of one of the markers "/x/", where x is one of the letters.
std::size_t find_marker(u16string_view route, u16string_view letters) {
  for (std::size_t i = 0; i + 2 < route.size(); ++i) {
    if (route[i] == u'/' && route[i + 2] == u'/' && letters.find(route[i + 1]) != letters.npos) {
      return i;
    }
  }
  return route.size();
}

}  // namespace

i32 NiSecStr2(const VEM_UC* route, VEM_UC* buffer, u32 capacity) try {
  if (route == nullptr || buffer == nullptr) return NIEINVAL;
  u16string_view rest = route;
  if (rest.size() >= capacity) return NIETOO_SMALL;
  std::u16string masked;
  for (;;) {
    // A route with small letters leads nowhere, but holds a password all the same.
    const std::size_t password = find_marker(rest, u"PWpw") + 3;
    masked += rest.substr(0, password);
    if (password > rest.size()) break;
    const bool is_small = rest[password - 2] >= u'a';
    masked += u"***";
    rest.remove_prefix(password);
    // A password may hold any slash but those of the next marker. /S/ is one for the first service
    // of a hop only.
    const std::size_t hop = masked.rfind(is_small ? u"/h/" : u"/H/");
    const bool has_service =
        hop != masked.npos && masked.find(is_small ? u"/s/" : u"/S/", hop) != masked.npos;
    const u16string_view ends = is_small ? u"hpws" : u"HPWS";
    rest.remove_prefix(find_marker(rest, ends.substr(0, has_service ? 3 : 4)));
  }
  if (masked.size() >= capacity) return NIETOO_SMALL;
  *std::copy(masked.begin(), masked.end(), buffer) = 0;
  return 0;
} catch (const std::bad_alloc&) {
  return NIEINTERN;
}

const VEM_UC* NiSecStr(const VEM_UC* route) {
  NiThreadRecord* thread = thread_texts(u"NiSecStr");
  if (thread == nullptr) return nullptr;
  const i32 code = NiSecStr2(route, thread->sec_str, std::size(thread->sec_str));
  if (code == 0) return thread->sec_str;
  TRACE(2, u"%s: NiSecStr2 failed (rc=%d)\n", u"NiSecStr", code);
  return kErrorText;
}
