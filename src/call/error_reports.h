// error_reports.h
// The last error and the health check (zop/errors.h). Where the core knows of no failure, the last
// error is the thread's last exception.
#pragma once

#include "text/record_texts.h"
#include "zop/errors.h"

// Sets the parts of the record that the last exception has. 0, or 1 when it has none.
i32 zop_exception_text(ZOP_ERROR_INFO* info);

// The whole record, with the group's name as its key.
void zop_fill_error(ZOP_ERROR_INFO_EX& info, u32 group, TextView message);
