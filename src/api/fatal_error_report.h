// fatal_error_report.h
// The library's handler of runtime errors (tables/runtime_error.h).
#pragma once

#include "core/shared_value.h"
#include "text/record_texts.h"

// Writes a report into the error file, tells the program, breaks off all connections so that their
// partners see them end, and aborts the process. A parameter that is null or empty is not set.
[[noreturn]] void zop_application_error_box(const VEM_UC* function, const VEM_UC* error_key,
                                            u32 line, const VEM_UC* source_id,
                                            const VEM_UC* const* parameters, u32 parameter_count);

// For other handlers too. "linear_index.cpp" of "$Id: src/tables/linear_index.cpp#1 $"; any other
// text as it is.
TextView zop_module_of(TextView source_id);
// Names the error and the file with its report on standard error.
[[noreturn]] void zop_abort_process(const VEM_UC* key, const char* report);

// The program's, from ZopEnvironmentU.
inline constinit SharedValue<void (*)(const VEM_UC* error_key)> zop_application_error_hook;
