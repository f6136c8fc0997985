#include "gateway/send_and_receive.h"

#include "gateway/conversation_settings.h"
#include "gateway/send_and_end.h"

using namespace cpic;

namespace {

constexpr VEM_UC kCall[] = u"STISEND";

u32 take_answer(CpicConv* conv, const Receipt& receipt, u8 function) {
  Answer answer;
  u32 code = await_data(kCall, conv, function, &answer);
  if (code != CM_OK) return code;
  code = deliver_answer(kCall, conv, function, answer, receipt);
  return code == CM_OK && answer.asks_for_sync() ? synchronise(conv) : code;
}

u32 refuse_before_data_is_fetched(const CpicConv* conv, const Receipt& receipt) {
  TRACE(1, u"%s: read all data before send\n", kCall);
  receipt.report(0, {.data_received = CM_INCOMPLETE_DATA_RECEIVED});
  return wrong_state(conv->convid, u"203", u"RECEIVE");  // the request's code
}

// The data has left in an earlier call, unless that was another one.
u32 resume(CpicConv* conv, u32 length, const Receipt& receipt, u8 function) {
  TRACE(2, u"%s after timeout\n", kCall);
  if (conv->interrupted_fn == cpic_fn::CM_VEM_SYNC) return synchronise(conv);
  if (conv->interrupted_fn != function && length != 0) {
    return wrong_state(conv->convid, kCall, u"RECEIVE");
  }
  return take_answer(conv, receipt, function);
}

u32 check_and_send(const u8* conversation_id, const void* data, u32 length, const Receipt& receipt,
                   u8 function, u32 opcode) {
  CpicConv* conv;
  u32 code = find_conversation(conversation_id, cpic_fn::CMSEND, &conv);
  if (code != CM_OK) return code;
  if (conv->qap_remaining != 0) {
    if ((opcode & kOpReceive) == 0 || length != 0)
      return refuse_before_data_is_fetched(conv, receipt);
    return deliver_kept_data(kCall, conv, receipt);
  }
  if (conv->timeouts != 0) return resume(conv, length, receipt, function);

  if (!is_known_opcode(opcode)) return illegal_number(kCall, u"opcode", opcode, u"%x");
  code = check_send_length(kCall, length);
  if (code == CM_OK) code = check_requested_length(kCall, receipt.room);
  if (code == CM_OK) code = provide_buffer(conv);
  if (code == CM_OK && conv->buffer_state == CPIC_BUFFER_DATA) code = send_held_data(kCall, conv);
  return code == CM_OK ? send_and_receive(conv, data, length, receipt, function, opcode) : code;
}

}  // namespace

u8 cpic::vector_of(u32 opcode) {
  if ((opcode & kOpReceive) != 0) return appc::F_V_SEND_DATA | appc::F_V_RECEIVE;
  if ((opcode & kOpFlush) != 0) return appc::F_V_SEND_DATA | appc::F_V_FLUSH;
  return appc::F_V_SEND_DATA;
}

void cpic::put_trailer(u8* trailer, u32 send_length, u32 receive_maximum) {
  put32(trailer + appc::trailer::kSendLength, send_length);
  put32(trailer + appc::trailer::kReceiveMaximum, receive_maximum);
}

u32 cpic::send_and_receive(CpicConv* conv, const void* data, u32 length, const Receipt& receipt,
                           u8 function, u32 opcode) {
  const bool receives = (opcode & kOpReceive) != 0;
  const bool waits = receives || conv->async_sends >= kMaxAsyncSends;
  TRACE(2, u"%s: send %s\n", kCall, waits ? u"synchronously" : u"asynchronously");
  conv->receive_end = function == cpic_fn::CMRCV ? receive_timeout(conv) : -1;
  if (const u32 code = place_data(kCall, conv, data, &length); code != CM_OK) return code;
  if (conv->buffer_state == CPIC_BUFFER_DATA2) set_buffer_state(kCall, conv, CPIC_BUFFER_EMPTY);

  u8* const header = conv->header();
  build_header(header, conv, waits ? appc::VEM_SEND : appc::AVEM_SEND,
               appc::WITH_GW_VEM_PARAMS_HDR | (waits ? appc::SYNC_CPIC_FUNCTION : 0));
  header[appc::kVector] = vector_of(opcode);
  if (conv->qap_state == QAP_ENABLED) header[appc::kInfo2] = appc::GW_QAP_ACTIVE;
  u8* const trailer = conv->data() + length;
  put_trailer(trailer, length, receives ? receive_maximum(conv, receipt) : 0);
  TRACE(3, u"%s GW_TOTAL_VEMSEND_HDR_LEN: %d\n", kCall,
        appc::kHeaderLength + appc::trailer::kLength);
  const u32 code = send_request(kCall, conv, header, length + appc::trailer::kLength, trailer);
  if (code != CM_OK) return code;

  if (waits) return take_answer(conv, receipt, function);
  ++conv->async_sends;
  return trace_outcome(kCall, CM_OK);
}

u32 STISEND(const u8* conversation_id, const void* send_buffer, void* receive_buffer,
            const u32* send_length, const u32* requested_length, u32* data_received,
            u32* received_length, u32* status_received, u32* request_to_send, u32* rc, u8 function,
            u32 opcode) {
  const u32 length = send_length != nullptr ? *send_length : 0;
  const u32 room =
      (opcode & kOpReceive) != 0 && requested_length != nullptr ? *requested_length : 0;
  if (conversation_id == nullptr) return answer(rc, missing_argument(kCall, u"convid"));
  if ((length != 0 && send_buffer == nullptr) || (room != 0 && receive_buffer == nullptr)) {
    return answer(rc, missing_argument(kCall, u"buffer"));
  }
  CPIC_BANNER(kCall, conversation_id);
  TRACE(2, u"%s: sending %d bytes\n", kCall, length);
  const Receipt receipt = {receive_buffer,  room,           data_received, received_length,
                           status_received, request_to_send};
  receipt.clear();
  return answer(rc,
                check_and_send(conversation_id, send_buffer, length, receipt, function, opcode));
}

u32 VEM_CMSENDRCV(const u8* conversation_id, void* buffer, const u32* send_length,
                  const u32* requested_length, u32* data_received, u32* received_length,
                  u32* status_received, u32* request_to_send, u32* rc, u32 opcode) {
  return STISEND(conversation_id, buffer, buffer, send_length, requested_length, data_received,
                 received_length, status_received, request_to_send, rc, cpic_fn::CMSEND, opcode);
}
