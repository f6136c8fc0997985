#include "gateway/open_client_connection.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>

#include "core/connection_memory.h"
#include "core/environment_cache.h"
#include "core/gateway_services.h"
#include "core/transport_drivers.h"
#include "gateway/conversation_settings.h"
#include "gateway/cpic_texts.h"
#include "gateway/driver_steps.h"
#include "gateway/logon_record.h"
#include "gateway/send_and_end.h"
#include "gateway/start_conversation.h"
#include "groups/attachment_state.h"
#include "groups/load_balanced_open.h"
#include "network/network_calls.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

using cpix::kDone, cpix::kFailed;

namespace {

enum PartnerType : VEM_UC {
  kApplicationServer = u'I',
  kStartedProgram = u'E',
  kRegisteredProgram = u'R',
  kEarlierSystem = u'C',  // the side-info file tells where it is
};

// One open, with all that the core has handed down.
struct Request {
  ZopCntl& connection;
  ZopOpenInfo& info;
  ZopOpenOptions& options;
  ZopDriverBlock& block;

  PartnerType type() const {
    const bool is_known = TextView(u"CER").find(info.kind) != TextView::npos;
    return is_known ? static_cast<PartnerType>(info.kind) : kApplicationServer;
  }
  bool is_protected() const { return options.qap_mode == kQapModeOn; }
  const u8* id() const { return block.cpix.conv_id.data(); }
};

template <std::size_t N>
TextView trimmed(const VEM_UC (&field)[N]) {
  return without_trailing_blanks(text_of(field));
}

// ---- Routes ----------------------------------------------------------------------------------
constexpr TextView kHostMark = u"/H/";
constexpr TextView kServiceMark = u"/S/";

bool is_route(TextView host) { return host.starts_with(u'/'); }

TextView up_to_slash(TextView text) { return text.substr(0, text.find(u'/')); }

// What follows the last "/H/"; empty when there is none.
TextView last_hop(TextView route) {
  const std::size_t mark = route.rfind(kHostMark);
  return route.substr(mark == TextView::npos ? route.size() : mark + kHostMark.size());
}

// ---- Failures --------------------------------------------------------------------------------
void zop_cpix_connect_error(const Request& request, TextView headline) {
  cpix::ConnectMessage message(headline);
  const VEM_UC* const destination = request.connection.destination;
  if (!is_unset(destination) && destination[0] != u'<') {
    message.add(u"DEST=", destination);
    message.append(u", ");
  }
  message.add(u"GWHOST=", text_of(request.options.gateway_host));
  message.add(u", GWSERV=", text_of(request.info.gateway_service));
  if (request.type() == kApplicationServer) {
    message.add(u", ASHOST=", text_of(request.options.host));
    message.add(u", SYSNR=", text_of(request.info.system_number));
  } else {
    if (request.type() == kStartedProgram) message.add(u", TPHOST=", text_of(request.info.tp_host));
    // As it is: a path would be masked like a route.
    if (const TextView program = trimmed(request.options.host); !program.empty()) {
      message.append(u", TPNAME=");
      message.append(program);
    }
  }
  message.set(CpicErrInfoText());
}

void zop_cpix_lb_error(const Request& request, TextView headline, bool with_details) {
  cpix::ConnectMessage message(headline);
  message.add(u"MSHOST=", text_of(request.options.host));
  message.add(u", Y5NAME=", text_of(request.info.system_name));
  message.add(u", GROUP=", text_of(request.info.group));
  message.set(with_details ? cpix::error_text() : u"");
}

i32 fail_connect(const Request& request, TextView headline, u32 rc,
                 u32 line = std::source_location::current().line()) {
  const IoCode code = ox_zopLbCpicErrGroup();
  request.block.cpix.last_rc = rc;
  zop_cpix_connect_error(request, headline);
  cpix::end_conversation(request.block.cpix);
  return cpix::fail(code, line);
}

// ---- Logon groups ----------------------------------------------------------------------------
i32 ask_load_balancer(const Request& request) {
  ZopOpenOptions& options = request.options;
  u32* const address = &request.block.cpix.lb_scratch;
  if (!request.is_protected()) return ox_zopLbGetServer(&request.info, address, &options);

  decltype(options.qap_partnername) name = {};
  const i32 choice =
      ox_zopLbGetServerQap(&request.info, &options, options.qap_partnername, name, address);
  if (choice == kServerChosen) set_text(options.qap_partnername, text_of(name));
  return choice;
}

std::size_t message_server_of(const Request& request) {
  const std::hash<TextView> hash;
  return hash(text_of(request.options.host)) ^ hash(text_of(request.info.system_name)) << 1 ^
         hash(text_of(request.options.message_server_service)) << 2;
}

// A server that ran out of time, and when. It may have answered since.
struct Silence {
  std::size_t server;
  i64 end_ns;
};

// Then nobody will be asked. While another open has its turn, that cannot be told.
bool knows_group(const Request& request) {
  if (!platform::lock_is_open(&zop_cpix_lock)) return false;
  const platform::LockGuard guard(zop_cpix_lock);
  return ox_zopLbIsStored(&request.info, &request.options, request.is_protected());
}

// Whether there is an address to connect to, which for a route is that of its first host. It stays
// in the cache for the connect, which also tells what is wrong with a route that begins otherwise.
bool finds_message_server(const Request& request) {
  TextView first = text_of(request.options.host);
  if (first.starts_with(kHostMark)) first.remove_prefix(kHostMark.size());
  if (is_route(first)) return true;
  decltype(request.options.host) host;
  set_text(host, up_to_slash(first));
  u32 address;
  return NiIHostToAddr(host, &address) != NIEHOST_UNKNOWN;
}

// Opens ask one after the other. For those that have waited through their own server's silence, the
// wait counts as one for the first answer, or each would add to the wait of all behind it.
i32 ask_in_turn(const Request& request) {
  static constinit std::array<Silence, 32> silences GUARDED_BY(zop_cpix_lock) = {};
  const std::size_t server = message_server_of(request);
  // Before the turn: name servers may be slow.
  const bool is_found = knows_group(request) || finds_message_server(request);
  const i64 start_ns = platform::monotonic_ns();
  const platform::Deadline deadline(kBalancingTimeoutMs);
  const platform::LockGuard guard(zop_cpix_lock);
  const auto known = std::ranges::find(silences, server, &Silence::server);
  Silence& silence =
      known != silences.end() ? *known : *std::ranges::min_element(silences, {}, &Silence::end_ns);
  const bool has_waited_for_it = server == silence.server && start_ns < silence.end_ns;
  i32 patience = has_waited_for_it ? deadline.remaining_ms() : kBalancingTimeoutMs;
  if (!is_found) patience = 0;  // a group that is still known is served all the same
  const message_server::TimeLimit limit(patience, kBalancingTimeoutMs, kBalancingLimitMs);
  const i32 choice = ask_load_balancer(request);
  if (patience == 0) return choice;  // nobody was asked
  if (message_server::is_out_of_time()) {
    silence = {server, platform::monotonic_ns()};
  } else if (server == silence.server) {
    silence = {};
  }
  return choice;
}

i32 choose_server(const Request& request) {
  ErrClear();  // an older failure of the same kind would speak for this one
  const i32 choice = ask_in_turn(request);
  if (choice == kServerChosen) return kDone;
  if (choice == kBalancingNotStarted) {
    zop_cpix_lb_error(request, u"Initialize for Load Balancing failed", false);
  } else if (choice == kGroupNotFound) {
    const TextView group = trimmed(request.info.group);
    VEM_UC headline[100];
    snprintfTruncU16(headline, std::size(headline), u"Selected group %.*s not found",
                     static_cast<int>(group.size()), group.data());
    zop_cpix_lb_error(request, headline, false);
  } else {
    zop_cpix_lb_error(request, u"Connect to message server failed", true);
  }
  return cpix::fail(ZOPIO_ERROR_LOAD_BALANCING);
}

// The host that the connection will name as its partner: the chosen one, on the gateway's route.
void note_chosen_host(const Request& request) {
  const TextView gateway = trimmed(request.options.gateway_host);
  const TextView route = is_route(gateway) ? gateway : u"";
  const TextView hop = last_hop(route);
  const TextView parts[] = {route.substr(0, route.size() - hop.size()),
                            trimmed(request.info.tp_host), hop.substr(up_to_slash(hop).size())};
  auto& host = request.options.host;
  std::size_t length = 0;
  for (const TextView part : parts)
    length += part.copy(host + length, std::size(host) - 1 - length);
  host[length] = 0;
}

// ---- The conversation ------------------------------------------------------------------------
i32 put_first_data(const Request& request) {
  ZopDriverBlock* const block = &request.block;
  if (request.info.application_server != u'R') {
    const EbcdicLogonRecord record = zop_cpix_make_logon_record(request.info);
    // Without memory for the conversion it is no record, and both sides would wait for ever.
    if (zop_cpix_find_logon_prefix(record).length != record.size()) {
      return cpix::fail(ZOPIO_ERROR_NOMEM);
    }
    return zop_drv_buffer_put(block, record.data(), record.size());
  }
  if (ox_drvstate(block, kEventApplicationServer) != 0) return kFailed;
  const ServerMarker marker = zop_cpix_make_marker(request.info);
  return zop_drv_buffer_put(block, marker.data(), marker.size());
}

// Whom the layer is asked for; what stays empty, it looks up itself. There is room for all that the
// records hold, so that a name that is too long is refused and not cut into another.
struct Partner {
  using Name = decltype(ZopOpenOptions::gateway_host);
  Name gateway_host;
  Name service;
  Name lu;
  Name tp;
};

// A route's own service also gives the system number.
void find_service(const Request& request, Partner& partner) {
  const TextView gateway = text_of(partner.gateway_host);
  if (gateway.empty()) return;
  if (const TextView routed = zop_cpix_route_service(gateway); !routed.empty()) {
    set_text(partner.service, routed);
    if (routed.size() >= 2)
      set_padded(request.info.system_number, routed.substr(routed.size() - 2));
    return;
  }
  set_text(partner.service, trimmed(request.info.gateway_service));
  turn_service_into_port(partner.service);
}

void find_lu_and_tp(const Request& request, Partner& partner) {
  if (request.type() == kEarlierSystem) return;
  const bool is_program = request.type() != kApplicationServer;
  const TextView lu = is_program ? trimmed(request.info.tp_host) : trimmed(request.options.host);
  const bool is_gateway_route = is_route(lu) && lu == text_of(partner.gateway_host);
  set_text(partner.lu, is_gateway_route ? zop_cpix_route_host(lu) : lu);

  if (is_program) {
    set_text(partner.tp, trimmed(request.options.host));
  } else if (!is_unset(request.info.system_number)) {
    snprintfTruncU16(partner.tp, std::size(partner.tp), u"vemdp%.2s", request.info.system_number);
  }
}

CpicQapData protection_of(const ZopOpenOptions& options) {
  CpicQapData data = {.mode = kQapModeOn,
                      .qop = cpix::quality_of_protection(options.qap_qop),
                      .role = kQapInitiator};
  set_text(data.partnername, text_of(options.qap_partnername));
  set_text(data.myname, options.qap_myname[0] != 0 ? text_of(options.qap_myname) : u" ");
  set_text(data.lib, text_of(options.qap_lib));
  return data;
}

i32 zop_cpix_init_conversation(const Request& request) {
  constexpr i32 kTraceLevel = 2;
  // Wiped, as a host may be a route with a router's password; large, so not on the stack.
  const std::unique_ptr<Wiped<Partner>> names(new (std::nothrow) Wiped<Partner>);
  if (!names) return cpix::fail(ZOPIO_ERROR_NOMEM);
  Partner& partner = **names;
  set_text(partner.gateway_host, trimmed(request.options.gateway_host));
  find_service(request, partner);
  find_lu_and_tp(request, partner);

  ZopCntl& connection = request.connection;
  const CpicQapData protection = protection_of(request.options);
  if (request.is_protected()) connection.qap_protected = true;
  if (const u32 rc = VEM_STINIT3(request.block.cpix.conv_id.data(), connection.destination,
                                 partner.lu, partner.tp, partner.gateway_host, partner.service,
                                 request.type(), connection.traced ? kTraceLevel : 0,
                                 request.is_protected() ? &protection : nullptr, nullptr)) {
    return fail_connect(request, u"Connect to VEM gateway failed", rc);
  }
  cpix::take_conversation(&request.block);

  const auto lu_length = static_cast<u32>(text_of(partner.lu).size());
  const u32 rc = lu_length != 0 ? STSPLN(request.id(), partner.lu, &lu_length, nullptr) : CM_OK;
  return rc == CM_OK ? kDone : fail_connect(request, u"Cannot set Y/5 or Ext. Hostname", rc);
}

i32 zop_cpix_set_security(const Request& request) {
  constexpr u32 kSecurityByProgram = 2;
  // These steps are readable on the way, also to a partner that then proves to be somebody else.
  const TextView wish = text_or_empty(zop_getenv(u"ZOP_Y4SECU"));
  if (wish.empty() ? request.is_protected() : wish.starts_with(u'0')) return kDone;
  const auto set = [&](auto setter, TextView value) {
    const auto length = static_cast<u32>(value.size());
    return setter(request.id(), value.data(), &length, nullptr);
  };
  if (const u32 rc = STSCST(request.id(), &kSecurityByProgram, nullptr)) {
    return fail_connect(request, u"Set Security_Type failed", rc);
  }
  if (const u32 rc = set(STSCSU, trimmed(request.info.user))) {
    return fail_connect(request, u"Set Security_User failed", rc);
  }
  if (const u32 rc = set(STSCSP, trimmed(request.info.password))) {
    return fail_connect(request, u"Set Security_Password failed", rc);
  }
  return kDone;
}

i32 open(const Request& request) {
  ZopDriverBlock* const block = &request.block;
  ox_drvstate(block, kEventCreateUuid);
  block->cpix = {.closed = true};

  const bool is_balanced = !trimmed(request.info.group).empty();
  if (is_balanced && choose_server(request) != kDone) return kFailed;
  if (put_first_data(request) != kDone) return kFailed;
  if (request.type() == kRegisteredProgram) ox_drvstate(block, kEventDeltaOff);
  if (zop_cpix_init_conversation(request) != kDone) return kFailed;
  if (request.type() == kEarlierSystem && zop_cpix_set_security(request) != kDone) return kFailed;

  const u32 rc = STALLC(request.id(), nullptr);
  if (is_balanced) note_chosen_host(request);
  if (rc != CM_OK) {
    return fail_connect(request, u"Connect from VEM gateway to ZOP server failed", rc);
  }
  block->cpix.closed = false;
  return kDone;
}

}  // namespace

i32 zop_cpix_open(ZopCntl* connection, ZopOpenInfo* info, ZopDriverBlock* block,
                  ZopOpenOptions* options) {
  if (options != nullptr) return open({*connection, *info, *options, *block});
  ZopOpenOptions plain = {};
  set_text(plain.host, trimmed(info->host));
  return open({*connection, *info, plain, *block});
}

TextView zop_cpix_route_host(TextView route) { return up_to_slash(last_hop(route)); }

TextView zop_cpix_route_service(TextView route) {
  const TextView hop = is_route(route) ? last_hop(route) : u"";
  const std::size_t mark = hop.find(kServiceMark);
  return mark == TextView::npos ? u"" : up_to_slash(hop.substr(mark + kServiceMark.size()));
}

IoCode ox_zopLbCpicErrGroup() {
  constexpr u32 kShortages[] = {CANT_GET_MEMORY, CONN_EXCEEDED,    MEM_OVERFLOW,
                                C_NO_MEM,        MAX_CPIC_CLIENTS, TP_NOTREGISTERED};
  u32 error = 0;
  VEM_ICMGERR_RC(&error);
  return std::ranges::count(kShortages, error) != 0 ? ZOPIO_ERROR_BUSY : ZOPIO_ERROR_SYSERROR;
}
