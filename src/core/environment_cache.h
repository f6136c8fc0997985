// environment_cache.h
// The library reads each variable of the environment once and remembers the answer, for the first
// 50 names. Names count up to 50 units. Any thread may call.
#pragma once

#include "core/shared_value.h"
#include "platform/types.h"

// Null when the variable is not set, or its name is one too many, or memory is short for a value of
// more than 256 bytes. The text never changes and stays for the life of the process.
const VEM_UC* zop_getenv(const VEM_UC* name);
// The decimal number at the start of the value; the other one when there is none.
i32 zop_getenv_number(const VEM_UC* name, i32 otherwise);

// Changes the answer, and not the environment. Null: not set.
void zop_setenv_cached(const VEM_UC* name, const VEM_UC* value);

struct ZopEnvCacheEntry {
  enum State : u32 { kNotLookedUp, kNotSet, kSet };
  VEM_UC name[51];
  SharedValue<State> state;
  SharedValue<const VEM_UC*> value;  // null unless it is set
};
// The entry of a name, made if it is missing; null when there is no room. Nothing is looked up.
void zop_env_entry(const VEM_UC* name, const ZopEnvCacheEntry** entry);
