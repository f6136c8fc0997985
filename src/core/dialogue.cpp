#include "core/dialogue.h"

#include <cstdlib>
#include <iterator>

#include "core/connection_table.h"
#include "core/container_reader.h"
#include "core/last_error.h"
#include "core/thread_block.h"

namespace {

constexpr const VEM_UC* kAllowed = nullptr;
constexpr VEM_UC kOutstanding[] = u"The reply to an earlier call must be received first";
constexpr VEM_UC kReplyIsHere[] = u"The reply to an earlier call is here, and must be received";
constexpr VEM_UC kNoReply[] = u"No call awaits a reply";
constexpr VEM_UC kNoCaller[] = u"No call is being served";
constexpr VEM_UC kNotServing[] =
    u"No call is being served. This side calls while it serves one: let its partner begin";
constexpr VEM_UC kUnjudged[] = u"The call that is being judged must be allowed first";
constexpr VEM_UC kUnheeded[] = u"A call back has arrived, and must be served or refused first";
constexpr VEM_UC kUnanswered[] = u"The call that is being served must be answered first";
constexpr VEM_UC kSilent[] = u"The caller awaits no answer, and would not hear a call";
constexpr VEM_UC kReading[] = u"A message is being received, and must end first";
constexpr VEM_UC kWriting[] = u"A message is half written: send it, or close the connection";

// clang-format off
constexpr const VEM_UC* kReasons[][kUses] = {
    //                 kAny      kCall         kReceiveReply  kTakeCall    kAnswer
    /* kIdle */         {kAllowed, kAllowed,     kNoReply,      kNoReply,    kNoCaller},
    /* kAwaitsReply */  {kAllowed, kOutstanding, kAllowed,      kAllowed,    kNoCaller},
    /* kAwaitsCall */   {kAllowed, kNotServing,  kNoReply,      kAllowed,    kNoCaller},
    /* kJudges */       {kAllowed, kUnjudged,    kUnanswered,   kUnanswered, kAllowed},
    /* kHasNewCall */   {kAllowed, kAllowed,     kUnanswered,   kUnanswered, kAllowed},
    /* kIsCalledBack */ {kAllowed, kUnheeded,    kUnanswered,   kUnanswered, kAllowed},
    /* kHasInnerCall */ {kAllowed, kUnheeded,    kUnanswered,   kUnanswered, kUnheeded},
    /* kServes */       {kAllowed, kAllowed,     kUnanswered,   kUnanswered, kAllowed},
    /* kServesSilent */ {kAllowed, kSilent,      kUnanswered,   kUnanswered, kAllowed},
    /* kReceives */     {kAllowed, kReading,     kReading,      kReading,    kReading},
    /* kComposes */     {kAllowed, kWriting,     kWriting,      kWriting,    kWriting},
    /* kEnded */        {},
};
// clang-format on
static_assert(std::size(kReasons) == kDialogues);

const VEM_UC* reason_against(Use use, Dialogue now) {
  return kReasons[static_cast<u8>(now)][static_cast<u8>(use)];
}

// Whatever a program begins relies on it, and without it only other threads would notice, now and
// then: so builds with sanitizers check it.
void check_turn([[maybe_unused]] const ZopCntl& connection) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  if (!connection.turn.is_mine()) std::abort();
#endif
}

bool is_unheeded(const ZopCntl& connection) {
  return connection.incoming.put_back && connection.calls.owed > connection.calls.served;
}

// ---- What only the partner's message can tell ---------------------------------------------------

bool is_call_or_reply(u16 id) {
  return id == kIdCall || id == kIdReply || id == kIdEnd ||
         (id >= kIdException && id <= kIdMessageNumber);
}

// What the table says may change with what comes next.
IoCode look_ahead(ZopCntl& connection, Dialogue now, Use use, const VEM_UC** reason) {
  u16 next;
  if (now != Dialogue::kAwaitsReply || use != Use::kTakeCall) return ZOPIO_OK;
  if (const IoCode failure = zop_find_ahead(connection, is_call_or_reply, &next)) return failure;
  if (next != kIdCall && next != 0) *reason = kReplyIsHere;
  return ZOPIO_OK;
}

}  // namespace

bool zop_serves(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  return connection.role == kRoleServer ? calls.owed > calls.awaited
                                        : calls.owed != 0 && calls.owed == calls.awaited;
}

Dialogue zop_dialogue(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  if (zop_has_ended(connection)) return Dialogue::kEnded;
  if (calls.receiving) return Dialogue::kReceives;
  if (calls.composing) return Dialogue::kComposes;
  if (zop_serves(connection)) {
    if (connection.incoming.silent) return Dialogue::kServesSilent;
    if (calls.judging) return Dialogue::kJudges;
    if (!connection.incoming.unread) return Dialogue::kServes;
    if (!is_unheeded(connection)) return Dialogue::kHasNewCall;
    // Whoever knows nothing of this call means the outer one, if there is one, with an answer.
    return calls.owed > 1 ? Dialogue::kHasInnerCall : Dialogue::kIsCalledBack;
  }
  if (calls.awaited != 0) return Dialogue::kAwaitsReply;
  return connection.role == kRoleServer ? Dialogue::kAwaitsCall : Dialogue::kIdle;
}

ZOP_RC zop_allow(ZopCntl& connection, Use use) {
  check_turn(connection);
  const Dialogue now = zop_dialogue(connection);
  const VEM_UC* reason = reason_against(use, now);
  if (const IoCode failure = look_ahead(connection, now, use, &reason)) {
    const bool has_gone = failure == ZOPIO_ERROR_DEALLOCATED || failure == ZOPIO_ERROR_CANCELLED;
    return has_gone ? ZOP_CLOSED : ZOP_FAILURE;
  }
  if (reason == kUnanswered && use == Use::kTakeCall &&
      (connection.incoming.put_back || zop_owes_answer(connection))) {
    return ZOP_OK;
  }
  if (reason == kAllowed) [[likely]]
    return ZOP_OK;
  zop_note_refusal(u"%s", reason);
  return ZOP_FAILURE;
}

bool zop_must_answer(const ZopCntl& connection) {
  return reason_against(Use::kTakeCall, zop_dialogue(connection)) == kUnanswered;
}

bool zop_awaits_input(const ZopCntl& connection) {
  if (zop_has_ended(connection)) {  // which a server hears, and a client in a call
    return connection.role == kRoleServer || connection.calls.awaited != 0;
  }
  return reason_against(Use::kTakeCall, zop_dialogue(connection)) == kAllowed;
}

bool zop_owes_answer(const ZopCntl& connection) {
  return connection.role == kRoleServer && connection.calls.functions == 0 &&
         !connection.state.closed && !zop_has_name(connection) && zop_serves(connection);
}

void zop_note_call(ZopCntl& connection) {
  OpenCalls& calls = connection.calls;
  if (calls.owed == 0) {  // others were left by longjmp
    calls.functions = 0;
    calls.served = 0;
    if (connection.type != kTypePlayback) connection.unit = {};
  }
  ++calls.owed;
  calls.thread = ThrGetCurrentId();
  IncomingCall& call = connection.incoming;
  call.left = call.next_begun = false;
  call.unread = true;
  call.silent = connection.type == kTypePlayback;
}

void zop_note_values_read(ZopCntl& connection) { connection.incoming.unread = false; }

void zop_note_reply(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->calls.awaited != 0) --connection->calls.awaited;
}

void zop_note_answer(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->calls.owed == 0) return;
  zop_note_values_read(*connection);
  --connection->calls.owed;
  connection->calls.answer_leaves = true;
}

void zop_await_confirmation(ZOP_HANDLE handle, bool awaited) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->role != kRoleClient) {
    connection->calls.awaits_confirmation = awaited;
  }
}
