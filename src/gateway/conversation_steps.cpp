#include "gateway/conversation_steps.h"

#include <algorithm>
#include <cstring>

#include "gateway/cpic_setup.h"
#include "gateway/message_trace.h"
#include "gateway/protected_data.h"
#include "gateway/register_program.h"
#include "security/frames.h"
#include "text/ascii_and_ebcdic.h"

namespace cpic {

void trace_opening_banner(const VEM_UC* call) {
  if (!trace::is_on(2)) return;
  const OwnName name = own_name();
  TRACE(2, u"\n*************** %s ***************\n%s: my TP_name: >%*.*s<\n", call, call,
        name.length, name.length, name.text);
}

void trace_data(const CpicConv* conv, u8 direction, const void* data, std::size_t length) {
  if (!trace::is_on(2) || conv->trace_raw != 0 || conv->qap_state == QAP_ENABLED) return;
  STITraceRaw(data, conv->protocol, static_cast<i32>(length), direction, 0);
}

void trace_block(const CpicConv* conv, u8 direction, std::span<const u8> block,
                 const VEM_UC* title) {
  if (!trace::is_on(2) || conv->trace_raw != 0) return;
  TRACE(2, u"%s\n", title);
  STITraceRaw(block.data(), conv->protocol, static_cast<i32>(traceable_length(block)), direction,
              0);
}

u32 trace_outcome(const VEM_UC* call, u32 code) {
  if (code == CM_OK) TRACE(2, u"%s: ok\n", call);
  if (code == CM_DEALLOCATED_NORMAL) TRACE(2, u"%s: ok (CM_DEALLOCATED_NORMAL)\n", call);
  return code;
}

u32 find_conversation(const u8* conversation_id, u8 function, CpicConv** conv) {
  ErrClear();
  *conv = STISearchConv(conversation_id, 1);
  if (*conv == nullptr) return CM_PARAMETER_ERROR;
  return STIR3LocCheckState(conversation_id, function, *conv, nullptr);
}

u32 begin_call(const VEM_UC* call, const u8* conversation_id, u8 function, CpicConv** conv) {
  if (conversation_id == nullptr) return missing_argument(call, u"convid");
  CPIC_BANNER(call, conversation_id);
  return find_conversation(conversation_id, function, conv);
}

bool claim_or_refuse(const VEM_UC* call, CpicConv* conv, const u8* conversation_id) {
  if (claim_conversation_id(conv, conversation_id)) return true;
  record_duplicate_id(conv, conversation_id);
  TRACE(1, u"%s: found duplicate conversation id\n", call);
  STISendErrInfo(conv, conversation_id, conv->gw_version, appc::DEALLOCATE, GW_DUPLICATE_CVID,
                 CM_DEALLOCATED_ABEND);
  return false;
}

void record_duplicate_id(const CpicConv* conv, const u8* conversation_id) {
  if (STICheckDupConv(conv->gwhost.get(), conv->gwserv.get(), conversation_id, 1)) return;
  // It is blank, as that of every entry without one, or its holder has just ended.
  fail<GW_DUPLICATE_CVID>(CM_DEALLOCATED_ABEND, IdText(conversation_id).text,
                          HostText(conv->gwhost.get()).text, HostText(conv->gwserv.get()).text, u"",
                          u"");
}

u32 end_conversation(CpicConv* conv, u32 code) {
  STIDEAL(conv);
  return code;
}

u32 end_with_error(CpicConv* conv, u32 vem_rc, u32 appc_rc, u32 code) {
  STISendErrInfo(conv, conv->convid, conv->gw_version, appc::DEALLOCATE, vem_rc, appc_rc);
  return end_conversation(conv, code);
}

u32 end_if_over(CpicConv* conv, u32 code) {
  if (!is_over(code)) return code;
  conv->may_close_at_once = true;
  return end_conversation(conv, code);
}

u32 send_request(const VEM_UC* call, CpicConv* conv, u8* header, u32 data_length,
                 const u8* extension) {
  const u32 code = send_message(conv, header, appc::kHeaderLength + data_length, extension);
  if (code == CM_OK) return CM_OK;
  log_failed_step(call, u"STIAsSendToGw", static_cast<i32>(code));
  return end_conversation(conv, CM_PRODUCT_SPECIFIC_ERROR);
}

u32 send_bare_request(const VEM_UC* call, CpicConv* conv, u8 request, u8 info) {
  return send_request(call, conv, ShortRequest(conv, request, info).header());
}

u32 check_send_length(const VEM_UC* call, u32 length, u32 limit) {
  if (length <= limit) return CM_OK;
  TRACE(1, u"%s: data too long\n", call);
  return illegal_number(call, u"send_length", length);
}

u32 end_after_secure_step(const VEM_UC* call, const VEM_UC* step, CpicConv* conv,
                          const EntryWatch& watch, u32 code) {
  TRACE(1, u"%s:%s failed %d\n", call, step, code);
  return watch.released() ? code : end_with_error(conv, C_QAP_ERROR, CM_SECURITY_NOT_VALID, code);
}

u32 protect_data(const VEM_UC* call, CpicConv* conv, u8* conversation_id, const void* data,
                 u32* length, u8* extension) {
  TRACE(2, u"---> start qap processing\n");
  const EntryWatch watch(conv);
  const u8* block = nullptr;
  i32 block_length = 0;
  u32 code = STIQapOut(conversation_id, conv, conv->header(), data, static_cast<i32>(*length),
                       &block, &block_length, extension, nullptr);
  if (code == CM_VEM_TIMEOUT_RETRY) return code;
  if (code == CM_OK && static_cast<u32>(block_length) > appc::kMaxBlock) {
    code = fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
  }
  if (code != CM_OK) return end_after_secure_step(call, u"STIQapOut", conv, watch, code);
  *length = static_cast<u32>(block_length);
  if (*length != 0) std::memmove(conv->data(), block, *length);
  TRACE(2, u"<--- end qap processing\n");
  trace_block(conv, kToGateway, {conv->data(), *length}, u"data after qap");
  return CM_OK;
}

u32 place_data(const VEM_UC* call, CpicConv* conv, const void* data, u32* length) {
  if (*length == 0) return CM_OK;
  trace_data(conv, kToGateway, data, *length);
  if (conv->qap_state == QAP_ENABLED) {
    u8 id[appc::kIdLength];
    std::memcpy(id, conv->convid, sizeof id);
    return protect_data(call, conv, id, data, length, nullptr);
  }
  if (data != conv->data()) {
    TRACE(3, u"%s: memcpy needed for %d bytes\n", call, *length);
    std::memcpy(conv->data(), data, *length);
  }
  return CM_OK;
}

i32 receive_timeout(const CpicConv* conv) {
  return conv->own_timeout != 0 ? conv->timeout : STIGetGlob()->timeout;
}

u32 note_timeout(const VEM_UC* call, CpicConv* conv, u8 function) {
  if (function == cpic_fn::CM_NO_FUNCTION) {
    TRACE(2, u"%s: return ok after pending data\n", call);
  } else {
    conv->timeouts = std::max(conv->timeouts, conv->timeouts + 1);  // polling never wraps it to 0
    conv->interrupted_fn = function;
    TRACE(2, u"%s: return after %d. timeout\n", call, conv->timeouts);
  }
  return CM_VEM_TIMEOUT_RETRY;
}

u32 read_answer(const VEM_UC* call, CpicConv* conv, i32 timeout, Answer* answer) {
  i32 received = 0;
  const i32 result =
      STIAsRcvFromGw(conv, answer->header, nullptr, 0, &received, timeout, &answer->rc);
  if (result == kAnswerTimedOut) return CM_VEM_TIMEOUT_RETRY;
  if (result != kAnswerRead) {
    log_failed_step(call, u"STIAsRcvFromGw", result);
    return end_conversation(conv, CM_PRODUCT_SPECIFIC_ERROR);
  }
  answer->data = {answer_data(conv), static_cast<u32>(received - conv->hdr_len)};
  return CM_OK;
}

u32 await_answer(const VEM_UC* call, CpicConv* conv, u8 function, i32 timeout, Answer* answer) {
  const u32 code = read_answer(call, conv, timeout, answer);
  if (code == CM_VEM_TIMEOUT_RETRY) return note_timeout(call, conv, function);
  if (code != CM_OK) return code;
  conv->timeouts = 0;
  conv->interrupted_fn = cpic_fn::CM_NO_FUNCTION;
  conv->send_interrupted = false;
  conv->async_sends = 0;
  return CM_OK;
}

u32 ask_gateway(const VEM_UC* call, CpicConv* conv, u8 request, u8 function, Answer* answer) {
  if (conv->timeouts == 0) {
    u32 code = provide_buffer(conv);
    if (code == CM_OK) code = send_bare_request(call, conv, request, appc::SYNC_CPIC_FUNCTION);
    if (code != CM_OK) return code;
  } else if (conv->interrupted_fn != function) {
    return wrong_state(conv->convid, call, u"RECEIVE");  // the next answer is that receive's
  } else {
    TRACE(2, u"%s after timeout\n", call);
  }
  return await_answer(call, conv, function, receive_timeout(conv), answer);
}

void take_code_page(const VEM_UC* call, CpicConv* conv, const Answer& answer) {
  constexpr i32 kLength = sizeof conv->rem_code_page / sizeof(VEM_UC);
  if ((answer.header[appc::kInfo3] & appc::GW_WITH_CODE_PAGE) == 0) return;
  rscpb7_bytes_to_u16(conv->rem_code_page, answer.header + appc::kCodePage, kLength);
  TRACE(2, u"%s: rem code page = >%.*s<\n", call, kLength, conv->rem_code_page);
}

void take_conn_idx(const VEM_UC* call, CpicConv* conv, const Answer& answer) {
  if (conv->conn_idx != appc::kNoIndex) return;
  conv->conn_idx = get16(answer.header + appc::kConnIdx);
  TRACE(2, u"%s: set conn_idx (%d)\n", call, conv->conn_idx);
}

}  // namespace cpic
