// connect_log.h
// What an open has read from its connect string and the ini file. Whether the connection is traced
// is only known afterwards, so the text waits in a stream file.
#pragma once

#include "text/record_texts.h"
#include "zop/stream_files.h"

// The text and then the suffix, which may be null. Nothing without a text or a log. 0, or 1 when a
// write fails.
i32 zop_log_write(const VEM_UC* text, VEMIsHandle* log, const VEM_UC* suffix);

// The same for outside input, without the passwords of the routers that it may name.
i32 zop_log_write_route(const VEM_UC* text, VEMIsHandle* log, const VEM_UC* suffix);

// Copies the whole log into the thread's trace.
void zop_log_dump(VEMIsHandle* log);
