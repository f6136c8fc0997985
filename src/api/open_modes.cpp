#include "api/open_modes.h"

#include "text/digits.h"
#include "text/system_names.h"

namespace {

void set_system_number(ZopOpenInfo& info, i32 number) {
  VEM_UC digits[12];
  sprintfU16(digits, u"%02d", number);
  set_padded(info.system_number, digits);
}

// Without a service it is the one of that system number.
void set_gateway_service(ZopOpenInfo& info, const VEM_UC* service, i32 number,
                         const VEM_UC* suffix = u"") {
  VEM_UC usual[20];
  sprintfU16(usual, u"vemgw%02d%s", number, suffix);
  set_padded(info.gateway_service, service ? service : usual);
}

void take_gateway(const VEM_UC* host, const VEM_UC* service, ZopOpenInfo& info,
                  ZopOpenOptions& texts) {
  set_text(texts.gateway_host, text_or_empty(host));
  set_padded(info.gateway_service, text_or_empty(service));
}

void take_protection(const ZOP_EXT_DATA& extended, ZopOpenOptions& texts) {
  texts.qap_mode = static_cast<u32>(extended.qap_mode);
  if (extended.qap_mode != 1) return;
  texts.qap_qop = static_cast<u32>(extended.qap_qop);
  set_text(texts.qap_lib, text_or_empty(extended.qap_lib));
  set_text(texts.qap_myname, text_or_empty(extended.qap_myname));
  set_text(texts.qap_partnername, text_or_empty(extended.qap_partnername));
}

u8 xml_options_of(const ZOP_EXT_DATA& extended) {
  TextView digits = text_of(extended.xml);
  return static_cast<u8>(take_hex_number(&digits, 2));
}

void take_logon_group(const ZOP_CONNOPT_VERSION_3& system, const ZopConnectParams* params,
                      ZopOpenInfo& info, ZopOpenOptions& texts) {
  set_padded(info.system_name, text_or_empty(system.lb_system_name));
  set_padded(info.group, system.lb_group ? system.lb_group : kPublicGroup);
  set_text(texts.host, text_or_empty(system.lb_host));
  if (params) set_text(texts.message_server_service, params->msserv);
}

void take_application_server(const ZOP_CONNOPT_VERSION_3& system, const ZopConnectParams* params,
                             ZopOpenInfo& info, ZopOpenOptions& texts) {
  set_text(texts.host, system.hostname);
  set_system_number(info, system.sysnr);
  // Callers rely on: GWSERV counts only beside GWHOST.
  const bool names_gateway = params && params->gwhost[0] != 0;
  const bool names_service = names_gateway && params->gwserv[0] != 0;
  set_text(texts.gateway_host, names_gateway ? params->gwhost : system.hostname);
  set_gateway_service(info, names_service ? params->gwserv : nullptr, system.sysnr);
}

}  // namespace

void zop_make_gateway_service_cpic(const ZOP_OPTIONS* options, ZopOpenInfo* info,
                                   ZopOpenOptions* texts) {
  const auto& system = *static_cast<const ZOP_CONNOPT_Y5ONLY*>(options->connopt);
  info->kind = u'I';
  if (system.hostname) {
    set_text(texts->host, system.hostname);
    set_system_number(*info, system.sysnr);
  }
  set_text(texts->gateway_host, system.gateway_host ? system.gateway_host : texts->host);
  set_gateway_service(*info, system.gateway_service, system.sysnr);
}

void zop_copy_gateway(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts) {
  const auto& gateway = *static_cast<const ZOP_CONNOPT_CPIC*>(options->connopt);
  info->kind = u'C';
  take_gateway(gateway.gateway_host, gateway.gateway_service, *info, *texts);
}

void zop_make_gateway_service(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts,
                              const ZopConnectParams* params, Version3Extras* extras) {
  const auto& system = *static_cast<const ZOP_CONNOPT_VERSION_3*>(options->connopt);
  info->kind = u'I';
  *extras = {.load_balanced = system.use_load_balancing != 0, .use_gui = system.use_dirodi};
  if (extras->load_balanced) {
    take_logon_group(system, params, *info, *texts);
  } else if (system.hostname) {
    take_application_server(system, params, *info, *texts);
  }
  if (!system.ext_data) return;
  extras->xml_options = xml_options_of(*system.ext_data);
  take_protection(*system.ext_data, *texts);
  if (texts->qap_mode == 1 && info->gateway_service[0] == u' ' &&
      environment_text(u"ZOP_QAP_GWSERV_OLD")) {
    set_gateway_service(*info, nullptr, system.sysnr, u"s");
  }
}

void zop_open_copy_connopt(const ZOP_OPTIONS* options, ZopOpenInfo* info, ZopOpenOptions* texts) {
  const auto& program = *static_cast<const ZOP_CONNOPT_CPIC_EXT*>(options->connopt);
  info->kind = program.register_mode != 0 ? u'R' : u'E';
  take_gateway(program.gateway_host, program.gateway_service, *info, *texts);
  set_padded(info->tp_host, text_or_empty(program.tp_host));
  set_text(texts->host, text_or_empty(program.tp_name));
  if (program.ext_data) take_protection(*program.ext_data, *texts);
}
