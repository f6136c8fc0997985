// transactional_calls.h
// The caller's side of a transactional unit (zop/transactions.h): has an id made or checked,
// records a call and ships it, and confirms the id.
#pragma once

#include "platform/types.h"
#include "zop/transactions.h"

// Begins the next message with the empty container that tells its purpose, unless ZOP_NO_AZOPMODE
// is set. 0, or 1 when the write has failed.
i32 zop_put_azopmode(ZOP_HANDLE handle, u16 container_id);

// After a confirmation: a system that can do so forgets what the unit has left with it, unless
// ZOP_NO_TZOP_CLEANUP is set. ZOP_OK or the failure of that call; after ZOP_CLOSED it is freed.
ZOP_RC zop_reset_server(ZOP_HANDLE handle);
