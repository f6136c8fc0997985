// front_end_structures.h
// Installs the structure that a partner has described, so that a front end can show its values.
#pragma once

#include <atomic>

#include "platform/types.h"
#include "zop/server.h"

// Structures stay until the library is unloaded. This many bytes of them may still be installed.
using StructureAllowance = std::atomic<i64>;

// ZopGetMetaDaten4GUIU. With an allowance, a new structure is taken off that, and one that is
// larger is refused with ZOP_MEMORY_INSUFFICIENT.
ZOP_RC zop_install_described_structure(ZOP_HANDLE handle, ITAB_H fields, u32* lengths,
                                       ZOP_TYPEHANDLE* type, StructureAllowance* allowance);
