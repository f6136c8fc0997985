// logon_check.h
// A logon leaves with a connection's first call. These calls make it happen during the open.
#pragma once

#include "api/connect_string.h"

// The function that does nothing at an application server. Programs know it as ZOP_PING.
constexpr VEM_UC kLogonPing[] = u"ZOPPING";

// Proves the logon, changes the password where that is wanted or demanded, and learns the partner's
// release. 0, or 1 with the error filled and the connection closed and freed.
i32 zop_openex_logon_check(ZOP_HANDLE handle, const ZopConnectParams* params,
                           ZOP_ERROR_INFO_EX* error);

// For all calls of an open, the change of a password included: as ZopCallReceiveU, but the answer
// must begin to arrive within zop_settings.logon_timeout_s. Else it gives ZOP_CANCELED, with the
// connection closed and the reason as the thread's message.
ZOP_RC zop_logon_ping(ZOP_HANDLE handle, const VEM_UC* function,
                      const ZOP_PARAMETER* importing = nullptr,
                      const ZOP_PARAMETER* exporting = nullptr, VEM_UC** exception = nullptr);

// Asks an earlier system (TYPE=2) who it is, which it does not say by itself. True also when the
// partner is none.
bool zop_ask_earlier_system(ZOP_HANDLE handle);

// The thread's last error; a failure of the system during an open is one of the logon.
void zop_take_logon_error(ZOP_ERROR_INFO_EX* error);
