// table_writer.h
// A table of a call or a reply: its name, its line length and line count, and its lines in the
// shortest form that the partner allows: as they are, cut behind their last differing byte, or all
// compressed together.
//
// A line type is a type handle. A used length is where the last field of a line ends; 0 stands for
// the whole line. A record may be null, and is only handed on unless it says otherwise.
#pragma once

#include "call/call_context.h"
#include "call/value_info.h"
#include "core/control_block.h"
#include "tables/table_records.h"

// From 1 to 4 a send mode is the direction of a remote object's parameter, and the table goes
// whole. With 0 nothing is sent.
constexpr u32 kSendWhole = 1;
constexpr u32 kSendWithDeltas = 5;  // only its changes, if the partner has a copy (table_deltas.h)

// The table is named as a parameter is (parameter_writer.h), and its name becomes the thread's
// field name when its lines fail. description may be null. The record gets the used length.
IoCode zop_send_tables(ZopCallCtx* context, const VEM_UC* name, const VEM_UC* name_buffer,
                       u32 name_length, i32 index1, i32 index2, u32 mode,
                       const ZopTypeDescription* description, ITAB_H table, DELTA_INFO* record,
                       ZOP_TYPEHANDLE line_type, u32 unused);

// All that follows the name. The second is for the rebuild of a registered table.
IoCode zop_send_table_param(ZOP_HANDLE handle, ITAB_H table, ZOP_TYPEHANDLE line_type, u32 used,
                            const DELTA_INFO* record);
IoCode zop_send_table_delta(ZOP_HANDLE handle, TableExtension2* extension, u32 used);

// ---- The forms ---------------------------------------------------------------------------------
// By reference, for a partner in the same process; with line length and line count.
IoCode zop_put_table_info(ZOP_HANDLE handle, ITAB_H table, ZOP_TYPEHANDLE line_type, u32 used,
                          const DELTA_INFO* record);

// Each line under that id: kIdLine, or kIdCompressedPiece for lines that are never converted.
IoCode send_table(ZOP_HANDLE handle, ITAB_H table, u16 id, ZOP_TYPEHANDLE line_type, u32 used,
                  const DELTA_INFO* record);
IoCode send_table_space(ZOP_HANDLE handle, ITAB_H table, u32 line_length, ZOP_TYPEHANDLE line_type,
                        const DELTA_INFO* record);

// The used length is that of the partner's lines. *not_sent: nothing has been written, because the
// table is small, does not shrink, or something failed on the way. Otherwise a failure is final.
IoCode zop_send_table_lz(ZOP_HANDLE handle, ITAB_H table, u32 used, u32 line_length,
                         u32 sent_length, ZOP_TYPEHANDLE line_type, const DELTA_INFO* record,
                         bool* not_sent);

// ---- For a partner with another size of characters ----------------------------------------------
// Appends every line, converted, to a table whose lines have at least the length as sent.
IoCode zop_convert_table(ZOP_HANDLE handle, ITAB_H scratch, ITAB_H table, u32 line_length,
                         const DELTA_INFO* record, ZOP_TYPEHANDLE line_type);

// Converts one line. With id 0 it goes to the destination; without a destination it is written as
// kIdLine, kIdCutLine or kIdDeltaData. Anything else is ZOPIO_ERROR_INTERNAL.
IoCode zopSendTableEntryLib(ZOP_HANDLE handle, u16 id, void* destination, const void* line,
                            u32 length, ZOP_TYPEHANDLE line_type);

// How much of one line goes out.
u32 zop_length_to_send(const ZopCntl& connection, const TABH* table, ZOP_TYPEHANDLE line_type,
                       u32 used, const void* line);

constexpr u32 zop_sent_length(u32 line_width, u32 used) {
  return used != 0 && used < line_width ? used : line_width;
}
// As it was registered; bytes when that is not known.
ZOP_TYPEHANDLE zop_line_type_of(const DELTA_HEAD& head);
