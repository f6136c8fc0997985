// transaction_control.h
// The functions by which a server's program remembers transaction ids (zop/transactions.h). Each
// step calls those of both forms, the plain one first, and stands in the transaction log.
#pragma once

#include "platform/types.h"
#include "zop/transactions.h"

enum TidVerdict : i32 {
  kTidNew = ZOP_TID_NEW,  // both say so, or none is installed
  kTidExecuted = ZOP_TID_EXECUTED,
  kTidFailed = ZOP_TID_FAILED,  // either says so
};
TidVerdict zop_check_unit(const VEM_UC* tid, ZOP_HANDLE handle);

bool zop_has_commit();
bool zop_commit_unit(const VEM_UC* tid, ZOP_HANDLE handle);  // false: it has failed
void zop_roll_back_unit(const VEM_UC* tid, ZOP_HANDLE handle, bool still_open);

// AZOP_DEST_CONFIRM and API_CLEAR_TID.
ZOP_RC zop_dest_confirm_handler(ZOP_HANDLE handle);
