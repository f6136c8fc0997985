// call_frame.h
// What every call of the layer does around its work: the lock, the tests, the return line.
//
//   QAP_TRACE(3, "->> %s(qap_hdl=%p, &peer_name=%p)\n", __func__, session, name);
//   const QapCall call(__func__, session, QapCall::kSession);
//   if (call.refusal() != QAP_OK) return call.refusal();
//   const i32 code = work(call.session(), name);
//   return call.finish(code, {QapArgument::text("peer_name", *name).out()});
#pragma once

#include <initializer_list>

#include "security/security_errors.h"
#include "security/security_records.h"
#include "security/security_trace.h"

// The return line, from level 2 on and for every error. An error that nobody has captured is
// captured here, with the first argument.
void QapTraceReturn(QAP_HDL* session, const char* function, i32 code,
                    std::initializer_list<QapArgument> arguments = {}) REQUIRES(qap_lock);

class [[nodiscard]] LOCK_HOLDER QapCall {
 public:
  enum Takes {
    kSession,           // QAPERR_BAD_QAP_HDL for anything else
    kSessionOrDefault,  // null stands for the default session
    kNoSession,         // the call tests by itself what it is given
  };
  enum Needs {
    kActive,       // else QAPERR_NO_SEC, or QAPERR_INIT_FIRST before the start
    kInitialised,  // else QAPERR_INIT_FIRST; an inactive layer has no default session
    kNothing,
  };

  // A session of an earlier start is refused with QAPERR_NO_SEC.
  QapCall(const char* function, QAP_HDL* session, Takes takes, Needs needs = kActive)
      ACQUIRES(qap_lock);
  ~QapCall() RELEASES() = default;

  // Not QAP_OK: the call ends with this code, and whatever it has to trace is written.
  i32 refusal() const { return refusal_; }
  QAP_HDL* session() const { return session_; }

  // Answers the code.
  i32 finish(i32 code, std::initializer_list<QapArgument> arguments = {}) const REQUIRES(qap_lock) {
    if (code != QAP_OK || trace::is_on(2)) [[unlikely]] {
      QapTraceReturn(session_, function_, code, arguments);
    }
    return code;
  }

 private:
  platform::LockGuard guard_{qap_lock};
  const char* const function_;
  QAP_HDL* session_ = nullptr;
  i32 refusal_ = QAP_OK;
};
