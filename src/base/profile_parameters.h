// profile_parameters.h
// No program's call leads here yet, except to ParamGet.
// Profile parameters: settings with names such as "zcsa/system_language". They are read from the
// environment, where every '/' of the name is a '_'.
#pragma once

#include "platform/types.h"

// The parameter's value, valid for good; null when it is not set. At most 99 units of the name
// count.
const VEM_UC* ParamGet(const VEM_UC* name);

// No parameter has a default, a description or a place in a profile.
const VEM_UC* ParamGetDefault(const VEM_UC* name);  // null
// Sets every place that is given to null or 0; only the first two have a known meaning.
void ParamGetInfo(const VEM_UC* name, const VEM_UC** value, const VEM_UC** default_value,
                  u64* third, u64* fourth, u64* fifth, u8* sixth, u64* seventh, u64* eighth,
                  u64* ninth, u64* tenth, u8* eleventh, u64* twelfth);

// The system number from VEMSYSTEM; "00" when it is not set.
// Callers rely on: two units are written, and no terminator behind them.
void ParamGetSystemNo(VEM_UC* number);
u16 ParamGetZero();

// A pair of values that a caller leaves here and reads later.
void ParamSetPair(u32 first, u64 second);
u64 ParamGetPair(u32* first, u64* second);  // answers the second
