// parameter_spaces.h
// Arrays of parameters that a program builds while it runs (zop/parameters.h).
#pragma once

#include "platform/types.h"
#include "zop/parameters.h"

// ZopAddExportParamU, but the value is copied only if that is asked for; otherwise it must outlast
// the space.
ZOP_RC zop_add_export_param(ZOP_PARAM_SPACE* space, u32 index, const ZOP_PARAMETER& parameter,
                            bool copy_value);
