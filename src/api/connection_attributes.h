// connection_attributes.h
// What a program may learn of a connection, set on it or hang on it (zop/attributes.h).
#pragma once

#include "core/control_block.h"
#include "zop/attributes.h"

// The connection for which this one stands in, or else the handle itself.
ZOP_HANDLE zopOrgHandle(ZOP_HANDLE handle);
