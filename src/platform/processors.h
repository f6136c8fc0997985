// processors.h
// No program's call leads here yet.
// A processor's own counter, and the calling thread on a chosen processor.
#pragma once

#include <functional>

#include "platform/types.h"

namespace platform {

// Steps of the processor that the thread runs on; nanoseconds where it counts none.
i64 time_stamp_counter();

// Calls `visit` on processor 0, on each of the others in turn and on 0 again, until it answers
// false. Where a processor is not to be had, the thread stays on the one before; without the first,
// nothing is called. Afterwards the thread may run where it could before.
void visit_processors(const std::function<bool()>& visit);

}  // namespace platform
