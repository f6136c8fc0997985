// last_error.h
// What a program learns after a failure: the thread's last error and message, and what the driver
// adds. A connection that has failed stays in use until then, so that its driver can be asked.
#pragma once

#include "platform/types.h"
#include "zop/errors.h"

enum LastErrorMode : u32 {
  // Callers rely on: even this frees a connection that is closed or broken without an error, and in
  // the newer record one that has failed with ZOPIO_ERROR_NO_DATA or ZOPIO_ERROR_LOAD_BALANCING.
  kReadLastError = 0,
  // Forgets the error and frees its connection.
  kClearLastError = 1,
};

// Both fill the whole record. 0, or 1 when there is nothing to report.
i32 zop_get_error_info_ex(ZOP_ERROR_INFO_EX* info, LastErrorMode mode);
i32 zop_get_error_info(ZOP_ERROR_INFO* info, LastErrorMode mode);

// Before a call or receive, or an older failure would be told in place of its own. The thread's
// current connection stays that.
void zop_clear_last_error();
// The same for an exception that a partner has raised, too.
void zop_clear_last_failure();

// The key of the older record, or a text that says why there is none. It lies in the thread's
// error_key.
const VEM_UC* zop_last_error_key();

// The name of a group of errors, which is also their key.
const VEM_UC* zop_error_group_key(u32 group);
