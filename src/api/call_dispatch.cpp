#include "api/call_dispatch.h"

#include "api/installed_functions.h"
#include "api/library_calls.h"
#include "call/api_entry.h"
#include "call/call_names.h"
#include "core/connection_ending.h"
#include "core/connection_lifecycle.h"
#include "core/freed_handles.h"

namespace {

// *handler is null when nothing is installed under the name.
ZOP_RC read_and_find(ZOP_HANDLE handle, VEM_UC* name, ZOP_ONCALL* handler) {
  if (const ZOP_RC rc = zop_function_list_init()) return rc;
  if (const ZOP_RC rc = ox_ZopGetName(handle, name, kCallNameUnits)) return rc;
  // A caller may use that name too, but it is no function's.
  *handler = TextView(name) != ZOP_ANY_FUNCTION ? zop_find_handler(name, handle) : nullptr;
  return ZOP_OK;
}

// Returns without the turn, which another thread may have: it may be at work on the answer, for as
// long as the caller takes to read that.
// The function may call its caller back, who may answer with another call. Each takes stack, and
// the partner chooses how many.
ZOP_RC serve(ZOP_ONCALL handler, ZOP_HANDLE handle) {
  ZopCntl& connection = *zop_get_cntl(handle);
  const ServedCall served(connection);
  if (connection.calls.functions > kDeepestCall) {
    zopAbort_ex(handle, u"Calls are nested too deeply", u"zop0", __LINE__);
    return ZOP_FAILURE;
  }
  if (connection.turn.is_mine()) connection.turn.give_back();
  return handler(handle);
}

ZOP_RC run(ZOP_ONCALL handler, ZOP_HANDLE handle, const VEM_UC* name, bool traced) {
  if (traced) zop_trace_printf(u">>>> [%u] Dispatch call to:%.*s\n", handle, ZOP_NAME_UNITS, name);
  return serve(handler, handle);
}

ZOP_RC serve_unknown(ZOP_HANDLE handle, const VEM_UC* name, bool traced) {
  ZopCntl& connection = *zop_get_cntl(handle);
  if (connection.incoming.left) {  // the function for any name would get the same call for ever
    zop_abort_unanswered(connection);
    return ZOP_FAILURE;
  }
  const ZOP_ONCALL handler = zop_find_handler(ZOP_ANY_FUNCTION, handle);
  if (handler == nullptr) {
    zop_refuse_unknown(handle, name);
    return ZOP_FAILURE;
  }
  zop_put_name_back(handle);
  if (traced) {
    zop_trace_printf(u">>>> [%u] Dispatch call to:%.*s via USER_GLOBAL_SERVER\n", handle,
                     ZOP_NAME_UNITS, name);
  }
  const ConnectionRef ref = ConnectionRef::of(connection);
  const ZOP_RC rc = serve(handler, handle);
  // It may have left all to another thread, or have installed what was missing.
  if (ref.get() != nullptr) connection.incoming.left = zop_find_handler(name, handle) == nullptr;
  return rc;
}

// Somebody has closed all while the function ran, and the program may not come back. Who has failed
// has left its answer to nobody.
void end_if_unwanted(ConnectionRef ref, bool has_failed) {
  if (ref.get() == nullptr || !ref.get()->state.unwanted) return;
  const HeldTurn turn(ref.handle, TurnFor::kIfIdle);
  if (!turn.is_taken_here() || ref.get() == nullptr) return;
  if (!has_failed || zop_leave_last_call(ref.handle)) zop_close_unwanted(*ref.get());
}

}  // namespace

ZOP_RC zop_dispatch_function(ZOP_HANDLE handle, VEM_UC name[kCallNameUnits], i32 traced) {
  ZOP_ONCALL handler = nullptr;
  if (const ZOP_RC rc = read_and_find(handle, name, &handler)) return rc;
  if (handler == nullptr) return ZOP_NOT_FOUND;
  const ZOP_RC rc =
      run(handler, handle, name, traced == kAskIfTraced ? zop_is_trace_on(handle) : traced != 0);
  return rc == ZOP_NOT_FOUND ? ZOP_FAILURE : rc;
}

ZOP_RC zop_dispatch_internal(ZOP_HANDLE handle) {
  VEM_UC name[kCallNameUnits];
  return zop_dispatch_name_any(handle, name);
}

ZOP_RC ZopDispatchU(ZOP_HANDLE connection) {
  static constexpr u32 kNormal[] = {ZOP_RETRY, ZOP_SYSTEM_CALLED, ZOP_CLOSED, 0};
  const ApiEntry entry(connection, u"ZopDispatch", kAcceptBroken, kNormal, Use::kTakeCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  VEM_UC name[kCallNameUnits];
  ZOP_ONCALL handler = nullptr;
  if (const ZOP_RC rc = read_and_find(connection, name, &handler)) return entry.answer(rc);
  const ZOP_RC rc = handler != nullptr ? run(handler, connection, name, entry.traced)
                                       : serve_unknown(connection, name, entry.traced);
  end_if_unwanted(entry.ref, rc != ZOP_OK);
  return entry.answer(rc);
}
