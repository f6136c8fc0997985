// named_value_store.h
// No program's call leads here yet.
// The store behind named_values.h, for a process that is a message server itself: 200 values of
// each type. The library does not enter it; AdDefOpcode(AD_KWB_STRG, AdXStrg) does. One thread at a
// time.
#pragma once

#include "groups/named_values.h"

// An AdRecordFunction. Answers begin as copies of the request. Long texts are read in pieces of 70,
// 70 and 60 units, and written in pieces of at most 76 from the front to the back.
i32 AdXStrg(const VEM_UC* request, VEM_UC* answer, u8* state);

void AdXStrgDump();  // into the trace, whatever its level
