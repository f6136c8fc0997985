// unix_services.h
// No program's call leads here yet.
// Services that portable programs expect of a Unix system. Directories are in directory_streams.h,
// signals in process_signals.h, the time of day in time_of_day.h, what the system calls itself in
// system_identification.h.
#pragma once

#include "platform/types.h"

// ---- Command line ----------------------------------------------------------------------------
// The next option of a command line in the POSIX grammar; no message is printed. '?' for an unknown
// option or a missing argument (':' when the list of options begins with ':'), -1 at the end.
i32 NTGetOpt(i32 count, char** arguments, const char* options);

struct OptionState {
  i32 next_argument = 1;           // the first that has not been read
  const char* argument = nullptr;  // of the option found last
  i32 position = 0;                // in the argument being read, 0 between two
};
extern OptionState option_state;

// ---- Paths -----------------------------------------------------------------------------------
const VEM_UC* NTBaseName(const VEM_UC* path);  // the part of the path behind the last separator
// The rest, or u"."; valid until the next call. Null without memory.
const VEM_UC* NTDirName(const VEM_UC* path);

// ---- Process ---------------------------------------------------------------------------------
i32 NTGetPPid();  // the parent process as the variable PPID names it, or 0
void NTThreadTimes(i64* system_us, i64* user_us);  // processor times of the calling thread

// Asks for one word on the console without showing it. Valid until the next call.
const VEM_UC* NTGetPass(const VEM_UC* prompt);
