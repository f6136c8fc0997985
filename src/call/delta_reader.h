// delta_reader.h
// The containers about tables of which both sides keep a copy (table_deltas.h).
#pragma once

#include "call/receive_descriptor.h"

// Any of them. A wrong length and an id that names nothing are a partner_fault.
GetCode ox_zopdelta(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length);

// Plays a change back; length bytes of the current container are its line. They are dropped when
// the table is gone.
GetCode zop_delta_playback(const DeltaLogEntry* change, ZOP_HANDLE handle, u32 length);
