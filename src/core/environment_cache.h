// environment_cache.h
// The library reads each variable of the environment once and remembers the answer, for the first
// 50 names. Names count up to 50 units, values up to 256. Any thread may call.
#pragma once

#include "platform/types.h"

// Null when the variable is not set, or its name is one too many. The text never changes and stays
// for the life of the process.
const VEM_UC* zop_getenv(const VEM_UC* name);
// The decimal number at the start of the value, which may be none: 0.
i32 zop_getenv_number(const VEM_UC* name, i32 when_not_set);

// Changes the answer, and not the environment. Null: not set.
void zop_setenv_cached(const VEM_UC* name, const VEM_UC* value);
