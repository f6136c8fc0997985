#include "gateway/receive_data.h"

#include "gateway/delivery.h"
#include "gateway/send_and_receive.h"

using namespace cpic;

namespace {

constexpr VEM_UC kCall[] = u"STIRCV";

u32 post_receive(CpicConv* conv, const Receipt& receipt) {
  ShortRequest request(conv, appc::RECEIVE, appc::SYNC_CPIC_FUNCTION);
  put32(request.header() + appc::kValue, receive_maximum(conv, receipt));
  return send_request(kCall, conv, request.header());
}

u32 receive_with_held_data(CpicConv* conv, const Receipt& receipt) {
  TRACE(2, u"%s: send %d buffered bytes before receive\n", kCall, conv->held_length);
  set_buffer_state(kCall, conv, CPIC_BUFFER_DATA2);
  const u32 code = send_and_receive(conv, conv->data(), conv->held_length, receipt, cpic_fn::CMRCV,
                                    kOpSend | kOpReceive);
  // They have not left: a handshake comes first, and the partner has yet to answer.
  if (code == CM_VEM_TIMEOUT_RETRY && conv->buffer_state == CPIC_BUFFER_DATA2) {
    set_buffer_state(kCall, conv, CPIC_BUFFER_DATA);
  }
  return trace_outcome(kCall, code);
}

u32 receive(const u8* conversation_id, const Receipt& receipt, bool pending_only) {
  CpicConv* conv;
  u32 code = find_conversation(conversation_id, cpic_fn::CMRCV, &conv);
  if (code == CM_OK) code = check_requested_length(kCall, receipt.room);
  if (code == CM_OK) code = provide_buffer(conv);
  if (code != CM_OK) return code;

  if (conv->buffer_state == CPIC_BUFFER_DATA) {
    // Held data would be overwritten by the answer that is due.
    if (conv->timeouts != 0) return wrong_state(conversation_id, kCall, u"SEND");
    return receive_with_held_data(conv, receipt);
  }
  if (conv->buffer_state > CPIC_BUFFER_EMPTY) set_buffer_state(kCall, conv, CPIC_BUFFER_EMPTY);
  if (conv->qap_remaining != 0) return deliver_kept_data(kCall, conv, receipt);

  if (conv->timeouts != 0) {
    TRACE(2, u"%s after timeout\n", kCall);
  } else if (!pending_only) {
    if (code = post_receive(conv, receipt); code != CM_OK) return code;
  }
  Answer answer;
  code = await_data(kCall, conv, pending_only ? cpic_fn::CM_NO_FUNCTION : cpic_fn::CMRCV, &answer);
  return code == CM_OK ? deliver_answer(kCall, conv, cpic_fn::CMRCV, answer, receipt) : code;
}

}  // namespace

u32 STIRCV(const u8* conversation_id, void* buffer, const u32* requested_length, u32* data_received,
           u32* received_length, u32* status_received, u32* request_to_send, u32 pending_only,
           u32* rc) {
  const VEM_UC* const missing = conversation_id == nullptr    ? u"convid"
                                : buffer == nullptr           ? u"buffer"
                                : data_received == nullptr    ? u"data"
                                : status_received == nullptr  ? u"status"
                                : request_to_send == nullptr  ? u"rts"
                                : requested_length == nullptr ? u"requested_length"
                                                              : nullptr;
  if (missing != nullptr) return answer(rc, missing_argument(kCall, missing));
  const Receipt receipt = {buffer,          *requested_length, data_received,
                           received_length, status_received,   request_to_send};
  CPIC_BANNER(kCall, conversation_id);
  TRACE(2, u"%s: requested_length: %d bytes\n", kCall, receipt.room);
  receipt.clear();
  return answer(rc, receive(conversation_id, receipt, pending_only != 0));
}

u32 CMRCV(const u8* conversation_id, void* buffer, const u32* requested_length, u32* data_received,
          u32* received_length, u32* status_received, u32* request_to_send, u32* rc) {
  return STIRCV(conversation_id, buffer, requested_length, data_received, received_length,
                status_received, request_to_send, 0, rc);
}
