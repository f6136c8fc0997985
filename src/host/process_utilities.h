// process_utilities.h
// The process's arguments and processors, waits, and small conversions that depend on the system.
#pragma once

#include "base/events_semaphores_rwlocks.h"
#include "platform/types.h"

// ---- Arguments -------------------------------------------------------------------------------
// The process's own command line, ending with null. It stays until NTFreeArgv. Null and a count of
// 0 without memory or a free descriptor; the next call tries again.
VEM_UC** NTGetArgv(i32* count);
void NTFreeArgv();

// ---- Processors ------------------------------------------------------------------------------
// No program's call leads here yet.
// Lets a process run on the processors of a list like u"1,3", which count from 1. Not 0 on success
// and for an empty list, else 0 and a message to standard error.
i32 NTSetProcessCpu(u32 process, const VEM_UC* processors);
// Gives way to other processes ("Low"), or goes before them ("High"); any other name is the normal
// priority. Answers like NTSetProcessCpu. Callers rely on: no name is a failure here.
i32 NTSetProcessPrio(u32 process, const VEM_UC* priority);
double NTGetProcessCpuTime(u32 process);  // in microseconds; -1 when it cannot be had

// ---- Waits -----------------------------------------------------------------------------------
// No program's call leads here yet.
constexpr u32 kWaitTimeout = 258;
// Milliseconds, kThrForever without limit. 0, or kWaitTimeout when the time is over.
u32 NTWaitAlertable(ThrEvt* event, u32 timeout);
u32 NTSleepMs(u32 milliseconds);     // the whole time, whatever interrupts it; 0
u64 NTMicroSleep(u64 microseconds);  // the time it took

// ---- Settings and names ----------------------------------------------------------------------
i32 NTGetDbmsKind();  // as DBMS_TYPE says at the first call: 0 mss, 1 db2 or db6, 2 ora, inf or ada
void NTReportEvent(const VEM_UC* text, u16 type);  // a platform::EventType, to the system's log
inline void NTSetFileMode() {}                     // files have one mode on this system

// The name of an object that all sessions of the system see. Valid until the calling thread's next
// call.
const VEM_UC* NTGlobalObjectName(const VEM_UC* name);

// ---- Conversions -----------------------------------------------------------------------------
// No program's call leads here yet.
std::size_t NTwcscpyLen(VEM_UC* target, const VEM_UC* source);  // copies the string; its length
// Into size bytes or units, terminator included; what does not fit is cut.
void NTwcstombs(char* target, const VEM_UC* source, std::size_t size);
void NTmbstowcs(VEM_UC* target, const char* source, std::size_t size);
void NTSlashToBackslash(VEM_UC* text);
