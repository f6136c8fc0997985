#include "network/name_lookup_cache.h"

#include <algorithm>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <type_traits>

#include "host/host_lookup.h"
#include "network/address_texts.h"
#include "network/lookup_tables.h"
#include "network/network_calls.h"
#include "platform/lock.h"
#include "platform/platform.h"
#include "text/character_classes.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

using network::AddressText;
using network::PortText;
using std::u16string_view;

namespace {

// Takes a decimal number up to the largest from the front of a text.
bool take_number(u16string_view* text, u32 largest, u32* number) {
  *number = 0;
  std::size_t digits = 0;
  for (; digits < text->size() && isdigitU16((*text)[digits]); ++digits) {
    *number = *number * 10 + ((*text)[digits] - u'0');
    if (*number > largest) return false;
  }
  text->remove_prefix(digits);
  return digits != 0;
}

bool read_dotted_address(u16string_view text, u32* address) {
  constexpr std::size_t kLongest = 15;
  if (text.size() > kLongest) return false;
  u32 value = 0;
  for (int i = 0; i < 4; ++i) {
    u32 byte;
    if (i != 0) {
      if (!text.starts_with(u'.')) return false;
      text.remove_prefix(1);
    }
    if (!take_number(&text, 255, &byte)) return false;
    value = value << 8 | byte;
  }
  if (!text.empty()) return false;
  *address = NiHtonl(value);
  return true;
}

// ---- The cache of the process ----------------------------------------------------------------
platform::Lock cache_lock;

// Never destroyed: threads may still look names up while the process ends.
std::shared_ptr<NIHSI>& installed_cache() REQUIRES(cache_lock) {
  alignas(std::shared_ptr<NIHSI>) static std::byte room[sizeof(std::shared_ptr<NIHSI>)];
  static auto* const cache = new (room) std::shared_ptr<NIHSI>;
  return *cache;
}

// Keeps the cache alive for the caller's lookup, whoever removes it meanwhile.
std::shared_ptr<NIHSI> current_cache() {
  const platform::LockGuard guard(cache_lock);
  return installed_cache();
}

std::shared_ptr<NIHSI> cache_for_lookup() {
  const platform::LockGuard guard(cache_lock);
  if (installed_cache() == nullptr) network::init_lookup_cache();
  return installed_cache();
}

}  // namespace

i32 NiHslInit(u32 kind, u32 index_size, u32 host_lifetime, u32 host_address_retry,
              u32 host_name_retry, u32 service_lifetime, u32 service_number_retry,
              u32 service_name_retry) try {
  if (kind > 1) return NIEINTERN;
  const platform::LockGuard guard(cache_lock);
  if (installed_cache() != nullptr) return NI_ALREADY;
  auto cache = std::make_unique<NIHSL>();
  cache->init(index_size, host_lifetime, host_address_retry, host_name_retry, service_lifetime,
              service_number_retry, service_name_retry);  // without tables it asks each time
  installed_cache() = std::move(cache);
  return 0;
} catch (const std::bad_alloc&) {
  return NIEINTERN;
}

i32 network::init_lookup_cache() {
  constexpr u32 kUnknown = 10;    // a name may be entered at any moment
  constexpr u32 kNameless = 600;  // only shown texts lack the name of a number
  return NiHslInit(0, 100, 0, kUnknown, kNameless, 0, kUnknown, kNameless);
}

i32 NiHslSet(NIHSI* cache) try {
  const platform::LockGuard guard(cache_lock);
  if (installed_cache() != nullptr) return NI_ALREADY;
  installed_cache().reset(cache);
  return 0;
} catch (const std::bad_alloc&) {
  return NIEINTERN;
}

void NiHslExit() {
  std::shared_ptr<NIHSI> last;  // destroyed after the lock is open again
  const platform::LockGuard guard(cache_lock);
  last.swap(installed_cache());
}

namespace {

// Calls an operation of the process's cache; without a cache the answer is the one given.
template <class Answer, class... Arguments>
Answer call_cache(std::type_identity_t<Answer> without_cache,
                  Answer (NIHSI::*operation)(Arguments...),
                  std::type_identity_t<Arguments>... arguments) {
  const auto cache = current_cache();
  return cache != nullptr ? (cache.get()->*operation)(arguments...) : without_cache;
}

}  // namespace

i32 NiHslSetIndexSize(u32 index_size) {
  return call_cache(NI_ALREADY, &NIHSI::setIndexSize, index_size);
}
u32 NiHslGetIndexSize() { return call_cache(0, &NIHSI::getIndexSize); }
i32 NiHslSetRetryTimeout(u32 seconds) {
  return call_cache(NI_ALREADY, &NIHSI::setRetryTimeout, seconds);
}
u32 NiHslGetRetryTimeout() { return call_cache(0, &NIHSI::getRetryTimeout); }
i32 NiHslSetTraceLimit(u32 milliseconds) {
  return call_cache(NI_ALREADY, &NIHSI::setTraceLimit, milliseconds);
}
u32 NiHslGetTraceLimit() { return call_cache(0, &NIHSI::getTraceLimit); }
i32 NiHslSetTimeFunc(NIHSI::TimeFunc function) {
  return call_cache(NI_ALREADY, &NIHSI::setTimeFunc, function);
}
NIHSI::TimeFunc NiHslGetTimeFunc() { return call_cache(nullptr, &NIHSI::getTimeFunc); }
i32 NiHslFlush() { return call_cache(NI_ALREADY, &NIHSI::flush); }
i32 NiHslDump(VEM_UC* buffer, u32* length) {
  return call_cache(NI_ALREADY, &NIHSI::dump, buffer, length);
}
i32 NiHslForgetPeer(u32 address, u16 port) {
  return call_cache(NI_ALREADY, &NIHSI::forgetPeer, address, port);
}

// ---- Lookups ---------------------------------------------------------------------------------
namespace {

constexpr VEM_UC kTraceModule[] = u"nixxhsl_r";

// Calls a lookup of the process's cache, which is made at first need.
template <class... Arguments>
i32 look_up(i32 (NIHSI::*operation)(Arguments...),
            std::type_identity_t<Arguments>... arguments) try {
  const auto cache = cache_for_lookup();
  return cache != nullptr ? (cache.get()->*operation)(arguments...)
                          : NI_OUT_OF_MEMORY(u"nihsl-init");
} catch (const std::bad_alloc&) {
  return NI_OUT_OF_MEMORY(u"nihsi");
}

// The system's lookups record what they do not find; an answer that was kept must say so, too.
i32 not_found(i32 code, const VEM_UC* name, NiLookupMode mode) {
  const bool is_unknown = code == NIEHOST_UNKNOWN || code == NIESERV_UNKNOWN;
  if (is_unknown && mode == NI_LOOKUP) {
    NI_FAILURE(code, u"");
    ErrReplace(ERR_FLD_ERROR, NiTxt(code), name);
  }
  return code;
}

}  // namespace

i32 NiHsiGetHostAddr(const VEM_UC* host, u32* address, NiLookupMode mode) {
  constexpr VEM_UC kOperation[] = u"nihsi-getHostAddr";
  if (host == nullptr) {
    *address = kLoopbackAddress;
    TRACE(2, u"%s: hostname %s = addr %s\n", kOperation, u"(null)", AddressText(*address).text);
    return 0;
  }
  if (!read_dotted_address(host, address)) {
    const i32 code = look_up(&NIHSI::getHostAddr, host, address, mode);
    if (code != 0) return not_found(code, host, mode);
  }
  TRACE(2, u"%s: hostname '%s' = addr %s\n", kOperation, host, AddressText(*address).text);
  return 0;
}

i32 NiHsiGetHostName(const u32* address, VEM_UC* buffer, u32 length, bool fully_qualified,
                     NiLookupMode mode) {
  constexpr u16string_view kLocalHost = u"localhost";
  if (address == nullptr) {
    if (length <= kLocalHost.size()) return NIETOO_SMALL;
    *std::copy(kLocalHost.begin(), kLocalHost.end(), buffer) = 0;
  } else {
    const i32 code = look_up(&NIHSI::getHostName, *address, buffer, length, fully_qualified, mode);
    if (code != 0) {
      if (length != 0) *buffer = 0;  // for a buffer that does not hold an address either
      NiAdrToStr2(address, buffer, length);
      return code;
    }
  }
  TRACE(2, u"%s: addr %s = hostname '%s'%s\n", u"nihsi-getHostName",
        AddressText(address != nullptr ? *address : 0).text, buffer,
        address != nullptr && fully_qualified ? u" (fq)" : u"");
  return 0;
}

i32 NiHsiGetServNo(const VEM_UC* service, u16* port, NiLookupMode mode) {
  u32 number;
  u16string_view text = service;
  if (take_number(&text, 65535, &number) && text.empty()) {
    *port = NiHtons(static_cast<u16>(number));
  } else {
    const i32 code = look_up(&NIHSI::getServNo, service, port, mode);
    if (code != 0) return not_found(code, service, mode);
  }
  TRACE(2, u"%s: servicename '%s' = port %s\n", u"nihsi-getServNo", service, PortText(*port).text);
  return 0;
}

i32 NiHsiGetServName(u16 port, VEM_UC* buffer, u32 length, NiLookupMode mode) {
  const i32 code = look_up(&NIHSI::getServName, port, buffer, length, mode);
  if (code != 0) {
    if (length != 0) *buffer = 0;
    NiSrvToStr2(port, buffer, length);
    return code;
  }
  TRACE(2, u"%s: port %s = servicename '%s'\n", u"nihsi-getServName", PortText(port).text, buffer);
  return 0;
}

// ---- What every cache has --------------------------------------------------------------------
i32 NIHSI::setTraceLimit(u32 milliseconds) {
  trace_limit_ = milliseconds;
  return 0;
}
u32 NIHSI::getTraceLimit() { return trace_limit_; }
i32 NIHSI::setTimeFunc(TimeFunc function) {
  time_func_ = function;
  return 0;
}
NIHSI::TimeFunc NIHSI::getTimeFunc() { return time_func_; }

namespace {
constexpr u32 kSecondsRound = 65536 * 1000;  // milliseconds after which timeMs begins again
constexpr u32 kMicrosecondsRound = 4'294'967;
}  // namespace

u32 NIHSI::timeMs() {
  if (const TimeFunc function = time_func_) return function() / 1000;
  return static_cast<u32>(platform::wall_clock_seconds() % 65536) * 1000;
}

u32 NIHSI::timeDiff(u32 start, u32 end) {
  if (end >= start) return end - start;
  return end - start + (time_func_.load() != nullptr ? kMicrosecondsRound : kSecondsRound);
}

const VEM_UC* NIHSI::fqHostName(const hostentU* entry) {
  const u16string_view canonical = entry->h_name != nullptr ? entry->h_name : u"";
  if (canonical.find(u'.') == canonical.npos) {
    for (const VEM_UC* const* alias = entry->h_aliases; *alias != nullptr; ++alias) {
      const u16string_view name = *alias;
      const std::size_t first_part = std::ranges::find_if_not(name, isdigitU16) - name.begin();
      const bool is_address = first_part != 0 && name.substr(first_part).starts_with(u'.');
      if (name.find(u'.') != name.npos && !is_address) return *alias;
    }
  }
  return canonical.data();
}

i32 NIHSI::appendText(const VEM_UC* text, VEM_UC* buffer, u32* used, u32 capacity) {
  const u16string_view added = text;
  if (*used + added.size() >= capacity) return NIETOO_SMALL;
  *std::copy(added.begin(), added.end(), buffer + *used) = 0;
  *used += static_cast<u32>(added.size());
  return 0;
}

// ---- Answers of the system in the trace ------------------------------------------------------
namespace {

const VEM_UC* or_null_text(const VEM_UC* text) { return text != nullptr ? text : u"(null)"; }

// A trace line that is put together from pieces.
class PieceLine {
 public:
  template <class... Arguments>
  void add(Format<Arguments...> format, Arguments... arguments) {
    VEM_UC piece[MAX_HOSTNAME_LN + 32];
    snprintfTruncU16(piece, std::size(piece), format, arguments...);
    text_ += piece;
  }

  void add_aliases(const VEM_UC* const* aliases) {
    if (*aliases == nullptr) add(u"; Ali=(null)");
    for (u32 i = 0; aliases[i] != nullptr; ++i) add(u"; Ali[%u]='%s'", i, aliases[i]);
  }

  void write() { TRACE(1, u"%s\n", text_.c_str()); }

 private:
  std::u16string text_;
};

}  // namespace

i32 NIHSI::dumpHostent(const hostentU* entry) {
  PieceLine line;
  line.add(u"HN='%s'", or_null_text(entry->h_name));
  line.add_aliases(entry->h_aliases);
  if (entry->h_addr_list[0] == nullptr) line.add(u"; Add=(null)");
  for (u32 i = 0; entry->h_addr_list[i] != nullptr && entry->h_length == sizeof(u32); ++i) {
    u32 address;
    std::copy_n(entry->h_addr_list[i], sizeof address, reinterpret_cast<u8*>(&address));
    line.add(u"; Add[%u]=%s", i, AddressText(address).text);
  }
  line.write();
  return 0;
}

i32 NIHSI::dumpServent(const serventU* entry) {
  PieceLine line;
  line.add(u"SN='%s'", or_null_text(entry->s_name));
  line.add_aliases(entry->s_aliases);
  line.add(u"; Port=%s", PortText(static_cast<u16>(entry->s_port)).text);
  line.add(u"; PC=%s", or_null_text(entry->s_proto));
  line.write();
  return 0;
}
