#include "gateway/cpic_setup.h"

#include <algorithm>
#include <cerrno>

#include "gateway/conversation_table.h"
#include "gateway/cpic_failures.h"
#include "gateway/cpic_settings.h"
#include "gateway/cpic_trace.h"
#include "gateway/program_arguments.h"
#include "network/address_texts.h"
#include "network/network_calls.h"
#include "network/network_settings.h"
#include "text/digits.h"
#include "text/record_texts.h"
#include "text/system_names.h"

using cpic::conv_proto_cs;
using cpic::settings;
using platform::LockGuard;

constinit cpic::Settings cpic::settings;
constinit platform::Lock cpic::conv_proto_cs = {};
constinit platform::Lock cpic::qap_cs = {};

namespace {

constexpr VEM_UC kSetUp[] = u"STInitGlobals";
constexpr i32 kDefaultConversations = 100;

constinit std::atomic<bool> is_set_up = false;
constinit bool uses_network GUARDED_BY(conv_proto_cs) = false;  // the network counts its users
constinit cpic::OwnName program_name GUARDED_BY(conv_proto_cs) = {u"REROVUZ", 7};
constinit cpic::GatewayDefaults defaults GUARDED_BY(conv_proto_cs) = {.protocol = u' '};

std::optional<i32> number_in(const VEM_UC* variable) {
  return number_at_start(text_or_empty(environment_text(variable)));
}

i32 wanted_conversations() {
  return std::max(number_in(u"CPIC_MAX_CONV").value_or(kDefaultConversations), 0);
}

// Each conversation has a handle there, and a few handles serve other ends.
bool start_network() {
  constexpr i32 kUsual = 2048, kMost = NI_FD_SETSIZE, kOthers = 100;
  return NiInit2(std::clamp(std::min(wanted_conversations(), kMost) + kOthers, kUsual, kMost)) == 0;
}

u32 make_table() {
  if (cpic::conversation_count() >= 0) return CM_OK;
  const i32 count = wanted_conversations();
  TRACE(2, u"%s: cpic_max_conv=%d\n", kSetUp, count);
  return STIAllocConvMem(count);
}

void choose_socket_kind() {
  if (settings.use_uds == -1) {
    settings.use_uds = number_in(u"CPIC_USE_UDS").value_or(1) >= 1;
    TRACE(2, u"%s: use unix domain sockets=%s\n", kSetUp, settings.use_uds ? u"TRUE" : u"FALSE");
  }
  NiSetParam(NIP_CONNLOCAL, static_cast<u32>(settings.use_uds));
}

void read_environment() {
  const VEM_UC* const compatibility = environment_text(u"CPIC_COMPATIBILITY");
  settings.gw_compatibility = compatibility != nullptr && compatibility[0] == u'1';
  TRACE(2, u"%s: gw_compatibility=%d\n", kSetUp, settings.gw_compatibility);

  if (const VEM_UC* buffering = environment_text(u"CPIC_BUFFERING")) {
    settings.buffering = buffering[0] != u'0';
    TRACE(2, u"%s: cpic_buffering=%d\n", kSetUp, *settings.buffering);
  }
  settings.with_lu_address = number_in(u"CPIC_WITH_LU_ADDR") == 1;
  if (settings.with_lu_address) TRACE(2, u"%s: with lu addr\n", kSetUp);

  if (const std::optional<i32> timeout = number_in(u"CPIC_CONNECT_TIMEOUT")) {
    settings.connect_timeout = STIGetGlob()->connect_timeout = *timeout;
    TRACE(2, u"%s: connect_timeout=%d\n", kSetUp, *timeout);
  }
  settings.trace_raw = number_in(u"CPIC_TRACE_RAW");
  if (settings.trace_raw) TRACE(2, u"%s: cpic_trace_raw=%d\n", kSetUp, *settings.trace_raw);
  settings.trace_appchdr = number_in(u"CPIC_TRACE_APPCHDR");
  if (settings.trace_appchdr) {
    TRACE(2, u"%s: cpic_trace_appchdr=%d\n", kSetUp, *settings.trace_appchdr);
  }
}

u32 find_own_host(bool is_required) {
  constexpr i32 kRoom = std::size(settings.own_host);
  settings.own_address = 0;
  if (NiMyHostName(settings.own_host, kRoom) != 0) {
    const i32 error = errno;
    settings.own_host[0] = 0;
    if (!is_required) return CM_OK;
    CPIC_LOG(u"S8F", kSetUp, u"NiMyHostName", u"%3.3d", error);
    return cpic::fail_in_call<C_GETHOSTNAME>(CM_PRODUCT_SPECIFIC_ERROR, u"NiMyHostName", error);
  }
  if (const i32 code = NiMyHostAddr(&settings.own_address); code != 0) {
    NiErrSet(code);
    TRACE(1, u"%s: NiMyHostAddr failed\n", kSetUp);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  TRACE(2, u"%s: hostname=%s\n", kSetUp, settings.own_host);
  TRACE(2, u"%s: hostaddr=%s\n", kSetUp, network::AddressText(settings.own_address).text);
  return CM_OK;
}

void take_name_from_arguments() {
  if (const VEM_UC* path = cpic::argument(0)) cpic::set_own_name(cpic::base_name(path));
}

u32 set_up(bool host_name_required) {
  const LockGuard guard(conv_proto_cs);
  if (is_set_up) {
    TRACE(2, u"%s: already initialized\n", kSetUp);
    return CM_OK;
  }
  if (!uses_network) uses_network = start_network();
  if (const u32 code = make_table(); code != CM_OK) return code;
  choose_socket_kind();
  read_environment();
  if (const u32 code = find_own_host(host_name_required); code != CM_OK) return code;
  take_name_from_arguments();
  TRACE(2, u"%s: tpname=%s\n", kSetUp, program_name.text);
  is_set_up = true;
  return CM_OK;
}

// A default that is given replaces the one before; it must be shorter than the limit.
u32 take_default(const VEM_UC* given, const VEM_UC* parameter, u32 limit, VEM_UC* target) {
  const std::u16string_view text = given != nullptr ? given : u"";
  if (text.size() >= limit) return cpic::too_long(u"VEM_STINIT", parameter, text.size(), limit);
  if (!text.empty()) target[text.copy(target, text.size())] = 0;
  return CM_OK;
}

u32 take_defaults(const VEM_UC* host, const VEM_UC* service, VEM_UC protocol) {
  const LockGuard guard(conv_proto_cs);
  u32 code =
      take_default(service, u"gwserv_length", cpic::kMaxGatewayService + 1, defaults.service);
  if (code == CM_OK)
    code = take_default(host, u"gwhost_length", cpic::kMaxGatewayHost, defaults.host);
  if (code != CM_OK || protocol == u' ') return code;
  if (!STICheckProtocol(protocol)) return CM_PARAMETER_ERROR;
  defaults.protocol = protocol;
  return CM_OK;
}

}  // namespace

cpic::OwnName cpic::own_name() {
  const LockGuard guard(conv_proto_cs);
  return program_name;
}

void cpic::set_own_name(std::u16string_view name) {
  const LockGuard guard(conv_proto_cs);
  program_name.length = static_cast<u32>(name.copy(program_name.text, kMaxTpName));
  program_name.text[program_name.length] = 0;
}

void cpic::get_gateway_defaults(GatewayDefaults* copy) {
  const LockGuard guard(conv_proto_cs);
  *copy = defaults;
}

u32 cpic::ensure_set_up(bool host_name_required) {
  return is_set_up ? u32{CM_OK} : STInitGlobals(nullptr, host_name_required);
}

u32 VEM_STINIT(const VEM_UC* const* argv, const VEM_UC* gwhost, const VEM_UC* gwserv,
               VEM_UC protocol) {
  constexpr VEM_UC kCall[] = u"VEM_STINIT";
  cpic::set_trace_up(kCall);
  TRACE(2, u"\n*************** %s ***************\n", kCall);
  ErrClear();
  if (argv != nullptr) cpic::keep_arguments(argv);
  take_name_from_arguments();
  u32 code = take_defaults(gwhost, gwserv, protocol);
  if (code == CM_OK) code = cpic::ensure_set_up(true);
  if (code == CM_OK) TRACE(2, u"%s: ok\n", kCall);
  return code;
}

u32 STInitGlobals(u32* rc, u8 host_name_required) {
  cpic::set_local_error_location();
  return cpic::answer(rc, set_up(host_name_required != 0));
}

void STIFreeGlobals() {
  cpic::free_conversation_table();
  cpic::keep_arguments(nullptr);
  const LockGuard guard(conv_proto_cs);
  uses_network = false;  // the stop of the layer has counted it down
  is_set_up = false;
}
