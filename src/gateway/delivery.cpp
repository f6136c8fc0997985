#include "gateway/delivery.h"

#include <algorithm>
#include <cstring>

#include "gateway/protected_data.h"

namespace cpic {
namespace {

using Bytes = std::span<const u8>;

CpicReceiveResults results_in(const u8* header, u32 code) {
  return {.data_received = get32(header + appc::kDataReceived),
          .status_received = get32(header + appc::kStatusReceived),
          .request_to_send = get32(header + appc::kRequestToSend),
          .rc = code};
}

void trace_results(const VEM_UC* call, const CpicConv* conv, Bytes data,
                   const CpicReceiveResults& results) {
  TRACE(2,
        u"%s: data_received: %s\n%s: received_length: %d\n%s: status_received: %s\n"
        u"%s: request_to_send_received: %s\n",
        call, Name(CpicDataName, results.data_received).text, call, static_cast<u32>(data.size()),
        call, Name(CpicStatusName, results.status_received).text, call,
        Name(CpicRtsName, results.request_to_send).text);
  trace_data(conv, kFromGateway, data.data(), data.size());
  if (results.rc == CM_OK) {
    TRACE(2, u"%s: ok\n", call);
  } else {
    TRACE(2, u"%s : %s (ok)\n", call, Name(CpicRcName, results.rc).text);
  }
}

u32 hand_over(const VEM_UC* call, CpicConv* conv, Bytes data, const CpicReceiveResults& results,
              const Receipt& receipt) {
  if (!data.empty()) std::memcpy(receipt.buffer, data.data(), data.size());
  receipt.report(static_cast<u32>(data.size()), results);
  if (trace::is_on(2)) trace_results(call, conv, data, results);
  return end_if_over(conv, results.rc);
}

u32 deliver(const VEM_UC* call, CpicConv* conv, Bytes data, const CpicReceiveResults& results,
            const Receipt& receipt) {
  if (data.size() <= receipt.room) return hand_over(call, conv, data, results, receipt);
  const bool stays = data.data() == conv->qap_gathered.get();
  if (!stays) std::memmove(conv->data(), data.data(), data.size());
  conv->qap_rbuf = stays ? data.data() : conv->data();
  conv->qap_offset = 0;
  conv->qap_remaining = static_cast<u32>(data.size());
  conv->qap_results = results;
  return deliver_kept_data(call, conv, receipt);
}

u32 deliver_protected(const VEM_UC* call, CpicConv* conv, u8 function, const Answer& answer,
                      const Receipt& receipt) {
  trace_block(conv, kFromGateway, answer.data, u"data before qap");
  TRACE(2, u"---> start qap processing\n");
  // The secure layer may exchange more messages first; the header of the last one counts.
  std::memcpy(conv->header(), answer.header, appc::kHeaderLength);
  u8 id[appc::kIdLength];
  std::memcpy(id, conv->convid, sizeof id);
  const EntryWatch watch(conv);
  const u8* data = nullptr;
  i32 length = 0;
  const u32 code = STIQapIn(id, conv, conv->header(), answer.data.data(),
                            static_cast<i32>(answer.data.size()), &data, &length, nullptr);
  if (code == CM_VEM_TIMEOUT_RETRY) return note_timeout(call, conv, function);
  if (code != CM_OK) return end_after_secure_step(call, u"STIQapIn", conv, watch, code);
  TRACE(2, u"<--- end qap processing\n");
  return deliver(call, conv, {data, static_cast<u32>(length)},
                 results_in(conv->header(), get32(conv->header() + appc::kAppcRc)), receipt);
}

}  // namespace

void Receipt::report(u32 length, const CpicReceiveResults& results) const {
  if (data_received != nullptr) *data_received = results.data_received;
  if (received_length != nullptr) *received_length = length;
  if (status_received != nullptr) *status_received = results.status_received;
  if (request_to_send != nullptr) *request_to_send = results.request_to_send;
}

u32 check_requested_length(const VEM_UC* call, u32 length, u32 limit) {
  if (length <= limit) return CM_OK;
  TRACE(1, u"%s: illigal req length\n", call);  // Callers rely on: this spelling.
  return illegal_number(call, u"requested_length", length);
}

u32 await_data(const VEM_UC* call, CpicConv* conv, u8 function, Answer* answer) {
  const i32 timeout = receive_timeout(conv);
  conv->receive_end = timeout;
  if (timeout != 0 || conv->timeouts != 0) {
    const u32 code = await_answer(call, conv, function,
                                  sooner(timeout, conv->handshake_end.remaining_ms()), answer);
    if (code != CM_VEM_TIMEOUT_RETRY || check_time(call, conv->handshake_end) == code) return code;
    return end_with_error(conv, C_QAP_ERROR, CM_SECURITY_NOT_VALID, CM_PRODUCT_SPECIFIC_ERROR);
  }
  if (function == cpic_fn::CMSEND) {
    TRACE(2, u"%s:  don't return data in first call with timeout == 0\n", call);
  } else {
    TRACE(2, u"%s:  don't return data in CMRCV's first call with timeout == 0\n", call);
  }
  return note_timeout(call, conv, function);
}

u32 deliver_answer(const VEM_UC* call, CpicConv* conv, u8 function, const Answer& answer,
                   const Receipt& receipt) {
  if (answer.rc != CM_OK && answer.rc != CM_DEALLOCATED_NORMAL) return end_if_over(conv, answer.rc);
  take_code_page(call, conv, answer);
  take_conn_idx(call, conv, answer);
  if (conv->qap_state == QAP_ENABLED && (!answer.data.empty() || conv->qap_gathered_length != 0)) {
    return deliver_protected(call, conv, function, answer, receipt);
  }
  const std::size_t claimed = get32(answer.header + appc::kReceivedLength);
  return deliver(call, conv, answer.data.first(std::min(claimed, answer.data.size())),
                 results_in(answer.header, answer.rc), receipt);
}

u32 deliver_kept_data(const VEM_UC* call, CpicConv* conv, const Receipt& receipt) {
  constexpr CpicReceiveResults kMoreFollows = {.data_received = CM_INCOMPLETE_DATA_RECEIVED};
  TRACE(2, u"%s after QAP (offset=%d,bytes_to_read=%d)\n", call, conv->qap_offset,
        conv->qap_remaining);
  const u32 length = std::min(conv->qap_remaining, receipt.room);
  const Bytes piece(conv->qap_rbuf + conv->qap_offset, length);
  conv->qap_remaining -= length;
  const bool is_last = conv->qap_remaining == 0;
  conv->qap_offset = is_last ? 0 : conv->qap_offset + length;
  return hand_over(call, conv, piece, is_last ? conv->qap_results : kMoreFollows, receipt);
}

}  // namespace cpic
