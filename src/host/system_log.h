// system_log.h
// No program's call leads here yet, except to RslgTimeStamp.
// The system log and the statistics of a full server, which keep nothing here.
#pragma once

#include "platform/types.h"

// ---- System log ------------------------------------------------------------------------------
inline void RslgWriteEntry(i32 /*kind*/, const VEM_UC* /*message_id*/, const void* /*record*/) {}
inline void RslgWriteData(const void* /*data*/, u32 /*length*/) {}

// The local time as 16 digits without a terminator: year, month, day, hour, minute, second.
// Callers rely on: the last two are always "00".
void RslgTimeStamp(VEM_UC* stamp);

// The name of a source file in a text like u"@(#) $Id: //src/rslg0.c#1": 8 units padded with
// blanks in a text of the calling thread.
// Callers rely on: a longer name is not cut; the answer is then the rest of the given text.
const VEM_UC* RslgModuleName(const VEM_UC* identification);

// ---- Statistics ------------------------------------------------------------------------------
inline bool RstrStatActive() { return false; }
inline void RstrStatBegin(const VEM_UC* /*name*/, i32 /*name_length*/, const VEM_UC* /*text*/,
                          i32 /*kind*/, u8* /*state*/) {}
inline void RstrStatEnd(i32 /*result*/, const VEM_UC* /*text*/, i32 /*kind*/, u8* /*state*/) {}
