// What a program does to a connection between its calls (zop/client.h, ZopAbortU of zop/server.h).

#include <cstring>
#include <optional>

#include "call/api_entry.h"
#include "call/call_names.h"
#include "call/client_calls.h"
#include "call/error_reports.h"
#include "call/table_deltas.h"
#include "core/connection_ending.h"
#include "core/connection_lifecycle.h"
#include "core/connection_memory.h"
#include "core/freed_handles.h"
#include "core/last_error.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"
#include "core/transport_wait.h"
#include "platform/notices.h"
#include "zop/client.h"
#include "zop/server.h"

namespace {

constexpr VEM_UC kModule[] = u"oxzop";

ZOP_RC code_of_cancel(IoCode code) {
  if (code == ZOPIO_OK) return ZOP_CANCELED;
  return code == ZOPIO_NOT_SUPPORTED ? ZOP_CALL_NOT_SUPPORTED : zop_map_receive_rc(code);
}

// ZOP_CALL has told the program of a call back, which it gives up instead of serving that.
bool leaves_call_back(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  return zop_must_answer(connection) && calls.awaited != 0 &&
         (connection.incoming.put_back || calls.owed > calls.served);
}

// Nobody else will receive it. It is read like any other, to learn which of the tables that both
// sides keep have changed there, and must go whole the next time. Of a call back the rest goes with
// the next write, and its function serves what follows.
void drop_reply(ConnectionRef connection) {
  VEM_UC* exception;
  delta_drop_reply(connection.handle);
  zop_receive_body(connection.handle, nullptr, nullptr, nullptr, &exception);
  if (connection.get() == nullptr) return;
  zop_note_reply(connection.handle);
  zop_clear_last_failure();
}

// What a cancel means to another thread that waits on the connection: its end, unless that one
// reads or answers a call, which goes on then. Nothing: there is none, or the end is what the
// caller wants.
std::optional<ZOP_RC> cancel_for_other(ConnectionRef ref, u32 cancel_type) {
  ZopCntl& connection = *ref.get();
  Turn& turn = connection.turn;
  const bool has_other = turn.is_awaiting_input() && !turn.is_awaiting_input_here();
  const bool ends = cancel_type == ZOP_CANCEL_CLOSE || (has_other && !turn.is_serving_in_wait());
  if (has_other && !ends) {
    return zop_driver(connection).cancel != nullptr ? ZOP_CANCELED : ZOP_CALL_NOT_SUPPORTED;
  }
  turn.change_to(ends ? TurnFor::kEnding : TurnFor::kWork);
  const bool is_there = ref.get() != nullptr && !connection.state.closed;
  if (is_there && !has_other) return std::nullopt;
  if (is_there) ox_zopfree(ref.handle, kModule, __LINE__);
  return zop_refuse(ref.handle, ZOP_CLOSED);
}

ZOP_RC store_client_id(ZopCntl& connection, const void* bytes, u32 length) {
  ClientId& id = connection.client_id;
  id.to_send = false;
  if (length == 0) return ZOP_OK;
  if (bytes == nullptr) return ZOP_INVALID_PARAMETER;
  void* const copy = zop_resize(id.own.data, length);
  if (copy == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  id.own = {static_cast<u8*>(std::memcpy(copy, bytes, length)), length};
  id.to_send = true;
  connection.state.message_started = false;
  return ZOP_OK;
}

}  // namespace

void ZopCloseU(ZOP_HANDLE connection) {
  const CurrentConnection current(connection, TurnFor::kEnding);
  if (zop_is_trace_on(connection)) zop_trc_close(connection);
  zop_share_patience(connection == 0);
  zop_close_and_free(connection, [](ZOP_HANDLE each) { zop_leave_last_call(each); });
  zop_share_patience(false);
  zop_end_rest(connection);
  // It may hold a router's password, and no front end can ask for it any more.
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread && thread->last_opened == connection)
    wipe_bytes(thread->gui_route, sizeof thread->gui_route);
}

void ZopAbortU(ZOP_HANDLE connection, const VEM_UC* text) {
  const CurrentConnection current(connection, TurnFor::kEnding);
  const bool traced = zop_is_trace_on(connection);
  if (traced) zop_trc_abort(connection, text);
  zopAbort_ex(connection, text, kModule, __LINE__);
  if (traced) zop_trace_puts(u"<* ZopAbort\n\n");
}

ZOP_RC ZopCancelU(ZOP_HANDLE connection, uint32_t cancel_type) {
  const bool was_there = zop_get_cntl(connection) != nullptr;
  const CurrentConnection current(connection, TurnFor::kLook);
  const ApiEntry entry(connection, u"ZopCancel");
  // The wait of another thread may have ended, and the connection with it.
  const bool has_gone = entry.refusal == ZOP_INVALID_HANDLE && was_there;
  if (has_gone || (entry.connection != nullptr && entry.connection->state.closed)) {
    return entry.answer(zop_refuse(connection, ZOP_CLOSED));
  }
  if (entry.refusal) return entry.answer(entry.refusal);
  if (entry.traced) zop_trc_cancel(connection, static_cast<i32>(cancel_type));
  if (const std::optional<ZOP_RC> rc = cancel_for_other(entry.ref, cancel_type)) {
    return entry.answer(*rc);
  }
  if (leaves_call_back(*entry.connection)) {
    const IncomingCall& call = entry.connection->incoming;
    zop_refuse_unknown(connection, {call.name, call.name_length});
    return entry.answer(ZOP_CLOSED);
  }
  IoCode code = ox_zopcancel(connection, cancel_type);
  if (code == ZOPIO_REPLY_ARRIVED) {
    drop_reply(entry.ref);
    code = ox_zopcancel(connection, cancel_type);  // and finds nothing to break off
  }
  return entry.answer(code_of_cancel(code));
}

ZOP_RC ZopCleanupContextU(ZOP_HANDLE connection) {
  static constexpr u32 kNormal[] = {ZOP_CLOSED, 0};
  const ApiEntry entry(connection, u"ZopCleanupContext", kAcceptBroken, kNormal, Use::kCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  ZopCntl& block = *entry.connection;
  ZOP_RC rc = ZOP_CLOSED;
  if (zop_has_ended(block)) {
    zop_refuse(connection, rc);
  } else if (zop_partner_can_reset(block)) {
    rc = ox_zopreset_send(connection, &block, &block.driver);
  } else {
    zop_note_refusal(u"The partner cannot forget what earlier calls have left with it");
  }
  if (rc == ZOP_CLOSED && entry.ref.get() != nullptr) zopClose(connection, kModule, __LINE__);
  return entry.answer(rc);
}

ZOP_RC ZopIsValidHandleU(ZOP_HANDLE connection, ZOP_ERROR_INFO_EX* error) {
  const KeptFailure kept;  // the record tells the reason, and the thread an earlier one
  const ApiEntry entry(connection, u"ZopIsValidHandle", kRefuseBroken | kOnlyLooks,
                       kNormalAfterWaiting);
  if (error != nullptr && entry.refusal == ZOP_OK) {
    *error = {};
  } else if (error != nullptr) {
    zop_fill_error(*error, ZOP_ERROR_PROGRAM,
                   entry.refusal == ZOP_CLOSED ? u"ZOP_CLOSED" : u"ZOP_INVALID_HANDLE");
  }
  return entry.answer(entry.refusal);
}

ZOP_RC ZopCharConversionU(ZOP_HANDLE connection, int32_t mode) {
  const ApiEntry entry(connection, u"ZopCharConversion");
  if (entry.refusal) return entry.answer(entry.refusal);
  ZopCntl& block = *entry.connection;
  block.conversion.off = mode == ZOP_CONVERSION_OFF;
  block.conversion.set_by_program = true;
  ZOP_TRACE(block, u"\n>>> ZopCharConvertion %s\n\n", block.conversion.off ? u"Off" : u"On");
  block.state.message_started = false;
  return entry.answer(ZOP_OK);
}

ZOP_RC ZopSetClientIdExU(ZOP_HANDLE connection, const void* id, uint32_t id_bytes) {
  const ApiEntry entry(connection, u"ZopSetClientIdEx");
  if (entry.refusal) return entry.answer(entry.refusal);
  return entry.answer(store_client_id(*entry.connection, id, id_bytes));
}
