#include "call/call_names.h"

#include <utility>

#include "call/api_entry.h"
#include "call/authority_check.h"
#include "call/call_hooks.h"
#include "call/receive_descriptor.h"
#include "call/sign_on_reader.h"
#include "call/table_deltas.h"
#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_memory.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/receive_loop.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "text/formatted_text.h"

namespace {

// ---- Reading a head -----------------------------------------------------------------------------

// After a failure the connection may have been freed.
GetCode read_head(ZopCntl& connection) {
  IncomingCall& call = connection.incoming;
  VEM_UC name[kCallNameUnits];
  ZopRecvDesc head;
  head.function_name = name;
  call.told = 0;
  const GetCode code = ox_zopget(connection.handle, kPhaseCallHead, &head);
  if (code != ZOPGET_OK) return code;
  const TextView text = text_within(name, std::min<std::size_t>(head.name_length, std::size(name)));
  call.name_length = static_cast<u32>(text.copy(call.name, text.size()));
  zop_forget_untold(connection);
  delta_note_call(connection.handle);
  zop_note_call(connection);
  call.allowed_length = IncomingCall::kNotAllowed;
  ++connection.calls_read;
  return ZOPGET_OK;
}

// With who has signed on. On a client that is the program itself, and nobody who calls it back has.
ZOP_AUTHORITY call_to_judge(const ZopCntl& connection, TextView function) {
  ZOP_AUTHORITY call = {};
  set_text(call.function, function);
  if (connection.role == kRoleClient) return call;
  const LogonData& caller = connection.logon;
  set_text(call.client, text_of(caller.client));
  set_text(call.language, text_of(caller.language));
  set_text(call.user, without_trailing_blanks(text_of(caller.user)));
  set_text(call.transaction_id, text_of(caller.transaction));
  return call;
}

bool is_allowed(ZopCntl& connection, TextView name) {
  if (connection.logon_handler == nullptr) return true;
  if (connection.incoming.allowed_length == name.size()) return true;
  const ConnectionRef ref = ConnectionRef::of(connection);
  ZOP_AUTHORITY call = call_to_judge(connection, name);
  const auto is_let_in = [&] { return zop_external_auth_check(ref.handle, call) == 0; };
  if (!is_let_in()) return false;
  // A unit may say that it comes from somebody else, who must then be let in too.
  if (const TextView user = zop_unit_user(connection);
      !user.empty() && user != text_of(call.user)) {
    set_text(call.user, user);
    if (!is_let_in()) return false;
  }
  connection.incoming.allowed_length = static_cast<u32>(name.size());
  return true;
}

ZOP_RC code_of_failure(GetCode code) {
  const ZopThreadGlobals* const thread = zop_get_globals();
  const IoCode io_error = thread != nullptr ? thread->last.io_error : ZOPIO_OK;
  const bool has_gone = io_error == ZOPIO_ERROR_CANCELLED || io_error == ZOPIO_ERROR_DEALLOCATED;
  return code == ZOPGET_READ_ERROR && has_gone ? ZOP_CLOSED : ZOP_FAILURE;
}

void abort_call(ZOP_HANDLE handle, TextView name, const VEM_UC* reason) {
  VEM_UC text[kCallNameUnits + 64];
  snprintfTruncU16(text, std::size(text), u"Function %s %s", zop_shown_line(name).data(), reason);
  zop_clear_last_failure();
  zop_set_message(u"%s", text);
  zopAbort_ex(handle, text, u"zop0", __LINE__);
}

// ---- The exported functions ---------------------------------------------------------------------

enum class Serving { kUntilTheProgramsCall, kOneCall };

ZOP_RC wait_for_call(const ZopCntl& connection, Serving serving) {
  if (connection.incoming.put_back) return ZOP_OK;
  const ConnectionRef ref = ConnectionRef::of(connection);
  for (;;) {
    const ZOP_RC rc = zop_offer_call(ref.handle);
    if (rc != ZOP_OK) return rc == ZOP_NOT_FOUND ? ZOP_OK : rc;
    if (serving == Serving::kOneCall) return ZOP_SYSTEM_CALLED;
    ZopCntl* still = zop_resume_turn(ref);
    if (still != nullptr && still->state.unwanted) still = zop_close_unwanted(*still);
    if (still == nullptr) return ZOP_CLOSED;
    if (const ZOP_RC refusal = zop_allow(*still, Use::kTakeCall)) return refusal;
  }
}

ZOP_RC get_name(const VEM_UC* api_name, ZOP_HANDLE handle, VEM_UC* name, u32 units, Serving serving,
                EntryFlags flags = kAcceptBroken) {
  const ApiEntry entry(handle, api_name, flags, kNormalAfterWaiting, Use::kTakeCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (name == nullptr || units == 0) return entry.answer(ZOP_INVALID_PARAMETER);
  ZOP_RC rc = wait_for_call(*entry.connection, serving);
  if (rc == ZOP_OK) rc = zop_get_long_name(handle, name, units);
  if (rc == ZOP_OK && entry.traced) zop_trc_get_name(handle, name);
  return entry.answer(rc);
}

ZOP_RC offer_one_call(ZOP_HANDLE handle) {
  VEM_UC name[kCallNameUnits];
  if (const ZOP_RC rc = ox_ZopGetName(handle, name, kCallNameUnits)) return rc;
  zop_put_name_back(handle);
  if (zop_call_hooks.dispatch_internal == nullptr) return ZOP_NOT_FOUND;
  const ZOP_RC rc = zop_call_hooks.dispatch_internal(handle);
  if (rc == ZOP_NOT_FOUND) zop_put_name_back(handle);
  return rc;
}

}  // namespace

GetCode zop_get_name_body(ZOP_HANDLE handle, VEM_UC* name, u32 units) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    zop_report_bad_handle(handle);
    return ZOPGET_NO_HANDLE;
  }
  const ConnectionRef ref = ConnectionRef::of(*connection);
  IncomingCall& call = connection->incoming;
  if (!std::exchange(call.put_back, false)) {
    if (!zop_leave_last_call(handle)) return ZOPGET_FAILED;
    if (const GetCode failure = read_head(*connection)) {
      zop_close_after_failure(ref);
      return failure;
    }
  }
  const TextView text = without_trailing_blanks({call.name, call.name_length});
  if (!is_allowed(*connection, text)) return ZOPGET_FAILED;
  if (text.size() >= units) {  // cut, it may be the name of another function
    zop_refuse_unknown(handle, text);
    return ZOPGET_FAILED;
  }
  name[text.copy(name, text.size())] = 0;
  return ZOPGET_OK;
}

void zop_refuse_unknown(ZOP_HANDLE handle, TextView name) {
  abort_call(handle, name, u"is not available");
}

void zop_abort_unanswered(const ZopCntl& connection) {
  const IncomingCall& call = connection.incoming;
  abort_call(connection.handle, {call.name, call.name_length}, u"has returned without an answer");
}

bool zop_leave_last_call(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || !zop_owes_answer(*connection)) return true;
  zop_abort_unanswered(*connection);
  return false;
}

ZOP_RC ox_ZopGetName(ZOP_HANDLE handle, VEM_UC* name, u32 units) {
  const GetCode code = zop_get_name_body(handle, name, units);
  if (code == ZOPGET_OK) return ZOP_OK;
  if (code < ZOPGET_CONVERSION || code > ZOPGET_INVALID_PROTOCOL) return code_of_failure(code);
  ZOP_TRACE(handle, u"   ERROR: %s [%u]\n", u"ox_ZopGetName", handle);
  if (code == ZOPGET_INVALID_PROTOCOL) {
    ZOP_TRACE(handle, u"   Invalid protocol version detected\n");
    return ZOP_INVALID_PROTOCOL;
  }
  ZOP_TRACE(handle, u"   Conversion error occured. ZOPGET_ERRORCODE: %d\n", code);
  return ZOP_CONVERSION;
}

ZOP_RC zop_get_long_name(ZOP_HANDLE handle, VEM_UC* name, u32 units) {
  const GetCode code = zop_get_name_body(handle, name, units);
  return code == ZOPGET_OK ? ZOP_OK : code_of_failure(code);
}

ZOP_RC zop_offer_call(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    zop_report_bad_handle(handle);
    return ZOP_FAILURE;
  }
  const ConnectionRef ref = ConnectionRef::of(*connection);
  const bool has_turn = connection->turn.is_mine();
  const OpenCalls calls = connection->calls;
  const IncomingCall outer = connection->incoming;
  do {
    const ZOP_RC rc = offer_one_call(handle);
    if (rc != ZOP_OK || calls.awaited == 0) return rc;
    if (has_turn) zop_resume_turn(ref);
    if (ref.get() == nullptr || zop_has_ended(*connection)) return rc;
  } while (connection->incoming.next_begun);

  if (connection->calls.owed > calls.owed) {  // both sides would wait for each other
    zop_abort_unanswered(*connection);
    return ZOP_FAILURE;
  }
  if (calls.owed != 0) connection->incoming = outer;  // which is served again
  return ZOP_OK;
}

ZOP_RC ZopGetNameU(ZOP_HANDLE connection, VEM_UC name[ZOP_NAME_UNITS]) {
  return get_name(u"ZopGetName", connection, name, ZOP_NAME_UNITS, Serving::kUntilTheProgramsCall);
}

ZOP_RC ZopGetNameExU(ZOP_HANDLE connection, VEM_UC name[ZOP_NAME_UNITS]) {
  return get_name(u"ZopGetNameEx", connection, name, ZOP_NAME_UNITS, Serving::kOneCall);
}

ZOP_RC ZopGetLongNameU(ZOP_HANDLE connection, VEM_UC* name, uint32_t name_units) {
  return get_name(u"ZopGetLongName", connection, name, name_units, Serving::kUntilTheProgramsCall,
                  kTraceNameOnly);
}

ZOP_RC ZopGetLongNameExU(ZOP_HANDLE connection, VEM_UC* name, uint32_t name_units) {
  return get_name(u"ZopGetLongNameEx", connection, name, name_units, Serving::kOneCall,
                  kTraceNameOnly);
}
