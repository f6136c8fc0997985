#include "gateway/counted_network_calls.h"

#include <algorithm>

#include "base/microsecond_clocks.h"
#include "network/address_texts.h"
#include "network/buffered_connect.h"
#include "network/datagrams.h"
#include "network/network_calls.h"
#include "network/network_settings.h"
#include "platform/lock.h"
#include "trace/trace.h"

constinit std::atomic<GwStatistics*> gw_statistics = nullptr;

namespace {

constexpr u32 kMillion = 1'000'000;

constinit platform::Lock counters_lock = {};  // guards the counters of the installed record
constinit std::atomic<bool> no_name_lookup = false;

GwStatistics* active_record() {
  GwStatistics* const record = gw_statistics.load(std::memory_order_acquire);
  return record != nullptr && record->active != 0 ? record : nullptr;
}

void count(u32 GwStatistics::*counter) {
  if (GwStatistics* const record = active_record()) {
    const platform::LockGuard guard(counters_lock);
    ++(record->*counter);
  }
}

// Callers rely on: one carry at a time, so that the units may stay above a million.
void add(GwStatistics::Count* count, u32 amount) {
  count->units += amount;
  if (count->units < kMillion) return;
  count->units -= kMillion;
  ++count->millions;
}

void add_transfer(GwStatistics::Traffic* traffic, u32 bytes, u32 elapsed, bool timed_out) {
  const platform::LockGuard guard(counters_lock);
  add(&traffic->operations, 1);
  add(&traffic->bytes, bytes);
  if (timed_out) add(&traffic->timeouts, 1);
  const u64 microseconds = u64{traffic->microseconds} + elapsed;
  traffic->seconds += static_cast<u32>(microseconds / kMillion);
  traffic->microseconds = static_cast<u32>(microseconds % kMillion);
  if (traffic->shortest == 0 || elapsed < traffic->shortest) traffic->shortest = elapsed;
  traffic->longest = std::max(traffic->longest, elapsed);
}

// `harmless` is a failure that does not count as one.
template <class Count, class Transfer>
i32 timed(GwStatistics::Traffic GwStatistics::*traffic, Count* bytes, i32 harmless,
          Transfer transfer) {
  GwStatistics* const record = active_record();
  if (record == nullptr) return transfer();
  if (bytes != nullptr) *bytes = 0;
  const u32 start = PfStatClock();
  const i32 code = transfer();
  if (code == 0 || code == NIETIMEOUT) {
    add_transfer(&(record->*traffic), bytes != nullptr ? static_cast<u32>(*bytes) : 0,
                 PfClockDelta(start, PfStatClock()), code == NIETIMEOUT);
  } else if (code != harmless) {
    count(&GwStatistics::ni_errors);
  }
  return code;
}

}  // namespace

i32 GwWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written) {
  i32 unwanted = 0;
  if (written == nullptr) written = &unwanted;
  return timed(&GwStatistics::writes, written, 0,
               [&] { return NiWrite(hdl, buffer, length, timeout, written); });
}

i32 GwRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read) {
  return timed(&GwStatistics::reads, read, NIECONN_BROKEN,
               [&] { return NiRead(hdl, buffer, size, timeout, read); });
}

i32 GwDgReceive(u8** data, u32* length, i32 timeout) {
  return timed(&GwStatistics::reads, length, 0,
               [&] { return NiIDgReceive(data, length, timeout); });
}

i32 GwHostToAddr(const VEM_UC* host, u32* address) {
  const i32 code = NiHostToAddr(host, address);
  if (code != 0) count(&GwStatistics::host_to_address_failures);
  return code;
}

const VEM_UC* GwAddrToHost(const u32* address) {
  const VEM_UC* const host = no_name_lookup ? NiAdrToStr(address) : NiAddrToHost(address);
  if (host == nullptr) count(&GwStatistics::address_to_host_failures);
  return host;
}

i32 GwServToNo(const VEM_UC* service, u16* port) {
  const i32 code = NiServToNo(service, port);
  if (code != 0) count(&GwStatistics::service_to_number_failures);
  return code;
}

const VEM_UC* GwNoToServ(u16 port) {
  const VEM_UC* const service = NiNoToServ(port);
  if (service == nullptr) count(&GwStatistics::number_to_service_failures);
  return service;
}

i32 GwNiConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiConnect(host, service, timeout, hdl);
}

i32 GwNiBufConnect(const VEM_UC* host, const VEM_UC* service, i32 timeout, NiHandle* hdl) {
  return NiBufConnect(host, service, timeout, hdl);
}

i32 GwNiAccept(NiHandle hdl, i32 timeout, NiHandle* accepted, u32* partner_address) {
  return NiAccept(hdl, timeout, accepted, partner_address);
}

void GwSetNoNameLookup(u32 on) { no_name_lookup = on != 0; }

void GwNiSetResolveTimeout(u32 milliseconds) {
  constexpr VEM_UC kCall[] = u"GwNiSetResolveTimeout";
  NI_PARAM_T param = {.param = NIP_DNS_TRC_LIMIT, .type = NI_TYPE_U32, .as_u32 = milliseconds};
  if (const i32 code = NiSetParamEx(&param)) {
    TRACE(2, u"%s: NiSetParamEx(NIP_DNS_TRC_LIMIT,%d) failed %s\n", kCall, milliseconds,
          NiErrName(code));
  } else {
    TRACE(2, u"%s: NiSetParamEx(NIP_DNS_TRC_LIMIT,%d) ok\n", kCall, milliseconds);
  }
}

void GwNiSetResolveTimeoutFunc() {
  constexpr VEM_UC kCall[] = u"GwNiSetResolveTimeoutFunc";
  NI_PARAM_T param = {.param = NIP_DNS_TIME_FUNC,
                      .type = NI_TYPE_REFERENCE,
                      .as_pointer = reinterpret_cast<void*>(PfStatClock)};
  if (const i32 code = NiSetParamEx(&param)) {
    TRACE(2, u"%s: NiSetParamEx(NIP_DNS_TIME_FUNC,PFCLOCK) failed %s\n", kCall, NiErrName(code));
  } else {
    TRACE(2, u"%s: NiSetParamEx(NIP_DNS_TIME_FUNC,PFCLOCK) ok\n", kCall);
  }
}
