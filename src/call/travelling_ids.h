// travelling_ids.h
// The two ids that follow a call from system to system: the enqueue key and the client id.
#pragma once

#include "core/control_block.h"

// The enqueue key has come from the partner. ZOPGET_NO_HANDLE.
GetCode zop_set_trans_id(ZOP_HANDLE handle, const VEM_UC* text, u32 units);

// In the head of a message: writes the enqueue key, and makes a client id of the program's due.
IoCode zopext_connect(ZOP_HANDLE handle);
// At its end: writes that client id, once.
IoCode zopext_ThConnect(ZOP_HANDLE handle);
