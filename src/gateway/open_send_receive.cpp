#include "gateway/open_send_receive.h"

#include <algorithm>
#include <cstring>

#include "gateway/conversation_settings.h"
#include "gateway/cpic_trace.h"
#include "gateway/network_text_fields.h"
#include "gateway/opening_steps.h"
#include "text/record_texts.h"

using namespace cpic;
namespace ext = appc::extension;

namespace {

constexpr VEM_UC kCall[] = u"VEM_CMVINIT";

struct Request {
  const VEM_UC* password;
  u32 password_length;
  const VEM_UC* user_id;
  u32 user_id_length;
  u32 security_type;
  u32 send_length;
  u32 opcode;
  Receipt receipt;  // its buffer also holds what is sent

  // A caller may have room for more than one answer can bring; its next receives fetch the rest.
  u32 receive_maximum(const CpicConv* conv) const {
    if ((opcode & kOpReceive) == 0) return 0;
    return std::min(cpic::receive_maximum(conv, receipt), appc::kMaxBlock);
  }
};

u32 value_or_0(const u32* number) { return number != nullptr ? *number : 0; }

u32 check_length(const VEM_UC* parameter, u32 length, u32 limit) {
  if (length <= limit) return CM_OK;
  CPIC_LOG(u"S9D", kCall, u"wrong length", u"% 9.9d", length);
  return too_long(kCall, parameter, length, limit);
}

u32 check(const Request& request) {
  if (!is_known_opcode(request.opcode)) {
    return illegal_number(kCall, u"illegal opode", request.opcode,
                          u"%x");  // Callers rely on: this spelling.
  }
  u32 code =
      check_length(u"security_password_length", request.password_length, ext::kPasswordWidth);
  if (code == CM_OK)
    code = check_length(u"security_user_ID_length", request.user_id_length, ext::kUserWidth);
  if (code != CM_OK) return code;
  if (request.security_type > kMaxSecurityType) {
    CPIC_LOG(u"S9F", kCall, u"wrong type", u"% 9.9d", request.security_type);
    return illegal_number(kCall, u"security_type", request.security_type);
  }
  if (request.receipt.buffer == nullptr &&
      (request.send_length != 0 || request.receipt.room != 0)) {
    return missing_argument(kCall, u"buffer");
  }
  code = check_send_length(kCall, request.send_length, appc::kMaxBlock);
  return code == CM_OK ? check_requested_length(kCall, request.receipt.room, INT32_MAX) : code;
}

u32 check_destination(TextView destination) {
  u8 field[appc::kShortName];
  const auto length = static_cast<u32>(std::min(destination.size(), sizeof field));
  const u32 result =
      GwCpU16ToNet(field, nullptr, sizeof field, destination.data(), length, false, false);
  if (gateway::is_converted(result)) return CM_OK;
  return fail<C_NET_CONVERSION>(CM_PRODUCT_SPECIFIC_ERROR, u"appc_hdr->nparams.cminit.txcom.sdest",
                                result);
}

u32 put_text(u8* field, u32 width, const VEM_UC* text, u32 length, const VEM_UC* field_name) {
  const u32 result =
      GwCpU16ToNet(field, nullptr, width, length != 0 ? text : u"", length, false, false);
  return result == CONV_OK ? result
                           : fail<C_NET_CONVERSION>(CM_PRODUCT_SPECIFIC_ERROR, field_name, result);
}

u32 fill_extension(const CpicConv* conv, const Request& request, u8* extension) {
  put32(extension + ext::kPasswordLength, request.password_length);
  put32(extension + ext::kUserIdLength, request.user_id_length);
  put32(extension + ext::kSecurityType, request.security_type);
  put32(extension + ext::kSendLength, request.send_length);
  put32(extension + ext::kReceiveMaximum, request.receive_maximum(conv));
  const u32 code = put_text(extension + ext::kPassword, ext::kPasswordWidth, request.password,
                            request.password_length, u"vem_cminit.security_password");
  if (code != CM_OK) return code;
  return put_text(extension + ext::kUserId, ext::kUserWidth, request.user_id,
                  request.user_id_length, u"vem_cminit.security_user_ID");
}

// The extension has gone out with the secure layer's handshake, which may have brought the id.
u32 send_protected(CpicConv* conv, const Request& request, u8* extension) {
  constexpr u8 kFlags = appc::GW_QAP_ACTIVE | appc::QAP_INIT_PHASE;
  u8* const header = conv->header();
  header[appc::kInfo2] = kFlags;
  u8 id[appc::kIdLength] = {};
  u32 length = request.send_length;
  if (protect_data(kCall, conv, id, request.receipt.buffer, &length, extension) != CM_OK) {
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  build_header(header, conv, appc::VEM_SEND,
               appc::WITH_GW_VEM_PARAMS_HDR | appc::SYNC_CPIC_FUNCTION);
  header[appc::kInfo2] = kFlags;
  header[appc::kVector] = vector_of(request.opcode);
  if (id[0] != 0) std::memcpy(header + appc::kConvId, id, sizeof id);
  u8* const trailer = conv->data() + length;
  put_trailer(trailer, length, request.receive_maximum(conv));
  return send_request(kCall, conv, header, length + appc::trailer::kLength, trailer);
}

u32 send(CpicConv* conv, const Partner& partner, const Request& request) {
  u8 extension[ext::kLength];
  if (const u32 code = build_opening(conv, appc::VEM_INIT, partner, extension)) return code;
  if (const u32 code = fill_extension(conv, request, extension))
    return end_conversation(conv, code);
  conv->header()[appc::kVector] = vector_of(request.opcode);
  if (conv->qap_state == QAP_ENABLED) return send_protected(conv, request, extension);

  u32 length = request.send_length;
  if (const u32 code = place_data(kCall, conv, request.receipt.buffer, &length)) return code;
  std::memcpy(conv->data() + length, extension, ext::kLength);
  return send_request(kCall, conv, conv->header(), length + ext::kLength, conv->data() + length);
}

u32 take_answer(CpicConv* conv, const Request& request, u8* conversation_id) {
  Answer answer;
  if (const u32 code = read_answer(kCall, conv, -1, &answer)) return code;
  if (answer.rc != CM_OK && answer.rc != CM_DEALLOCATED_NORMAL)
    return end_conversation(conv, answer.rc);
  const u8* const id = answer.header + appc::kConvId;
  if (!claim_or_refuse(kCall, conv, id)) return end_conversation(conv, CM_DEALLOCATED_ABEND);
  std::memcpy(conversation_id, id, appc::kIdLength);
  if ((request.opcode & kOpReceive) != 0)
    return deliver_answer(kCall, conv, cpic_fn::CMRCV, answer, request.receipt);

  take_code_page(kCall, conv, answer);
  take_conn_idx(kCall, conv, answer);
  request.receipt.report(0, {.request_to_send = get32(answer.header + appc::kSendRequestToSend)});
  return trace_outcome(kCall, end_if_over(conv, answer.rc));
}

u32 open(u8* conversation_id, const VEM_UC* destination, const Request& request) {
  set_local_error_location();
  if (!settings.use_side_info) return fail<C_SIDE_INFO_DISABLED>(C_SIDE_INFO_DISABLED);
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  CpicTrcInit(true, false, 0, false, kCall);
  trace_opening_banner(kCall);
  if (const u32 code = ensure_set_up(true)) return code;
  if (destination == nullptr || destination[0] == 0) {
    CPIC_LOG(u"S97", kCall, u"no symdest", u"");
    return fail<C_NO_DESTINATION>(CM_PROGRAM_PARAMETER_CHECK);
  }
  ErrClear();
  if (const u32 code = check(request)) return code;
  if (const u32 code = check_destination(destination)) return code;

  Partner partner;
  partner.destination = destination;
  if (const u32 code = read_side_info(&partner)) return code;
  CpicTrcInit(true, true, partner.trace_level.value_or(0), true, kCall);
  TRACE(2, u"%s(..)\n%s: GWHOST: >%s<\n%s: GWSERV: >%s<\n%s: PROTOCOL: >%c<\n", kCall, kCall,
        HostText(partner.gateway.host).text, kCall, partner.service, kCall,
        partner.gateway.protocol);
  if ((request.opcode & kOpSend) == 0) TRACE(2, u"%s: add V_SEND_DATA with 0 bytes\n", kCall);
  if (partner.qap.mode == kQapModeOn) {
    if (const u32 code = check_requested_length(kCall, request.receipt.room, appc::kMaxBlock))
      return code;
  }

  CpicConv* conv;
  u32 code = connect_to_partner(kCall, partner, &conv);
  if (code == CM_OK) code = send(conv, partner, request);
  return code == CM_OK ? take_answer(conv, request, conversation_id) : code;
}

}  // namespace

u32 VEM_CMVINIT(u8* conversation_id, const VEM_UC* destination, const VEM_UC* password,
                const u32* password_length, const VEM_UC* user_id, const u32* user_id_length,
                const u32* security_type, void* buffer, u32* send_length,
                const u32* requested_length, u32* data_received, u32* received_length,
                u32* status_received, u32* request_to_send, u32* rc, u32 opcode) {
  if ((opcode & kOpSend) == 0 && send_length != nullptr) *send_length = 0;
  const Request request = {
      .password = password,
      .password_length = password != nullptr ? value_or_0(password_length) : 0,
      .user_id = user_id,
      .user_id_length = user_id != nullptr ? value_or_0(user_id_length) : 0,
      .security_type = value_or_0(security_type),
      .send_length = value_or_0(send_length),
      .opcode = opcode,
      .receipt = {buffer, (opcode & kOpReceive) != 0 ? value_or_0(requested_length) : 0,
                  data_received, received_length, status_received, request_to_send},
  };
  request.receipt.clear();
  return answer(rc, open(conversation_id, destination, request));
}
