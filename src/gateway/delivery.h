// delivery.h
// From a gateway's answer to the caller of a receive. The caller gets no more than has arrived and
// no more than it asked for; the rest is kept for its next receives, and so is the end of the
// conversation when it came with that data.
#pragma once

#include "gateway/conversation_steps.h"

namespace cpic {

// Where a receive puts its outcome. Results that are not wanted are null.
struct Receipt {
  void* buffer;
  u32 room;
  u32* data_received;
  u32* received_length;
  u32* status_received;
  u32* request_to_send;

  void report(u32 length, const CpicReceiveResults& results) const;
  void clear() const { report(0, {}); }
};

u32 check_requested_length(const VEM_UC* call, u32 length, u32 limit = appc::kMaxData);  // 0 or 19

// How much to ask the gateway for: a protected block must come whole.
inline u32 receive_maximum(const CpicConv* conv, const Receipt& receipt) {
  return conv->qap_state == QAP_ENABLED ? appc::kMaxBlock : receipt.room;
}

// await_answer for a receive, whose first call with a time-out of 0 only posts its request. A
// handshake that the last receive has left open must be over in time, or the conversation ends.
u32 await_data(const VEM_UC* call, CpicConv* conv, u8 function, Answer* answer);

// Both answer the receive's return code, and end the conversation when that says it is over.
// CM_VEM_TIMEOUT_RETRY: the answer was part of a handshake, and `function` is to be repeated.
u32 deliver_answer(const VEM_UC* call, CpicConv* conv, u8 function, const Answer& answer,
                   const Receipt& receipt);
u32 deliver_kept_data(const VEM_UC* call, CpicConv* conv, const Receipt& receipt);

}  // namespace cpic
