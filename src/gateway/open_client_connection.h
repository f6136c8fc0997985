// open_client_connection.h
// From what a client asks for to a conversation that has reached its partner.
#pragma once

#include "core/control_block.h"
#include "core/result_codes.h"
#include "platform/lock.h"

// 0 leaves the partner's first bytes (logon_record.h) in the connection's buffer. After 1 there is
// no conversation, and the thread's message names the parameters and the reason.
i32 zop_cpix_open(ZopCntl* connection, ZopOpenInfo* info, ZopDriverBlock* block,
                  ZopOpenOptions* options);

// Of the last hop of a route, "/H/router/H/host/S/service". Empty when it names none.
TextView zop_cpix_route_host(TextView route);
TextView zop_cpix_route_service(TextView route);

// ---- Logon groups ----------------------------------------------------------------------------
// Held while a server is chosen. It is plain data, and needs neither of the two calls.
inline constinit platform::Lock zop_cpix_lock = {};
inline void zop_cpix_lock_init() {}
inline void zop_cpix_lock_exit() {}

// ZOPIO_ERROR_BUSY when the layer's last failure is a shortage, here or at the gateway, so that a
// later try may succeed. Else ZOPIO_ERROR_SYSERROR.
IoCode ox_zopLbCpicErrGroup();
