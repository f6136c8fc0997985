// transaction_log.h
// While TZOP_LOG is a number other than 0, the steps of transactional calls are written into a file
// a day, tzopYYYYMMDD.log in $ZOP_TRACE_DIR. The last $TZOP_LOG_DAYS (7) files are kept. Any thread
// may call; a line that cannot be written is lost.
#pragma once

#include "platform/types.h"

enum ZopTlogKind : u32 {
  kTlogRecord = 0,  // a client records a call,
  kTlogShip = 1,    // and sends the recording
  kTlogConfirmServed = 2,
  kTlogConfirm = 3,
  kTlogCheck = 4,  // a server checks the id, replays the calls, and commits or rolls back
  kTlogPlayback = 5,
  kTlogCommit = 6,
  kTlogRollback = 7,
  kTlogRaise = 8,
  kTlogAbort = 9,
  kTlogError = 10,  // with a source file for the id and its line for the time
};

// Whether the log is wanted and could be opened.
bool zop_tlog_log_open();
// The start of a step, or with start_mark 0 its end, result and milliseconds. tid may be null.
void zop_tlog_log_write(ZopTlogKind kind, const VEM_UC* tid, u8 start_mark, i32 code, double time);
void zop_tlog_close();

// For the library's start and its unloading. The lock is plain data that needs no set-up.
inline void zop_tlog_lock_init() {}
void zop_tlog_log_exit();

// Opening and closing do this by themselves: find the files of the last days; delete the oldest of
// them if it is one too many.
void zop_tlog_scan_days();
void zop_tlog_drop_oldest();
