// listening.h
// Looks whether something has arrived (ZopListenU), and waits for a reply with a time limit.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// Answers as ZopListenU, but ZOP_TIMEOUT in place of ZOP_RETRY. It looks at least once, and closes
// nothing.
ZOP_RC zop_wait_for_reply(ZOP_HANDLE handle, i64 milliseconds);
