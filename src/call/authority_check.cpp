#include "call/authority_check.h"

#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/dialogue.h"
#include "core/freed_handles.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/thread_block.h"

namespace {

// In a unit the caller is that of the connection which has brought it: only there the handler can
// ask for his ticket.
i32 ask(ZopCntl& connection, const ZOP_AUTHORITY& call, VEM_UC* message) {
  ZopCntl* const carrier = zop_carrier_of(connection.handle);
  if (carrier == nullptr) return 1;
  const ZOP_ON_LOGON handler = connection.logon_handler;
  const ZOP_HANDLE handle = carrier->handle;
  const HeldTurn turn(handle);
  const AmidMessage judging(carrier, &OpenCalls::judging);
  const OthersTurn others(carrier), others_in_unit(&connection);
  return handler(handle, &call, message);
}

}  // namespace

i32 zop_external_auth_check(ZOP_HANDLE handle, const ZOP_AUTHORITY& call) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->logon_handler == nullptr) return 0;
  const ConnectionRef ref = ConnectionRef::of(*connection);
  const u32 judged_call = connection->calls_read;

  VEM_UC message[256 + 1] = {};  // the handler may fill all of its 256
  const ServedCall judged(*connection);
  const bool may_call = ask(*connection, call, message) == 0;
  // Meanwhile the connection may have been closed. Or another thread has answered, and has let the
  // next caller in, whom this does not concern.
  if (zop_check_still_open(ref) != ZOPIO_OK || connection->calls_read != judged_call) return 1;
  if (!may_call) {
    const VEM_UC* const reason = message[0] != 0 ? message : u"External autority check failed";
    zop_clear_last_failure();
    zop_set_partners_message(reason);  // in which the handler may quote the caller
    zopAbort_ex(handle, reason, u"oxzopext", __LINE__);
  }
  return may_call ? 0 : 1;
}
