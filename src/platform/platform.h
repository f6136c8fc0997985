// platform.h
// The front page of all that the library asks of the operating system. Include the header of the
// subject that you need; this one brings those that most rooms use. The others are sockets.h,
// memory.h, registry.h and statistics.h. The files posix_*.cpp supply them all, and system headers
// for these matters are included nowhere else. Static objects with a destructor: see lasting.h.
//
// What holds for every call unless its comment says otherwise:
//   - Texts are UTF-8; text/system_names.h turns 16-bit names and paths into them.
//   - Errors come in the numbers of error_numbers.h, never in the system's own.
//   - Any thread may call at any time, also while the process ends.
//   - A call that failed holds on to nothing, and may be made again.
//   - A call with an answer for failure gives it when memory runs out. One that returns a string
//     or a vector throws std::bad_alloc then.
//   - Descriptors are not inherited by child programs.
#pragma once

#include "platform/clocks.h"
#include "platform/diagnostics.h"
#include "platform/end_process.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/libraries.h"
#include "platform/lock.h"
#include "platform/names.h"
#include "platform/notices.h"
#include "platform/process.h"
#include "platform/services.h"
#include "platform/threads.h"
#include "platform/types.h"
