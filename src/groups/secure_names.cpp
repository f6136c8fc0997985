#include "groups/secure_names.h"

#include "core/shown_texts.h"
#include "groups/client_operations.h"
#include "groups/group_lists.h"
#include "groups/group_table.h"
#include "network/network_calls.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using namespace logon_groups;

namespace {

constexpr VEM_UC kTraceModule[] = u"lgxx";

struct Endpoint {
  // An NiCode.
  i32 resolve(const VEM_UC* operation, const VEM_UC* address_text, const VEM_UC* port_text) {
    const i32 rc = NiHostToAddr(address_text, &address);
    if (rc == 0) return service_number_of(operation, port_text, &port);
    TRACE_ERROR(u"%s: NiHostToAddr(%s) failed, (rc=%s)", operation, shown_host(address_text),
                NiErrName(rc));
    return rc;
  }
  i32 ask_for_qap_name(const VEM_UC** name) const {
    return MsGetSecurityKeyByIpAdrSnd(address, port, name, true, timeout());
  }

  u32 address = 0;
  u16 port = 0;
};

i32 find_favourite(const VEM_UC* operation, const VEM_UC* group, const VEM_UC** address,
                   const VEM_UC** port) {
  LgClassRec* rows;
  i32 count;
  if (const i32 rc = LgIClList(&rows, &count, group)) {
    TRACE_ERROR(u"%s: LgIClList (rc=%d)", operation, rc);
    return rc;
  }
  for (const LgClassRec& row : std::span(rows, count)) {
    if (text_of(row.name) != group) continue;
    if (address != nullptr) *address = row.address;
    if (port != nullptr) *port = row.port;
    TRACE(2, u"group <%s> == <%s> <%s>\n", group, row.address, row.port);
    return 0;
  }
  TRACE_ERROR(u"%s: group <%s> not found in favorite list", operation, group);
  return fail(operation, LGEGRPNOTFOUND, group);
}

const VEM_UC* unless_empty(const VEM_UC* text) {
  return text_or_empty(text).empty() ? nullptr : text;
}

}  // namespace

i32 LgGroupToAdrQap(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* group,
                    const VEM_UC** address, const VEM_UC** port, const VEM_UC** qap_name) {
  const i32 rc = require(u"LgGroupToAdrQap", {{address, u"&hostname = NULL"},
                                              {port, u"&service = NULL"},
                                              {qap_name, u"&qapname = NULL"},
                                              {group, u"groupname = NULL"}});
  return rc != 0
             ? rc
             : LgIQapAdr(host, service, group, nullptr, nullptr, nullptr, address, port, qap_name);
}

i32 LgAdrToQapName(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* address,
                   const VEM_UC* port, const VEM_UC** qap_name) {
  const i32 rc = require(u"LgAdrToQapName", {{unless_empty(address), u"hostname = NULL"},
                                             {unless_empty(port), u"service = NULL"},
                                             {qap_name, u"&qapname = NULL"}});
  return rc != 0 ? rc
                 : LgIQapAdr(host, service, nullptr, address, port, nullptr, nullptr, nullptr,
                             qap_name);
}

i32 LgApplSrvQapname(const VEM_UC* host, const VEM_UC* service, const void*, const VEM_UC* server,
                     const VEM_UC** qap_name) {
  const i32 rc =
      require(u"LgApplSrvQapname", {{server, u"applsrv = NULL"}, {qap_name, u"&qapname = NULL"}});
  return rc != 0 ? rc
                 : LgIQapAdr(host, service, nullptr, nullptr, nullptr, server, nullptr, nullptr,
                             qap_name);
}

i32 LgIQapAdr(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, const VEM_UC* address,
              const VEM_UC* port, const VEM_UC* server, const VEM_UC** group_address,
              const VEM_UC** group_port, const VEM_UC** qap_name) {
  const Attachment attachment(u"LgIQapAdr", host, service);
  if (attachment.rc != 0) return LGEMSLAYER;
  return LgIQapAdr2(group, address, port, server, group_address, group_port, qap_name);
}

i32 LgIQapAdr2(const VEM_UC* group, const VEM_UC* address, const VEM_UC* port, const VEM_UC* server,
               const VEM_UC** group_address, const VEM_UC** group_port, const VEM_UC** qap_name) {
  const VEM_UC* const me = u"LgIQapAdr2";
  if (group != nullptr) {
    if (const i32 rc = find_favourite(me, group, group_address, group_port)) return rc;
    address = group_address != nullptr ? *group_address : nullptr;
    port = group_port != nullptr ? *group_port : nullptr;
  }
  const bool has_endpoint = address != nullptr && port != nullptr;
  if (!has_endpoint && server == nullptr) return 0;
  VEM_UC endpoint_text[100];
  snprintfTruncU16(endpoint_text, std::size(endpoint_text), u"%s / %s", shown_host(address),
                   zop_shown(port));

  i32 rc = 0;
  if (has_endpoint) {
    Endpoint endpoint;
    if (endpoint.resolve(me, address, port) != 0) return fail(me, LGEINVAL, endpoint_text);
    rc = endpoint.ask_for_qap_name(qap_name);
  }
  if (server != nullptr) rc = MsGetSecurityKeyByNameSnd(server, qap_name, true, timeout());

  const VEM_UC* const subject = group != nullptr    ? group
                                : server != nullptr ? server
                                                    : endpoint_text;
  switch (rc) {
    case 0:
      TRACE(2, u"%s: qapname = <%s>\n", me, *qap_name);
      return 0;
    case MSOP_SECURITY_KEY_NOTSET:
      return fail(me, group != nullptr ? LGENOQAPACTIVEG : LGENOQAPACTIVE, subject);
    case MSOP_UNKNOWN_CLIENT:
      return fail(me, LGESRVNOTFOUND, subject);
    case MSENOMSG:
      return fail_to_ask(me, u"no answer", rc);
    default:
      TRACE_ERROR(u"%s: failed, rc=%s", me, CodeName(MsErrorText, rc).text);
      return fail(me, LGEINTERN, CodeName(MsErrorText, rc).text);
  }
}

i32 LgIGetQapname(const VEM_UC** qap_name, const VEM_UC* address, const VEM_UC* port) {
  if (const LgNameHook hook = hooks.qap_name.function) return hook(address, port, qap_name);
  Endpoint endpoint;
  const i32 rc = endpoint.resolve(u"LgIGetQapname", address, port);
  return rc != 0 ? fail_in_network(rc) : endpoint.ask_for_qap_name(qap_name);
}

i32 LgAdrPortToName(const VEM_UC* host, const VEM_UC* service, const VEM_UC* address,
                    const VEM_UC* port, const VEM_UC** name) {
  const VEM_UC* const me = u"LgAdrPortToName";
  if (const i32 rc = require(
          me, {{address, u"ipadr = NULL"}, {port, u"port = NULL"}, {name, u"&name = NULL"}}))
    return rc;
  const Attachment attachment(me, host, service);
  if (attachment.rc != 0) return LGEMSLAYER;
  Endpoint endpoint;
  if (endpoint.resolve(me, address, port) != 0) return LGEINVAL;
  return MsIGetNameByIpAdrSnd(endpoint.address, endpoint.port, name, true, timeout());
}
