// delta_reader.h
// The containers about tables of which both sides keep a copy (table_deltas.h).
#pragma once

#include "call/receive_descriptor.h"

// Any of them. A wrong length and an id that names nothing are a partner_fault.
GetCode ox_zopdelta(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length);

// At the end of the message: plays all changes back in one step. Those of a call that is dropped
// wait until this side's message has its values.
GetCode zop_play_back_changes(ZOP_HANDLE handle, ZopRecvDesc& descriptor);
GetCode zop_play_back_unread(ZOP_HANDLE handle);
// One of them, whose line has length bytes there.
GetCode zop_delta_playback(const DeltaLogEntry* change, ZOP_HANDLE handle, u32 length,
                           const u8* line);
