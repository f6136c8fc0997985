// travelling_ids.h
// The two ids that follow a call from system to system: the enqueue key and the client id.
#pragma once

#include "core/control_block.h"

// They have come from the partner. ZOPGET_NO_HANDLE, or for a client id ZOPGET_NO_MEMORY.
GetCode zop_set_trans_id(ZOP_HANDLE handle, const VEM_UC* text, u32 units);
GetCode zop_set_client_id(ZOP_HANDLE handle, const void* bytes, u32 length);
GetCode zop_set_client_id_ex(ZOP_HANDLE handle, const void* bytes, u32 length);

// In the head of a message: writes the enqueue key, and makes a client id of the program's due.
IoCode zopext_connect(ZOP_HANDLE handle);
// At its end: writes that client id, once.
IoCode zopext_ThConnect(ZOP_HANDLE handle);
