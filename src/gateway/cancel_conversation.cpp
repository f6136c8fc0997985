#include "gateway/cancel_conversation.h"

#include "gateway/conversation_steps.h"
#include "text/formatted_text.h"

using namespace cpic;

namespace {

constexpr VEM_UC kCancel[] = u"VEM_CMCANCEL";

u32 check_interrupted(const CpicConv* conv) {
  VEM_UC state[2 * kCpicNameRoom];
  if (conv->timeouts == 0) {
    sprintfU16(state, u"without timeouts=%d", conv->timeouts);
  } else if (conv->interrupted_fn != cpic_fn::CMSEND && conv->interrupted_fn != cpic_fn::CMRCV) {
    sprintfU16(state, u"interrupted=%s", Name(CpicFuncName, conv->interrupted_fn).text);
  } else {
    return CM_OK;
  }
  return wrong_state(conv->convid, kCancel, state);
}

u32 await_confirmation(CpicConv* conv) {
  Answer answer;
  do {  // drops what answers the interrupted call
    if (const u32 code = read_answer(kCancel, conv, -1, &answer); code != CM_OK) return code;
  } while (answer.rc == CM_OK);
  if (answer.rc != CM_CANCEL_REQUEST) return end_conversation(conv, answer.rc);
  TRACE(2, u"%s: received cancel confirm request\n", kCancel);
  // Frames that the gateway has dropped leave a gap; those that it has kept would pass for the
  // answer to the next message.
  if (conv->qap_state == QAP_ENABLED) return end_conversation(conv, CM_DEALLOCATED_NORMAL);
  conv->timeouts = 0;
  conv->send_interrupted = false;
  conv->canceled = 0;
  return CM_OK;
}

u32 cancel(const u8* conversation_id, const u32* type) {
  if (conversation_id == nullptr) return missing_argument(kCancel, u"convid");
  if (type == nullptr) return missing_argument(kCancel, u"cancel_type");
  TRACE(2, u"\n*************** %s ***************\n%s: type %s, conversation_ID: %.8s\n", kCancel,
        kCancel, Name(CpicCancelName, *type).text, IdText(conversation_id).text);
  CpicConv* conv;
  if (const u32 code = find_conversation(conversation_id, cpic_fn::CM_CANCEL, &conv)) return code;
  if (*type > VEM_CM_CANCEL_SOFT) {
    TRACE(1, u"%s: wrong type\n", kCancel);
    return illegal_number(kCancel, u"cancel_type", *type);
  }
  if (const u32 code = check_interrupted(conv)) return code;

  ShortRequest request(conv, appc::VEM_CANCEL, appc::SYNC_CPIC_FUNCTION);
  request.header()[appc::kInfo3] =
      *type == VEM_CM_CANCEL_HARD ? appc::GW_CANCEL_HARD : appc::GW_CANCEL_SOFT;
  if (const u32 code = send_request(kCancel, conv, request.header())) return code;
  return await_confirmation(conv);
}

u32 confirm_cancel(const u8* conversation_id) {
  constexpr VEM_UC kCall[] = u"VEM_CMCANCELED";
  CpicConv* conv;
  if (const u32 code = begin_call(kCall, conversation_id, cpic_fn::CM_CANCELED, &conv)) return code;
  if (conv->canceled == 0)
    return wrong_state(conversation_id, kCall, u"no cancel request received");
  conv->canceled = 0;
  conv->held_length = 0;
  set_buffer_state(kCall, conv, CPIC_BUFFER_EMPTY);
  return trace_outcome(kCall, send_bare_request(kCall, conv, appc::VEM_CANCELED));
}

u32 send_error_info(const u8* conversation_id, u32 vem_rc, u32 appc_rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMSENDERRINFO";
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  CPIC_BANNER(kCall, conversation_id);
  TRACE(2, u"%s: (%s / %s)\n", kCall, Name(VemRcName, vem_rc).text, Name(CpicRcName, appc_rc).text);
  CpicConv* const conv = STISearchConv(conversation_id, 1);  // the error record is what goes out
  if (conv == nullptr) return CM_PARAMETER_ERROR;
  const u32 code = STIR3LocCheckState(conversation_id, cpic_fn::kSendErrorInfo, conv, nullptr);
  return code == CM_OK ? end_with_error(conv, vem_rc, appc_rc, CM_OK) : code;
}

}  // namespace

u32 VEM_CMCANCEL(const u8* conversation_id, const u32* cancel_type, u32* rc) {
  return answer(rc, cancel(conversation_id, cancel_type));
}

u32 VEM_CMCANCELED(const u8* conversation_id, u32* rc) {
  return answer(rc, confirm_cancel(conversation_id));
}

u32 VEM_CMSENDERRINFO(const u8* conversation_id, u32 vem_rc, u32 appc_rc, u32* rc) {
  return answer(rc, send_error_info(conversation_id, vem_rc, appc_rc));
}
