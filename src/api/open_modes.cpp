#include "api/open_modes.h"

#include "api/partner_names.h"
#include "core/gateway_services.h"
#include "text/system_names.h"

namespace {

// Without a service it is the one of that system number.
bool take_gateway_service(const VEM_UC* service, i32 number, ZopOpenInfo& info,
                          bool is_protected = false) {
  return take_padded_name(info.gateway_service,
                          service ? service : GatewayServiceName(number, is_protected).text,
                          u"GWSERV");
}

bool take_gateway(const VEM_UC* host, const VEM_UC* service, ZopOpenInfo& info,
                  ZopOpenOptions& texts) {
  return take_name(texts.gateway_host, text_or_empty(host), u"GWHOST") &&
         take_padded_name(info.gateway_service, text_or_empty(service), u"GWSERV");
}

u8 xml_options_of(const ZOP_EXT_DATA& extended) {
  TextView digits = text_of(extended.xml);
  return static_cast<u8>(take_hex_number(&digits, 2));
}

// Callers rely on: GWSERV counts only beside GWHOST.
bool names_service(const ZopConnectParams* params) {
  return params && params->gwhost[0] != 0 && params->gwserv[0] != 0;
}

bool take_logon_group(const ZOP_CONNOPT_VERSION_3& system, const ZopConnectParams* params,
                      ZopOpenInfo& info, ZopOpenOptions& texts) {
  TextView name = text_or_empty(system.lb_system_name);
  if (params && params->msserv[0] != 0) {
    set_text(texts.message_server_service, params->msserv);
    name = name.substr(0, std::size(info.system_name));  // it finds no service now
  }
  return take_padded_name(info.system_name, name, u"Y5NAME") &&
         take_padded_name(info.group, system.lb_group ? system.lb_group : kPublicGroup, u"GROUP") &&
         take_name(texts.host, text_or_empty(system.lb_host), u"MSHOST");
}

bool take_application_server(const ZOP_CONNOPT_VERSION_3& system, const ZopConnectParams* params,
                             ZopOpenInfo& info, ZopOpenOptions& texts) {
  const bool names_gateway = params && params->gwhost[0] != 0;
  return take_name(texts.host, system.hostname, u"ASHOST") &&
         take_system_number(system.sysnr, info.system_number) &&
         take_name(texts.gateway_host, names_gateway ? params->gwhost : system.hostname,
                   u"GWHOST") &&
         take_gateway_service(names_service(params) ? params->gwserv : nullptr, system.sysnr, info);
}

}  // namespace

bool zop_make_gateway_service_cpic(const ZOP_OPTIONS* options, ZopOpenInfo* info,
                                   ZopOpenOptions* texts) {
  const auto& system = *static_cast<const ZOP_CONNOPT_Y5ONLY*>(options->connopt);
  info->kind = u'I';
  if (system.hostname && !(take_name(texts->host, system.hostname, u"ASHOST") &&
                           take_system_number(system.sysnr, info->system_number))) {
    return false;
  }
  const VEM_UC* const gateway = system.gateway_host ? system.gateway_host : texts->host;
  return take_name(texts->gateway_host, gateway, u"GWHOST") &&
         take_gateway_service(system.gateway_service, system.sysnr, *info);
}

bool zop_copy_gateway(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts) {
  const auto& gateway = *static_cast<const ZOP_CONNOPT_CPIC*>(options->connopt);
  info->kind = u'C';
  return take_gateway(gateway.gateway_host, gateway.gateway_service, *info, *texts);
}

bool zop_make_gateway_service(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts,
                              const ZopConnectParams* params, Version3Extras* extras) {
  const auto& system = *static_cast<const ZOP_CONNOPT_VERSION_3*>(options->connopt);
  info->kind = u'I';
  *extras = {.load_balanced = system.use_load_balancing != 0, .use_gui = system.use_dirodi};
  if (extras->load_balanced) {
    if (!take_logon_group(system, params, *info, *texts)) return false;
  } else if (system.hostname) {
    if (!take_application_server(system, params, *info, *texts)) return false;
  }
  if (system.ext_data) extras->xml_options = xml_options_of(*system.ext_data);
  const bool takes_secure_gateway =
      texts->qap_mode == 1 && !names_service(params) && environment_text(u"ZOP_QAP_GWSERV_OLD");
  return !takes_secure_gateway || take_gateway_service(nullptr, system.sysnr, *info, true);
}

bool zop_open_copy_connopt(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts) {
  const auto& program = *static_cast<const ZOP_CONNOPT_CPIC_EXT*>(options->connopt);
  info->kind = program.register_mode != 0 ? u'R' : u'E';
  return take_gateway(program.gateway_host, program.gateway_service, *info, *texts) &&
         take_padded_name(info->tp_host, text_or_empty(program.tp_host), u"TPHOST") &&
         take_name(texts->host, text_or_empty(program.tp_name), u"TPNAME");
}
