// open_connection.h
// Where all opens of a client meet: the options become the records of a driver, the transport is
// opened, and the sign-on is written.
#pragma once

#include "api/connect_string.h"
#include "zop/open_options.h"

// The connection, or 0 with the reason as the thread's last error and nothing left open. All but
// the options may be null. *logged becomes true when the attempt stands in the trace. The record of
// a connect string loses its credentials, and its logon check when that has been done here.
ZOP_HANDLE zop_open_options(const ZOP_OPTIONS* options, const ZopTrustedLogon* trusted,
                            ZopConnectParams* params, VEMIsHandle* log, bool* logged);
