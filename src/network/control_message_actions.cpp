#include "network/control_message_actions.h"

#include <cstring>

#include "network/buffered_handles.h"
#include "network/control_messages.h"
#include "network/control_output.h"
#include "network/network_calls.h"
#include "network/pass_connection.h"
#include "trace/error_record.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";

i32 count_pong(NiHdlRec* rec) {
  const platform::LockGuard guard(rec->lock);
  switch (rec->ping_state) {
    case NI_PING_SINGLE:
      rec->ping_state = NI_PING_IDLE;
      NI_TRACE(rec, u"NiProcMsg: NI_PONG received, check o.k.\n");
      return NIEPING;
    case NI_PING_COUNTED:
      ++rec->ping_pending;
      NI_TRACE(rec, u"NiProcMsg: NI_PONG received: wait_count: %d\n", rec->ping_pending);
      return NIEOPCODE;
    default:
      NI_TRACE(rec, u"NiProcMsg: NI_PONG received\n");
      return NIEOPCODE;
  }
}

void note_version(NiHdlRec* rec, u8 version) {
  if (version == 0) return;
  if (rec->peer_version != 0 && rec->peer_version != version) {
    TRACE_ERROR(u"NiProcMsg: version in nitab (%d) != send version (%d)", rec->peer_version,
                version);
  }
  rec->peer_version = version;
}

i32 answered(i32 rc, const VEM_UC* sender) {
  // A partner that has yet to read what was sent before goes without an answer.
  if (rc == 0 || rc == NIETIMEOUT) return NIEOPCODE;
  TRACE_ERROR(u"NiProcMsg: %s (rc=%d)", sender, rc);
  return NI_FAILURE(NIEINTERN, u"NiProcMsg: %s", sender);
}

i32 answer_ping(NiHdlRec* rec) {
  NI_TRACE(rec, u"NiProcMsg: NI_PING received\n");
  const u32 missing = network::unfinished_output(rec);
  if (missing == 0) return answered(NiICheck(rec, 0, 1), u"NiICheck");
  // The answer would land inside the message that is half written.
  NI_TRACE(rec, u"NiProcMsg: bytes_to_write > 0 (%d), do not send PONG\n", missing);
  return NIEOPCODE;
}

i32 refuse_opcode(NiHdlRec* rec, u8 opcode) {
  TRACE_ERROR(u"NiProcMsg: Unknown opcode %d received", opcode);
  ErrClear();
  NI_FAILURE(NIEVERSION, u"");
  ErrReplace(ERR_FLD_ERROR, u"NiProcMsg: Unknown opcode %d received", opcode);
  return answered(NiSendErr(rec, 0, NIEVERSION), u"NiSendErr");
}

// Connections are only taken from, and given to, processes of this host.
bool is_hand_over(const NiHdlRec* rec, u8 opcode, const u8* data, u32 length) {
  if (opcode < NIOP_PASS_FIRST || opcode > NIOP_PASS_PARAMETERS) return false;
  if (rec->buf_ext == nullptr || (rec->flags & NI_PARTNER_LOCAL) == 0) return false;
  if (opcode != NIOP_PASS_PARAMETERS) return true;
  NiPassInfo info;
  if (length != sizeof info) return false;
  std::memcpy(&info, data, sizeof info);
  return info.sockets == 1 || info.sockets == 2;
}

// A partner that asks on and on without reading must not fill the memory with answers.
bool leaves_answers_unread(const NiHdlRec* rec) {
  constexpr u32 kMostWaiting = 100;
  return rec->buf_ext != nullptr && rec->buf_ext->ready_out.size() >= kMostWaiting;
}

i32 act_on_opcode(NiHdlRec* rec, u8 opcode, const u8* data, u32 length) {
  if (opcode == NIOP_PING) return answer_ping(rec);
  if (leaves_answers_unread(rec)) return NIEOPCODE;
  if (opcode == NIOP_REQUEST) {
    return answered(NiSendMsg(rec, 0, NIOP_ANSWER, nullptr, 0), u"NiSendMsg");
  }
  if (is_hand_over(rec, opcode, data, length)) {
    return network::process_hand_over(rec, opcode, data, length);
  }
  return refuse_opcode(rec, opcode);
}

}  // namespace

i32 NiProcMsg(NiHdlRec* rec, const void* data, u32* length) {
  u8 version = 0;
  i32 code = 0;
  u8 opcode = 0;
  const u8* opcode_data = nullptr;
  u32 opcode_length = 0;
  if (NiGetMsg(data, *length, &version, &code, &opcode, &opcode_data, &opcode_length) != 0) {
    return 0;
  }
  *length = 0;
  if (code == NIEPING) return count_pong(rec);
  if (opcode == NIOP_ERROR) {
    TRACE_ERROR(u"NiProcMsg: rc=%d (%s) from router", code, NiErrName(code));
    if (code == 0) return NIEOPCODE;  // 0 would make it a message for the reader
    if (!ErrHasInfo()) NiErrSet(code);
    return code;
  }
  NI_TRACE(rec, u"NiProcMsg: processing opcode %d\n", opcode);
  note_version(rec, version);
  return act_on_opcode(rec, opcode, opcode_data, opcode_length);
}
