// line_reader.h
// The lines of the table that table_reader.h has found, in their four forms. Each is adapted as a
// value of the table's width. After a failure the table holds the lines that were whole, unless it
// could not grow (ZOPGET_NO_MEMORY), which may have emptied it.
#pragma once

#include "call/receive_descriptor.h"

// A line in each container, whole or cut. Both go on with the lines that have arrived behind this
// one, up to the trailer of the last. *phase tells whether more are to come.
GetCode ox_zoptcontent_line(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length,
                            ReceivePhase* phase);
GetCode ox_zoptcompr(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, ReceivePhase* phase);

// The whole table compressed: how much of each line counts, the pieces, and their end.
GetCode ox_zoptusedlen(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length);
GetCode ox_zoptcontLZ(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, bool is_end);
// Replaces the table's lines by those in the pieces.
GetCode zop_LZDecompressTable(ZOP_HANDLE handle, ZopRecvDesc* descriptor);

// The handle of the partner's table. It is dropped unless the partner lives in this process.
GetCode ox_zoptcontent(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length);
