// connection_services.h
// The small exports that hand on to other rooms (zop/services.h), and the logon handler's setter.
#pragma once

#include "platform/types.h"
#include "zop/security.h"
#include "zop/services.h"

// No program's call leads here yet.
// For the statistics of table objects: what ZopSetLeakTraceU has set, 0 or 1.
u32 zop_get_leak_trace();
