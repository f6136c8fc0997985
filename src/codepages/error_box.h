// error_box.h
// An error stack as text for people.
#pragma once

#include <cstdio>

#include "codepages/converter_errors.h"

// The box of 72 columns, the newest error first.
void rscpebx_error_box(const rscpErrStack_t* stack, TextWriter writer);
// An empty line and the box; the stream is flushed.
void rscpebs_error_box_stream(const rscpErrStack_t* stack, std::FILE* stream);

// The short form for traces: each entry's text, parameters and place.
void write_error_trace(const rscpErrStack_t* stack, TextWriter writer);
