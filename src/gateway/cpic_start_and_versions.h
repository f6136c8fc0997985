// cpic_start_and_versions.h
// Starts and stops the conversation layer with the network below it, for the process and for each
// thread. The library's start calls the two for the process under its lock.
#pragma once

#include "platform/types.h"
#include "zop/version.h"

// Without arguments it takes the process's own. A second call does nothing. Both answer 1, or 0
// when the thread has got no record of the network.
i32 CpicDllProcessAttach(VEM_UC** argv);
i32 CpicDllThreadAttach();

// Frees what the calling thread has in the layers, and allocates nothing. 1.
i32 CpicDllThreadDetach();

// Frees the rest too; only when no other thread can call. A new attach may follow. 1.
i32 CpicDllProcessDetach();

inline void zop_vers_init() {}  // the versions are constants
