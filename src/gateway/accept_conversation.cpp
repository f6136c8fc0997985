#include "gateway/accept_conversation.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "core/error_file.h"
#include "core/log_files.h"
#include "gateway/connect_to_gateway.h"
#include "gateway/conversation_steps.h"
#include "gateway/cpic_settings.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/gateway_value_names.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "gateway/protected_conversation.h"
#include "gateway/register_program.h"
#include "platform/clocks.h"
#include "text/digits.h"
#include "text/text16.h"

namespace {

using cpic::HostText;
using cpic::IdText;

constexpr VEM_UC kAccept[] = u"STACCP";
constexpr VEM_UC kAwait[] = u"VEM_CMACCPTP";
constexpr u32 kNoLimit = 0xFFFFFFFF;

// ---- Both ways -------------------------------------------------------------------------------
u32 refuse_for_security(CpicConv* conv, u32 code) {
  return cpic::end_with_error(conv, C_QAP_ERROR, CM_SECURITY_NOT_VALID, code);
}

u32 fail_as_disabled(const CpicConv* conv) {
  return cpic::fail<C_QAP_DISABLED>(CM_DEALLOCATED_ABEND, IdText(conv->convid).text,
                                    cpic::own_name().text);
}

// For a partner that wants none: 0 unless the program's settings, arguments or environment insist.
u32 allow_in_the_clear(CpicConv* conv) {
  const u8& mode = conv->qap_data->mode;
  if (mode == kQapModeNotSet) STIQapGetEnv(conv, 1, 1);  // only the mode matters
  if (mode == kQapModeOff || mode == kQapModeNotSet) return CM_OK;
  return cpic::fail<C_QAP_MODE_ON>(CM_DEALLOCATED_ABEND, IdText(conv->convid).text,
                                   cpic::own_name().text);
}

// For a partner that wants protection: 0 only when the conversation has it.
u32 start_protection(const VEM_UC* call, CpicConv* conv, u8 role) {
  const bool initiates = role == kQapInitiator;
  if (const u32 code = initiates ? STIQapSetUpInit(conv, call) : STIQapSetUpAccp(conv)) {
    TRACE(1, u"%s:%s failed %d\n", call, initiates ? u"STIQapSetUpInit" : u"STIQapSetUpAccp", code);
    return code;
  }
  return conv->qap_state == QAP_ENABLED ? CM_OK : fail_as_disabled(conv);
}

// ---- A registered program --------------------------------------------------------------------
// A caller may ask for a higher trace level, which holds until the next wait. It can neither fill a
// disk nor have a program say on its standard error what travels.
void follow_trace_wish(i32 wish) {
  if (wish <= 1) return;
  DpTrcFollowWish(wish, log_files::kUsualSizeLimit);
  TRACE(2, u"%s: partner send trace level %d\n", kAwait, wish);
}

// The data of the message that passes a protected conversation. Texts are UTF-8, and terminated.
struct PartnerSettings {
  u8 unused[2];
  u8 partnername[CpicQapData::kMaxText + 1];
  u8 myname[CpicQapData::kMaxText + 1];
  u8 lib[CpicQapData::kMaxText + 1];  // never taken: nobody outside may name code to be loaded
  u8 qop;
  u8 mode;
  u8 role;
};
static_assert(sizeof(PartnerSettings) == 776);

struct PassingMessage {
  u8 header[appc::kHeaderLength];
  PartnerSettings partner;  // zeros where the message is too short
};

u32 fill_empty_name(VEM_UC* own, const u8* offered, const VEM_UC* field) {
  if (*own != 0) return CM_OK;
  const u32 result = GwCpNetToU16(own, nullptr, CpicQapData::kMaxText + 1, offered,
                                  CpicQapData::kMaxText, true, false);
  if (result == CONV_OK) return CM_OK;
  return cpic::fail<C_NET_CONVERSION>(CM_PRODUCT_SPECIFIC_ERROR, field, result);
}

// Both sides must want protection, or neither insist on it.
u32 agree_on_protection(CpicConv* conv, const PassingMessage& message) {
  CpicQapData& own = *conv->qap_data;
  if ((message.header[appc::kInfo2] & appc::QAP_INIT_PHASE) == 0) return allow_in_the_clear(conv);
  if (own.mode == kQapModeOff) return fail_as_disabled(conv);

  TRACE(2, u"%s: QAP required\n", kAwait);
  const PartnerSettings& partner = message.partner;
  u32 code = STIQapGetEnv(conv, 1, 1);
  if (code == CM_OK) {
    code = fill_empty_name(own.partnername, partner.partnername, u"conv->qap_data->partnername");
  }
  if (code == CM_OK) code = fill_empty_name(own.myname, partner.myname, u"conv->qap_data->myname");
  if (code != CM_OK) return code;
  if (own.mode == kQapModeNotSet) own.mode = partner.mode;
  if (own.qop == 0) own.qop = partner.qop;
  if (own.role == kQapRoleNotSet) own.role = partner.role;
  return start_protection(kAwait, conv, partner.role);
}

// A new entry that borrows the registration's connection.
u32 make_passed_entry(const CpicConv* registration, CpicConv** passed) {
  i32 index = -1;
  if (const u32 code = STINewConv(kAwait, &index)) return code;
  CpicConv* const conv = cpic::conversation_at(index);
  if (const u32 code =
          cpic::remember_gateway(conv, registration->gwhost.get(), registration->gwserv.get())) {
    STIInitConv(conv);
    return code;
  }
  conv->ni_hdl = registration->ni_hdl;
  conv->ni_hdl2 = registration->ni_hdl2;
  conv->gw_version = registration->gw_version;
  conv->hdr_len = registration->hdr_len;
  conv->protocol = registration->protocol;
  conv->connect_timeout = registration->connect_timeout;
  *conv->qap_data = *registration->qap_data;
  conv->reg_state = REG_RUNNING;
  conv->reg_hook = cpic::index_of(registration);
  *passed = conv;
  return CM_OK;
}

// For a refusal of which the program does not hear.
void log_refusal() {
  zop_error_printf(0, u"%s refuses a caller: %s\n", cpic::own_name().text,
                   ErrGetFld(ERR_FLD_ERROR));
}

// For want of an entry or of memory, as the caller is told.
u32 refuse_for_room(CpicConv* registration, const u8* conversation_id) {
  log_refusal();
  STISendErrInfo(registration, conversation_id, registration->gw_version, appc::DEALLOCATE,
                 C_MAX_CONV, CM_DEALLOCATED_ABEND);
  STISendToGw(appc::VEM_UNACCPTP, registration->convid, registration);
  registration->reg_state = REG_INIT;  // the next wait is announced again
  return CM_DEALLOCATED_ABEND;
}

u32 take_passed_conversation(CpicConv* registration, const PassingMessage& message,
                             u8* conversation_id) {
  CpicConv* conv = nullptr;
  if (make_passed_entry(registration, &conv) != CM_OK) {
    return refuse_for_room(registration, message.header + appc::kConvId);
  }
  if (!cpic::claim_or_refuse(kAwait, conv, message.header + appc::kConvId)) {
    STIInitConv(conv);  // the gateway counts the program as waiting again
    return CM_DEALLOCATED_ABEND;
  }
  conv->conn_idx = get16(message.header + appc::kConnIdx);
  registration->reg_state = REG_RUNNING;
  registration->timeouts = 0;
  if (const u32 code = agree_on_protection(conv, message)) {
    if (code == CM_DEALLOCATED_ABEND) log_refusal();
    return refuse_for_security(conv, code);
  }

  conv->state = kStateAccepted;
  std::memcpy(conversation_id, conv->convid, appc::kIdLength);
  TRACE(2, u"%s: conversation id = >%8.8s<\n%s: ok\n", kAwait, IdText(conv->convid).text, kAwait);
  return CM_OK;
}

u32 report_cancellation(const u8* header) {
  if (get32(header + appc::kVemRc) == GW_SHUTDOWN) {
    TRACE(1, u"%s: gateway shutdown\n", kAwait);
    return cpic::fail<GW_SHUTDOWN>(CM_DEALLOCATED_NORMAL);
  }
  TRACE(1, u"%s: program manually canceled\n", kAwait);
  return cpic::fail<C_MANUAL_CANCELD>(CM_DEALLOCATED_NORMAL);
}

// 0 when the gateway passes a conversation.
u32 await_caller(CpicConv* registration, u32 seconds, PassingMessage* message) {
  if (registration->gw_lost != 0) return cpic::fail<GW_DISCONNECTED>(CM_PRODUCT_SPECIFIC_ERROR);
  if (const u32 code = cpic::provide_buffer(registration)) return code;
  if (registration->reg_state == REG_INIT &&
      STISendToGw(appc::VEM_ACCPTP, registration->convid, registration) != CM_OK) {
    TRACE(1, u"%s: failed to send REG_WAITING request\n", kAwait);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  registration->reg_state = REG_WAITING;

  i32 received = 0;
  u32 appc_rc = CM_OK;
  const i32 result =
      STIAsRcvFromGw(registration, message->header, &message->partner, sizeof message->partner,
                     &received, cpic::in_milliseconds(static_cast<i32>(seconds)), &appc_rc);
  if (result == kAnswerTimedOut) {
    ++registration->timeouts;
    TRACE(2, u"%s: timeout after %d secs\n", kAwait, seconds);
    return CM_VEM_TIMEOUT_RETRY;
  }
  if (result != kAnswerRead) {
    cpic::log_failed_step(kAwait, u"STIAsRcvFromGw", result);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }

  follow_trace_wish(message->header[appc::kTraceLevel]);
  const u8 request = message->header[appc::kRequest];
  if (request == appc::VEM_REGTP) return CM_OK;
  if (request == appc::VEM_CANCTP) return report_cancellation(message->header);
  TRACE(1, u"%s: wrong rqtype %s\n", kAwait, cpic::Name(GwFunctionText, request).text);
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 accept_registered(u32 handle, u32 seconds, u8* conversation_id) {
  DpTrcEndWish();
  if (conversation_id == nullptr) return cpic::missing_argument(kAwait, u"convid");
  CpicConv* registration = nullptr;
  if (const u32 code = cpic::find_registration(kAwait, handle, cpic_fn::CM_ACCPTP, &registration)) {
    return code;
  }
  TRACE(2, u"%s: reg_hook  = %d\n%s: handle    = %d\n%s: NI handle = %d\n%s: timeout   = %d\n",
        kAwait, cpic::index_of(registration), kAwait, handle, kAwait, registration->ni_hdl, kAwait,
        seconds);
  if (registration->reg_state != REG_INIT && registration->reg_state != REG_WAITING) {
    return cpic::wrong_registration_state(kAwait, registration, CM_PROGRAM_STATE_CHECK);
  }

  std::memset(conversation_id, ' ', appc::kIdLength);
  PassingMessage message = {};
  u32 code = await_caller(registration, seconds, &message);
  if (code == CM_VEM_TIMEOUT_RETRY) return code;
  if (code != CM_OK) {
    cpic::close_and_free(registration);
    return code;
  }
  code = take_passed_conversation(registration, message, conversation_id);
  if (code == CM_OK || code == CM_DEALLOCATED_ABEND) return code;
  cpic::withdraw_registration(registration);
  // Callers take 19 to mean that nothing has changed.
  return code == CM_PARAMETER_ERROR ? CM_PRODUCT_SPECIFIC_ERROR : code;
}

// ---- By the program's arguments --------------------------------------------------------------
template <CpicError kError>
u32 lacking(const VEM_UC* what, u32 code) {
  CPIC_LOG(u"S97", kAccept, what, u"");
  return cpic::fail<kError>(code);
}

struct GatewayArguments {
  const VEM_UC* host;
  const VEM_UC* service;
};

// A gateway that starts a program may leave the keywords out.
u32 find_gateway(bool by_position, GatewayArguments* gateway) {
  gateway->host = CpicArgValue(u"GWHOST=", by_position ? 1 : 0);
  gateway->service = CpicArgValue(u"GWSERV=", by_position ? 2 : 0);
  if (gateway->host == nullptr) {
    return lacking<C_NO_HOST_ARG>(u"no gw_host", CM_PRODUCT_SPECIFIC_ERROR);
  }
  if (const std::size_t length = strlenU16(gateway->host); length > cpic::kMaxGatewayHost) {
    return cpic::too_long(kAccept, u"gwhost_length", length, cpic::kMaxGatewayHost);
  }
  if (gateway->service != nullptr) return CM_OK;
  return lacking<C_NO_SERV_ARG>(u"no gw_serv", CM_PRODUCT_SPECIFIC_ERROR);
}

u32 register_for_one(const VEM_UC* tpname, const GatewayArguments& gateway, u8* conversation_id) {
  TRACE(2, u"%s: run as registered program\n%s: TP=%s\n%s: GWHOST=%s\n%s: GWSERV=%s\n", kAccept,
        kAccept, tpname, kAccept, HostText(gateway.host).text, kAccept, gateway.service);
  u32 handle = 0;
  if (const u32 code = VEM_CMREGTP(tpname, gateway.host, gateway.service, &handle, nullptr)) {
    return code;
  }
  u32 seconds = kNoLimit;
  if (const VEM_UC* const timeout = CpicArgValue(u"TIMEOUT=", 0)) {
    seconds = static_cast<u32>(leading_number(timeout));
    TRACE(2, u"%s: TIMEOUT=%d\n", kAccept, seconds);
  }

  const u32 code = accept_registered(handle, seconds, conversation_id);
  if (code == CM_OK) {
    STISearchConv(conversation_id, 0)->reg_own = 1;
  } else if (code == CM_VEM_TIMEOUT_RETRY || code == CM_DEALLOCATED_ABEND) {
    if (code == CM_VEM_TIMEOUT_RETRY) cpic::fail<TP_NOTREGISTERED>(code, handle, seconds);
    const cpic::KeptError kept;
    VEM_CMUNREGTP(handle, nullptr);
  }
  return code;
}

// The one that this thread has taken last. Its gateway gives it away once, and lets who asks for it
// again wait for ever. A gateway that has started anew may give the same id to another thread.
constinit thread_local std::size_t last_taken = 0;

std::size_t key_of(const GatewayArguments& gateway, std::u16string_view id) {
  const std::hash<std::u16string_view> hash;
  return hash(gateway.host) ^ hash(gateway.service) << 1 ^ hash(id) << 2;
}

u32 accept_started(const GatewayArguments& gateway, u8* conversation_id) {
  const VEM_UC* const id = CpicArgValue(u"CONVID=", 3);
  if (id == nullptr) return lacking<C_NO_CONVID_ARG>(u"no conv_ID", CM_PRODUCT_SPECIFIC_ERROR);
  const std::size_t key = key_of(gateway, id);
  if (key == last_taken) {
    platform::sleep_ms(1000);  // programs ask in a loop, without a pause of their own
    return cpic::fail<C_NO_CONV>(CM_PRODUCT_SPECIFIC_ERROR, id);
  }
  i32 index = -1;
  if (const u32 code = STINewConv(kAccept, &index)) return code;
  CpicConv* const conv = cpic::conversation_at(index);
  gateway::put_padded(conversation_id, appc::kIdLength, id);
  TRACE(2, u"%s: gw_hostname: >%s<\n%s: my_hostname: >%s<\n%s: conversation_ID: >%8.8s<\n", kAccept,
        HostText(gateway.host).text, kAccept, cpic::settings.own_host, kAccept, id);

  u8 is_protected = 0;
  if (const u32 code =
          cpic::connect_entry(kAccept, conv, GW_NORMAL_CLIENT, gateway.host, gateway.service,
                              cpic::own_name().text, conversation_id, &is_protected)) {
    return code;
  }
  last_taken = key;
  conv->protocol = appc::EXT;
  conv->conn_idx = static_cast<u16>(STIGetArgIdx());
  if (!cpic::claim_or_refuse(kAccept, conv, conversation_id)) {
    return cpic::end_conversation(conv, CM_DEALLOCATED_ABEND);
  }
  u32 code = is_protected != 0 ? STIQapGetEnv(conv, 1, 1) : allow_in_the_clear(conv);
  if (code == CM_OK && is_protected != 0) {
    code = start_protection(kAccept, conv, conv->qap_data->role);
  }
  if (code != CM_OK) return refuse_for_security(conv, code);
  conv->state = kStateAccepted;
  TRACE(2, u"%s: ok, conversation_ID: %.8s\n", kAccept, id);
  return CM_OK;
}

// One of them may be a route with passwords.
void trace_arguments() {
  for (i32 i = 0; trace::is_on(2) && i < cpic::argument_count(); ++i) {
    TRACE(2, u"%s: argv[%d]: >%s<\n", kAccept, i, HostText(cpic::argument(i)).text);
  }
}

u32 accept_by_arguments(u8* conversation_id) {
  cpic::set_local_error_location();
  if (conversation_id == nullptr) return cpic::missing_argument(kAccept, u"convid");
  cpic::set_trace_up(kAccept);
  cpic::trace_opening_banner(kAccept);
  if (const u32 code = cpic::ensure_set_up(false)) return code;
  ErrClear();
  const i32 count = cpic::argument_count();
  if (count < 0) return lacking<C_NO_VEM_CMACCP>(u"no VEM_STACCP", CM_PARAMETER_ERROR);
  if (count == 0) return lacking<C_NO_PROGRAM_NAME_ARG>(u"no arg vector", CM_PARAMETER_ERROR);
  CpicTrcFromArgs();
  trace_arguments();

  const VEM_UC* const tpname = CpicArgValue(u"TP=", 0);
  GatewayArguments gateway = {};
  if (const u32 code = find_gateway(tpname == nullptr, &gateway)) return code;
  return tpname != nullptr ? register_for_one(tpname, gateway, conversation_id)
                           : accept_started(gateway, conversation_id);
}

}  // namespace

i32 cpic::in_milliseconds(i32 seconds) {
  if (seconds < 0) return -1;
  return static_cast<i32>(std::min<i64>(i64{seconds} * 1000, std::numeric_limits<i32>::max()));
}

u32 STACCP(u8* conversation_id, u32* rc) {
  return cpic::answer(rc, accept_by_arguments(conversation_id));
}

u32 VEM_CMACCPTP(u32 handle, u32 seconds, u8* conversation_id, u32* rc) {
  return cpic::answer(rc, accept_registered(handle, seconds, conversation_id));
}
