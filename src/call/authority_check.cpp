#include "call/authority_check.h"

#include "core/connection_ending.h"
#include "core/freed_handles.h"

i32 zop_external_auth_check(ZOP_HANDLE handle, const ZopLogonData* logon, const VEM_UC* function,
                            u32 function_bytes) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->logon_handler == nullptr) return 0;
  const ConnectionRef ref = ConnectionRef::of(*connection);

  ZOP_AUTHORITY call = {};
  set_text(call.function,
           without_trailing_blanks(text_within(function, function_bytes / sizeof(VEM_UC))));
  set_text(call.client, text_of(logon->client));
  set_text(call.language, text_of(logon->language));
  set_text(call.user, without_trailing_blanks(text_of(logon->user)));
  set_text(call.transaction_id, text_of(logon->transaction));

  VEM_UC message[256 + 1] = {};  // the handler may fill all of its 256
  const ServedCall judged(*connection);
  if (connection->logon_handler(handle, &call, message) == 0) return 0;
  if (ref.get() != nullptr) {
    zopAbort_ex(handle, message[0] != 0 ? message : u"External autority check failed", u"oxzopext",
                __LINE__);
  }
  return 1;
}
