#include "gateway/start_conversation.h"

#include <cstring>
#include <string_view>

#include "gateway/cpic_settings.h"
#include "gateway/cpic_trace.h"
#include "gateway/opening_steps.h"
#include "network/network_calls.h"
#include "platform/clocks.h"
#include "text/record_texts.h"

using namespace cpic;
using std::u16string_view;

namespace {

constexpr VEM_UC kCall[] = u"VEM_STINIT3";

// A text that is given replaces what is there, cut to fit.
template <std::size_t N>
void take_text(const VEM_UC* given, VEM_UC (&target)[N]) {
  if (!text_or_empty(given).empty()) set_text(target, given);
}

void take_protection(const CpicQapData* given, Partner* partner) {
  CpicQapData& qap = partner->qap;
  if (given == nullptr || given->mode == kQapModeOff) {
    qap.mode = kQapModeOff;
    partner->qap_is_settled = true;
    return;
  }
  qap = *given;
  for (VEM_UC* text : {qap.partnername, qap.myname, qap.lib}) text[CpicQapData::kMaxText] = 0;
  if (qap.mode != kQapModeOn) qap.mode = kQapModeNotSet;
  partner->has_qap_role = qap.role != kQapRoleNotSet;
  partner->has_qap_myname = qap.myname[0] != 0;
  if (qap.myname[0] == u' ') qap.myname[0] = 0;
}

// The route to an application server names its gateway too.
void split_route(Partner* partner) {
  const u16string_view lu = partner->lu;
  if (partner->gateway.protocol != u'I' || lu.size() <= 3 || !lu.starts_with(u"/H/")) return;
  if (STIAnalyzeRoute(partner->lu, partner->tp, partner->lu, partner->tp, partner->gateway.host,
                      partner->gateway.service)) {
    partner->service = partner->gateway.service;
  }
}

u32 complete(Partner* partner) {
  if (partner->gateway.protocol == u'R') {
    partner->lu[0] = 0;
    partner->needs_no_lu = true;
  }
  split_route(partner);
  if (partner->is_complete()) return CM_OK;
  if (!settings.use_side_info) return fail<C_SIDE_INFO_DISABLED>(C_SIDE_INFO_DISABLED);
  if (partner->destination[0] != 0) return read_side_info(partner);
  fail<C_NO_DESTINATION>(C_NO_DESTINATION);
  ErrReplace(ERR_FLD_DETAIL, u"no sideinfo entry specified");
  return C_NO_DESTINATION;
}

void trace_partner(const Partner& partner) {
  TRACE(2, u"%s(..)\n%s: GWHOST=%s\n%s: GWSERV=%s\n%s: PROTOCOL=%c\n", kCall, kCall,
        HostText(partner.gateway.host).text, kCall, partner.service, kCall,
        partner.gateway.protocol);
  if (partner.gateway.protocol == u'R') TRACE(2, u"%s: SERVERID=%s\n", kCall, partner.tp);
}

bool find_lu_address(const Partner& partner, u32* address) {
  const u16string_view lu = partner.lu;
  const VEM_UC protocol = partner.gateway.protocol;
  if (!settings.with_lu_address || (protocol != u'I' && protocol != u'E')) return false;
  if (lu.empty() || lu == u" " || lu == u"*") return false;
  const KeptError does_no_harm;
  return NiHostToAddr(partner.lu, address) == 0;
}

// Up to the gateway's consent. A failure leaves no entry.
u32 ask_for_id(const Partner& partner, CpicConv** result, Answer* answer) {
  ErrClear();
  if (const u32 code = connect_to_partner(kCall, partner, result)) return code;
  CpicConv* const conv = *result;
  u8* const header = conv->header();
  u8* const extension = conv->data();
  if (const u32 code = build_opening(conv, appc::INITIALIZE_CONVERSATION, partner, extension)) {
    return code;
  }
  if (partner.lu[0] != 0) header[appc::kInfo2] |= appc::WITH_LONG_LU_NAME;
  if (conv->qap_state == QAP_ENABLED) header[appc::kInfo2] |= appc::QAP_INIT_PHASE;
  if (u32 address; find_lu_address(partner, &address)) {
    std::memcpy(extension + appc::extension::kHostAddress, &address, sizeof address);
    header[appc::kInfo] |= appc::WITH_HOSTADDR;
  }

  u32 code = send_request(kCall, conv, header, appc::extension::kLength, extension);
  if (code == CM_OK) code = read_answer(kCall, conv, STIGetGlob()->timeout, answer);
  if (code == CM_VEM_TIMEOUT_RETRY) {
    NiErrSet(NIETIMEOUT);
    log_failed_step(kCall, u"STIAsRcvFromGw", kAnswerTimedOut);
    return end_conversation(conv, CM_PRODUCT_SPECIFIC_ERROR);
  }
  if (code != CM_OK) return code;
  return answer->rc == CM_OK ? answer->rc : end_conversation(conv, answer->rc);
}

// Another gateway may have handed out the same id, so this one is asked again: while the time for
// a connect lasts, and no more often than there can be ids in the way.
u32 open(const Partner& partner, u8* conversation_id) {
  const platform::Deadline deadline(
      partner.connect_timeout.value_or(STIGetGlob()->connect_timeout));
  for (i32 attempt = 1;; ++attempt) {
    CpicConv* conv;
    Answer answer;
    if (const u32 code = ask_for_id(partner, &conv, &answer)) return code;
    const u8* const id = answer.header + appc::kConvId;
    if (claim_conversation_id(conv, id)) {
      conv->conn_idx = get16(answer.header + appc::kConnIdx);
      std::memcpy(conversation_id, id, appc::kIdLength);
      TRACE(2, u"%s: ok, conversation_ID: %.8s\n", kCall, IdText(id).text);
      return CM_OK;
    }
    TRACE(1, u"%s: found duplicate conversation id\n", kCall);
    STISendErrInfo(conv, id, conv->gw_version, appc::DEALLOCATE, 0, 0);
    if (attempt >= conversation_count() || deadline.remaining_ms() == 0) {
      record_duplicate_id(conv, id);
      return end_conversation(conv, CM_PRODUCT_SPECIFIC_ERROR);
    }
    end_conversation(conv, CM_OK);
  }
}

u32 start(Partner* partner, u8* conversation_id) {
  CpicTrcInit(true, true, partner->trace_level.value_or(0), false, kCall);
  trace_opening_banner(kCall);
  if (const u32 code = ensure_set_up(true)) return code;
  ErrClear();
  if (const u32 code = complete(partner)) return code;
  CpicTrcInit(true, true, partner->trace_level.value_or(0), true, kCall);
  trace_partner(*partner);
  return open(*partner, conversation_id);
}

}  // namespace

u32 VEM_STINIT3(u8* conversation_id, const VEM_UC* destination, const VEM_UC* lu, const VEM_UC* tp,
                const VEM_UC* gwhost, const VEM_UC* gwserv, VEM_UC protocol, i32 trace_level,
                const CpicQapData* qap, u32* rc) {
  set_local_error_location();
  if (conversation_id == nullptr) return answer(rc, missing_argument(kCall, u"convid"));
  if (const std::size_t length = text_or_empty(gwhost).size(); length > kMaxGatewayHost) {
    return answer(rc, too_long(kCall, u"gwhost_length", length, kMaxGatewayHost));
  }
  if (const std::size_t length = text_or_empty(lu).size(); length > kMaxLuName) {
    return answer(rc, too_long(kCall, u"lu_name_length", length, kMaxLuName));
  }
  Partner partner;
  partner.destination = text_or_empty(destination).data();
  take_text(lu, partner.lu);
  take_text(tp, partner.tp);
  take_text(gwhost, partner.gateway.host);
  if (!text_or_empty(gwserv).empty()) partner.service = gwserv;
  if (protocol != u' ') partner.gateway.protocol = protocol;
  if (trace_level != -1) partner.trace_level = trace_level;
  take_protection(qap, &partner);
  return answer(rc, start(&partner, conversation_id));
}

u32 VEM_CMINIT2(u8* conversation_id, const VEM_UC* destination, const VEM_UC* lu, const VEM_UC* tp,
                const VEM_UC* gwhost, const VEM_UC* gwserv, VEM_UC protocol, i32 trace_level,
                u32* rc) {
  const CpicQapData left_open = {.role = kQapInitiator};
  return VEM_STINIT3(conversation_id, destination, lu, tp, gwhost, gwserv, protocol, trace_level,
                     &left_open, rc);
}

u32 CMINIT(u8* conversation_id, const VEM_UC* destination, u32* rc) {
  return VEM_CMINIT2(conversation_id, destination, nullptr, nullptr, nullptr, nullptr, u' ', -1,
                     rc);
}
