// front_end_errors.h
// A program that has accepted a channel is told of failures by exceptions that are texts.
#pragma once

#include "platform/types.h"

// Throws a VEM_UC* to a copy of at most 256 units, which is good until the thread's next.
[[noreturn]] void zop_throw_text(const VEM_UC* text);

// The handler of runtime errors (tables/runtime_error.h) from then on. It writes into the thread's
// trace and calls the program's error hook, which usually is the function above. The process ends
// when that returns, and when $virtualgly is set without $GLY_ALLOW_THROW2GUIZOP.
[[noreturn]] void zop_com_error_box(const VEM_UC* function, const VEM_UC* error_id, u32 line,
                                    const VEM_UC* source_id, const VEM_UC* const* parameters,
                                    u32 parameter_count);
