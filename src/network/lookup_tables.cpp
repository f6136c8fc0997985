#include "network/lookup_tables.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <string_view>

#include "host/host_lookup.h"
#include "network/address_texts.h"
#include "network/system_lookups.h"
#include "platform/platform.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using network::AddressText;
using network::LookupAnswer;
using network::LookupKind;
using network::LookupTable;
using network::LookupWords;
using network::PortText;
using platform::LockGuard;
using std::u16string_view;

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxhsl_r";
constexpr u32 kDay = 86400;

constexpr LookupKind kHosts = {
    NIEHOST_UNKNOWN,
    60,
    u"hostname",
    u"%s: hostbuf overflow\n",
    {u"nihsl-getHostAddr", u"%s: found hostname '%s' in cache\n",
     u"%s: retrying to get address for '%s'\n", u"%s: got hostname '%s' from operation system\n",
     u"%s: hostname '%s' not found by operation system\n",
     u"%s: to get '%s' %s in %ums (tl=%ums%s%s)\n"},
    {u"nihsl-getHostName", u"%s: found address %s in cache\n",
     u"%s: retrying to get hostname for '%s'\n", u"%s: got address %s from operation system\n",
     u"%s: address %s not found by operation system\n",
     u"%s: to get %s %s in %ums (tl=%ums%s%s)\n"}};

constexpr LookupKind kServices = {
    NIESERV_UNKNOWN,
    20,
    u"servicename",
    u"%s: servbuf overflow\n",
    {u"nihsl-getServNo", u"%s: found servicename '%s' in cache\n",
     u"%s: retrying to get port number for '%s'\n",
     u"%s: got servicename '%s' from operation system\n",
     u"%s: servicename '%s' not found by operation system\n",
     u"%s: to get '%s' %s in %ums (tl=%ums%s%s)\n"},
    {u"nihsl-getServName", u"%s: found port number %s in cache\n",
     u"%s: retrying to get servicename for '%s'\n", u"%s: got port %s from operation system\n",
     u"%s: port %s not found by operation system\n", u"%s: to get %s %s in %ums (tl=%ums%s%s)\n"}};

u32 or_a_day(u32 seconds) { return seconds != 0 ? seconds : kDay; }
i64 seconds_now() { return platform::wall_clock_seconds(); }

// Not when the clock was set back either: nobody knows then how old the answer is.
bool is_good(const LookupAnswer& answer, u32 lifetime) {
  const i64 now = seconds_now();
  return now <= answer.expiry && now + lifetime >= answer.expiry;
}

// false, with a line in the trace, when the name is too long to be kept.
bool can_be_kept(u16string_view name, const LookupKind& kind, const VEM_UC* operation) {
  if (name.size() < kind.name_units) return true;
  TRACE_ERROR(u"%s: %s too long for buffer (%u>=%u)", operation, kind.name,
              static_cast<u32>(name.size()), kind.name_units);
  return false;
}

// A name goes to the caller whole or not at all.
i32 give_name(u16string_view name, VEM_UC* buffer, u32 length, const VEM_UC* operation) {
  if (length <= name.size()) {
    TRACE_ERROR(u"%s: buffer too small (%u<=%u)", operation, length, static_cast<u32>(name.size()));
    return NIETOO_SMALL;
  }
  *std::copy(name.begin(), name.end(), buffer) = 0;
  return 0;
}

// What a host's name is to it.
network::LookupStatus status_of_name(bool is_canonical, bool is_qualified) {
  if (is_canonical) return is_qualified ? network::LOOKUP_KNOWN : network::LOOKUP_CANONICAL;
  return is_qualified ? network::LOOKUP_QUALIFIED : network::LOOKUP_ALIAS;
}

LookupAnswer make_answer(network::LookupStatus status, u16string_view name, u32 number,
                         u32 lifetime) {
  LookupAnswer answer = {status, {}, number, seconds_now() + lifetime};
  std::copy(name.begin(), name.end(), answer.name);
  return answer;
}

// ---- Calls of the system ---------------------------------------------------------------------
i32 ask(const VEM_UC* name, hostentU* entry, void* room, i32 size) {
  return NiPGetHostByName2(name, entry, room, size);
}
i32 ask(u32 address, hostentU* entry, void* room, i32 size) {
  return NiPGetHostByAddr2(&address, entry, room, size);
}
i32 ask(const VEM_UC* name, serventU* entry, void* room, i32 size) {
  return NiPGetServByName2(name, entry, room, size);
}
i32 ask(u32 port, serventU* entry, void* room, i32 size) {
  return NiPGetServByPort2(static_cast<u16>(port), entry, room, size);
}

// Asks again with more room for as long as the answer does not fit.
template <class Entry, class Key>
i32 ask_with_room(Key key, const VEM_UC* operation, Entry* entry, std::unique_ptr<u8[]>* room) {
  constexpr i32 kLeast = std::is_same_v<Entry, hostentU> ? 1024 : 256;
  constexpr i32 kMost = 1 << 20;
  for (i32 size = kLeast; size <= kMost; size *= 2) {
    room->reset(new (std::nothrow) u8[static_cast<u32>(size)]);
    if (*room == nullptr) {
      TRACE_ERROR(u"%s: failed to allocate VEM_RAW[%u]", operation, size);
      return NIEINTERN;
    }
    const i32 code = ask(key, entry, room->get(), size);
    if (code != NIETOO_SMALL) return code;
  }
  return NIEINTERN;
}

}  // namespace

// ---- One table -------------------------------------------------------------------------------
namespace network {

std::optional<LookupTable::Place> LookupTable::find(const Matches& matches) {
  const LockGuard guard(lock);
  for (u32 i = 0; i < size && answers[i].status != LOOKUP_FREE; ++i) {
    if (matches(answers[i])) return Place{i, answers[i]};
  }
  return std::nullopt;
}

void LookupTable::keep(const LookupAnswer& answer, const std::optional<Place>& old,
                       const Matches& matches, const VEM_UC* operation) {
  const LockGuard guard(lock);
  if (size == 0) return;
  // The table may have changed while the system was asked.
  if (old && old->position < size && matches(answers[old->position])) {
    answers[old->position] = answer;
    return;
  }
  answers[next] = answer;
  if (++next < size) return;
  next = 0;
  TRACE(2, kind.overflow, operation);
}

void LookupTable::flush() {
  const LockGuard guard(lock);
  std::for_each_n(answers.get(), size, [](LookupAnswer& answer) { answer.status = LOOKUP_FREE; });
  next = 0;
}

void LookupTable::expire(u32 number) {
  const LockGuard guard(lock);
  std::for_each_n(answers.get(), size, [number](LookupAnswer& answer) {
    if (answer.status >= LOOKUP_KNOWN && answer.number == number) answer.expiry = 0;
  });
}

}  // namespace network

// ---- Lookups ---------------------------------------------------------------------------------
NIHSL::NIHSL() : hosts_(kHosts), services_(kServices) {}

bool NIHSL::read(const hostentU& entry, const VEM_UC* operation, SystemAnswer* answer) {
  if (entry.h_addrtype != SI_AF_INET) {
    TRACE_ERROR(u"%s: invalid address type (%d)", operation, entry.h_addrtype);
    return false;
  }
  if (entry.h_length != sizeof answer->number) {
    TRACE_ERROR(u"%s: invalid address length (%d)", operation, entry.h_length);
    return false;
  }
  answer->canonical_name = or_empty(entry.h_name);
  answer->qualified_name = fqHostName(&entry);
  std::memcpy(&answer->number, entry.h_addr_list[0], sizeof answer->number);
  return true;
}

bool NIHSL::read(const serventU& entry, const VEM_UC* operation, SystemAnswer* answer) {
  const u16string_view protocol = or_empty(entry.s_proto);
  if (protocol != u"tcp") {
    TRACE_ERROR(u"%s: invalid protocol type (%s)", operation, or_empty(entry.s_proto));
    return false;
  }
  answer->canonical_name = answer->qualified_name = or_empty(entry.s_name);
  answer->number = static_cast<u16>(entry.s_port);
  return true;
}

template <class Entry, class Key>
i32 NIHSL::ask_system(const LookupWords& words, Key key, const VEM_UC* key_text,
                      SystemAnswer* answer) {
  Entry entry;
  std::unique_ptr<u8[]> room;  // holds the texts of the entry
  const u32 limit = getTraceLimit();
  const u32 start = limit != 0 ? timeMs() : 0;
  const i32 code = ask_with_room(key, words.operation, &entry, &room);
  const u32 took = limit != 0 ? timeDiff(start, timeMs()) : 0;
  if (took > limit) {
    TRACE(1, words.slow, words.operation, key_text, code == 0 ? u"succeeded" : u"failed", took,
          limit, u"; MT", u"; UC");
    if (code == 0) trace_entry(entry);
  }
  if (code != 0) {
    TRACE(2, words.not_found, words.operation, key_text);
    return code;
  }
  if (!read(entry, words.operation, answer)) return NIEINTERN;
  TRACE(2, words.got, words.operation, key_text);
  if (trace::is_on(3)) trace_entry(entry);
  return 0;
}

template <class Entry>
i32 NIHSL::number_of(LookupTable& table, const VEM_UC* name, u32* number, NiLookupMode mode) {
  const LookupWords& words = table.kind.number_of_name;
  const auto matches = [name](const LookupAnswer& answer) {
    return answer.status != network::LOOKUP_NAME_UNKNOWN && u16string_view(answer.name) == name;
  };
  const bool keeps = can_be_kept(name, table.kind, words.operation);
  const auto old = keeps ? table.find(matches) : std::nullopt;
  if (old) {
    TRACE(2, words.found, words.operation, name);
    const bool is_unknown = old->answer.status == network::LOOKUP_NUMBER_UNKNOWN;
    if (is_good(old->answer, is_unknown ? table.number_retry : table.lifetime)) {
      if (is_unknown) return table.kind.unknown;
      *number = old->answer.number;
      return 0;
    }
    TRACE(2, words.retrying, words.operation, name);
  }
  if (mode == NI_LOOKUP_CACHE_ONLY) return table.kind.unknown;

  SystemAnswer found;
  const i32 code = ask_system<Entry>(words, name, name, &found);
  if (code == NI_NO_ANSWER) return table.kind.unknown;  // for now
  if (code != 0 && code != table.kind.unknown) return code;
  if (keeps) {
    auto status = network::LOOKUP_KNOWN;
    if (code != 0) {
      status = network::LOOKUP_NUMBER_UNKNOWN;
    } else if (&table == &hosts_) {
      status = status_of_name(found.canonical_name == name, found.qualified_name == name);
    }
    const u32 lifetime = code == 0 ? table.lifetime : table.number_retry;
    table.keep(make_answer(status, name, found.number, lifetime), old, matches, words.operation);
  }
  if (code == 0) *number = found.number;
  return code;
}

template <class Entry>
i32 NIHSL::name_of(LookupTable& table, u32 number, const VEM_UC* number_text, bool qualified,
                   VEM_UC* buffer, u32 length, NiLookupMode mode) {
  const LookupWords& words = table.kind.name_of_number;
  const auto other_name = qualified ? network::LOOKUP_CANONICAL : network::LOOKUP_QUALIFIED;
  const auto matches = [number, other_name](const LookupAnswer& answer) {
    return answer.number == number && answer.status != network::LOOKUP_NUMBER_UNKNOWN &&
           answer.status != network::LOOKUP_ALIAS && answer.status != other_name;
  };
  const auto old = table.find(matches);
  if (old) {
    TRACE(2, words.found, words.operation, number_text);
    const bool is_unknown = old->answer.status == network::LOOKUP_NAME_UNKNOWN;
    if (is_good(old->answer, is_unknown ? table.name_retry : table.lifetime)) {
      if (is_unknown) return table.kind.unknown;
      return give_name(old->answer.name, buffer, length, words.operation);
    }
    TRACE(2, words.retrying, words.operation, number_text);
  }
  if (mode == NI_LOOKUP_CACHE_ONLY) return table.kind.unknown;

  SystemAnswer found;
  const i32 code = ask_system<Entry>(words, number, number_text, &found);
  if (code == NI_NO_ANSWER) return table.kind.unknown;  // for now
  if (code == table.kind.unknown) {
    table.keep(make_answer(network::LOOKUP_NAME_UNKNOWN, u"", number, table.name_retry), old,
               matches, words.operation);
  }
  if (code != 0) return code;

  const std::u16string& name = qualified ? found.qualified_name : found.canonical_name;
  if (can_be_kept(name, table.kind, words.operation)) {
    const auto status = status_of_name(name == found.canonical_name, name == found.qualified_name);
    table.keep(make_answer(status, name, number, table.lifetime), old, matches, words.operation);
  }
  return give_name(name, buffer, length, words.operation);
}

i32 NIHSL::getHostAddr(const VEM_UC* host, u32* address, NiLookupMode mode) {
  return number_of<hostentU>(hosts_, host, address, mode);
}

i32 NIHSL::getHostName(u32 address, VEM_UC* buffer, u32 length, bool fully_qualified,
                       NiLookupMode mode) {
  return name_of<hostentU>(hosts_, address, AddressText(address).text, fully_qualified, buffer,
                           length, mode);
}

i32 NIHSL::getServNo(const VEM_UC* service, u16* port, NiLookupMode mode) {
  u32 number = 0;
  const i32 code = number_of<serventU>(services_, service, &number, mode);
  if (code == 0) *port = static_cast<u16>(number);
  return code;
}

i32 NIHSL::getServName(u16 port, VEM_UC* buffer, u32 length, NiLookupMode mode) {
  return name_of<serventU>(services_, port, PortText(port).text, false, buffer, length, mode);
}

// ---- Management ------------------------------------------------------------------------------
i32 NIHSL::init(u32 index_size, u32 host_lifetime, u32 host_address_retry, u32 host_name_retry,
                u32 service_lifetime, u32 service_number_retry, u32 service_name_retry) {
  constexpr VEM_UC kOperation[] = u"nihsl-init";
  const LockGuard hosts_guard(hosts_.lock);
  const LockGuard services_guard(services_.lock);
  if (hosts_.answers != nullptr || services_.answers != nullptr) return NIEINTERN;
  hosts_.lifetime = or_a_day(host_lifetime);
  hosts_.number_retry = or_a_day(host_address_retry);
  hosts_.name_retry = or_a_day(host_name_retry);
  services_.lifetime = or_a_day(service_lifetime);
  services_.number_retry = or_a_day(service_number_retry);
  services_.name_retry = or_a_day(service_name_retry);
  if (index_size == 0) {
    TRACE(2, u"%s: disable host/serv bufs\n", kOperation);
    return 0;
  }

  std::unique_ptr<LookupAnswer[]> hosts(new (std::nothrow) LookupAnswer[index_size]());
  if (hosts == nullptr) {
    TRACE_ERROR(u"%s: failed to allocate HOSTBUF[%u]", kOperation, index_size);
    return NIEINTERN;
  }
  std::unique_ptr<LookupAnswer[]> services(new (std::nothrow) LookupAnswer[index_size]());
  if (services == nullptr) {
    TRACE_ERROR(u"%s: failed to allocate SERVBUF[%u]", kOperation, index_size);
    return NIEINTERN;
  }
  hosts_.answers = std::move(hosts);
  services_.answers = std::move(services);
  hosts_.size = services_.size = index_size;
  hosts_.next = services_.next = 0;
  TRACE(2, u"%s: alloc host/serv bufs (%u/%u entries)\n", kOperation, index_size, index_size);
  return 0;
}

i32 NIHSL::setIndexSize(u32 index_size) {
  const LockGuard hosts_guard(hosts_.lock);
  const LockGuard services_guard(services_.lock);
  hosts_.size = services_.size = 0;
  hosts_.answers.reset();
  services_.answers.reset();
  const i32 code = init(index_size, hosts_.lifetime, hosts_.number_retry, hosts_.name_retry,
                        services_.lifetime, services_.number_retry, services_.name_retry);
  if (code != 0) TRACE_ERROR(u"%s: deallocate failed (rc=%d)", u"nihsl-setIndexSize", code);
  return code;
}

u32 NIHSL::getIndexSize() {
  const LockGuard guard(hosts_.lock);
  return hosts_.size;
}

i32 NIHSL::setRetryTimeout(u32 seconds) {
  for (LookupTable* table : {&hosts_, &services_}) {
    table->number_retry = or_a_day(seconds);
    table->name_retry = or_a_day(seconds);
  }
  // Callers rely on: this spelling.
  TRACE(3, u"%s: set retry timout to %u seconds\n", u"nihsl-setRetryTimeout", seconds);
  return 0;
}

u32 NIHSL::getRetryTimeout() { return hosts_.number_retry; }

i32 NIHSL::flush() {
  hosts_.flush();
  services_.flush();
  TRACE(2, u"%s: cache flushed\n", u"nihsl-flush");
  return 0;
}

i32 NIHSL::forgetPeer(u32 address, u16 port) {
  hosts_.expire(address);
  services_.expire(port);
  return 0;
}

// ---- The tables as text ----------------------------------------------------------------------
namespace {

constexpr VEM_UC kHostsHeader[] =
    u"---------------------------------------\n"
    u"#   status  t addr             hostname\n"
    u"---------------------------------------\n";
constexpr VEM_UC kServicesHeader[] =
    u"\n---------------------------------------\n"
    u"#   status    port             service\n"
    u"---------------------------------------\n";

}  // namespace

i32 NIHSL::dump_table(LookupTable& table, const VEM_UC* header, VEM_UC* buffer, u32* used,
                      u32 capacity) {
  constexpr VEM_UC kFlags[] = u"    HFA";  // by status
  const LockGuard guard(table.lock);
  if (table.size == 0) return 0;
  i32 code = appendText(header, buffer, used, capacity);
  for (u32 i = 0; code == 0 && i < table.size; ++i) {
    const LookupAnswer& answer = table.answers[i];
    if (answer.status == network::LOOKUP_FREE) break;
    const bool has_number = answer.status != network::LOOKUP_NUMBER_UNKNOWN;
    const bool has_name = answer.status != network::LOOKUP_NAME_UNKNOWN;
    const AddressText address(answer.number);
    const PortText port(static_cast<u16>(answer.number));
    VEM_UC line[128];
    snprintfTruncU16(line, std::size(line), u"%-4u%-8.8s%c %-15.15s  %s\n", i,
                     has_number && has_name ? u"VALID" : u"UNKNOWN", kFlags[answer.status],
                     !has_number         ? u"-"
                     : &table == &hosts_ ? address.text
                                         : port.text,
                     has_name ? answer.name : u"-");
    code = appendText(line, buffer, used, capacity);
  }
  return code;
}

i32 NIHSL::dump(VEM_UC* buffer, u32* length) {
  const u32 capacity = *length;
  *length = 0;
  if (capacity != 0) *buffer = 0;
  if (getIndexSize() == 0) {
    VEM_UC line[64];
    snprintfTruncU16(line, std::size(line), u"%s: host/servbufs have zero len\n", u"nihsl-dump");
    return appendText(line, buffer, length, capacity);
  }
  const i32 code = dump_table(hosts_, kHostsHeader, buffer, length, capacity);
  return code != 0 ? code : dump_table(services_, kServicesHeader, buffer, length, capacity);
}
