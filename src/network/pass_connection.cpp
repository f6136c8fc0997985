#include "network/pass_connection.h"

#include <cstring>
#include <memory>
#include <new>

#include "network/buffered_input.h"
#include "network/close_and_shutdown.h"
#include "network/control_messages.h"
#include "network/handle_settings.h"
#include "network/network_calls.h"
#include "network/output_queue.h"
#include "network/socket_primitives.h"
#include "platform/platform.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nibuf";
constexpr i32 kEarlierOutputTimeout = 5000;  // ms

// ---- The new owner's side --------------------------------------------------------------------
// What the older requests without data stand for.
constexpr NiPassInfo kFirstForm = {.buffering = 2, .sockets = 1};
constexpr NiPassInfo kSecondForm = {.listening = 1, .buffering = 2, .sockets = 2};

i32 begin_taking(NiHdlRec* rec, const NiPassInfo& info) {
  if (rec->pass_info != nullptr) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiProcMsg: pPassHdlData != NULL");
  }
  std::unique_ptr<NiPassInfo> kept(new (std::nothrow) NiPassInfo(info));
  if (kept == nullptr) return NI_OUT_OF_MEMORY(u"NiProcMsg");
  const u32 process = prepare_to_take_sockets();
  if (const i32 code = NiSendMsg(rec, 0, NIOP_PASS_PROCESS, &process, sizeof process); code != 0) {
    TRACE_ERROR(u"NiProcMsg: NiSendMsg (rc=%d)", code);
    return code;
  }
  rec->pass_info = kept.release();
  NiBufSetStat(rec->buf_ext, NIBUF_ACCEPTING);
  NiBufHandshake(rec->buf_ext, true);
  return NIEOPCODE;
}

// ---- The old owner's side --------------------------------------------------------------------
i32 send_sockets(NiHdlRec* rec, NiHdlRec* passed, u32 process) {
  // The tickets travel on the bare connection, where no other message may be half written.
  i32 code = NiBufReadyOut(rec->buf_ext, kEarlierOutputTimeout);
  passed->own_since = 0;
  if (code == 0 && passed->local_sock.socket != -1) {
    code = NiPSendSock(rec->sock.socket, passed->local_sock.socket, process);
  }
  return code == 0 ? NiPSendSock(rec->sock.socket, passed->sock.socket, process) : code;
}

i32 give_to_process(NiHdlRec* rec, const u8* data, u32 length) {
  NiBufExt* const ext = rec->buf_ext;
  if (ext->pass_hdl.hdl == kNoHandle) return NIEINVAL;
  NiHdlRec* const passed = ext->pass_hdl.resolve();
  if (passed == nullptr || passed->sock.socket == -1) {
    return NI_TRACED_FAILURE(NIEINTERN, u"NiProcMsg: Socket we are about to send was closed");
  }
  u32 process;
  if (length < sizeof process) {
    TRACE_ERROR(u"NiProcMsg: invalid data received (%d<>%d)", length, u32{sizeof process});
    return NI_FAILURE(NIEINVAL, u"NiProcMsg: invalid data received");
  }
  std::memcpy(&process, data, sizeof process);
  TRACE(2, u"NiProcMsg: sending hdl %d over hdl %d to pid %d\n", NiRecToHdl(passed),
        NiRecToHdl(rec), process);
  const i32 code = send_sockets(rec, passed, process);
  if (code == 0) return NIEOPCODE;
  ext->pass_hdl = {};
  NiBufHandshake(ext, false);
  TRACE_ERROR(u"NiProcMsg: NiSendMsg (rc=%d)", code);
  return code;
}

i32 finish_giving(NiBufExt* ext) {
  if (ext->pass_hdl.hdl == kNoHandle) return NIEINVAL;
  const NiHdlRec* const passed = ext->pass_hdl.resolve();
  if (passed != nullptr && passed->buf_ext != nullptr) NiBufErr(passed->buf_ext, NIEPASSED);
  ext->pass_hdl = {};
  NiBufHandshake(ext, false);
  return NIEOPCODE;
}

}  // namespace

i32 network::process_hand_over(NiHdlRec* rec, u8 opcode, const u8* data, u32 length) {
  switch (opcode) {
    case NIOP_PASS_FIRST:
      return begin_taking(rec, kFirstForm);
    case NIOP_PASS_SECOND:
      return begin_taking(rec, kSecondForm);
    case NIOP_PASS_PARAMETERS: {
      NiPassInfo info;
      std::memcpy(&info, data, sizeof info);
      return begin_taking(rec, info);
    }
    case NIOP_PASS_PROCESS:
      return give_to_process(rec, data, length);
    default:  // NIOP_PASS_DONE
      return finish_giving(rec->buf_ext);
  }
}

// ---- The request -----------------------------------------------------------------------------
namespace {

// Whether this process has read what its user has not seen, or has yet to write: the new owner
// would miss it.
bool holds_data(const NiHdlRec* rec) {
  const NiBufExt* const ext = rec->buf_ext;
  return rec->bytes_to_read != 0 || rec->bytes_to_write != 0 || rec->held_input != nullptr ||
         rec->control_rest != nullptr || (ext != nullptr && (ext->holds_messages() || ext->event));
}

NiPassInfo describe(const NiHdlRec* passed, bool mirror) {
  NiPassInfo info = {.buffering = 1, .sockets = 1};
  if (passed->state == NI_LISTEN) {
    info.listening = 1;
    if (passed->local_sock.socket != -1) info.sockets = 2;
  }
  if (!mirror) return info;
  const NiBufExt* const ext = passed->buf_ext;
  info.talkmode = ext != nullptr ? ext->talkmode : u8{MESG_IO};
  info.buffering = ext != nullptr && (info.listening == 0 || passed->accept_init != nullptr);
  info.blocking = (passed->flags & NI_BLOCKING) != 0;
  return info;
}

}  // namespace

i32 NiSendHandleEx(NiHandle connecting, NiHandle passed, i32 timeout, u8 mirror) {
  constexpr VEM_UC kCaller[] = u"NiSendHandleEx";
  const network::HandleInUse carrier_use(kCaller, connecting);
  const network::HandleInUse passed_use(kCaller, passed);
  NiHdlRec* const carrier = carrier_use.rec;
  const NiHdlRec* const rec = passed_use.rec;
  if (carrier == nullptr || rec == nullptr) return NIEINVAL;
  NiBufExt* ext;
  if (const i32 code = NiIGetXhdl(connecting, &ext); code != 0) return code;
  if ((carrier->flags & NI_PARTNER_LOCAL) == 0) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiSendHandle got nonlocal handle");
  }
  if (holds_data(rec)) {
    return NI_TRACED_FAILURE(NIEINVAL, u"NiSendHandle: handle to pass holds data");
  }

  const platform::Deadline deadline(timeout);
  if (NiBufReadyOut(ext, timeout) != 0) TRACE(2, u"NiSendHandle: Pending data in output queue\n");
  if (ext->in_buf) TRACE(2, u"NiSendHandle: Pending data in input buffer\n");
  // Another handle is still on its way.
  if (ext->pass_hdl.hdl != kNoHandle) {
    if (const i32 code = NiWriteOK(connecting, deadline.remaining_ms()); code != 0) return code;
  }

  ext->pass_hdl = NiHdlRef::to(rec);
  TRACE(2, u"NiSendHandle: starting transfer of hdl %d over hdl %d\n", passed, connecting);
  const NiPassInfo info = describe(rec, mirror == 1);
  const i32 code =
      NiSendMsg(carrier, deadline.remaining_ms(), NIOP_PASS_PARAMETERS, &info, sizeof info);
  if (code != 0) {
    ext->pass_hdl = {};
    return code;
  }
  NiBufHandshake(ext, true);
  return NiBufCheckErr(ext, 2);
}
