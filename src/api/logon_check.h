// logon_check.h
// A logon leaves with a connection's first call. These calls make it happen during the open, and
// wait no longer than zop_settings.logon_timeout_s for each answer.
#pragma once

#include "api/connect_string.h"

// The function that does nothing at an application server. Programs know it as ZOP_PING.
constexpr VEM_UC kLogonPing[] = u"ZOPPING";

// Proves the logon, changes the password where that is wanted or demanded, and learns the partner's
// release. 0, or 1 with the error filled and the connection closed and freed.
i32 zop_openex_logon_check(ZOP_HANDLE handle, const ZopConnectParams* params,
                           ZOP_ERROR_INFO_EX* error);

// As ZopCallReceiveU. When the time runs out: ZOP_CANCELED, and the connection stays open.
ZOP_RC zop_logon_ping(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* importing,
                      const ZOP_PARAMETER* exporting, ZOP_TABLE* tables, VEM_UC** exception,
                      bool* timed_out);

// The thread's last error; a failure of the system during an open is one of the logon.
void zop_take_logon_error(ZOP_ERROR_INFO_EX* error);
