// output_watch.h
// Notices when the developer trace writes a certain text, and when a trace file grows too large.
// The callbacks run with the trace lock held and may trace themselves.
#pragma once

#include "trace/trace.h"

// No program's call leads here yet.
// Reports every line that matches the pattern and calls the callback, if any. At most 32 patterns;
// -1 for one more.
using DpPatternCallback = void (*)(DpHandle hdl, const VEM_UC* pattern);
int DpTrcAddPattern(const VEM_UC* pattern, DpPatternCallback callback);
int DpTrcDelPattern(const VEM_UC* pattern);
int DpTrcClearPatterns();

// Reports a file that is larger than size, at most every 5 seconds, and calls the callback, if any.
using DpSizeCallback = void (*)(DpHandle hdl, u32 size);
int DpTrcSetMaxSize(u32 size, DpSizeCallback callback);
int DpTrcResetMaxSize();

// '*' stands for any run of characters, '?' for one, '\' makes the next one literal. The whole text
// must match, or its start when a prefix is allowed.
bool DpWildMatch(const VEM_UC* text, const VEM_UC* pattern, bool prefix, bool ignore_case);

// Looks for the pattern anywhere in the text; one that begins with a wildcard only at its start.
bool DpTrcPatternMatch(const VEM_UC* text, const VEM_UC* pattern);

namespace trace {

// Called behind every plain line.
void watch_output(DpHandle hdl, std::FILE* stream, const VEM_UC* line) REQUIRES(lock);

}  // namespace trace
