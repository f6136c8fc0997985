#include "groups/load_balanced_open.h"

#include <span>

#include "core/environment_cache.h"
#include "core/gateway_services.h"
#include "groups/client_operations.h"
#include "groups/group_lists.h"
#include "groups/group_table.h"
#include "groups/secure_names.h"
#include "groups/server_choice.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

namespace {

constexpr i32 kGatewayAboveServer = 100;

bool takes_favourites() { return zop_getenv(u"ZOP_LOAD_BALANCING_4X") != nullptr; }

bool has_four_digits(TextView text) {
  return text.size() == 4 && text.find_first_not_of(u"0123456789") == TextView::npos;
}

// One consultation of a message server. The lists that it has read end with it.
class Consultation {
 public:
  Consultation(const VEM_UC* ms_host, const VEM_UC* ms_service)
      : host(ms_host), service(ms_service) {}
  Consultation(const ZopOpenInfo& info, const ZopOpenOptions& options) {
    ox_zopLbMsService(&info, &options, &host, named_service_);
  }
  ~Consultation() {
    logon_groups::free_all_lists();
    message_server::free_client_list();
  }
  Consultation(const Consultation&) = delete;
  Consultation& operator=(const Consultation&) = delete;

  i32 read_lists() {
    LgServerRec* servers = nullptr;
    LgClassRec* classes = nullptr;
    i32 server_count, class_count;
    const i32 rc = LgApplSrvInfo(host, service, &servers, &server_count, &classes, &class_count);
    servers_ = std::span(servers, server_count);
    groups = std::span(classes, class_count);
    return rc;
  }

  const LgServerRec* favourite_of(const LgClassRec& group) const {
    for (const LgServerRec& server : servers_) {
      if (text_of(server.address) == group.address) return &server;
    }
    return nullptr;
  }

  const bool is_ready = LgSetParam(LG_TIMEOUT, kBalancingTimeoutMs) == 0;
  const VEM_UC* host;
  const VEM_UC* service = named_service_;
  std::span<const LgClassRec> groups;

 private:
  VEM_UC named_service_[16];
  std::span<const LgServerRec> servers_;
};

i32 failed(i32 code) {
  LgSetErrInfo(code);
  return kMessageServerFailed;
}

TextView group_field(const ZopOpenInfo& info) {
  return without_trailing_blanks(text_of(info.group));
}

bool asks_for_any(const ZopOpenInfo& info) {
  return group_field(info) == u"any" || group_field(info) == u"ANY";
}

TextView unquoted_group(const ZopOpenInfo& info) {
  TextView group = group_field(info);
  if (group.starts_with(u'"')) {
    group.remove_prefix(1);
    if (group.ends_with(u'"')) group.remove_suffix(1);
  }
  return group;
}

struct GroupName {
  explicit GroupName(TextView name) { set_text(text, name); }
  VEM_UC text[sizeof(ZopOpenInfo::group) / sizeof(VEM_UC) + 1];
};

// The message server's route with another last host, without the service that it had there.
template <std::size_t N>
bool set_route(VEM_UC (&route)[N], TextView message_server, TextView host) {
  constexpr TextView kHostMark = u"/H/", kServiceMark = u"/S/";
  TextView routers, rest;
  if (message_server.starts_with(u'/')) {
    const std::size_t mark = message_server.rfind(kHostMark);
    routers = message_server.substr(0, mark != TextView::npos ? mark + kHostMark.size() : 2);
    const auto from_next_part = [](TextView text) {
      text.remove_prefix(std::min(text.find_first_of(u"/ "), text.size()));
      return text.starts_with(u'/') ? text : u"";
    };
    rest = from_next_part(message_server.substr(routers.size()));
    if (rest.starts_with(kServiceMark)) rest = from_next_part(rest.substr(kServiceMark.size()));
  }
  if (routers.size() + host.size() + rest.size() >= N) return false;
  VEM_UC* end = route;
  for (const TextView part : {routers, host, rest}) end = std::ranges::copy(part, end).out;
  *end = 0;
  return true;
}

void set_gateway_host(ZopOpenInfo& info, TextView host) {
  set_padded(info.tp_host, host);
  info.tp_host[std::min(host.size(), std::size(info.tp_host) - 1)] = 0;
}

i32 take_server(ZopOpenInfo& info, ZopOpenOptions& options, const VEM_UC* address,
                const VEM_UC* port, u32* address_bytes) {
  if (!ox_zopLbSetServer(&info, &options, address, port, options.host)) {
    VEM_UC detail[100];
    snprintfTruncU16(detail, std::size(detail), u"no gateway is known for server %s/%s", address,
                     port);
    logon_groups::fail(u"ox_zopLbSetServer", LGENOSERVER, detail);
    return kMessageServerFailed;
  }
  if (address_bytes != nullptr) ox_zopLbParseIp(address, address_bytes);
  set_gateway_host(info, address);
  return kServerChosen;
}

void use_secure_gateway(ZopOpenInfo& info) {
  set_text(info.gateway_service, GatewayServiceName(text_of(info.system_number), true).text);
}

const VEM_UC* chosen_service(const ZopOpenOptions& options, const VEM_UC* named) {
  return options.message_server_service[0] != 0 ? options.message_server_service : named;
}

i32 balance(ZopOpenInfo& info, ZopOpenOptions& options, VEM_UC* qap_name, bool is_protected,
            u32* address_bytes) {
  Consultation ms(info, options);
  ms.service = chosen_service(options, ms.service);
  if (!ms.is_ready) return kBalancingNotStarted;
  TextView wanted = unquoted_group(info);
  if (!is_protected && asks_for_any(info)) {
    if (const i32 rc = ms.read_lists()) return failed(rc);
    if (ms.groups.empty()) return kGroupNotFound;
    wanted = ms.groups[0].name;
  }

  const GroupName group(wanted);
  VEM_UC address[kLgAddressUnits], port_text[8], name[kLgNameUnits];
  u16 port;
  const i32 rc = is_protected ? LgGroupQap(ms.host, ms.service, group.text, address, &port, nullptr,
                                           qap_name, nullptr, name)
                              : LgGroup(ms.host, ms.service, group.text, address, &port, nullptr,
                                        nullptr, name);
  if (rc != 0) return failed(rc);
  sprintfU16(port_text, u"%d", port);
  return take_server(info, options, address, port_text, address_bytes);
}

}  // namespace

bool ox_zopLbIsStored(const ZopOpenInfo* info, const ZopOpenOptions* options, bool is_protected) {
  const GroupName group(unquoted_group(*info));
  const VEM_UC* host;
  VEM_UC named_service[16];
  ox_zopLbMsService(info, options, &host, named_service);
  return LgIsStored(host, chosen_service(*options, named_service), group.text, is_protected);
}

i32 ox_zopLbGetServer(ZopOpenInfo* info, u32* address, ZopOpenOptions* options) {
  if (takes_favourites()) return ox_zopLbGetServer4x(info, options, address);
  return balance(*info, *options, nullptr, false, address);
}

i32 ox_zopLbGetServerQap(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC*,
                         VEM_UC* qap_name, u32* address) {
  if (takes_favourites()) return ox_zopLbGetServerQap4x(info, options, nullptr, qap_name, address);
  const i32 result = balance(*info, *options, qap_name, true, address);
  if (result == kServerChosen) use_secure_gateway(*info);
  return result;
}

i32 ox_zopLbGetServer4x(ZopOpenInfo* info, ZopOpenOptions* options, u32* address) {
  Consultation ms(*info, *options);
  if (!ms.is_ready) return kBalancingNotStarted;
  if (const i32 rc = ms.read_lists()) return failed(rc);
  auto group = std::ranges::find(ms.groups, unquoted_group(*info),
                                 [](const LgClassRec& row) { return text_of(row.name); });
  if (group == ms.groups.end() && asks_for_any(*info)) group = ms.groups.begin();
  if (group == ms.groups.end()) return kGroupNotFound;
  if (const i32 result = take_server(*info, *options, group->address, group->port, address))
    return result;
  if (const LgServerRec* const server = ms.favourite_of(*group);
      server != nullptr && logon_groups::is_plain_host(server->host)) {
    set_gateway_host(*info, server->host);
    set_text(options->host, server->host);
  }
  return kServerChosen;
}

i32 ox_zopLbGetServerQap4x(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC*,
                           VEM_UC* qap_name, u32* address) {
  const Consultation ms(*info, *options);
  if (!ms.is_ready) return kBalancingNotStarted;
  const GroupName group(group_field(*info));
  const VEM_UC *favourite, *port, *name;
  if (const i32 rc =
          LgGroupToAdrQap(ms.host, ms.service, nullptr, group.text, &favourite, &port, &name))
    return failed(rc);
  if (const i32 result = take_server(*info, *options, favourite, port, address)) return result;
  qap_name[TextView(name).copy(qap_name, kLgQapNameUnits - 1)] = 0;
  use_secure_gateway(*info);
  return kServerChosen;
}

bool ox_zopLbSetServer(ZopOpenInfo* info, ZopOpenOptions* options, const VEM_UC* host,
                       const VEM_UC* port, const VEM_UC* message_server) {
  VEM_UC gateway_port[12];
  sprintfU16(gateway_port, u"%d",
             static_cast<i32>(administration::number_in(port, text_within(port, 4).size())) +
                 kGatewayAboveServer);
  if (!has_four_digits(port) || !has_four_digits(gateway_port)) return false;
  // The message server may stand in the field that the host goes into.
  if (!set_route(options->gateway_host, message_server, host)) return false;
  set_text(options->host, host);
  set_padded(info->system_number, port + 2);
  set_padded(info->gateway_service, gateway_port);
  return true;
}

void ox_zopLbMsService(const ZopOpenInfo* info, const ZopOpenOptions* options, const VEM_UC** host,
                       VEM_UC* service) {
  const TextView system = without_trailing_blanks(text_of(info->system_name));
  *host = options->host;
  sprintfU16(service, u"%s%.*s", has_four_digits(system) ? u"" : u"vemms",
             static_cast<i32>(system.size()), system.data());
}

void ox_zopLbParseIp(const VEM_UC* dotted, u32* address) {
  u32 parts[4] = {};
  sscanfU16(dotted, u"%u.%u.%u.%u", &parts[0], &parts[1], &parts[2], &parts[3]);
  std::array<u8, 4> bytes;
  std::ranges::copy(parts, bytes.begin());
  *address = std::bit_cast<u32>(bytes);
}

i32 ox_zopLbStrLen(const VEM_UC* field, i32 length) { return fieldlenU16(field, length); }

i32 ox_zopLbGroupList(const VEM_UC* host, const VEM_UC* service, ZopGroupRow* rows, i32* count) {
  Consultation ms(host, service);
  if (!ms.is_ready) return kBalancingNotStarted;
  if (const i32 rc = ms.read_lists()) return failed(rc);
  *count = std::clamp(*count, 0, static_cast<i32>(ms.groups.size()));
  for (const LgClassRec& group : ms.groups.first(*count)) {
    const LgServerRec* const server = ms.favourite_of(group);
    ZopGroupRow& row = *rows++;
    set_padded(row.name, group.name);
    set_padded(row.host, server != nullptr ? server->host : u"");
    set_padded(row.address, group.address);
    set_padded(row.port, group.port);
    set_padded(row.release, group.release);
  }
  return 0;
}

void free_load_balancing() {
  std::ranges::for_each(logon_groups::table(), [](LgGroupEntry& entry) { entry = {}; });
  message_server::free_server_name();
  message_server::end_client();
}
