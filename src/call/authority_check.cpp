#include "call/authority_check.h"

#include "core/connection_ending.h"
#include "core/dialogue.h"
#include "core/freed_handles.h"

i32 zop_external_auth_check(ZOP_HANDLE handle, const ZOP_AUTHORITY& call) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->logon_handler == nullptr) return 0;
  const ConnectionRef ref = ConnectionRef::of(*connection);

  VEM_UC message[256 + 1] = {};  // the handler may fill all of its 256
  const ServedCall judged(*connection);
  const AmidMessage judging(connection, &OpenCalls::judging);
  const ZOP_ON_LOGON handler = connection->logon_handler;
  const i32 refusal = [&] {
    const OthersTurn others(connection);
    return handler(handle, &call, message);
  }();
  if (refusal == 0) return 0;
  if (ref.get() != nullptr) {
    zopAbort_ex(handle, message[0] != 0 ? message : u"External autority check failed", u"oxzopext",
                __LINE__);
  }
  return 1;
}
