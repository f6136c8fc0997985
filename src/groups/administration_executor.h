// administration_executor.h
// No program's call leads here yet, except to AdExecBlkConv and AdExecBlk.
// Turns a block of requests into a block of answers, with a function for each opcode: for a process
// that is a message server itself. The library enters none. One thread at a time.
#pragma once

#include "groups/administration_blocks.h"

// Fills one answer, whose body comes blank, and returns its error number. The state is AD_FIRST at
// the first call for a request; the function leaves AD_MORE to be called again, or AD_LAST.
using AdRecordFunction = i32 (*)(const VEM_UC* request, VEM_UC* answer, u8* state);

i32 AdDefOpcode(i32 opcode, AdRecordFunction function);  // 0 to 99; the first also enters the echo
i32 AdExecEcho(const VEM_UC* request, VEM_UC* answer, u8* state);
void AdClearFuncTable();

// A request without a function is answered with error number 1; one that was executed already, or
// whose opcode is above 99, is not answered. The answer is good until the next call. With ebcdic
// the texts of both headers are in that code, and the request's are converted in place.
i32 AdExecBlkConv(u8* block, i32 length, u8** answer, i32* answer_length, bool ebcdic);
inline i32 AdExecBlk(u8* block, i32 length, u8** answer, i32* answer_length) {
  return AdExecBlkConv(block, length, answer, answer_length, false);
}

// ---- Statistics ------------------------------------------------------------------------------
struct AdCounters {
  u32 executions;  // 0 to 999999
  u32 millions;
};
enum AdCounterAction : i32 { AD_RESET_COUNTERS = 1, AD_GET_COUNTERS = 2 };
i32 AdAccessOpcode(i32 opcode, i32 action, AdCounters* counters);

void AdActivateStat();  // executions are counted from now on
void AdDeactivateStat();

enum AdMoment : i32 { AD_BEFORE_EXECUTION = 0, AD_AFTER_EXECUTION = 1 };
i32 AdRegisterExtStat(void (*function)(i32 opcode), i32 which);
