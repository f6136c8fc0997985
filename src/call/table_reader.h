// table_reader.h
// The start and the end of a table that arrives: finding or making the table that takes its lines
// (line_reader.h), and handing it over when all have come.
#pragma once

#include <algorithm>

#include "call/receive_descriptor.h"
#include "tables/table_records.h"

// The length and the number of its lines. *phase tells whether any are to come.
GetCode ox_zoptinfo(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, ReceivePhase* phase);

// Sets the descriptor up for so many lines, and empties the table that takes them. One that the
// library makes has the partner's width, but at least the program's, or that of its structure, and
// not many times as much; for a narrow partner, and for numbers, it has the program's. Answers
// whether the table is complete; after a failure, which goes to *result, it is.
bool tab_search_init(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 lines, u32 line_length,
                     DeltaMode mode, GetCode* result);

// What ItCpyLineU and ItPutLineU copy of a line, for records of the declared length; 0: all.
inline u32 record_width(const TABH* table, u32 declared) {
  return declared != 0 ? std::min(declared, table->line_width) : table->line_width;
}

// Tells the writer whether a partner may know fields that this program does not.
inline void note_received(TABH* table, u32 line_length) {
  // A thread that is about to change the table, and then waits, may be reading the bits beside it.
  if (!table->holds_received) table->holds_received = 1;
  table->received_length = std::max(table->received_length, line_length);
}

// Where a line of the descriptor's table goes, but for its address.
ZopValueInfo line_value(const ZopRecvDesc& descriptor);
// The description of the lines of a table of which the partner keeps a copy.
ZopTypeDescription line_description_of(const DELTA_HEAD* head);

// All lines have come, or no more will: the first runs the table's move callback and traces it.
void complete_table(ZOP_HANDLE handle, ZopRecvDesc& descriptor);
void leave_table(ZopRecvDesc& descriptor);
void zop_received_trace(ZOP_HANDLE handle, const ZopRecvDesc* descriptor);

// The descriptor of a line's type. *used_length is where a structure's last field ends, or 0.
RuntimeDataId zop_table_type_resolve(Layout layout, u32 line_type,
                                     const ZopTypeDescription* description, u32* used_length);
