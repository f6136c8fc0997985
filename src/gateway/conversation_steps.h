// conversation_steps.h
// The steps that the calls on a conversation are made of. `call` is the name for traces and errors.
// Results are return codes; a step that says it "ends" the conversation has called STIDEAL, and the
// entry must not be touched afterwards.
#pragma once

#include <span>

#include "gateway/conversation_table.h"
#include "gateway/cpic_failures.h"
#include "gateway/gateway_messages.h"
#include "gateway/message_trace.h"

// The first lines of a call in the trace.
#define CPIC_BANNER(call, conversation_id)                                                   \
  TRACE(2, u"\n*************** %s ***************\n%s: conversation_ID: %.8s\n", call, call, \
        cpic::IdText(conversation_id).text)

namespace cpic {

// The first lines of a call that opens a conversation.
void trace_opening_banner(const VEM_UC* call);

// The caller's data in the trace, unless whole messages go there or the conversation is protected.
void trace_data(const CpicConv* conv, u8 direction, const void* data, std::size_t length);
// A block of a protected conversation, without what it carries readably.
void trace_block(const CpicConv* conv, u8 direction, std::span<const u8> block,
                 const VEM_UC* title);

// The last line of a call that went well. Answers the code.
u32 trace_outcome(const VEM_UC* call, u32 code);

// Clears the thread's error record, finds the entry and makes the state check for the function.
u32 find_conversation(const u8* conversation_id, u8 function, CpicConv** conv);
// The same after the check for a missing id and the banner.
u32 begin_call(const VEM_UC* call, const u8* conversation_id, u8 function, CpicConv** conv);

// Gives the entry the id that its gateway names, or records why not and tells the gateway.
[[nodiscard]] bool claim_or_refuse(const VEM_UC* call, CpicConv* conv, const u8* conversation_id);
void record_duplicate_id(const CpicConv* conv, const u8* conversation_id);

// Ends the conversation and answers the code.
u32 end_conversation(CpicConv* conv, u32 code);
// The same, after the partner has been sent the two codes and the thread's error record.
u32 end_with_error(CpicConv* conv, u32 vem_rc, u32 appc_rc, u32 code);
// The same if the code says that the conversation is over.
u32 end_if_over(CpicConv* conv, u32 code);
constexpr bool is_over(u32 code) {
  return code == CM_DEALLOCATED_ABEND || code == CM_DEALLOCATED_NORMAL ||
         code == CM_RESOURCE_FAILURE_NO_RETRY || code == CM_RESOURCE_FAILURE_RETRY;
}

// ---- Requests --------------------------------------------------------------------------------
// A message that does not need the entry's buffer, where data may be waiting.
struct ShortRequest {
  ShortRequest(const CpicConv* conv, u8 request, u8 info = 0) {
    build_header(header(), conv, request, info);
  }
  u8* header() { return bytes + appc::kHeaderRoom; }
  u8* data() { return header() + appc::kHeaderLength; }  // not cleared

  static constexpr u32 kDataRoom = 1000;
  u8 bytes[appc::kHeaderRoom + appc::kHeaderLength + kDataRoom];
};

// Sends the header and so many bytes behind it. A failure ends the conversation: 20.
u32 send_request(const VEM_UC* call, CpicConv* conv, u8* header, u32 data_length = 0,
                 const u8* extension = nullptr);
// The same for a request that is nothing but its code and flags.
u32 send_bare_request(const VEM_UC* call, CpicConv* conv, u8 request, u8 info = 0);

u32 check_send_length(const VEM_UC* call, u32 length, u32 limit = appc::kMaxData);  // 0 or 19

// Puts data to send at conv->data(), protected when the conversation is, and corrects *length. A
// failure ends the conversation.
u32 place_data(const VEM_UC* call, CpicConv* conv, const void* data, u32* length);
// Its protected half. With an extension, conv->header() and it open the conversation on the way.
u32 protect_data(const VEM_UC* call, CpicConv* conv, u8* conversation_id, const void* data,
                 u32* length, u8* extension);

// After a step of the secure layer has failed with the code: tells the partner and ends the
// conversation, unless the step has ended it. Answers the code.
u32 end_after_secure_step(const VEM_UC* call, const VEM_UC* step, CpicConv* conv,
                          const EntryWatch& watch, u32 code);

// From this many sends without an answer on, the next one waits for the gateway.
constexpr u32 kMaxAsyncSends = 5;

// ---- Answers ---------------------------------------------------------------------------------
struct Answer {
  u8 header[appc::kHeaderLength];
  std::span<const u8> data;  // good until the conversation's next read
  u32 rc;

  bool asks_for_sync() const {
    return rc == CM_OK && (header[appc::kInfo] & appc::CPIC_SYNC_REQ) != 0;
  }
};

i32 receive_timeout(const CpicConv* conv);  // the conversation's own, or the thread's

// 0: it has come, with a code of its own. CM_VEM_TIMEOUT_RETRY: not yet; the function is noted as
// interrupted unless it is CM_NO_FUNCTION. A failure ends the conversation: 20.
u32 await_answer(const VEM_UC* call, CpicConv* conv, u8 function, i32 timeout, Answer* answer);
u32 note_timeout(const VEM_UC* call, CpicConv* conv, u8 function);  // that second outcome

// The same without a note in the entry of either outcome.
u32 read_answer(const VEM_UC* call, CpicConv* conv, i32 timeout, Answer* answer);

// A bare request and await_answer; a call that is repeated after a time-out only waits.
u32 ask_gateway(const VEM_UC* call, CpicConv* conv, u8 request, u8 function, Answer* answer);

// What answers tell about the partner.
void take_code_page(const VEM_UC* call, CpicConv* conv, const Answer& answer);
void take_conn_idx(const VEM_UC* call, CpicConv* conv, const Answer& answer);

}  // namespace cpic
