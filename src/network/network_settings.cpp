#include "network/network_settings.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>
#include <string_view>

#include "network/address_texts.h"
#include "network/buffered_handles.h"
#include "network/name_lookup_cache.h"
#include "network/network_handles.h"
#include "network/socket_primitives.h"
#include "platform/lock.h"
#include "text/text16.h"

constinit NiSettings ni_settings;

using network::give_number;
using network::number_in;

// ---- Values of parameter records -------------------------------------------------------------
u32 network::number_in(const NI_PARAM_T& param) {
  switch (param.type) {
    case NI_TYPE_I16:
    case NI_TYPE_I16_ALSO:
    case NI_TYPE_U16:
      return param.as_u16;
    case NI_TYPE_BYTE:
    case NI_TYPE_SWITCH:
    case NI_TYPE_BYTE_ALSO:
      return param.as_byte;
    case NI_TYPE_REFERENCE:
      return *static_cast<const u32*>(param.as_pointer);
    default:
      return param.as_u32;
  }
}

i32 network::give_number(NI_PARAM_T* param, NiParamType type, u32 number) {
  if (param->type == NI_TYPE_REFERENCE) {
    *static_cast<u32*>(param->as_pointer) = number;
    return 0;
  }
  param->type = type;
  param->as_u64 = number;
  return 0;
}

// ---- What some settings do -------------------------------------------------------------------
namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr VEM_UC kSet[] = u"NiSetParamEx";

std::atomic<u32> queue_test;

platform::Lock path_lock;
VEM_UC local_domain_path[kUdsPathUnits] GUARDED_BY(path_lock) = u"/tmp/.vemstream%d";

template <class Switch>
i32 set_switch(const NI_PARAM_T& param, const VEM_UC* name, Switch* target) {
  const bool on = number_in(param) != 0;
  *target = on;
  TRACE(2, u"%s: switch %s %s\n", kSet, name, on ? u"on" : u"off");
  return 0;
}

i32 set_port(u32 port, const VEM_UC* name, std::atomic<u16>* target) {
  *target = static_cast<u16>(port);
  TRACE(2, u"%s: set %s %d\n", kSet, name, port);
  return 0;
}

// Writes the lookup cache into the trace.
void dump_cache() {
  if (!trace::is_on(1)) return;
  for (u32 size = 24576;; size *= 2) {
    const std::unique_ptr<VEM_UC[]> text(new (std::nothrow) VEM_UC[size]);
    if (text == nullptr) {
      TRACE_ERROR(u"%s: failed to allocate VEM_UC[%u]", kSet, size);
      return;
    }
    u32 length = size;
    const i32 code = NiHslDump(text.get(), &length);
    if (code == NIETOO_SMALL) continue;
    if (code == 0) {
      TRACE(1, u"\n%s\n", text.get());
    } else {
      TRACE_ERROR(u"%s: dump failed (rc=%d)", kSet, code);
    }
    return;
  }
}

i32 operate_cache(const NI_PARAM_T& param) {
  switch (const u32 operation = number_in(param)) {
    case 0:
      dump_cache();
      return 0;
    case 1:
      return NiHslFlush();
    default:
      return NI_TRACED_FAILURE(NIEINVAL, u"%s: NIP_BUF_OPCOD %d", kSet, operation);
  }
}

i32 set_fragment_test(const NI_PARAM_T& param) {
  const i32 limit = static_cast<i32>(number_in(param));
  ni_fragment_limit = limit;
  if (limit != 0) {
    TRACE(1, u"%s: switch NIP_FRAGTEST to %d\n", kSet, limit);
  } else {
    TRACE(1, u"%s: switch NIP_FRAGTEST off\n", kSet);
  }
  return 0;
}

i32 set_local_domain_path(const NI_PARAM_T& param) {
  if (param.type != NI_TYPE_TEXT || param.as_text == nullptr) {
    return NI_TRACED_FAILURE(NIEINVAL, u"%s: NULL argument for param NIP_UDS_PATH", kSet);
  }
  const std::u16string_view path = param.as_text;
  if (path.size() >= kUdsPathUnits) {
    return NI_TRACED_FAILURE(NIEINVAL, u"%s: Path too long for param NIP_UDS_PATH", kSet);
  }
  const platform::LockGuard guard(path_lock);
  *std::copy(path.begin(), path.end(), local_domain_path) = 0;
  TRACE(2, u"%s: Set UDS path to %s\n", kSet, local_domain_path);
  return 0;
}

i32 get_local_domain_path(NI_PARAM_T* param) {
  if (param->type != NI_TYPE_TEXT || param->as_text == nullptr) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiGetParamEx: NULL argument for param NIP_UDS_PATH");
  }
  const platform::LockGuard guard(path_lock);
  const std::u16string_view path = local_domain_path;
  *std::ranges::copy(path, param->as_text).out = 0;
  return 0;
}

// Bits 0 to 7 hold a number of 1 to 100, the next 16 one that is not 0.
i32 set_queue_test(const NI_PARAM_T& param) {
  const u32 value = number_in(param);
  const u32 low = value & 0xFF;
  const u32 high = value >> 8 & 0xFFFF;
  const bool is_legal = low >= 1 && low <= 100 && high != 0;
  queue_test = is_legal ? high << 8 | low : 0;
  if (is_legal) {
    TRACE(1, u"%s: set NIP_QTEST to (%d, %d) ~ %d\n", kSet, high, low, value);
    return 0;
  }
  if (value != 0) {
    TRACE(1, u"%s: illegal value (%d, %d) ~ %d for NIP_QTEST\n", kSet, high, low, value);
  }
  TRACE(1, u"%s: switch NIP_QTEST off\n", kSet);
  return 0;
}

i32 set_queue_length(const NI_PARAM_T& param) {
  const i32 length = std::max(static_cast<i32>(number_in(param)), 5);
  ni_settings.queue_length = length;
  TRACE(2, u"%s: set NIP_QUEUE_LEN to %d\n", kSet, length);
  return 0;
}

i32 set_local_address(const NI_PARAM_T& param) {
  const u32 address = number_in(param);
  ni_settings.local_address = address;
  TRACE(2, u"%s: Set NIP_LOCAL_ADDR to %s\n", kSet, network::AddressText(address).text);
  return 0;
}

// The record brings the function itself.
i32 set_time_function(const NI_PARAM_T& param) {
  if (param.type != NI_TYPE_REFERENCE && param.type != NI_TYPE_FUNCTION) {
    return NI_FAILURE(NIEINVAL, u"%s: NIP_DNS_TIME_FUNC", kSet);
  }
  return NiHslSetTimeFunc(reinterpret_cast<NIHSI::TimeFunc>(param.as_pointer));
}

i32 get_time_function(NI_PARAM_T* param) {
  param->type = NI_TYPE_REFERENCE;
  param->as_pointer = reinterpret_cast<void*>(NiHslGetTimeFunc());
  return 0;
}

// ---- The settings ----------------------------------------------------------------------------
struct Setting {
  NiParam param;
  i32 (*set)(const NI_PARAM_T& param);  // null: cannot be set
  i32 (*get)(NI_PARAM_T* param);        // null: cannot be read
};

using In = const NI_PARAM_T&;
using Out = NI_PARAM_T*;

// clang-format off
constexpr Setting kSettings[] = {
    {NIP_PORTRANGE,
     [](In in) { return set_switch(in, u"NIP_PORTRANGE", &ni_settings.port_range); },
     [](Out out) { return give_number(out, NI_TYPE_SWITCH, ni_settings.port_range); }},
    {NIP_MAXPORT,
     [](In in) { return set_port(number_in(in), u"NIP_MAXPORT", &ni_settings.max_port); },
     [](Out out) { return give_number(out, NI_TYPE_U16, ni_settings.max_port); }},
    {NIP_MINPORT,
     [](In in) { return set_port(std::max(number_in(in), 1u), u"NIP_MINPORT", &ni_settings.min_port); },
     [](Out out) { return give_number(out, NI_TYPE_U16, ni_settings.min_port); }},
    {NIP_BUF_OPCOD, operate_cache, nullptr},
    {NIP_BUF_INDEXSIZE,
     [](In in) { return NiHslSetIndexSize(number_in(in)); },
     [](Out out) { return give_number(out, NI_TYPE_I32, NiHslGetIndexSize()); }},
    {NIP_VERSION, nullptr,
     [](Out out) { return give_number(out, NI_TYPE_I32, kNiVersion); }},
    {NIP_BUF_RETRYTIME,
     [](In in) { return NiHslSetRetryTimeout(number_in(in)); },
     [](Out out) { return give_number(out, NI_TYPE_I32, NiHslGetRetryTimeout()); }},
    {NIP_IGNORED, [](In) { return 0; }, nullptr},
    {NIP_FRAGTEST, set_fragment_test,
     [](Out out) { return give_number(out, NI_TYPE_I32, static_cast<u32>(ni_fragment_limit.load())); }},
    {NIP_CONNLOCAL,
     [](In in) { return set_switch(in, u"NIP_CONNLOCAL", &ni_settings.local_domain); },
     [](Out out) { return give_number(out, NI_TYPE_SWITCH, ni_settings.local_domain); }},
    {NIP_UDS_PATH, set_local_domain_path, get_local_domain_path},
    {NIP_QUEUE_LEN, set_queue_length,
     [](Out out) { return give_number(out, NI_TYPE_I32, static_cast<u32>(ni_settings.queue_length.load())); }},
    {NIP_QTEST, set_queue_test,
     [](Out out) { return give_number(out, NI_TYPE_I32, queue_test); }},
    {NIP_LOCAL_ADDR, set_local_address,
     [](Out out) { return give_number(out, NI_TYPE_ADDRESS, ni_settings.local_address); }},
    {NIP_DNS_TRC_LIMIT,
     [](In in) { return NiHslSetTraceLimit(number_in(in)); },
     [](Out out) { return give_number(out, NI_TYPE_U32, NiHslGetTraceLimit()); }},
    {NIP_DNS_TIME_FUNC, set_time_function, get_time_function},
    {NIP_TRACE_ALL,
     [](In in) { return set_switch(in, u"NIP_TRACE_ALL", &ni_trace_all_default); },
     [](Out out) { return give_number(out, NI_TYPE_SWITCH, ni_trace_all_default); }},
};
// clang-format on

const Setting* find_setting(u8 param) {
  const auto setting = std::ranges::find(kSettings, param, &Setting::param);
  return setting != std::end(kSettings) ? setting : nullptr;
}

i32 refuse(const VEM_UC* caller, u8 param) {
  return NI_TRACED_FAILURE(NIEINVAL, u"%s: param %d", caller, param);
}

}  // namespace

i32 NiSetParamEx(NI_PARAM_T* param) {
  if (const i32 code = network::ensure_started(); code != 0) return code;
  if (const i32 code = NiBufSetParam(nullptr, param); code != NIEINVAL) return code;
  const Setting* const setting = find_setting(param->param);
  return setting != nullptr && setting->set != nullptr ? setting->set(*param)
                                                       : refuse(kSet, param->param);
}

i32 NiGetParamEx(NI_PARAM_T* param) {
  if (const i32 code = network::ensure_started(); code != 0) return code;
  if (const i32 code = NiBufGetParam(nullptr, param); code != NIEINVAL) {
    if (code == 0) return 0;
    TRACE_ERROR(u"NiGetParam: NiBufGetParam rc=%d", code);
    return NI_FAILURE(code, u"NiGetParam: NiBufGetParam");
  }
  const Setting* const setting = find_setting(param->param);
  return setting != nullptr && setting->get != nullptr ? setting->get(param)
                                                       : refuse(u"NiGetParam", param->param);
}

i32 NiSetParam(u8 param, u32 value) {
  NI_PARAM_T record = {.param = param, .type = NI_TYPE_I32, .as_u64 = value};
  return NiSetParamEx(&record);
}

i32 NiGetParam(u8 param) {
  NI_PARAM_T record = {.param = param, .type = NI_TYPE_I32, .as_u64 = 0};
  const i32 code = NiGetParamEx(&record);
  return code == 0 ? static_cast<i32>(record.as_u32) : refuse(u"NiGetParam", param);
}
