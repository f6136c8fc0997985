// function_metadata.h
// The interface of a partner's function as a table: ZopGetFunctionInfoAsTableU and
// ZopAlignFunctionInterfaceU (zop/metadata.h).
#pragma once

#include "zop/metadata.h"

// ZOP_OK when the partner has the function, else ZOP_NOT_FOUND. Its refusal does not stay as the
// thread's last error.
ZOP_RC zop_meta_probe_function(ZOP_HANDLE handle, const VEM_UC* function);
