// error_file.h
// dev_zop.trc: the errors of all threads, each with the number of its thread. Any thread may call
// at any time, also while the process ends. A text that cannot be written is lost, unless
// the thread saves its texts.
#pragma once

#include "platform/types.h"
#include "text/checked_format.h"
#include "zop/types.h"

namespace unchecked {
void zop_error_printf(ZOP_HANDLE handle, const VEM_UC* format, ...);
}

// The text also goes into the thread's trace, if that is open or the handle (0: none) is traced.
// A formatted one is cut to 1023 units.
void zop_error_file_printf(ZOP_HANDLE handle, const VEM_UC* text);
template <class... A>
void zop_error_printf(ZOP_HANDLE handle, Format<A...> format, A... arguments) {
  unchecked::zop_error_printf(handle, format, arguments...);
}

// Tells which variables of the environment have been ignored since the last time. Texts do so by
// themselves, and each open and accept, since its connection may lead elsewhere than they say.
void zop_tell_ignored_variables();

// From now on, what the file does not take from the calling thread goes to standard error.
void zop_save_error_texts(bool save);
bool zop_saved_error_texts();  // whether that has happened

// Before the process ends on a fatal error: the text and the calling thread's stack. From then on
// the developer trace writes into the error file. Nothing when it has a file already.
void zopStackTrace(const VEM_UC* text);

// The first text does both: settle the file's name and size limit; open it, or start it anew when
// it has grown beyond that.
void zop_trace_init_dir();
void zop_open_error_file();
const VEM_UC* zop_get_error_file_name();  // good until the trace directory changes
bool zop_error_file_is_open();

void zop_close_error_file();  // the next text opens it again
void zop_error_file_exit();   // and settles its name anew: for unloading, or another directory
