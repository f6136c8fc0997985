#include "api/transaction_control.h"

#include "api/library_calls.h"
#include "api/logged_step.h"
#include "api/unit_records.h"
#include "core/dialogue.h"
#include "core/thread_block.h"

namespace {

template <class Plain, class WithHandle>
struct Callbacks {
  bool installed() const { return plain != nullptr || with_handle != nullptr; }

  SharedValue<Plain> plain;
  SharedValue<WithHandle> with_handle;
};

constinit Callbacks<ZOP_ON_CHECK_TID, ZOP_ON_CHECK_TID2> on_check;
constinit Callbacks<ZOP_ON_TID, ZOP_ON_COMMIT2> on_commit;
constinit Callbacks<ZOP_ON_TID, ZOP_ON_ROLLBACK2> on_rollback;
constinit Callbacks<ZOP_ON_TID, ZOP_ON_CONFIRM2> on_confirm;

// One that is not installed answers 0.
template <class Result, class... Parameters, class... Arguments>
Result call(const SharedValue<Result (*)(Parameters...)>& callback, Arguments... arguments) {
  const auto function = callback.get();
  return function != nullptr ? function(arguments...) : Result();
}

void confirm_unit(ZopThreadGlobals& thread, const VEM_UC* tid, ZOP_HANDLE handle) {
  const OthersTurn others(zop_get_cntl(handle));
  const auto last_served = std::to_array(thread.tid);
  set_text(thread.tid, tid);
  zop_logged_step(kTlogConfirmServed, tid, [&] {
    call(on_confirm.plain, tid);
    call(on_confirm.with_handle, tid, handle);
    if (const ZOP_ON_TID noted = thread.tid_callback) noted(tid);
    return 0;
  });
  thread.tid_callback = nullptr;
  const TextView last(last_served.data());
  set_text(thread.tid, last == tid ? u"" : last);
}

}  // namespace

int32_t ZopInstallTransactionControlU(ZOP_ON_CHECK_TID check, ZOP_ON_TID commit,
                                      ZOP_ON_TID rollback, ZOP_ON_TID confirm) {
  on_check.plain = check;
  on_commit.plain = commit;
  on_rollback.plain = rollback;
  on_confirm.plain = confirm;
  return zop_tlog_log_open();
}

int32_t ZopInstallTransactionControl2U(ZOP_ON_CHECK_TID2 check, ZOP_ON_COMMIT2 commit,
                                       ZOP_ON_ROLLBACK2 rollback, ZOP_ON_CONFIRM2 confirm) {
  on_check.with_handle = check;
  on_commit.with_handle = commit;
  on_rollback.with_handle = rollback;
  on_confirm.with_handle = confirm;
  return zop_tlog_log_open();
}

TidVerdict zop_check_unit(const VEM_UC* tid, ZOP_HANDLE handle) {
  if (!on_check.installed()) return kTidNew;
  const OthersTurn others(zop_get_cntl(handle));
  return TidVerdict(zop_logged_step(kTlogCheck, tid, [&] {
    const i32 first = call(on_check.plain, tid);
    const i32 second = call(on_check.with_handle, tid, handle);
    if (first < 0 || second < 0) return kTidFailed;
    return first == 0 && second == 0 ? kTidNew : kTidExecuted;
  }));
}

bool zop_has_commit() { return on_commit.installed(); }

bool zop_commit_unit(const VEM_UC* tid, ZOP_HANDLE handle) {
  const OthersTurn others(zop_get_cntl(handle));
  const auto commit = [&] {
    call(on_commit.plain, tid);
    return call(on_commit.with_handle, tid, handle);
  };
  return zop_logged_step(kTlogCommit, tid, commit) == 0;
}

void zop_roll_back_unit(const VEM_UC* tid, ZOP_HANDLE handle, bool still_open) {
  if (!on_rollback.installed()) return;
  const OthersTurn others(zop_get_cntl(handle));
  zop_logged_step(kTlogRollback, tid, [&] {
    call(on_rollback.plain, tid);
    call(on_rollback.with_handle, tid, handle, still_open);
    return 0;
  });
}

ZOP_RC zop_dest_confirm_handler(ZOP_HANDLE handle) {
  const HeldTurn turn(handle);
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  VEM_UC call_id[65] = {};
  TidText sent_tid = {};
  const ZOP_PARAMETER parameters[] = {
      text_place(u"CALLID", call_id), text_place(u"TID", sent_tid), {}};
  const ConnectionRef connection = zop_connection_ref(handle);
  if (const ZOP_RC rc = ZopGetDataU(handle, parameters, nullptr)) return rc;
  TidText tid;
  set_text(tid, is_unset(call_id) ? text_of(sent_tid) : text_of(call_id));
  confirm_unit(*thread, tid, handle);
  if (connection.get() == nullptr) return ZOP_INVALID_HANDLE;  // a callback has closed it
  zop_await_confirmation(handle, false);
  return ZopSendDataU(handle, parameters, nullptr);
}

ZOP_RC ZopGetTransIDU(ZOP_ON_TID noted, VEM_UC tid[ZOP_TID_UNITS]) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOP_MEMORY_INSUFFICIENT;
  thread->tid_callback = noted;
  const TextView current = text_of(thread->tid);
  if (current.empty()) return ZOP_NO_TID;
  if (tid == nullptr) return ZOP_INVALID_PARAMETER;
  tid[current.copy(tid, ZOP_TID_LENGTH)] = 0;
  return ZOP_OK;
}
