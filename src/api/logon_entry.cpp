#include "api/logon_entry.h"

#include "api/protection_wish.h"
#include "api/service_hooks.h"
#include "security/protection_quality.h"

namespace {

void fill_in(VEM_UC& field, VEM_UC value) {
  if (field == 0) field = value;
}
template <std::size_t N>
void fill_in(VEM_UC (&field)[N], const VEM_UC* value) {
  if (field[0] == 0) set_text(field, value);
}

void fill_in_host(VEM_UC (&field)[2049], const VEM_UC* route, const VEM_UC* host) {
  if (field[0] != 0) return;
  snprintfTruncU16(field, std::size(field), u"%s%s", host[0] == u'/' ? u"" : route, host);
}

void take_partner(ZopConnectParams& params, const ZopLogonEntry& entry) {
  const bool names_server = params.ashost[0] != 0;
  params.type = names_server ? u'3' : entry.type;
  if (names_server) {
    fill_in(params.sysnr, entry.system_number);
  } else if (entry.type == u'2') {
    fill_in(params.dest, entry.destination);
    fill_in_host(params.gwhost, entry.route, entry.gateway_host);
    fill_in(params.gwserv, entry.gateway_service);
  } else if (entry.server_selection == u'1') {
    fill_in_host(params.mshost, entry.route, entry.message_server_host);
    fill_in(params.msserv, entry.message_server_service);
    fill_in(params.y5name, entry.system_name);
    fill_in(params.group, entry.group);
  } else {
    fill_in_host(params.ashost, entry.route, entry.application_server);
    fill_in(params.sysnr, entry.system_number);
  }
}

void take_protection(ZopConnectParams& params, const ZopLogonEntry& entry) {
  if (params.qap_mode == 0) {
    if (entry.qap_mode == u'0') return;
    // What the string says without QAP_MODE may add to the entry's protection, but not weaken it.
    const i32 least = qop_or_usual(quality_in(text_within(&entry.qap_qop, 1)));
    const i32 asked = quality_in(text_within(&params.qap_qop, 1));
    if (stronger_qop(asked, least) == least) params.qap_qop = 0;
    if (entry.qap_partnername[0] != 0) set_text(params.qap_partnername, u"");
  }
  fill_in(params.qap_mode, entry.qap_mode);
  fill_in(params.qap_qop, entry.qap_qop);
  fill_in(params.qap_lib, entry.qap_lib);
  fill_in(params.qap_partnername, entry.qap_partnername);
}

}  // namespace

i32 zop_openex_build_routes(ZopConnectParams* params, ZOP_ERROR_INFO_EX* error) {
  if (params->vemlogon_id[0] == 0) return 0;
  set_text(params->vemlogon_id, without_quotes(params->vemlogon_id));
  ZopLogonEntry entry = {};
  VEM_UC message[513] = {};
  if (zop_service_hooks.read_logon_entry(params->vemlogon_id, &entry, message) == 0) {
    return zop_refuse_open(error, u"%s", message);
  }
  fill_in(params->client, entry.client);
  fill_in(params->lang, entry.language);
  take_partner(*params, entry);
  take_protection(*params, entry);
  return 0;
}
