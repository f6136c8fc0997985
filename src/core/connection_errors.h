// connection_errors.h
// How a failure is kept: as the calling thread's last error, which last_error.h hands out, and as
// the connection's error state, which makes every further operation on it fail in the same way.
//
// Printing an error can free a traced connection (last_error.h). Don't touch a block after one of
// these calls without looking it up again.
#pragma once

#include <source_location>

#include "core/control_block.h"
#include "core/thread_globals.h"

// Only records it in the thread. ZOPIO_ERROR_NOMEM when the thread has no block.
IoCode zop_set_io_error(IoCode code, u32 line);

// Records it, writes it into the error file in the name of the module, and prints the details.
// Answers the code.
IoCode zop_report_io_error(IoCode code, const VEM_UC* module = u"oxzopio",
                           u32 line = std::source_location::current().line());

// The same, and it becomes the connection's error state.
IoCode zop_fail(ZopCntl& connection, IoCode code,
                u32 line = std::source_location::current().line());

// Reports ZOPIO_ERROR_NOHANDLE, so that the error is about no connection at all. Otherwise asking
// for it would free the one that the thread had used before.
void zop_note_bad_handle(ZOP_HANDLE handle, u32 line);  // without a word in the error file
IoCode zop_report_bad_handle(ZOP_HANDLE handle, u32 line = std::source_location::current().line());

// Behind code of the program that has run amid a message, when others had their turn: ZOPIO_OK, or
// the code with which the connection has ended meanwhile. That is then the thread's last error.
IoCode zop_check_still_open(ConnectionRef connection,
                            u32 line = std::source_location::current().line());

// The error state. With zop/check_io_error_state set to 0 or -1, checking always answers ZOPIO_OK.
void SetErrorState(ZOP_HANDLE handle, IoCode state, u32 line);
IoCode CheckErrorState(ZOP_HANDLE handle, u32 line);

// Writes what the last error would tell into the error file, if its connection is traced.
void zop_print_last_error();

// A driver's own error text into the error file; the second adds the thread's message.
void zop_trace_error_line(const VEM_UC* text, u32 line);
void zop_trace_error_line_msg(const VEM_UC* text, u32 line);

// A finished text about a connection into the thread's trace; 0 stands for the current one.
void zop_trace_text(ZOP_HANDLE handle, const VEM_UC* text);

// That of the thread's last failure, or 0.
ZOP_HANDLE ZopGetLastErrorHandle();
