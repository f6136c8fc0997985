#include "gateway/send_and_end.h"

#include <cstring>

#include "gateway/conversation_settings.h"
#include "gateway/conversation_steps.h"
#include "text/formatted_text.h"

using namespace cpic;

namespace {

constexpr VEM_UC kSend[] = u"STSEND";

u32 allocate(const u8* conversation_id) {
  constexpr VEM_UC kCall[] = u"STALLC";
  CpicConv* conv;
  Answer answer;
  u32 code = begin_call(kCall, conversation_id, cpic_fn::CMALLC, &conv);
  if (code == CM_OK) code = ask_gateway(kCall, conv, appc::ALLOCATE, cpic_fn::CMALLC, &answer);
  if (code != CM_OK) return code;
  take_code_page(kCall, conv, answer);
  return answer.rc == CM_OK ? trace_outcome(kCall, CM_OK) : end_conversation(conv, answer.rc);
}

u32 send_piece(const VEM_UC* call, CpicConv* conv, const void* data, u32 length, bool waits,
               i32 handshake_timeout = -1) {
  conv->receive_end = handshake_timeout;
  if (const u32 code = place_data(call, conv, data, &length); code != CM_OK) return code;
  TRACE(2, u"%s: send %s\n", call, waits ? u"synchronously" : u"asynchronously");
  u8* const header = conv->header();
  build_header(header, conv, waits ? appc::SEND_DATA : appc::ASEND_DATA,
               waits ? appc::SYNC_CPIC_FUNCTION : 0);
  if (conv->qap_state == QAP_ENABLED) header[appc::kInfo2] = appc::GW_QAP_ACTIVE;
  put32(header + appc::kValue, length);
  return send_request(call, conv, header, length);
}

u32 await_gateway(CpicConv* conv) {
  conv->send_interrupted = true;  // until an answer comes
  if (conv->interrupted_fn == cpic_fn::CM_VEM_SYNC) return synchronise(conv);
  Answer answer;
  const u32 code = await_answer(kSend, conv, cpic_fn::CMSEND, receive_timeout(conv), &answer);
  if (code != CM_OK) return code;
  take_conn_idx(kSend, conv, answer);
  if (!answer.asks_for_sync()) return end_if_over(conv, answer.rc);
  conv->send_interrupted = true;
  return synchronise(conv);
}

u32 send_now(CpicConv* conv, const void* data, u32 length, i32 handshake_timeout = -1) {
  const bool waits = conv->async_sends >= kMaxAsyncSends;
  if (const u32 code = send_piece(kSend, conv, data, length, waits, handshake_timeout)) return code;
  if (waits) return await_gateway(conv);
  ++conv->async_sends;
  return CM_OK;
}

void hold(CpicConv* conv, const void* data, u32 length) {
  std::memcpy(conv->data(), data, length);
  conv->held_length = length;
  set_buffer_state(kSend, conv, CPIC_BUFFER_DATA);
  TRACE(2, u"%s: %d bytes buffered\n", kSend, length);
}

// Whether new data may go out now.
u32 check_turn(const CpicConv* conv) {
  if (conv->canceled != 0) return wrong_state(conv->convid, kSend, u"cancel request received");
  if (conv->timeouts != 0 || conv->qap_remaining != 0) {
    return wrong_state(conv->convid, kSend, u"RECEIVE");
  }
  if (conv->buffer_state != CPIC_BUFFER_DATA2 && conv->buffer_state <= CPIC_BUFFER_DATA)
    return CM_OK;
  VEM_UC state[2 * kCpicNameRoom];
  sprintfU16(state, u"state=%s", Name(STIBufStateName, conv->buffer_state).text);
  return wrong_state(conv->convid, kSend, state);
}

u32 send(CpicConv* conv, const void* data, u32 length) {
  if (conv->timeouts != 0 && conv->send_interrupted && conv->canceled == 0) {
    TRACE(2, u"%s after timeout\n", kSend);
    return await_gateway(conv);
  }
  u32 code = check_turn(conv);
  if (code == CM_OK) code = check_send_length(kSend, length);
  if (code == CM_OK) code = provide_buffer(conv);
  if (code != CM_OK) return code;

  if (conv->buffer_state == CPIC_BUFFER_EMPTY) {
    hold(conv, data, length);
    return CM_OK;
  }
  if (conv->buffer_state == CPIC_BUFFER_DATA) {
    if (code = send_held_data(kSend, conv); code != CM_OK) return code;
    TRACE(2, u"%s: switch off buffering\n%s: send %d bytes buffered data now\n", kSend, kSend,
          length);
  }
  return send_now(conv, data, length);
}

// Held data goes out as a send of its own.
u32 flush_held_data(const VEM_UC* call, CpicConv* conv, i32 handshake_timeout = -1) {
  if (conv->buffer_state != CPIC_BUFFER_DATA) return CM_OK;
  if (const u32 code = check_turn(conv); code != CM_OK) return code;
  set_buffer_state(call, conv, CPIC_BUFFER_FLUSH);
  const u32 code = send_now(conv, conv->data(), conv->held_length, handshake_timeout);
  if (code == CM_OK) set_buffer_state(call, conv, CPIC_BUFFER_EMPTY);
  if (code == CM_VEM_TIMEOUT_RETRY && conv->timeouts == 0) {  // it is still held
    set_buffer_state(call, conv, CPIC_BUFFER_DATA);
  }
  return code;
}

u32 deallocate(const u8* conversation_id, i32 handshake_timeout) {
  constexpr VEM_UC kCall[] = u"STDEAL";
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  CPIC_BANNER(kCall, conversation_id);
  ErrClear();
  CpicConv* const conv = STISearchConv(conversation_id, 0);
  if (conv == nullptr) return CM_OK;
  if (conv->buffer_state == CPIC_BUFFER_DATA) {
    TRACE(2, u"%s: send %d buffered bytes before deallocate\n", kCall, conv->held_length);
  }
  const EntryWatch watch(conv);
  u32 code = flush_held_data(kCall, conv, handshake_timeout);
  if (code == CM_VEM_TIMEOUT_RETRY && conv->buffer_state == CPIC_BUFFER_DATA) return code;
  if (code == CM_OK) {
    conv->may_close_at_once = conv->is_answered;  // then the gateway has all the data
    code = send_bare_request(kCall, conv, appc::DEALLOCATE);
  }
  return trace_outcome(kCall, watch.released() ? code : end_conversation(conv, code));
}

}  // namespace

// Never one that waits: nobody would read its answer.
u32 cpic::send_held_data(const VEM_UC* call, CpicConv* conv) {
  set_buffer_state(call, conv, CPIC_BUFFER_DATA2);
  TRACE(2, u"%s: sending %d bytes\n", call, conv->held_length);
  const u32 code = send_piece(call, conv, conv->data(), conv->held_length, false);
  if (code == CM_OK) set_buffer_state(call, conv, CPIC_BUFFER_DEACT);
  return code;
}

u32 STALLC(const u8* conversation_id, u32* rc) { return answer(rc, allocate(conversation_id)); }

u32 STSEND(const u8* conversation_id, const void* buffer, const u32* send_length,
           u32* request_to_send, u32* rc) {
  const VEM_UC* const missing = conversation_id == nullptr   ? u"convid"
                                : buffer == nullptr          ? u"buffer"
                                : request_to_send == nullptr ? u"rts"
                                : send_length == nullptr     ? u"send_length"
                                                             : nullptr;
  if (missing != nullptr) return answer(rc, missing_argument(kSend, missing));
  *request_to_send = CM_REQ_TO_SEND_NOT_RECEIVED;
  CpicConv* conv;
  u32 code = begin_call(kSend, conversation_id, cpic_fn::CMSEND, &conv);
  if (code == CM_OK) code = send(conv, buffer, *send_length);
  return answer(rc, trace_outcome(kSend, code));
}

u32 STFLUS(const u8* conversation_id, u32* rc) {
  constexpr VEM_UC kCall[] = u"STFLUS";
  CpicConv* conv;
  u32 code = begin_call(kCall, conversation_id, cpic_fn::CMFLUS, &conv);
  if (code == CM_OK) code = flush_held_data(kCall, conv);
  if (code == CM_OK) code = send_bare_request(kCall, conv, appc::FLUSH);
  return answer(rc, trace_outcome(kCall, code));
}

u32 STDEAL(const u8* conversation_id, u32* rc) {
  return answer(rc, deallocate(conversation_id, -1));
}

u32 cpic::deallocate_within(const u8* conversation_id, i32 handshake_timeout) {
  return deallocate(conversation_id, handshake_timeout);
}
