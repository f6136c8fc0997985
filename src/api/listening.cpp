#include "api/listening.h"

#include <algorithm>

#include "call/api_entry.h"
#include "call/call_names.h"
#include "core/connection_buffer.h"
#include "core/connection_lifecycle.h"
#include "core/thread_block.h"
#include "core/transport_wait.h"
#include "gateway/driver_services.h"
#include "platform/clocks.h"
#include "zop/client.h"
#include "zop/server.h"

namespace {

constexpr i64 kNanosecondsPerMs = 1'000'000;
constexpr i64 kShortestPauseNs = 20'000;
constexpr i64 kLongestPauseNs = 10 * kNanosecondsPerMs;

// Programs ask in a loop, so "not yet" leaves no line in any file.
template <class Listen>
ZOP_RC look_for_input(ZOP_HANDLE handle, const VEM_UC* api_name, TurnFor purpose, Listen listen) {
  const CurrentConnection current(handle, purpose);
  if (!zop_is_initialized()) return ZOP_NOT_INITIALIZED;
  if (current.is_refused()) return ZOP_RETRY;
  const auto answer = [&](ZOP_RC rc) {
    return zop_trace_return(handle, api_name, rc, kNormalAfterWaiting, kAskIfTraced);
  };
  ZopCntl* const connection = zop_get_usable_cntl(handle);
  if (connection == nullptr) {
    return answer(zop_refuse(handle, zop_get_cntl(handle) ? ZOP_NOT_OWNER : ZOP_INVALID_HANDLE));
  }
  if (connection->state.unwanted && current.is_outermost()) zop_close_unwanted(*connection);
  const IoCode code = listen();
  if (code == ZOPIO_NOTHING_ARRIVED) return ZOP_RETRY;
  if (code == ZOPIO_OK) return answer(ZOP_OK);
  return answer(code == ZOPIO_ERROR_DEALLOCATED ? ZOP_CLOSED : ZOP_FAILURE);
}

// False: another thread has ended the connection meanwhile, and with it this call.
bool pause_unless_closed(ZOP_HANDLE handle, i64 nanoseconds) {
  ZopCntl& connection = *zop_get_cntl(handle);
  {
    const TransportWait pausing(TransportWait::kReads);
    platform::sleep_us((nanoseconds + 999) / 1000);
  }
  if (!connection.turn.let_end() && zop_get_cntl(handle) != nullptr) return true;
  zop_refuse(handle, ZOP_CLOSED);
  return false;
}

// A client's transport can only be polled. Each pause is an eighth of the time waited so far: a
// quick reply is seen quickly, and a slow one costs few system calls.
ZOP_RC look_until(ZOP_HANDLE handle, i64 end) {
  const i64 start = platform::monotonic_ns();
  for (;;) {
    const ZOP_RC rc = ZopListenU(handle);
    if (rc == ZOP_OK) return rc;
    const i64 now = platform::monotonic_ns();
    if (now >= end) return ZOP_TIMEOUT;  // also where a handshake has failed for want of time
    if (rc != ZOP_RETRY) return rc;
    const i64 pause = std::clamp((now - start) / 8, kShortestPauseNs, kLongestPauseNs);
    if (!pause_unless_closed(handle, std::min(pause, end - now))) return ZOP_CLOSED;
  }
}

}  // namespace

ZOP_RC zop_wait_for_reply(ZOP_HANDLE handle, i64 milliseconds) {
  const i64 end = platform::monotonic_ns() + milliseconds * kNanosecondsPerMs;
  zop_cpix_limit_handshake(handle, static_cast<i32>(std::min<i64>(milliseconds, INT32_MAX)));
  const ZOP_RC rc = look_until(handle, end);
  if (rc == ZOP_OK) zop_cpix_limit_handshake(handle, -1);  // else nothing more is said on it
  return rc;
}

ZOP_RC ZopListenU(ZOP_HANDLE connection) {
  return look_for_input(connection, u"ZopListen", TurnFor::kIfIdle,
                        [&] { return ox_zoplisten(connection); });
}

ZOP_RC ZopWaitForRequestU(ZOP_HANDLE connection, int32_t wait_seconds) {
  return look_for_input(connection, u"ZopWaitForRequest", TurnFor::kInput, [&] {
    return zop_leave_last_call(connection) ? ox_zopwaitreq(connection, wait_seconds)
                                           : ZOPIO_ERROR_INTERNAL;
  });
}

ZOP_RC ZopCallReceiveTimedU(ZOP_HANDLE connection, const VEM_UC* function,
                            const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                            ZOP_TABLE* tables, VEM_UC** exception, uint32_t milliseconds) {
  const ApiEntry entry(connection, u"ZopCallReceiveTimed", kRefuseBroken, kNormalAfterReceive);
  if (entry.refusal) return entry.answer(entry.refusal);
  // Later a wrong array would leave the reply unread.
  if (const ZOP_RC rc = zop_check_param_array(exporting, connection, function)) {
    return entry.answer(rc);
  }
  if (const ZOP_RC rc = ZopCallU(connection, function, importing, tables)) return entry.answer(rc);

  const ZOP_RC rc = zop_wait_for_reply(connection, milliseconds);
  if (rc == ZOP_OK) return entry.answer(ZopReceiveU(connection, exporting, tables, exception));
  zop_close_after_failure(entry.ref);
  if (rc == ZOP_TIMEOUT) {
    zop_set_message(u"Timeout occured");
    if (entry.traced) zop_trace_printf(u" Timeout occured. COnnection closed.");
  }
  return entry.answer(rc);
}
