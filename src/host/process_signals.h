// process_signals.h
// No program's call leads here yet.
// Signals to other processes of the same installation. Signal 9 ends a process; all others are
// requests over a pipe on which it listens.
#pragma once

#include "platform/types.h"

// 0 or -1. Signals 0, 18 and 24 are answered by a text of up to 60 bytes, 19, 23 and 25 by one of
// up to 512, terminator included; the buffer for it may be null.
i32 NTKillEx(u32 process, i32 signal, char* answer);
i32 NTKill(u32 process, i32 signal);

// What kind of process it is, as it says itself: a code of two letters and two texts, each in a
// buffer of 60 units. 0, or 1 and stars when it does not answer.
i32 NTGetProcessType(u32 process, VEM_UC* rest, VEM_UC* token, VEM_UC* type);
