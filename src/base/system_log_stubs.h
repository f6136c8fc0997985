// system_log_stubs.h
// The system log and the statistics of a full server, which keep nothing here, and thin forms of
// the C library's input and output.
#pragma once

#include <cstdio>

#include "platform/types.h"

// ---- System log ------------------------------------------------------------------------------
inline void RslgWriteEntry(i32 /*kind*/, const VEM_UC* /*message_id*/, const void* /*record*/) {}
inline void RslgWriteData(const void* /*data*/, u32 /*length*/) {}

// The local time as 16 digits without a terminator: year, month, day, hour, minute, second, "00".
void RslgTimeStamp(VEM_UC* stamp);

// The name of a source file in a text like u"@(#) $Id: //src/rslg0.c#1": 8 units padded with
// blanks in a text of the calling thread, or the rest of the given text when it is longer.
const VEM_UC* RslgModuleName(const VEM_UC* identification);

// ---- Statistics ------------------------------------------------------------------------------
inline bool RstrStatActive() { return false; }
inline void RstrStatBegin(const VEM_UC* /*name*/, i32 /*name_length*/, const VEM_UC* /*text*/,
                          i32 /*kind*/, u8* /*state*/) {}
inline void RstrStatEnd(i32 /*result*/, const VEM_UC* /*text*/, i32 /*kind*/, u8* /*state*/) {}

// ---- Input and output ------------------------------------------------------------------------
// Answers are those of the C library. Counts are bytes, with U16 units.
int RstrWrite(int descriptor, const void* buffer, u32 count);
int RstrWriteU16(int descriptor, const VEM_UC* buffer, u32 count);
int RstrRead(int descriptor, void* buffer, u32 count);
int RstrReadU16(int descriptor, VEM_UC* buffer, u32 count);
u32 RstrFread(void* buffer, u32 size, u32 count, std::FILE* stream);
u32 RstrFwrite(const void* buffer, u32 size, u32 count, std::FILE* stream);
int RstrPutNewline(std::FILE* stream, u8 flush);
int RstrPutsU16(const VEM_UC* text, std::FILE* stream);
i32 RstrSleep(u32 seconds);

// Sets the C library's locale for a category (0 all, 1 collation, 2 character classes, 3 monetary,
// 4 numeric, 5 time), or asks for it when no locale is given. Null when there is no such locale;
// else its name, which is valid until the calling thread's next call.
const VEM_UC* RstrSetlocale(i32 category, const VEM_UC* locale);
