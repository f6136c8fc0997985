// listening.h
// Looks whether something has arrived (ZopListenU), and waits for a reply with a time limit.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// Looks at least once. Answers ZOP_OK; or ZOP_TIMEOUT when the time is over, or as ZopListenU has
// failed, and then the caller closes the connection.
ZOP_RC zop_wait_for_reply(ZOP_HANDLE handle, i64 milliseconds);
