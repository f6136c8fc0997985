// transaction_ids.h
// Makes transaction ids (zop/transactions.h), for this program and for its callers, and converts
// them from and to GUIDs. Any thread may call.
#pragma once

#include "zop/transactions.h"

// API_CREATE_TID.
ZOP_RC zop_create_tid_handler(ZOP_HANDLE handle);
