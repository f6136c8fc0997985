#include "api/connect_options.h"

#include "api/failure_message.h"
#include "api/message_servers.h"
#include "api/partner_names.h"
#include "api/service_hooks.h"
#include "base/release.h"
#include "call/iso_languages.h"
#include "core/connection_memory.h"
#include "core/connection_table.h"
#include "core/environment_cache.h"
#include "text/digits.h"
#include "text/system_names.h"

namespace {

constexpr u32 kSingleLoginIdentity = 2;

bool is_given(const VEM_UC* field) { return field[0] != 0; }
bool is_on(VEM_UC value) { return value != 0 && value != u'0' && value != u' '; }

struct Required {
  const VEM_UC* keyword;
  const VEM_UC* field;
};
i32 require(ZOP_ERROR_INFO_EX* error, std::initializer_list<Required> fields) {
  for (const auto& [keyword, field] : fields) {
    if (!is_given(field)) return zop_refuse_missing(error, keyword);
  }
  return 0;
}

// ---- The logon ---------------------------------------------------------------------------------
void fill_program_logon(ZOP_OPTIONS& options) {
  const VEM_UC* placeholder = zop_getenv(u"ZOP_EXTERNAL_LOGON");
  options.client = u"000";
  options.language = u"E";
  options.user = options.password = placeholder ? placeholder : u"QALPOM";
}

void complete_client(VEM_UC (&client)[4]) {
  TextView text = client;
  if (text.starts_with(u'"')) text.remove_prefix(1);
  text = without_leading_blanks(without_trailing_blanks(text));
  if (text.empty()) text = kNoClient;
  VEM_UC digits[] = u"000";
  std::ranges::copy_backward(text, digits + 3);
  set_text(client, digits);
}

i32 complete_language(VEM_UC (&language)[3], ZOP_ERROR_INFO_EX* error) {
  if (language[0] == u'"') set_text(language, language[1] != u'"' ? language + 1 : u"");
  if (!is_given(language)) set_text(language, u" ");
  if (text_of(language) == u" ") return 0;
  VEM_UC key[2];
  if (zop_iso_lang_to_key(language, key) != 0) {
    return zop_refuse_open(error, u"Language '%s' not available", language);
  }
  set_text(language, key);
  return 0;
}

void use_single_login(ZopTrustedLogon* callers, ZopTrustedLogon& own) {
  const auto put_identity = zop_service_hooks.put_single_login;
  if (callers) {
    callers->put_identity = put_identity;
  } else {
    own = {.kind = kSingleLoginIdentity, .put_identity = put_identity};
  }
}

bool has_credential(const ZopConnectParams& params) {
  return is_given(params.qap_partnername) || params.myvemsso2.data || params.x509cert.data ||
         params.extiddata.data;
}

// ---- The partner -------------------------------------------------------------------------------
i32 fill_destination(ZopConnectParams& params, ZOP_OPTIONS& options, ZOP_CONNOPT_CPIC& cpic,
                     ZOP_ERROR_INFO_EX* error) {
  const bool from_ini_file = params.type != u'2' || !is_given(params.gwhost);
  options.mode = from_ini_file ? ZOP_MODE_PARAMETER : ZOP_MODE_CPIC;
  options.connopt = from_ini_file ? nullptr : &cpic;
  if (from_ini_file) return 0;
  cpic = {params.gwhost, params.gwserv};
  return require(error, {{u"GWSERV", params.gwserv}});
}

i32 fill_program(ZopConnectParams& params, ZOP_OPTIONS& options, ZOP_CONNOPT_CPIC_EXT& program,
                 ZOP_ERROR_INFO_EX* error) {
  options.mode = ZOP_MODE_CPIC_EXT;
  options.connopt = &program;
  program.register_mode = !is_given(params.tphost);
  program.gateway_host = params.gwhost;
  program.gateway_service = params.gwserv;
  program.tp_host = program.register_mode ? nullptr : params.tphost;
  program.tp_name = params.tpname;
  return require(
      error, {{u"GWHOST", params.gwhost}, {u"GWSERV", params.gwserv}, {u"TPNAME", params.tpname}});
}

void fill_front_end(const ZopConnectParams& params, ZOP_OPTIONS& options,
                    ZOP_CONNOPT_VERSION_3& system) {
  const i32 front_end = digit_value(params.use_dirodi);
  system.use_dirodi = front_end <= 2 ? front_end : 0;
  if (is_on(params.oxil_debug)) {
    options.trace = options.trace ? ZOP_TRACE_DEBUG_TRACED : ZOP_TRACE_DEBUG;
    if (system.use_dirodi == 0) system.use_dirodi = 1;
  } else if (is_on(params.oxil_debug_ext)) {
    options.trace = options.trace ? ZOP_TRACE_DEBUG_EXT_TRACED : ZOP_TRACE_DEBUG_EXT;
  }
}

i32 fill_system(ZopConnectParams& params, ZOP_OPTIONS& options, ZOP_CONNOPT_VERSION_3& system,
                ZOP_ERROR_INFO_EX* error) {
  options.mode = ZOP_MODE_VERSION_3;
  options.connopt = &system;
  fill_front_end(params, options, system);
  if (!is_given(params.y5name)) {
    system.hostname = params.ashost;
    system.sysnr = system_number_in(params.sysnr);
    if (require(error, {{u"Y5NAME=... or ASHOST", params.ashost}, {u"SYSNR", params.sysnr}}) != 0) {
      return 1;
    }
    return system.sysnr < 0 ? zop_refuse_open(error, kWrongSystemNumber) : 0;
  }
  if (!is_given(params.mshost) && zop_resolve_system_name(params.y5name, params.mshost) != 0) {
    return zop_refuse_open(error, u"%s; MSHOST= is not given", zop_get_message());
  }
  system.use_load_balancing = 1;
  system.lb_system_name = params.y5name;
  system.lb_host = params.mshost;
  system.lb_group = is_given(params.group) ? params.group : kPublicGroup;
  return 0;
}

i32 check_protection(const ZopConnectParams& params, ZOP_ERROR_INFO_EX* error) {
  ProtectionWish wish = zop_wish_of(params);
  constexpr MissingNames kMissing = {u"Missing QAP_LIB=... in connect_param in ZopOpenEx",
                                     u"Missing QAP_PARTNERNAME=... in connect_param in ZopOpenEx"};
  if (complete_wish(wish, kMissing, false)) return 0;
  return zop_refuse_open(error, u"%s", zop_get_message());
}

// ---- The connection ----------------------------------------------------------------------------
const VEM_UC* partner_kind(VEM_UC kind) {
  // clang-format off
  switch (kind) {
    case u'C': return u"2";
    case u'I': return u"3";
    case u'E': return u"E";
    case u'F': return u"F";
    default:   return u"R";
  }
  // clang-format on
}

void take_switches(ZopCntl& connection, const ZopConnectParams& params) {
  if (const i32 seconds = leading_number(params.idle_timeout); seconds > 0) {
    connection.idle_timeout_s = seconds;
  }
  if (params.wan_conn == u'1') connection.wide_area = true;
  if (is_given(params.comm_cp) && params.pcs != u'2') {
    connection.format.code_page = code_page_of(params.comm_cp);
  }
}

bool take_credentials(LogonData& logon, ZopConnectParams& params) {
  std::swap(logon.ticket, params.myvemsso2);
  std::swap(logon.certificate, params.x509cert);
  std::swap(logon.external_identity, params.extiddata);
  if (logon.external_identity.data) set_text(logon.external_identity_kind, params.extidtype);
  if (params.getsso2 == u'1') logon.wants_ticket = true;
  return !is_given(params.alias_user) || zop_assign(logon.alias_user, params.alias_user);
}

}  // namespace

ProtectionWish zop_wish_of(const ZopConnectParams& params) {
  return {.is_asked_for = params.qap_mode == u'1',
          .quality = quality_in(text_within(&params.qap_qop, 1)),
          .library = params.qap_lib,
          .own_name = params.qap_myname,
          .partner_name = params.qap_partnername};
}

i32 zop_openex_fill_logon(ZopConnectParams* params, ZOP_OPTIONS* options,
                          ZopTrustedLogon* callers_logon, ZopTrustedLogon* own_logon,
                          ZOP_ERROR_INFO_EX* error) {
  if (params->type == 0) params->type = u'3';
  if (TextView(u"23EF").find(params->type) == TextView::npos) {
    return zop_refuse_open(error, u"ZOP server type unknown (only 2, 3 or E available)");
  }
  if (params->type == u'E') {
    fill_program_logon(*options);
    return 0;
  }
  complete_client(params->client);
  options->client = params->client;

  const bool single_login = params->type == u'3' && params->trusted == u'1';
  if (single_login) use_single_login(callers_logon, *own_logon);
  if (!single_login && !callers_logon && !has_credential(*params) &&
      require(error, {{u"USER", params->user}, {u"PASSWD", params->passwd}}) != 0) {
    return 1;
  }
  options->user = is_given(params->user) ? params->user : nullptr;
  options->password = is_given(params->passwd) ? params->passwd : nullptr;
  options->language = params->lang;
  return complete_language(params->lang, error);
}

i32 zop_openex_check_dest(ZopConnectParams* params, ZOP_OPTIONS* options,
                          ZOP_ERROR_INFO_EX* error) {
  options->trace = params->trace != 0 && params->trace != u'0';
  if (params->lcheck != u'0') params->lcheck = u'1';
  return params->type == u'2' ? require(error, {{u"DEST", params->dest}}) : 0;
}

i32 zop_openex_fill_connopt(ZopConnectParams* params, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                            ZOP_CONNOPT_CPIC_EXT* external, ZOP_EXT_DATA* extended,
                            ZOP_CONNOPT_VERSION_3* version3, ZOP_ERROR_INFO_EX* error) {
  options->destination = params->dest;
  set_text(extended->xml, params->xml);
  if (is_given(params->dest)) {
    return fill_destination(*params, *options, *cpic, error);
  }

  set_text(params->dest, kUnknownDestination);
  external->ext_data = version3->ext_data = extended;
  if (params->type == u'E' && fill_program(*params, *options, *external, error) != 0) return 1;
  if (params->type == u'3' && fill_system(*params, *options, *version3, error) != 0) return 1;
  return check_protection(*params, error);
}

bool zop_set_partner_release(ZOP_HANDLE handle, const ZopTrustedLogon* trusted,
                             ZopConnectParams* params, const ZopOpenInfo* info, bool load_balanced,
                             u8 xml_options) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return true;  // the sign-on finds that out
  connection->xml_options |= xml_options;
  connection->role = kRoleClient;
  set_text(connection->own_kind, u"E");
  set_text(connection->own_release, kLibraryRelease);
  set_text(connection->partner.kind, partner_kind(info->kind));
  connection->load_balanced |= load_balanced;
  if (trusted) connection->logon.trusted = *trusted;
  if (!params) return true;
  take_switches(*connection, *params);
  return take_credentials(connection->logon, *params);
}
