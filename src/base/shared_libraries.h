// shared_libraries.h
// Libraries that are loaded while the program runs. At most 32 are open at a time, each known by a
// small handle, which its user keeps in an int.
#pragma once

#include "platform/types.h"

enum DlCode : i32 {
  DL_OK = 0,
  DL_NOT_FOUND = -2,  // no such library or function, or no memory to look for it
  DL_INVALID = -3,    // not the handle of a loaded library
  DL_NO_FREE_HANDLE = -4,
  DL_NOT_UNLOADED = -5,
  DL_UNKNOWN_OPTION = -6,
};

int DlLoadLib(const VEM_UC* name, int* handle);  // *handle is -1 unless it succeeds
int DlLoadFunc(int handle, const VEM_UC* name, u32 unused, void** function);
int DlUnloadLib(int* handle);  // sets *handle to -1

// Option 0 tells whether the system may show message boxes while it loads; here there are none.
int DlSetParam(int option, int value);

// Writes the system's text for an error into the trace, from the given trace level up.
void DlPrintSysErr(int level, u32 error);

// Loads a library for one function and keeps it loaded. Null, also in *function, when either is
// missing. Writes no trace.
void* NTDLoadFunc(const char* name, const VEM_UC* library, void** function);
