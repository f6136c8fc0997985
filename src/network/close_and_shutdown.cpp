#include "network/close_and_shutdown.h"

#include "network/message_packets.h"
#include "network/network_handles.h"
#include "network/pass_connection.h"
#include "network/socket_primitives.h"
#include "network/socket_setup.h"
#include "platform/programs.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"nixxi";
constexpr u32 kClosed = 1u << 31;  // in NiHdlRec::calls, until the record is released

i32 close_socket(NiHandle hdl, SI_SOCK sock) {
  const i32 rc = SiClose(&sock);
  if (rc == SI_OK) return 0;
  return NI_SOCKET_FAILURE(u"NiICloseHandle", SI_FN_CLOSE, hdl, sock, rc, nullptr);
}

// Frees all that a closed record holds. state is what it was before the close.
i32 release_record(NiHdlRec* rec, u32 state) {
  const NiHandle hdl = NiRecToHdl(rec);
  rec->state = NI_FREE;  // again: a call may have completed its connect since
  if (NiHdlRec* accepted = rec->accepted.resolve()) NiICloseHandle(&accepted);
  if (state == NI_CONN_WAIT) {
    NI_TRACE(rec, u"NiIClosehandle called while waiting for connection for hdl %d\n", hdl);
  }
  if (rec->buf_ops != nullptr && rec->buf_ops->close != nullptr) rec->buf_ops->close(rec->buf_ext);
  delete std::exchange(rec->pass_info, nullptr);
  NiBufFree(&rec->held_input);
  NiBufFree(&rec->control_rest);
  network::release_range_port(rec);

  const SI_SOCK sock = rec->sock;
  const SI_SOCK local_sock = rec->local_sock;
  if (sock.socket != -1) {
    NI_TRACE(rec, u"NiICloseHandle: shutdown and close hdl %d / socket %d\n", hdl, sock.socket);
    network::install_socket(rec, {});
  } else if (state == NI_INITIAL) {
    NI_TRACE(rec, u"NiICloseHandle: closing initial hdl %d\n", hdl);
  } else {
    NI_TRACE(rec, u"NiICloseHandle: hdl %d / socket %d invalid\n", hdl, sock.socket);
  }
  network::give_back_number(rec);

  if (local_sock.socket != -1) close_socket(hdl, local_sock);
  return sock.socket != -1 ? close_socket(hdl, sock) : 0;
}

// Whoever leaves a closed record last releases it.
i32 leave_record(NiHdlRec* rec, u32 state) {
  u32 left = --rec->calls;
  const bool is_last = left == kClosed && rec->calls.compare_exchange_strong(left, 0);
  return is_last ? release_record(rec, state) : 0;
}

void wake_waiting_calls(const NiHdlRec* rec) {
  const platform::LockGuard guard(network::handles_lock);
  if (rec->sock.socket != -1) platform::socket_shutdown(rec->sock.socket, SI_SHUT_BOTH);
}

}  // namespace

bool network::is_shared(const NiHdlRec* rec) { return rec->own_since != platform::fork_count(); }

void network::break_off_calls(NiHandle hdl) {
  const HandleInUse use(u"break_off_calls", hdl);
  if (use.rec != nullptr) wake_waiting_calls(use.rec);
}

void network::forget_left_call(NiHandle hdl) {
  NiHdlRec* const rec = valid_record(u"forget_left_call", hdl);
  if (rec != nullptr && (rec->calls & ~kClosed) != 0) leave_record(rec, NI_CONNECTED);
}

network::HandleInUse::HandleInUse(const VEM_UC* caller, NiHandle hdl)
    : rec(valid_record(caller, hdl)) {
  if (rec == nullptr) return;
  if ((++rec->calls & kClosed) == 0 && rec->in_use()) return;
  leave_record(std::exchange(rec, nullptr), NI_CONNECTED);  // it was closed this moment
  NI_FAILURE(NIEINVAL, u"");
}

network::HandleInUse::~HandleInUse() {
  if (rec != nullptr) leave_record(rec, NI_CONNECTED);
}

i32 NiICloseHandle(NiHdlRec** handle) {
  NiHdlRec* const rec = *handle;
  // Of several threads that close the handle, one does it.
  const u32 state = rec->state.exchange(NI_FREE);
  if (state <= NI_FREE) {
    *handle = nullptr;
    return 0;
  }
  const bool is_alone = rec->calls++ == 0;
  rec->calls |= kClosed;
  if (!is_alone && !network::is_shared(rec)) wake_waiting_calls(rec);
  const i32 rc = leave_record(rec, state);
  if (rc == 0) *handle = nullptr;
  return rc;
}

i32 NiCloseHandle(NiHandle hdl) {
  NiHdlRec* rec = network::valid_record(u"NiCloseHandle", hdl);
  return rec != nullptr ? NiICloseHandle(&rec) : NIEINVAL;
}

i32 NiCloseHandleKP(NiHandle hdl) {
  NiHdlRec* rec = network::valid_record(u"NiCloseHandleKP", hdl);
  return rec != nullptr ? NiICloseHandle(&rec) : NIEINVAL;
}

i32 NiIShutdownHandle(NiHdlRec* rec, i32 direction) {
  const NiHandle hdl = NiRecToHdl(rec);
  const i32 socket = rec->sock.socket;
  if (rec->state == NI_CONN_WAIT) {
    NI_TRACE(rec, u"NiIShutdownHandle called while waiting for connection for hdl %d\n", hdl);
  }
  if (socket == -1) {
    TRACE_ERROR(u"NiIShutdownHandle: hdl %d or socket %d invalid", hdl, socket);
    return NIEINVAL;
  }
  if (direction < SI_SHUT_RECEIVE || direction > SI_SHUT_BOTH) return NIEINVAL;
  NI_TRACE(rec, u"NiIShutdownHandle: shutdown %c%c of hdl %d / socket %d\n",
           direction != SI_SHUT_SEND ? u'r' : u'-', direction != SI_SHUT_RECEIVE ? u'w' : u'-', hdl,
           socket);

  if (direction != SI_SHUT_RECEIVE) network::release_range_port(rec);
  const i32 rc = SiShutdown(&rec->sock, direction);
  if (rc == SI_OK && direction != SI_SHUT_SEND) rec->input_ended = true;
  if (rc == SI_OK) return 0;
  return NI_SOCKET_FAILURE(u"NiIShutdownHandle", SI_FN_SHUTDOWN, hdl, rec->sock, rc, nullptr);
}

i32 NiShutdownHandle(NiHandle hdl, i32 direction) {
  NiHdlRec* const rec = network::valid_record(u"NiShutdownHandle", hdl);
  if (rec == nullptr) return NIEINVAL;
  if (direction < SI_SHUT_RECEIVE || direction > SI_SHUT_BOTH) {
    TRACE_ERROR(u"NiShutdownHandle: Illegal direction: %d", direction);
    return NI_FAILURE(NIEINVAL, u"");
  }
  return NiIShutdownHandle(rec, direction);
}
