// logged_step.h
// A step of a transaction between its two lines in the transaction log.
#pragma once

#include "core/call_statistics.h"
#include "core/transaction_log.h"

// Answers what the step answers.
template <class Step>
i32 zop_logged_step(ZopTlogKind kind, const VEM_UC* tid, Step step) {
  if (!zop_tlog_log_open()) return step();
  zop_tlog_log_write(kind, tid, 1, 0, 0);
  const double start = zop_stx_now_ms();
  const i32 result = step();
  zop_tlog_log_write(kind, tid, 0, result, zop_stx_now_ms() - start);
  return result;
}
