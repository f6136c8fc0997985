// authority_check.h
// Asks the program's logon handler (ZOP_ON_LOGON) whether a caller may call a function.
#pragma once

#include "platform/types.h"
#include "zop/callbacks.h"

// 0 when it may, or the connection has no handler. Else 1, and the connection has been aborted with
// the handler's message, unless the call has ended meanwhile.
i32 zop_external_auth_check(ZOP_HANDLE handle, const ZOP_AUTHORITY& call);
